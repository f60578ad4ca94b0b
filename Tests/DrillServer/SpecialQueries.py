"""Generates results that SQLite can't produce, as tables of the schema "protocol". DrillServer.py lists them."""
import random
import threading
import time
from decimal import Decimal

import Vectors as v
from Databases import TYPES, ColumnInfo, Type, to_timestamp
from Vectors import REPEATED, REQUIRED, Column


def _timestamps(*texts):
    return [(to_timestamp(text), text) for text in texts]


# For each type: the minor type, and pairs of a value and the string that the tests expect for it.
_LIMITS = {
    "TINYINT": (v.TINYINT, [(number, str(number)) for number in (-2**7, -1, 2**7 - 1)]),
    "SMALLINT": (v.SMALLINT, [(number, str(number)) for number in (-2**15, -1, 2**15 - 1)]),
    "INT": (v.INT, [(number, str(number)) for number in (-2**31, -1, 2**31 - 1)]),
    "BIGINT": (v.BIGINT, [(number, str(number)) for number in (-2**63, -1, 2**63 - 1)]),
    "UINT1": (v.UINT1, [(number, str(number)) for number in (0, 2**8 - 1)]),
    "UINT2": (v.UINT2, [(number, str(number)) for number in (0, 2**16 - 1)]),
    "UINT4": (v.UINT4, [(number, str(number)) for number in (0, 2**32 - 1)]),
    "UINT8": (v.UINT8, [(number, str(number)) for number in (0, 2**64 - 1)]),
    "FLOAT4": (v.FLOAT4, [(number, f"{number:.9g}") for number in (
        -3.4028234663852886e38, 3.4028234663852886e38, 1.401298464324817e-45, 0.0)]),
    "FLOAT8": (v.FLOAT8, [(number, f"{number:.17g}") for number in (
        -1.7976931348623157e308, 1.7976931348623157e308, 5e-324, 0.0)]),
    "BIT": (v.BIT, [(True, "1"), (False, "0")]),
    "DATE": (v.DATE, _timestamps("0001-01-01", "1969-12-31", "1970-01-01", "9999-12-31")),
    "TIME": (v.TIME, [(0, "00:00:00.000"), (86_399_999, "23:59:59.999")]),
    "TIMESTAMP": (v.TIMESTAMP, _timestamps(
        "0001-01-01 00:00:00.000", "1969-12-31 23:59:59.999", "1970-01-01 00:00:00.000", "9999-12-31 23:59:59.999")),
    "INTERVALYEAR": (v.INTERVALYEAR, [(0, "0-0"), (14, "1-2"), (-14, "-1-2"), (2**31 - 1, "178956970-7"),
                                      (-2**31, "-178956970-8")]),
    "INTERVALDAY": (v.INTERVALDAY, [
        ((0, 0), "0 00:00:00.000"), ((3, 37_230_500), "3 10:20:30.500"), ((-3, -37_230_500), "-3 10:20:30.500"),
        ((2**31 - 1, 86_399_999), "2147483647 23:59:59.999"), ((-2**31, -86_399_999), "-2147483648 23:59:59.999")]),
    "INTERVAL": (v.INTERVAL, [
        ((0, 0, 0), "0-0-0 00:00:00.000"), ((14, 3, 37_230_500), "1-2-3 10:20:30.500"),
        ((-14, -3, -37_230_500), "-1-2-3 10:20:30.500")]),
    "VARCHAR": (v.VARCHAR, [(text, text) for text in ("", "Grüße, 世界 🌍", "a\0b", "long" * 20_000)]),
    "VAR16CHAR": (v.VAR16CHAR, [(text, text) for text in ("", "Grüße, 世界 🌍", "a\0b", "long" * 20_000)]),
    "VARBINARY": (v.VARBINARY, [(data, "x" + data.hex().upper()) for data in (b"", bytes(range(256)))]),
}


_TABLES = {}
COUNTERS = {"flood_batches": 0, "refused_logins": 0, "renamed_results": 0, "cancel_requests": 0, "running_queries": 0,
            "overtaken_queries": 0}


def table(function):
    """Registers a generator as a table. The generator takes a Connection and yields batches as lists of Columns."""
    _TABLES[function.__name__] = function
    return function


def _with_texts(name, type_, values, **attributes):
    """Returns three columns. NAME has NULL as its last value, NAME_required has no NULL, and NAME_text has the
    expected strings."""
    numbers, texts = map(list, zip(*values))
    return [Column(name, type_, [*numbers[:-1], None], **attributes),
            Column(name + "_required", type_, numbers, REQUIRED, **attributes),
            Column(name + "_text", v.VARCHAR, texts, REQUIRED)]


@table
def limits(client):
    row_count = 1 + max(len(values) for _, values in _LIMITS.values())
    yield [column for name, (type_, values) in _LIMITS.items()
           for column in _with_texts(name, type_, [values[i % len(values)] for i in range(row_count)])]


@table
def decimals(client):
    generator = random.Random(1)
    columns = []
    for digits in range(1, 39):
        largest = 10**digits - 1
        for scale in {0, digits // 2, digits}:
            numbers = (0, 1, -1, largest, -largest, 127, -128, 128, generator.randint(-largest, largest), 0)
            values = [(number, str(Decimal(f"{number}e-{scale}").__format__("f"))) for number in numbers
                      if abs(number) <= largest]
            values += [values[0]] * (len(numbers) - len(values))
            columns += _with_texts(f"d{digits}_{scale}", v.VARDECIMAL, values, precision=digits, scale=scale)
    yield columns


@table
def bits(client):
    generator = random.Random(1)
    for count in (1, 7, 8, 9, 15, 16, 17, 63, 64, 65):
        values = [generator.randrange(2) for _ in range(count)]
        yield _with_texts("bits", v.BIT, [(value, str(value)) for value in values])


@table
def no_rows(client):
    columns = next(limits(client))
    for column in columns:
        column.values = []
    yield columns


@table
def nothing(client):
    yield from ()


@table
def changing(client):
    """Yields one column whose type changes from batch to batch, and one whose type is constant."""
    for type_, values in ((v.INT, [1, None]), (v.BIGINT, [2**40]), (v.VARCHAR, ["text", ""]), (v.FLOAT8, [2.5]),
                          (v.VARDECIMAL, [-1]), (v.BIT, [True])):
        yield [Column("changing", type_, values), Column("staying", v.BIGINT, list(range(len(values))))]


@table
def nested(client):
    """Yields columns of complex types between INT columns."""
    columns = [Column("before", v.INT, [1, 2])]
    for name, type_ in {"map": v.MAP, "list": v.LIST, "union": v.UNION, "dict": v.DICT, "zoned": v.TIMESTAMPTZ}.items():
        columns += [Column(name, type_, ["any", "thing"]), Column("after_" + name, v.INT, [3, None])]
    yield columns + [Column("repeated", v.INT, [[1, 2, 3], []], REPEATED), Column("last", v.INT, [4, 5])]


@table
def union(client):
    """Yields a union with one BIGINT. Servers before 1.18 send the type's number, and later ones its position."""
    is_old = client.version < (1, 18)
    types = Column("types", v.UINT1, [v.BIGINT if is_old else v.BIGINT - 1], REQUIRED)
    fields = Column("internal", v.MAP, [7], REQUIRED, children=[types, Column("bigint", v.BIGINT, [7])])
    yield [Column("union", v.UNION, [7], children=[fields])]


@table
def wide(client):
    yield [Column(f"c{i}", v.INT, [1]) for i in range(32_768)]


@table
def renamed(client):
    COUNTERS["renamed_results"] += 1
    yield [Column(f"c{i}_{COUNTERS['renamed_results']}", v.INT, [1]) for i in range(20_000)]


@table
def old_decimals(client):
    yield [Column("old", v.DECIMAL18, ["12345678"])]


@table
def damaged(client):
    yield from ([Column("number", v.INT, [i])] for i in range(3))
    yield [Column("number", v.INT, [3, 4], REQUIRED), Column("short", v.INT, [3], REQUIRED)]


@table
def stuck(client):
    threading.Event().wait()
    yield


@table
def stalling(client):
    yield [Column("first", v.INT, [1])]
    threading.Event().wait()


@table
def flood(client, row_count=20):
    for _ in range(200):
        COUNTERS["flood_batches"] += 1
        yield [Column("text", v.VARCHAR, ["x" * 50_000] * row_count)]


@table
def flood_of_large_batches(client):
    """Yields each batch only after the client has acknowledged the previous one, so that the sockets' buffers, whose size
    depends on the machine, hold no more than one."""
    for batch in flood(client, row_count=320):
        yield batch
        while client.unanswered:
            time.sleep(0.001)


@table
def counters(client):
    yield [Column(name, v.INT, [value]) for name, value in COUNTERS.items()]


@table
def handshake(client):
    message = client.handshake
    values = {entry.key: entry.value for entry in message.properties.properties}
    values["user_name"] = message.credentials.user_name
    for field, value in (*message.ListFields(), *message.client_infos.ListFields()):
        if isinstance(value, (int, str)):
            values[field.name] = str(value)
    values["unanswered"] = str(len(client.unanswered))
    yield [Column("name", v.VARCHAR, list(values)), Column("value", v.VARCHAR, list(values.values()))]


def _describe(column):
    type_ = next((known for known in TYPES if known.minor == column.type), Type(column.type, "ANY", 0))
    return ColumnInfo(column.name, type_, column.precision, column.scale)


def find(name, client):
    """Yields the batches of the table protocol.NAME, in the form that Database.query yields."""
    if name not in _TABLES:
        raise ValueError(f"There is no table protocol.{name}, only: " + ", ".join(_TABLES) + ".")
    for columns in _TABLES[name](client):
        yield list(map(_describe, columns)), columns
