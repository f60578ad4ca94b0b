"""Results that no database gives."""
from Databases import ColumnInfo, TYPES, Type
from Vectors import VARCHAR, Column


def _handshake(hello):
    said = {one.key: one.value for one in hello.properties.properties}
    said["user_name"] = hello.credentials.user_name
    for field, value in (*hello.ListFields(), *hello.client_infos.ListFields()):
        if isinstance(value, (int, str)):
            said[field.name] = str(value)
    yield [Column("name", VARCHAR, list(said)), Column("value", VARCHAR, list(said.values()))]


_TABLES = {"handshake": _handshake}


def _describe(column):
    type_ = next((one for one in TYPES if one.minor == column.type), Type(column.type, "ANY", 0))
    return ColumnInfo(column.name, type_, column.precision, column.scale)


def find(name, hello):
    """Batches as Database.query makes them."""
    for columns in _TABLES[name](hello):
        yield list(map(_describe, columns)), columns
