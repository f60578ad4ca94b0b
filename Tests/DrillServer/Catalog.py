"""Builds the responses to requests for server metadata, catalog metadata and prepared statements."""
import Messages
from Databases import CATALOG

# The conversions that Drill announces, as minor types: {sources: targets}.
_CONVERSIONS = {
    (1,): [1],
    (3,): [3, 4, 5, 6, 11, 16, 18, 19, 20, 21, 22, 23, 24, 25, 26, 31, 32, 43],
    (4, 5, 6, 29, 30, 31, 32): [3, 4, 5, 6, 11, 16, 18, 19, 21, 22, 23, 24, 25, 26, 31, 32, 43],
    (7,): [3, 4, 5, 6, 7, 11, 18, 19, 21, 22, 23, 24, 25, 26, 31, 32],
    (8,): [3, 4, 5, 6, 8, 11, 18, 19, 21, 22, 23, 24, 25, 26, 31, 32],
    (9,): [3, 4, 5, 6, 9, 11, 18, 19, 21, 22, 23, 24, 25, 26, 31, 32],
    (10,): [3, 4, 5, 6, 10, 11, 18, 19, 21, 22, 23, 24, 25, 26, 31, 32],
    (11, 18): [3, 4, 5, 6, 11, 18, 19, 21, 22, 23, 24, 25, 26, 31, 32],
    (12,): [12, 13, 15, 16, 17, 21, 22, 24, 25, 38, 39],
    (13,): [13, 15, 21, 22, 24, 25],
    (15, 16): [12, 13, 15, 16, 17, 21, 22, 24, 25, 26, 38, 39],
    (17, 38, 39): [17, 21, 22, 24, 25, 38, 39],
    (19,): [3, 4, 5, 6, 11, 19, 21, 22, 23, 24, 25, 26, 31, 32],
    (20,): [3, 4, 5, 6, 11, 18, 19, 20, 21, 22, 23, 24, 25, 26, 31, 32],
    (21, 22): [3, 4, 5, 6, 11, 12, 13, 15, 17, 18, 19, 20, 21, 22, 24, 25, 31, 32, 38, 39],
    (23,): [3, 4, 5, 6, 11, 12, 13, 15, 17, 21, 22, 23, 24, 25, 26, 31, 32, 38, 39],
    (24,): [3, 4, 5, 6, 11, 12, 13, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 31, 32, 38, 39],
    (25,): [3, 4, 5, 6, 11, 12, 13, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 31, 32, 38, 39],
    (26,): [3, 4, 5, 6, 11, 12, 13, 15, 16, 17, 20, 21, 22, 23, 24, 25, 26, 31, 32, 38, 39],
    (33,): [3, 4, 5, 6, 11, 18, 19, 21, 22, 23, 24, 25, 26, 31, 32, 33],
    (34,): [3, 4, 5, 6, 11, 18, 19, 21, 22, 23, 24, 25, 26, 31, 32, 34],
    (37,): [0, 1, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 29, 30, 31,
        32, 33, 34, 37, 38, 39, 40, 41, 42, 43, 44],
    (40,): [40],
    (42,): [42],
    (43,): [3, 4, 5, 6, 7, 8, 9, 10, 11, 18, 19, 21, 22, 23, 24, 25, 26, 31, 32, 33, 34, 43],
    (44,): [44],
}

# The server metadata of a real Drill server. A test checks that SQLGetInfo returns the same values with both servers.
SERVER_META = dict(
    all_tables_selectable=False, blob_included_in_max_row_size=True, catalog_at_start=True, catalog_separator=".",
    catalog_term="catalog", column_aliasing=True, correlation_names=3, date_time_literals=range(17), group_by=4,
    identifier_case=3, quoted_identifier_case=4, identifier_quote="`", like_escape_clause=True,
    max_catalog_name=1024, max_column_name=1024, max_cursor_name=1024, max_schema_name=1024, max_table_name=1024,
    max_user_name=1024, null_collation=3, null_plus_non_null_equals_null=True, order_by=[1, 2], outer_joins=[1, 2, 3],
    read_only=False, schema_term="schema", search_escape="\\", subqueries=[1, 2, 3, 5], table_term="table",
    unions=[1, 2], system_functions=["CONVERT", "DATABASE", "IFNULL", "USER"],
    convert=[Messages.Convert(**{"from": source, "to": target})
             for sources, targets in _CONVERSIONS.items() for source in sources for target in targets],
    date_time_functions="""
        CONVERT_TIMEZONE CURDATE CURTIME DAYNAME DAYOFMONTH DAYOFWEEK DAYOFYEAR HOUR MINUTE MONTH
        MONTHNAME NOW QUARTER SECOND TIMESTAMPADD TIMESTAMPDIFF TO_DATE TO_TIMESTAMP WEEK YEAR""".split(),
    numeric_functions="""
        ABS ACOS ASIN ATAN ATAN2 CBRT CEILING COS COT DEGREES EXP FLOOR LOG LOG10 MOD PI POWER RADIANS
        RAND ROUND SIGN SIN SQRT TAN TRUNCATE""".split(),
    string_functions="""
        ASCII CHAR CONCAT DIFFERENCE INSERT LCASE LEFT LENGTH LOCATE LTRIM REPEAT REPLACE RIGHT RTRIM
        SOUNDEX SPACE SUBSTRING UCASE""".split(),
    sql_keywords="""
        ABS ALLOW ARRAY ARRAY_MAX_CARDINALITY ASENSITIVE ASYMMETRIC ATOMIC BEGIN_FRAME BEGIN_PARTITION
        BIGINT BINARY BLOB BOOLEAN CALLED CARDINALITY CEIL CEILING CLASSIFIER CLOB COLLECT CORR COVAR_POP
        COVAR_SAMP CUBE CUME_DIST CURRENT_CATALOG CURRENT_DEFAULT_TRANSFORM_GROUP CURRENT_ROLE
        CURRENT_ROW CURRENT_SCHEMA CURRENT_TRANSFORM_GROUP_FOR_TYPE CYCLE DATETIME DEFINE DENSE_RANK
        DEREF DISALLOW DYNAMIC EACH ELEMENT EMPTY END-EXEC END_FRAME END_PARTITION EQUALS EVERY EXP
        EXPLAIN EXTEND FILTER FIRST_VALUE FLOOR FRAME_ROW FREE FRIDAY FUSION GROUPING GROUPS HOLD IMPORT
        INITIAL INTERSECTION JSON_ARRAY JSON_ARRAYAGG JSON_EXISTS JSON_OBJECT JSON_OBJECTAGG JSON_QUERY
        JSON_VALUE LAG LARGE LAST_VALUE LATERAL LEAD LIKE_REGEX LIMIT LN LOCALTIME LOCALTIMESTAMP MATCHES
        MATCH_NUMBER MATCH_RECOGNIZE MEASURES MEMBER MERGE METHOD MINUS MOD MODIFIES MONDAY MULTISET
        NCLOB NEW NONE NORMALIZE NTH_VALUE NTILE OCCURRENCES_REGEX OFFSET OLD OMIT ONE OVER OVERLAY
        PARTITION PATTERN PER PERCENT PERCENTILE_CONT PERCENTILE_DISC PERCENT_RANK PERIOD PERMUTE PORTION
        POSITION_REGEX POWER PRECEDES PREV QUALIFY RANGE RANK READS RECURSIVE REF REFERENCING REGR_AVGX
        REGR_AVGY REGR_COUNT REGR_INTERCEPT REGR_R2 REGR_SLOPE REGR_SXX REGR_SXY REGR_SYY RELEASE RESET
        RESULT ROLLUP ROW ROW_NUMBER RUNNING SATURDAY SAVEPOINT SCOPE SEARCH SEEK SENSITIVE SHOW SIMILAR
        SKIP SPECIFICTYPE SQRT START STATIC STDDEV_POP STDDEV_SAMP STREAM SUBMULTISET SUBSET
        SUBSTRING_REGEX SUCCEEDS SUNDAY SYMMETRIC SYSTEM SYSTEM_TIME TABLESAMPLE THURSDAY TINYINT
        TRANSLATE_REGEX TREAT TRIGGER TRIM_ARRAY TRUNCATE TUESDAY UESCAPE UNNEST UPSERT VALUE_OF
        VARBINARY VAR_POP VAR_SAMP VERSIONING WEDNESDAY WIDTH_BUCKET WINDOW WITHIN WITHOUT""".split(),
)

# Maps each metadata request type to a tuple: the response type, the response's message class, the table of
# INFORMATION_SCHEMA, {filter of the request: column} and {field of a record: column}.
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
        "interval_type": "INTERVAL_TYPE", "nullable": "IS_NULLABLE", "column_size": "COLUMN_SIZE"}),
}


def describe(columns, statement):
    """Adds the descriptions of a query's columns to a PreparedStatement message."""
    for column in columns:
        statement.columns.add(
            catalog=CATALOG if column.schema else "", schema=column.schema, table=column.table, name=column.name,
            label=column.name, data_type=column.type.name, nullable=True, precision=column.precision,
            scale=column.scale, signed=column.type.kind == "number", searchability=4, updatability=1,
            case_sensitivity=column.type.kind == "text")


def _get_size(column):
    sizes = {"BOOLEAN": 1, "DATE": 10, "TIME": 12, "TIMESTAMP": 23}
    if column["DATA_TYPE"] == "INTERVAL":  # The size includes the sign, the other fields and their separators.
        return min(column["INTERVAL_PRECISION"] + (5 if column["INTERVAL_TYPE"] == "YEAR TO MONTH" else 19), 2**31 - 1)
    return sizes.get(column["DATA_TYPE"]) or column["NUMERIC_PRECISION"] or column["CHARACTER_MAXIMUM_LENGTH"]


def fill(database, response, request, table, filters, fields):
    """Adds the records that match a metadata request to the response. The last three arguments come from METADATA."""
    patterns = {column: (getattr(request, name).pattern, getattr(request, name).escape)
                for name, column in filters.items() if request.HasField(name)}
    for row in database.list(table, patterns, getattr(request, "types", None)):
        if table == "COLUMNS":
            row["IS_NULLABLE"] = row["IS_NULLABLE"] == "YES"
            row["COLUMN_SIZE"] = _get_size(row)
        response.records.add(**{field: row[name] for field, name in fields.items() if row[name] is not None})
