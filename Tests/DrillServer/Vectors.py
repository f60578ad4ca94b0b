"""How a Drill server puts the columns of a batch into bytes."""
import itertools
from array import array
from dataclasses import dataclass, field

import Messages

MAP, TINYINT, SMALLINT, INT, BIGINT, DECIMAL18 = 1, 3, 4, 5, 6, 8
DATE, TIME, TIMETZ, TIMESTAMPTZ, TIMESTAMP, INTERVAL, FLOAT4, FLOAT8, BIT = 12, 13, 14, 15, 16, 17, 18, 19, 20
FIXEDCHAR, FIXED16CHAR, VARCHAR, VAR16CHAR, VARBINARY = 21, 22, 24, 25, 26
UINT1, UINT2, UINT4, UINT8 = 29, 30, 31, 32
INTERVALYEAR, INTERVALDAY, LIST, UNION, VARDECIMAL, DICT = 38, 39, 40, 42, 43, 44
OPTIONAL, REQUIRED, REPEATED = 0, 1, 2

# Types whose values are one number each, by the letters of `array`.
_NUMBERS = {
    TINYINT: "b", SMALLINT: "h", INT: "i", BIGINT: "q", UINT1: "B", UINT2: "H", UINT4: "I", UINT8: "Q",
    FLOAT4: "f", FLOAT8: "d", DATE: "q", TIMESTAMP: "q", TIME: "i", INTERVALYEAR: "i",
}
# Types of several int32 each, the last of them unused.
_GROUPS = {INTERVALDAY: 3, INTERVAL: 4}
_TO_BYTES = {
    VARCHAR: str.encode,
    VAR16CHAR: lambda text: ("\ufeff" + text).encode("utf-16-be") if text else b"",
    VARBINARY: bytes,
    VARDECIMAL: lambda digits: digits.to_bytes(digits.bit_length() // 8 + 1, "big", signed=True),
}


@dataclass
class Column:
    """Values of one type, None for NULL. Dates and times are numbers of milliseconds, decimals their digits as a whole
    number, intervals tuples of their parts."""
    name: str
    type: int
    values: list = field(default_factory=list)
    mode: int = OPTIONAL
    precision: int = 0
    scale: int = 0


def _encode_required(type_, values):
    """The bytes, and for types of variable width the offsets before them."""
    if type_ == BIT:
        bits = "".join("1" if value else "0" for value in reversed(values))
        return None, int(bits or "0", 2).to_bytes((len(values) + 7) // 8, "little")
    if type_ in _NUMBERS:
        return None, array(_NUMBERS[type_], (value or 0 for value in values)).tobytes()
    if type_ in _GROUPS:
        nothing = (0,) * (_GROUPS[type_] - 1)
        return None, array("i", (part for value in values for part in (*(value or nothing), 0))).tobytes()
    to_bytes = _TO_BYTES.get(type_, str.encode)  # clients skip other types, whatever they hold
    pieces = [b"" if value is None else to_bytes(value) for value in values]
    offsets = array("I", itertools.accumulate(map(len, pieces), initial=0)) if pieces else b""
    return bytes(offsets), b"".join(pieces)


def _describe(name, type_, mode, count, length, column=None):
    described = Messages.Field(value_count=count, buffer_length=length)
    described.name.name = name
    described.type.minor_type, described.type.mode = type_, mode
    if column is not None and column.precision:
        described.type.precision, described.type.scale = column.precision, column.scale
    return described


def _encode_repeated(column):
    """Of each value the place where it begins, then all their parts."""
    ends = list(itertools.accumulate(map(len, column.values), initial=0))
    parts, data = encode_column(Column("$data$", column.type, list(itertools.chain(*column.values)), REQUIRED))
    offsets, places = encode_column(Column("$offsets$", UINT4, ends, REQUIRED))
    repeated = _describe(column.name, column.type, REPEATED, len(column.values), len(places) + len(data))
    repeated.children.extend([offsets, parts])
    return repeated, places + data


def encode_column(column):
    if column.mode == REPEATED:
        return _encode_repeated(column)
    count = len(column.values)
    offsets, data = _encode_required(column.type, column.values)
    required = _describe(column.name, column.type, REQUIRED, count, len(offsets or b"") + len(data), column)
    if offsets is not None:
        required.children.append(_describe("$offsets$", UINT4, REQUIRED, len(offsets) // 4, len(offsets)))
        required.var_byte_length = len(data)
        data = offsets + data
    if column.mode == REQUIRED:
        return required, data
    present = bytes(value is not None for value in column.values)
    optional = _describe(column.name, column.type, OPTIONAL, count, count + len(data), column)
    optional.children.extend([_describe("$bits$", UINT1, REQUIRED, count, count), required])
    return optional, present + data


def encode_batch(columns):
    """The description of a batch of columns, and its raw data."""
    fields, pieces = zip(*map(encode_column, columns))
    return Messages.RecordBatch(record_count=len(columns[0].values), fields=fields), b"".join(pieces)
