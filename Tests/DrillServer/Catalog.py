"""What the server tells of itself and of what it has."""
import Messages
import Vectors as v
from Databases import CATALOG

_NUMBERS = [v.TINYINT, v.SMALLINT, v.INT, v.BIGINT, v.FLOAT4, v.FLOAT8]
_TEXTS = [v.VARCHAR, v.VAR16CHAR, v.FIXEDCHAR, v.FIXED16CHAR]
_DECIMALS = [7, 8, 9, 10, v.VARDECIMAL]

SERVER_META = dict(
    all_tables_selectable=True, catalog_at_start=True, catalog_separator=".", catalog_term="catalog",
    column_aliasing=True,
    convert=[Messages.Convert(**{"from": type_, "to": to}) for type_ in range(1, 44) for to in _TEXTS + _NUMBERS
             if to in _TEXTS or type_ in [*_TEXTS, *_NUMBERS, *_DECIMALS, v.BIT]],
    correlation_names=3, date_time_functions=["DATE", "TIME", "TIMESTAMP"], group_by=4,
    identifier_case=2, quoted_identifier_case=2, identifier_quote="`", like_escape_clause=True, null_collation=4,
    null_plus_non_null_equals_null=True,
    numeric_functions="ABS ACOS ASIN ATAN ATAN2 CEILING COS DEGREES EXP FLOOR LOG10 MOD PI POWER RADIANS ROUND SIGN "
                      "SIN SQRT TAN".split(),
    order_by=[1], outer_joins=[1, 2, 3, 4, 5, 6, 7], schema_term="schema", search_escape="\\", special_characters="",
    sql_keywords="GLOB ISNULL LIMIT NOTNULL OFFSET REGEXP REPLACE".split(),
    string_functions="CHAR LENGTH LTRIM REPLACE RTRIM SOUNDEX SUBSTRING".split(), subqueries=[1, 2, 3, 4],
    system_functions=["IFNULL"], table_term="table", unions=[1, 2])

# Request: answer, its message, table, columns that the filters are for, and columns that become the records' fields.
METADATA = {
    Messages.GET_CATALOGS: (Messages.CATALOGS, Messages.Catalogs, "CATALOGS", {"catalog": "CATALOG_NAME"}, {
        "name": "CATALOG_NAME", "description": "CATALOG_DESCRIPTION", "connect": "CATALOG_CONNECT"}),
    Messages.GET_SCHEMAS: (Messages.SCHEMAS, Messages.Schemas, "SCHEMATA", {
        "catalog": "CATALOG_NAME", "schema": "SCHEMA_NAME"}, {
        "catalog": "CATALOG_NAME", "name": "SCHEMA_NAME", "owner": "SCHEMA_OWNER", "type": "TYPE",
        "mutable": "IS_MUTABLE"}),
    Messages.GET_TABLES: (Messages.TABLES, Messages.Tables, "TABLES", {
        "catalog": "TABLE_CATALOG", "schema": "TABLE_SCHEMA", "table": "TABLE_NAME"}, {
        "catalog": "TABLE_CATALOG", "schema": "TABLE_SCHEMA", "name": "TABLE_NAME", "type": "TABLE_TYPE"}),
    Messages.GET_COLUMNS: (Messages.COLUMNS, Messages.Columns, "COLUMNS", {
        "catalog": "TABLE_CATALOG", "schema": "TABLE_SCHEMA", "table": "TABLE_NAME", "column": "COLUMN_NAME"}, {
        "catalog": "TABLE_CATALOG", "schema": "TABLE_SCHEMA", "table": "TABLE_NAME", "name": "COLUMN_NAME",
        "ordinal_position": "ORDINAL_POSITION", "default": "COLUMN_DEFAULT", "data_type": "DATA_TYPE",
        "char_max_length": "CHARACTER_MAXIMUM_LENGTH", "numeric_precision": "NUMERIC_PRECISION",
        "numeric_radix": "NUMERIC_PRECISION_RADIX", "numeric_scale": "NUMERIC_SCALE",
        "date_time_precision": "DATETIME_PRECISION", "interval_precision": "INTERVAL_PRECISION",
        "nullable": "IS_NULLABLE", "column_size": "COLUMN_SIZE"}),
}


def describe(columns, answer):
    """What a prepared query's columns are."""
    for column in columns:
        answer.columns.add(
            catalog=CATALOG if column.schema else "", schema=column.schema, table=column.table, name=column.name,
            label=column.name, data_type=column.type.name, nullable=True, precision=column.precision,
            scale=column.scale, signed=column.type.kind == "number", searchability=4, updatability=1,
            case_sensitivity=column.type.kind == "text")


def _get_size(column):
    if column["DATA_TYPE"] == "BOOLEAN":
        return 1
    sizes = ("NUMERIC_PRECISION", "CHARACTER_MAXIMUM_LENGTH", "DATETIME_PRECISION", "INTERVAL_PRECISION")
    return next((column[name] for name in sizes if column[name] is not None), None)


def fill(database, answer, request, table, filters, fields):
    """Adds the records that a metadata request asks for. What comes after it is a row of METADATA."""
    patterns = {column: (getattr(request, name).pattern, getattr(request, name).escape)
                for name, column in filters.items() if request.HasField(name)}
    for row in database.list(table, patterns, getattr(request, "types", None)):
        if table == "COLUMNS":
            row["IS_NULLABLE"] = row["IS_NULLABLE"] == "YES"
            row["COLUMN_SIZE"] = _get_size(row)
        answer.records.add(**{field: row[name] for field, name in fields.items() if row[name] is not None})
