"""Encodes columns as Drill's value vectors, the wire format of a record batch."""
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

# Types whose values are single numbers, with their type codes in the module `array`.
_NUMBERS = {
    TINYINT: "b", SMALLINT: "h", INT: "i", BIGINT: "q", UINT1: "B", UINT2: "H", UINT4: "I", UINT8: "Q",
    FLOAT4: "f", FLOAT8: "d", DATE: "q", TIMESTAMP: "q", TIME: "i", INTERVALYEAR: "i",
}
# Types whose values consist of several int32 fields, with the number of fields. The last field is padding.
_GROUPS = {INTERVALDAY: 3, INTERVAL: 4}
_TO_BYTES = {
    VARCHAR: str.encode,
    VAR16CHAR: lambda text: ("\ufeff" + text).encode("utf-16-be") if text else b"",
    VARBINARY: bytes,
    VARDECIMAL: lambda digits: digits.to_bytes(digits.bit_length() // 8 + 1, "big", signed=True),
}


@dataclass
class Column:
    """A column of a batch. NULL is None, dates and times are milliseconds, decimals are unscaled integers, and
    intervals are months or tuples of their fields. If a column has children, only these are encoded."""
    name: str
    type: int
    values: list = field(default_factory=list)
    mode: int = OPTIONAL
    precision: int = 0
    scale: int = 0
    children: list = field(default_factory=list)


def _encode_required(type_, values):
    """Returns the encoded offsets and the encoded values. The offsets are None for a fixed-width type."""
    if type_ == BIT:
        bits = "".join("1" if value else "0" for value in reversed(values))
        return None, int(bits or "0", 2).to_bytes((len(values) + 7) // 8, "little")
    if type_ in _NUMBERS:
        return None, array(_NUMBERS[type_], (value or 0 for value in values)).tobytes()
    if type_ in _GROUPS:
        zeros = (0,) * (_GROUPS[type_] - 1)
        return None, array("i", (part for value in values for part in (*(value or zeros), 0))).tobytes()
    to_bytes = _TO_BYTES.get(type_, str.encode)  # Clients skip all other types, so their content doesn't matter.
    buffers = [b"" if value is None else to_bytes(value) for value in values]
    offsets = array("I", itertools.accumulate(map(len, buffers), initial=0)) if buffers else b""
    return bytes(offsets), b"".join(buffers)


def _describe(name, type_, mode, count, length, column=None):
    described = Messages.Field(value_count=count, buffer_length=length)
    described.name.name = name
    described.type.minor_type, described.type.mode = type_, mode
    if column is not None and column.precision:
        described.type.precision, described.type.scale = column.precision, column.scale
    return described


def _encode_repeated(column):
    """Encodes a repeated column as an offset vector, followed by the elements of all its lists."""
    ends = list(itertools.accumulate(map(len, column.values), initial=0))
    elements, data = encode_column(Column("$data$", column.type, list(itertools.chain(*column.values)), REQUIRED))
    offsets, offset_data = encode_column(Column("$offsets$", UINT4, ends, REQUIRED))
    repeated = _describe(column.name, column.type, REPEATED, len(column.values), len(offset_data) + len(data))
    repeated.children.extend([offsets, elements])
    return repeated, offset_data + data


def _encode_parent(column):
    children, buffers = zip(*map(encode_column, column.children))
    parent = _describe(column.name, column.type, column.mode, len(column.values), sum(map(len, buffers)))
    parent.children.extend(children)
    return parent, b"".join(buffers)


def encode_column(column):
    """Returns the Field message that describes a column, and the column's raw data."""
    if column.children:
        return _encode_parent(column)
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
    """Returns the RecordBatch message that describes the columns, and their raw data."""
    fields, buffers = zip(*map(encode_column, columns))
    return Messages.RecordBatch(record_count=len(columns[0].values), fields=fields), b"".join(buffers)
