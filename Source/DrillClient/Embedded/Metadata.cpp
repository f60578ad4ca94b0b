/*
 * Answers metadata requests from the INFORMATION_SCHEMA of the embedded SQLite databases and
 * reports what the engine supports. Each list method builds a SELECT with numbered parameters,
 * pairs it with a function that turns a row into a record, and hands both to one shared routine
 * that borrows a connection, waits for the configured delay and collects the rows. The columns of
 * a SELECT, the indexes in its row function and the order of the bound patterns must therefore
 * change together.
 */
#include <sqlite3.h>

#include "DrillClient/Embedded/ColumnType.h"
#include "DrillClient/Embedded/Engine.h"

namespace Drill {
namespace {

// Turns NULL into an empty string for fields that must have a value; plain GetText keeps the
// difference.
std::string GetTextOrEmpty(const Statement& row, int column) { return GetText(row, column).value_or(""); }
std::optional<std::int32_t> GetNumber(const Statement& row, int column) {
  // sqlite3_column_int returns 0 for NULL, so without this check an absent precision would look
  // like a real 0.
  if (sqlite3_column_type(row.get(), column) == SQLITE_NULL) return std::nullopt;
  return sqlite3_column_int(row.get(), column);
}

// Returns a WHERE clause that matches each column against a LIKE pattern, which is bound as a parameter. As
// in Drill, the comparison of schema names is case-insensitive.
std::string WhereLike(std::initializer_list<std::string> columns) {
  // Parameters are numbered in column order, so callers must pass the patterns in that order.
  // CATALOG_NAME and SCHEMA_NAME give WHERE (CATALOG_NAME) LIKE (?1) ESCAPE '\' AND
  // lower(SCHEMA_NAME) LIKE lower(?2) ESCAPE '\'. The column names are inserted unquoted, so they
  // must be constants.
  std::string where;
  int parameter = 0;
  for (const std::string& column : columns) {
    // This also covers TABLE_SCHEMA. Other columns get plain parentheses, which keeps the rest of
    // the text identical.
    const std::string function = column.find("SCHEMA") == column.npos ? "(" : "lower(";
    where += where.empty() ? " WHERE " : " AND ";
    where += function + column + ") LIKE " + function + "?" + std::to_string(++parameter) + ") ESCAPE '\\'";
  }
  return where;
}

// Runs a query on INFORMATION_SCHEMA and converts each row to a record.
template <class Record>
std::vector<Record> ListRecords(Engine& engine, const StopSignal& stop, const std::string& sql,
                                const Parameters& parameters, Record (*makeRecord)(const Statement&)) {
  // The connection stays borrowed during the delay. It is declared before the statement so that
  // the statement is destroyed first.
  const auto connection = engine.connect(stop);
  stop.sleep(engine.getOptions().delay);
  std::vector<Record> records;
  const Statement rows = connection->prepare(sql, parameters);
  while (connection->step(rows)) records.push_back(makeRecord(rows));
  return records;
}

bool IsText(MinorType type) {
  return type == MinorType::VARCHAR || type == MinorType::FIXEDCHAR || type == MinorType::VAR16CHAR ||
         type == MinorType::FIXED16CHAR;
}

// The range from TINYINT to BIGINT relies on the order of the enumerators.
bool IsBinaryNumber(MinorType type) {
  return (type >= MinorType::TINYINT && type <= MinorType::BIGINT) || type == MinorType::FLOAT4 ||
         type == MinorType::FLOAT8;
}

}  // namespace

// Only the name and version come from the options; the rest has to match SQLite and the code here.
// For example, searchEscape is the character in WhereLike's ESCAPE clause, and NullCollation::Low
// reflects that SQLite sorts NULL before other values.
ServerInfo DescribeEngine(const EmbeddedOptions& options) {
  return {
      .serverName = options.serverName,
      .majorVersion = options.majorVersion,
      .minorVersion = options.minorVersion,
      .patchVersion = options.patchVersion,
      .allTablesSelectable = true,
      .catalogAtStart = true,
      .catalogSeparator = ".",
      .catalogTerm = "catalog",
      .columnAliasing = true,
      .nullPlusNonNullIsNull = true,
      .correlationNames = CorrelationNames::Any,
      .groupBy = GroupBySupport::Unrelated,
      .identifierQuote = "`",
      .sqlKeywords = {"GLOB", "ISNULL", "LIMIT", "NOTNULL", "OFFSET", "REGEXP", "REPLACE"},
      .likeEscapeClause = true,
      .nullCollation = NullCollation::Low,
      .numericFunctions = {"ABS", "ACOS", "ASIN", "ATAN", "CEILING", "COS", "DEGREES", "EXP", "FLOOR",
                           "LOG10", "MOD", "PI", "POWER", "RADIANS", "ROUND", "SIGN", "SIN", "SQRT", "TAN"},
      .stringFunctions = {"LENGTH", "LTRIM", "REPLACE", "RTRIM", "SUBSTRING"},
      .systemFunctions = {"IFNULL"},
      .dateTimeFunctions = {},
      .unrelatedOrderByColumns = true,
      .schemaTerm = "schema",
      .searchEscape = "\\",
      .specialCharacters = "",
      .tableTerm = "table",
      .subqueries = Subqueries::kCorrelated | Subqueries::kComparison | Subqueries::kExists | Subqueries::kIn,
      .outerJoins = OuterJoins::kAll,
      .unions = kUnion | kUnionAll,
  };
}

// Only the conversions for which SQLite's CAST gives the right result count as supported.
bool Engine::isConvertSupported(MinorType from, MinorType to) const {
  // Every type converts to text. A binary number can come from text, another number, a decimal or
  // BIT, so VARCHAR to INT is supported, but a date to INT isn't.
  const bool isDecimal =
      (from >= MinorType::DECIMAL9 && from <= MinorType::DECIMAL38SPARSE) || from == MinorType::VARDECIMAL;
  return IsText(to) || (IsBinaryNumber(to) &&
                        (IsText(from) || IsBinaryNumber(from) || isDecimal || from == MinorType::BIT));
}

std::vector<meta::CatalogMetadata> Engine::listCatalogs(const NamePatterns& names, const StopSignal& stop) {
  const std::string sql =
      "SELECT CATALOG_NAME, CATALOG_DESCRIPTION, CATALOG_CONNECT FROM INFORMATION_SCHEMA.CATALOGS" +
      WhereLike({"CATALOG_NAME"});
  // ListRecords takes a plain function pointer, so this lambda can't capture anything, and the
  // call has to name the record type because it can't be deduced from a lambda.
  const auto makeRecord = [](const Statement& row) -> meta::CatalogMetadata {
    return {GetTextOrEmpty(row, 0), GetText(row, 1), GetText(row, 2)};
  };
  return ListRecords<meta::CatalogMetadata>(*this, stop, sql, {names.catalog}, makeRecord);
}

std::vector<meta::SchemaMetadata> Engine::listSchemas(const NamePatterns& names, const StopSignal& stop) {
  const std::string sql =
      "SELECT CATALOG_NAME, SCHEMA_NAME, SCHEMA_OWNER, TYPE, IS_MUTABLE FROM INFORMATION_SCHEMA.SCHEMATA" +
      WhereLike({"CATALOG_NAME", "SCHEMA_NAME"}) + " ORDER BY SCHEMA_NAME";
  const auto makeRecord = [](const Statement& row) -> meta::SchemaMetadata {
    return {GetTextOrEmpty(row, 0), GetTextOrEmpty(row, 1), GetText(row, 2), GetText(row, 3),
            GetText(row, 4)};
  };
  return ListRecords<meta::SchemaMetadata>(*this, stop, sql, {names.catalog, names.schema}, makeRecord);
}

std::vector<meta::TableMetadata> Engine::listTables(const NamePatterns& names, const TableTypes& types,
                                                    const StopSignal& stop) {
  std::string sql =
      "SELECT TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, TABLE_TYPE FROM INFORMATION_SCHEMA.\"TABLES\"" +
      WhereLike({"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME"});
  // Without a list there is no filter. The leading '' lets each type follow a comma and keeps the
  // SQL valid for an empty list. The types TABLE and VIEW give IN ('', 'TABLE', 'VIEW'). The AND
  // continues the WHERE that WhereLike has started.
  if (types) {
    sql += " AND TABLE_TYPE IN (''";
    for (const std::string& type : *types) sql += ", " + Quote(type, '\'');
    sql += ")";
  }
  sql += " ORDER BY TABLE_TYPE, TABLE_SCHEMA, TABLE_NAME";
  const auto makeRecord = [](const Statement& row) -> meta::TableMetadata {
    return {GetTextOrEmpty(row, 0), GetTextOrEmpty(row, 1), GetTextOrEmpty(row, 2), GetText(row, 3)};
  };
  return ListRecords<meta::TableMetadata>(*this, stop, sql, {names.catalog, names.schema, names.table},
                                          makeRecord);
}

std::vector<meta::ColumnMetadata> Engine::listColumns(const NamePatterns& names, const StopSignal& stop) {
  const std::string sql =
      "SELECT TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, COLUMN_NAME, DATA_TYPE, COLUMN_DEFAULT, IS_NULLABLE, "
      "ORDINAL_POSITION, CHARACTER_MAXIMUM_LENGTH, NUMERIC_PRECISION, NUMERIC_PRECISION_RADIX, "
      "NUMERIC_SCALE, "
      "INTERVAL_PRECISION FROM INFORMATION_SCHEMA.COLUMNS" +
      WhereLike({"TABLE_CATALOG", "TABLE_SCHEMA", "TABLE_NAME", "COLUMN_NAME"}) +
      " ORDER BY TABLE_SCHEMA, TABLE_NAME, ORDINAL_POSITION";
  const auto makeRecord = [](const Statement& row) {
    meta::ColumnMetadata column;
    column.catalogName = GetTextOrEmpty(row, 0);
    column.schemaName = GetTextOrEmpty(row, 1);
    column.tableName = GetTextOrEmpty(row, 2);
    column.columnName = GetTextOrEmpty(row, 3);
    column.dataType = GetText(row, 4);
    column.defaultValue = GetText(row, 5);
    // Only the exact text YES counts; NULL or another spelling means not nullable.
    column.isNullable = GetTextOrEmpty(row, 6) == "YES";
    column.ordinalPosition = GetNumber(row, 7);
    column.charMaxLength = GetNumber(row, 8);
    column.numericPrecision = GetNumber(row, 9);
    column.numericRadix = GetNumber(row, 10);
    column.numericScale = GetNumber(row, 11);
    column.intervalPrecision = GetNumber(row, 12);
    // Numeric precision takes priority over character length, and presence decides, so a stored 0
    // counts too. If both are NULL, the size known for the declared type is used; for an unknown
    // type the size stays empty.
    column.columnSize = column.numericPrecision ? column.numericPrecision : column.charMaxLength;
    if (const MinorTypeInfo* type = ParseDeclaredType(*column.dataType).info;
        type != nullptr && !column.columnSize)
      column.columnSize = type->columnSize;
    return column;
  };
  return ListRecords<meta::ColumnMetadata>(
      *this, stop, sql, {names.catalog, names.schema, names.table, names.column}, makeRecord);
}

}  // namespace Drill
