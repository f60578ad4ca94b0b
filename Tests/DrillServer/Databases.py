"""Serves a folder of SQLite databases as Drill schemas: each file NAME.db is the schema NAME."""
import ctypes
import itertools
import re
from dataclasses import dataclass
from datetime import date, datetime, time
from pathlib import Path

import apsw

import Vectors
from Vectors import Column

CATALOG = "DRILL"

_DAY = 86_400_000  # milliseconds
_INT32_MAX = 2**31 - 1


def _to_digits(value, scale):
    whole, _, fraction = str(value).partition(".")
    return int(whole + fraction.ljust(scale, "0"))


def _to_milliseconds(text):
    when = time.fromisoformat(text)
    return ((when.hour * 60 + when.minute) * 60 + when.second) * 1000 + when.microsecond // 1000


def to_timestamp(text):
    when = datetime.fromisoformat(text)
    return (when.toordinal() - date(1970, 1, 1).toordinal()) * _DAY + _to_milliseconds(text[11:] or "00:00")


def _split_interval(text):
    """Returns the leading fields of an interval string, and its time part in milliseconds. Every number has the sign
    of the interval."""
    sign = -1 if text.startswith("-") else 1
    days, _, rest = text.removeprefix("-").partition(" ")
    return [sign * int(part) for part in days.split("-")], sign * _to_milliseconds(rest or "00:00")


def _to_months(text):
    (years, months), _ = _split_interval(text)
    return max(-_INT32_MAX, min(_INT32_MAX, years * 12 + months))  # The protocol sends the months as an int32.


def _to_day_interval(text):
    (days,), milliseconds = _split_interval(text)
    return days, milliseconds


def _to_interval(text):
    (years, months, days), milliseconds = _split_interval(text)
    return years * 12 + months, days, milliseconds


@dataclass
class Type:
    """Describes a column type: Drill's minor type, its SQL name and its default size."""
    minor: int
    name: str
    size: int
    kind: str = ""
    convert: object = None  # converts a value from SQLite into the form that Vectors.Column holds


TYPES = [
    Type(Vectors.BIT, "BOOLEAN", 1),
    Type(Vectors.TINYINT, "TINYINT", 3, "number"),
    Type(Vectors.SMALLINT, "SMALLINT", 5, "number"),
    Type(Vectors.INT, "INTEGER", 10, "number"),
    Type(Vectors.BIGINT, "BIGINT", 19, "number"),
    Type(Vectors.FLOAT4, "FLOAT", 7, "number"),
    Type(Vectors.FLOAT8, "DOUBLE", 15, "number"),
    Type(Vectors.VARDECIMAL, "DECIMAL", 38, "number"),
    Type(Vectors.DATE, "DATE", 10, "time", to_timestamp),
    Type(Vectors.TIME, "TIME", 12, "time", _to_milliseconds),
    Type(Vectors.TIMESTAMP, "TIMESTAMP", 23, "time", to_timestamp),
    Type(Vectors.TIMETZ, "TIME WITH TIME ZONE", 23, "time"),
    Type(Vectors.TIMESTAMPTZ, "TIMESTAMP WITH TIME ZONE", 23, "time"),
    Type(Vectors.INTERVALYEAR, "INTERVAL YEAR TO MONTH", 9, "interval", _to_months),
    Type(Vectors.INTERVALDAY, "INTERVAL DAY TO SECOND", 9, "interval", _to_day_interval),
    Type(Vectors.INTERVAL, "INTERVAL", 9, "interval", _to_interval),
    Type(Vectors.VARCHAR, "CHARACTER VARYING", 65535, "text", str),
    Type(Vectors.VAR16CHAR, "NATIONAL CHARACTER VARYING", 65535, "text", str),
    Type(Vectors.VARBINARY, "BINARY VARYING", 65535, "binary"),
]
_BY_NAME = {type_.name: type_ for type_ in TYPES}

# Other type names are mapped by substring, following SQLite's rules for type affinity.
_AFFINITIES = {"INT": "BIGINT", "CHAR": "CHARACTER VARYING", "CLOB": "CHARACTER VARYING", "TEXT": "CHARACTER VARYING",
               "BLOB": "BINARY VARYING", "REAL": "DOUBLE", "FLOA": "DOUBLE", "DOUB": "DOUBLE"}


def parse_type(declaration):
    """Returns the Type, precision and scale of a declaration such as "DECIMAL TEXT(38,10)". The Type is None if it must
    be inferred from the values."""
    name, _, numbers = (declaration or "").upper().partition("(")
    # The suffix TEXT only keeps SQLite from converting a string to a number.
    name = name.strip().removesuffix(" TEXT")
    type_ = _BY_NAME.get(name)
    if type_ is None:
        return next((_BY_NAME[type_] for part, type_ in _AFFINITIES.items() if part in name), None), 0, 0
    if not numbers:
        return type_, *((38, 10) if type_.name == "DECIMAL" else (0, 0))
    precision, _, scale = numbers.rstrip(") ").partition(",")
    return type_, int(precision), int(scale or 0)


_BITS = {"TINYINT": 8, "SMALLINT": 16, "INTEGER": 32, "BIGINT": 64, "FLOAT": 24, "DOUBLE": 53}


def _describe_type(type_, precision, scale):
    """Returns DATA_TYPE, INTERVAL_TYPE and the six sizes of a row of INFORMATION_SCHEMA.COLUMNS."""
    length = time_precision = interval_precision = digits = numeric_scale = radix = interval_type = None
    name, kind = (type_.name, type_.kind) if type_ else ("ANY", "")
    if kind in ("text", "binary"):
        length = precision or type_.size
    elif kind == "time":
        time_precision = 0 if name == "DATE" else 3
    elif kind == "interval":
        name, _, interval_type = name.partition(" ")
        interval_precision = precision or type_.size
    elif name in _BITS:
        digits, numeric_scale, radix = _BITS[name], 0 if "INT" in name else None, 2
    elif kind == "number":
        digits, numeric_scale, radix = precision, scale, 10
    return name, interval_type or None, (length, time_precision, interval_precision, digits, numeric_scale, radix)


_INFORMATION_SCHEMA = """
CREATE TABLE INFORMATION_SCHEMA.CATALOGS(CATALOG_NAME TEXT, CATALOG_DESCRIPTION TEXT, CATALOG_CONNECT TEXT);
CREATE TABLE INFORMATION_SCHEMA.SCHEMATA(CATALOG_NAME TEXT, SCHEMA_NAME TEXT, SCHEMA_OWNER TEXT, TYPE TEXT,
  IS_MUTABLE TEXT);
CREATE TABLE INFORMATION_SCHEMA."TABLES"(TABLE_CATALOG TEXT, TABLE_SCHEMA TEXT, TABLE_NAME TEXT, TABLE_TYPE TEXT);
CREATE TABLE INFORMATION_SCHEMA.COLUMNS(TABLE_CATALOG TEXT, TABLE_SCHEMA TEXT, TABLE_NAME TEXT, COLUMN_NAME TEXT,
  DATA_TYPE TEXT, CHARACTER_MAXIMUM_LENGTH INTEGER, DATETIME_PRECISION INTEGER, INTERVAL_PRECISION INTEGER,
  NUMERIC_PRECISION INTEGER, NUMERIC_SCALE INTEGER, NUMERIC_PRECISION_RADIX INTEGER, IS_NULLABLE TEXT,
  ORDINAL_POSITION INTEGER, COLUMN_DEFAULT TEXT, INTERVAL_TYPE TEXT);
"""
_FILL_TABLES = """
INSERT INTO INFORMATION_SCHEMA.CATALOGS VALUES('DRILL', 'The databases of a data folder', '');
INSERT INTO INFORMATION_SCHEMA."TABLES"
  SELECT 'DRILL', schema, name, CASE WHEN schema = 'information_schema' THEN 'SYSTEM TABLE' ELSE upper(type) END
  FROM pragma_table_list WHERE type IN ('table', 'view') AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'
    AND schema NOT IN ('main', 'temp');
"""

_sqlite = ctypes.CDLL("libsqlite3.so.0")  # the same library that apsw uses
for _name in ("name", "decltype", "database_name", "table_name"):
    getattr(_sqlite, "sqlite3_column_" + _name).restype = ctypes.c_char_p
_sqlite.sqlite3_errmsg.restype = ctypes.c_char_p


@dataclass
class ColumnInfo:
    name: str
    type: Type  # None until it has been inferred from the values
    precision: int = 0
    scale: int = 0
    schema: str = ""
    table: str = ""


def _to_vector(column, values):
    convert = column.type.convert
    if column.type.minor == Vectors.VARDECIMAL:
        def convert(value): return _to_digits(value, column.scale)
    if convert:
        values = [None if value is None else convert(value) for value in values]
    return Column(column.name, column.type.minor, values, precision=column.precision, scale=column.scale)


def _translate(sql):
    """Removes ODBC's escapes, which Drill understands and SQLite doesn't. Like Drill, refuses a semicolon."""
    def replace(token):
        if token[0] == ";":
            raise ValueError('Encountered ";"')
        return " " if token["escape"] else token[0]
    return re.sub(r"""'[^']*'|`[^`]*`|"[^"]*"|--[^\n]*|/\*.*?\*/|;|(?P<escape>\{\s*(?:fn|d|ts?)\b|\})""", replace, sql,
                  flags=re.IGNORECASE | re.DOTALL)


class Database:
    """Opens all schemas for one request. Any thread may use the object, but only one at a time."""

    def __init__(self, folder, current_schema, is_stopped):
        files = {path.stem: path for path in sorted(Path(folder).glob("*.db"))}
        self.schemas = ["information_schema", *files]
        self._current_schema = current_schema
        self._connection = apsw.Connection(":memory:")
        self._connection.setbusytimeout(5000)
        self._connection.config(apsw.SQLITE_DBCONFIG_DQS_DML, 0)
        self._connection.setprogresshandler(is_stopped, 10_000)
        # A name without a schema is looked up in the order of attachment.
        for name in sorted(files, key=lambda name: (name != current_schema, name)):
            try:
                self._run("ATTACH ? AS ?", (str(files[name]), name))
            except apsw.NotADBError as error:
                raise ValueError(f"{files[name]}: file is not a database") from error
        self._run("ATTACH ':memory:' AS information_schema")
        self._connection.limit(apsw.SQLITE_LIMIT_ATTACHED, 0)  # Other users of the machine must not open more files.
        self._run("PRAGMA case_sensitive_like = ON")
        self.reads_information_schema = False

    def require_schema(self, name):
        """Returns the schema's name as its file spells it. Raises ValueError if there is no such schema."""
        for schema in self.schemas:
            if schema.lower() == name.lower():
                return schema
        raise ValueError(f"There is no schema {name}, only: " + ", ".join(self.schemas) + ".")

    def close(self):
        self._connection.close(True)

    def _run(self, sql, values=()):
        return list(self._connection.cursor().execute(sql, values))

    def fill_information_schema(self):
        self._run(_INFORMATION_SCHEMA)
        self._run(_FILL_TABLES)
        for name in self.schemas:
            is_mutable = name != "information_schema" and not self._connection.readonly(name)
            self._run("INSERT INTO INFORMATION_SCHEMA.SCHEMATA VALUES('DRILL', ?, 'anonymous', 'embedded', ?)",
                      (name, "YES" if is_mutable else "NO"))
        for schema, table in self._run('SELECT TABLE_SCHEMA, TABLE_NAME FROM INFORMATION_SCHEMA."TABLES"'):
            columns = self._run("SELECT name, type, iif(\"notnull\", 'NO', 'YES'), cid + 1, dflt_value "
                                "FROM pragma_table_xinfo(?, ?) WHERE hidden <> 1", (table, schema))
            for column, declaration, nullable, position, default in columns:
                type_, precision, scale = parse_type(declaration)
                name, interval_type, sizes = _describe_type(type_, precision, scale)
                self._run("INSERT INTO INFORMATION_SCHEMA.COLUMNS VALUES(" + ", ".join("?" * 15) + ")",
                          (CATALOG, schema, table, column, name, *sizes, nullable, position, default, interval_type))
        self.reads_information_schema = True

    def list(self, table, filters, types=None):
        """Returns the rows of an INFORMATION_SCHEMA table that match `filters`, which is {column: (pattern,
        escape)}."""
        self.fill_information_schema()
        conditions, values = ["TRUE"], []
        for column, (pattern, escape) in filters.items():
            is_schema = "SCHEMA" in column  # Drill matches only schema names case-insensitively.
            conditions.append(f"lower({column}) LIKE lower(?) ESCAPE ?" if is_schema else f"{column} LIKE ? ESCAPE ?")
            values += [pattern, escape or "\\"]
        if types:
            conditions.append("TABLE_TYPE IN (" + ", ".join("?" * len(types)) + ")")
            values += types
        cursor = self._connection.cursor()
        sql = f'SELECT * FROM INFORMATION_SCHEMA."{table}" WHERE ' + " AND ".join(conditions)
        return [{name: value for (name, _), value in zip(cursor.getdescription(), row)}
                for row in cursor.execute(sql, values)]

    def describe(self, sql):
        """Returns the columns of a query, or an empty list for any other statement."""
        if re.search("INFORMATION_SCHEMA", sql, re.IGNORECASE) and not self.reads_information_schema:
            self.fill_information_schema()
        pointer = ctypes.c_void_p(self._connection.sqlite3pointer())
        statement = ctypes.c_void_p()
        if _sqlite.sqlite3_prepare_v2(pointer, sql.encode(), -1, ctypes.byref(statement), None) != 0:
            raise ValueError(_sqlite.sqlite3_errmsg(pointer).decode())
        try:
            if _sqlite.sqlite3_bind_parameter_count(statement) != 0:
                raise ValueError("Drill takes no parameters.")
            columns = []
            for i in range(_sqlite.sqlite3_column_count(statement)):
                name, declaration, schema, table = (
                    (getattr(_sqlite, "sqlite3_column_" + fact)(statement, i) or b"").decode()
                    for fact in ("name", "decltype", "database_name", "table_name"))
                columns.append(ColumnInfo(name, *parse_type(declaration), schema, table))
            return columns
        finally:
            _sqlite.sqlite3_finalize(statement)

    def _infer_type(self, values):
        """Infers the type of an undeclared column from its first non-NULL value. A column of numbers is DOUBLE if any
        of them is a float."""
        values = [value for value in values if value is not None]
        if not values or isinstance(values[0], str):
            return _BY_NAME["CHARACTER VARYING"]
        if isinstance(values[0], bytes):
            return _BY_NAME["BINARY VARYING"]
        if any(isinstance(value, float) for value in values):
            return _BY_NAME["DOUBLE"]
        return _BY_NAME["INTEGER" if self.reads_information_schema else "BIGINT"]

    def _execute_update(self, sql):
        """Runs a statement that isn't a query. Returns a query for the result that Drill would send."""
        create = re.match(r"(\s*CREATE\s+(TABLE|VIEW)\s+(?:IF\s+NOT\s+EXISTS\s+)?)((?:`[^`]*`|[\w.])+)(.*)", sql,
                          re.IGNORECASE | re.DOTALL)
        if create:
            command, kind, name, definition = create.groups()
            if "." not in re.sub("`[^`]*`", "", name):  # SQLite would create it in the temporary in-memory database.
                if not self._current_schema:
                    raise ValueError("Root schema is immutable. Select a schema using 'USE schema' command.")
                name = f"`{self.require_schema(self._current_schema)}`.{name}"
            sql = command + name + definition
        self._run(sql)
        if create and kind.upper() == "TABLE" and re.match(r"\s*AS\b", definition, re.IGNORECASE):
            return f"SELECT '0_0' AS Fragment, COUNT(*) AS `Number of records written` FROM {name}"
        return "SELECT TRUE AS ok, 'Done.' AS summary"

    def query(self, sql, rows_per_batch):
        """Yields the batches of a statement's result, each as a list of ColumnInfos and a list of Vectors.Columns.
        There is always a first batch, even if it has no rows."""
        sql = _translate(sql)
        if explained := re.match(r"\s*EXPLAIN\s+PLAN\s+(?:WITHOUT\s+IMPLEMENTATION\s+)?FOR\b", sql, re.IGNORECASE):
            self.describe(sql[explained.end():])
            sql = "SELECT 'A plan' AS text, '{}' AS json"
        # The types of expressions are inferred from rows, so LIMIT 0 is removed here and the rows are dropped below.
        without_limit = re.sub(r"\s+LIMIT\s+0\s*$", "", sql, flags=re.IGNORECASE)
        only_columns = without_limit != sql
        if not self.describe(without_limit):
            without_limit, only_columns = self._execute_update(sql), False
        columns = self.describe(without_limit)
        if without_limit.startswith("SELECT TRUE AS ok"):
            columns[0].type = _BY_NAME["BOOLEAN"]
        for column in columns:
            if re.search(r":\d+$", column.name):  # SQLite appends ":N" to a duplicate column name of a subquery.
                raise ValueError(f"Column '{column.name.rpartition(':')[0]}' is ambiguous")
        rows = iter(())
        if not only_columns or any(column.type is None for column in columns):
            rows = self._connection.cursor().execute(without_limit)
        for number in itertools.count():
            batch = list(itertools.islice(rows, min(rows_per_batch, 4096 if number else 256)))
            if number and not batch:
                return
            values = list(zip(*batch)) or [()] * len(columns)
            for column, column_values in zip(columns, values):
                column.type = column.type or self._infer_type(column_values)
            if only_columns:
                values = [()] * len(columns)
            yield columns, list(map(_to_vector, columns, values))
            if only_columns:
                return
