#pragma once

#include <sql.h>
#include <sqlext.h>

#include <map>
#include <string_view>
#include <vector>

#include "PrivateConfiguration.h"

// The valid and invalid arguments from which the fuzz tests choose.
namespace Kovra::Misuse {

// In both lists of statements, the first kValidQueries entries return rows with several columns.
inline constexpr int kValidQueries = 3;
inline constexpr std::string_view kSampleQueries[] = {
    "SELECT a.* FROM sample.types a, sample.types b, sample.types c",
    "SELECT * FROM sample.types ORDER BY id DESC",
    "WITH RECURSIVE t(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM t WHERE n < 999) SELECT * FROM t, "
    "sample.types",
    "SELECT * FROM sample.types WHERE id > 100",
    "CREATE TABLE work.misuse(n INTEGER)",
    "INSERT INTO work.misuse VALUES (1)",
    "DROP TABLE work.misuse",
    "SHOW TABLES",
    "SELECT missing FROM nowhere",
    "SELECT 1; -- it's",
    "/* open",
    "",
};
inline constexpr std::string_view kRealServerQueries[] = {
    "SELECT * FROM cp.`employee.json`",
    "SELECT CAST(birth_date AS DATE), CAST(hire_date AS TIMESTAMP), CAST(salary AS DECIMAL(20, 2)), "
    "CAST(store_id AS INT), CAST(salary AS FLOAT), store_id > 5, CONVERT_TO(full_name, 'UTF8'), "
    "TIME '10:20:30.5', INTERVAL '1-2' YEAR TO MONTH, INTERVAL '3' DAY FROM cp.`employee.json`",
    "SELECT split(full_name, ' '), CAST(NULL AS INT), 'é🌍', salary FROM cp.`employee.json`",
    "SELECT * FROM cp.`employee.json` WHERE employee_id < 0",
    "CREATE TEMPORARY TABLE misuse AS SELECT 1 AS n",
    "SELECT * FROM misuse",
    "DROP TABLE misuse",
    "SHOW SCHEMAS",
    "SELECT missing FROM nowhere",
    "SELECT 1; -- it's",
    "/* open",
    "",
};
inline const auto& kQueries = IsRealServer() ? kRealServerQueries : kSampleQueries;

// The first kValidConnectionStrings entries of the list connect successfully.
inline constexpr int kValidConnectionStrings = 4;
inline constexpr std::string_view kConnectionStrings[] = {
    "DSN=Drill Sample",
    "DSN=Drill Sample;AdvancedProperties={EnableSimulatedTransactions=1}",
    "DSN=Drill Sample;AdvancedProperties={rowsPerBatch=1;failAfterBatches=2}",
    "DSN=Drill Sample;AdvancedProperties={rowsPerBatch=7;delayMs=1}",
    "DSN=Drill Sample;AdvancedProperties={connectStatus=4}",
    "DSN=nowhere",
    "ConnectionType=Direct;Host=embedded",
    "={;}=;;{{{",
    "",
};

inline constexpr std::string_view kNames[] = {"Drill Sample", "sample", "%", "SQL_CUR1", "é🌍", "\xff", ""};

// clang-format off

// Fragments from which random SQL statements are assembled.
inline constexpr std::string_view kWords[] = {
    "SELECT ", "* ", "FROM ", "sample.types ", "1 ", "id ", "AS n ", "LIMIT 3 ", "UNION ALL ", "DRILL.",
    "SHOW ", "WITH t AS ", "DESCRIBE ", "EXPLAIN PLAN FOR ", "é", "\xff", "`", "\"", "'", "(", ")", "{", "}",
    "/*", "*/", "--", "\n", ";", "?"};

// Keys and values that are appended to connection strings at random.
inline constexpr std::string_view kSettings[] = {
    "AuthenticationType", "CastAnyToVarchar", "CastIntervalToVarchar", "ConvertToCast", "CustomServerVersion",
    "DefaultDecimalScale", "ExceptionBufferSize", "FallbackAPIPrepare", "ForceErrorTruncation",
    "GetMetadataWithQueries", "LOCALE", "MaxNameLen", "NumberOfPrefetchBuffers", "QueryTimeout",
    "RemoveQryCatalog", "SSL", "Schema", "StringColumnLength", "TimestampTZDisplayTimezone", "UID"};
inline constexpr std::string_view kValues[] = {
    "0", "1", "-1", "3", "100", "99999999999999999999", "x", "", "{a;b}", "../.."};

// The kind of value that an attribute or descriptor field takes.
enum class Kind {
  Plain,       // a number
  Size,  // a number that must not exceed the size of the application's buffers
  Text,
  Buffer,
  Offset,  // a pointer to a binding offset
  Descriptor,  // a descriptor handle
};
// Identifiers of attributes, fields, types or options, grouped by the kind of value that they take.
using Identifiers = std::map<Kind, std::vector<int>>;

// The lists below also contain identifiers that ODBC doesn't define: 203, 204, 16385 and 16386 are the
// driver's own, and 12345 and the option 7 are invalid.
inline const Identifiers kAttributes = {
    {Kind::Plain,
     {SQL_ATTR_MAX_ROWS, SQL_ATTR_MAX_LENGTH, SQL_ATTR_QUERY_TIMEOUT, SQL_ATTR_RETRIEVE_DATA,
      SQL_ATTR_CURSOR_TYPE, SQL_ATTR_ASYNC_ENABLE, SQL_ATTR_ROW_NUMBER, SQL_ATTR_METADATA_ID, SQL_ATTR_AUTOCOMMIT,
      SQL_ATTR_RESET_CONNECTION, 12345}},
    {Kind::Size,
     {SQL_ATTR_ROW_ARRAY_SIZE, SQL_ATTR_ROW_BIND_TYPE, SQL_ROWSET_SIZE, SQL_ATTR_PARAMSET_SIZE,
      SQL_ATTR_PARAM_BIND_TYPE}},
    {Kind::Text, {SQL_ATTR_CURRENT_CATALOG, SQL_ATTR_TRANSLATE_LIB}},
    {Kind::Buffer,
     {SQL_ATTR_ROW_STATUS_PTR, SQL_ATTR_ROWS_FETCHED_PTR, SQL_ATTR_ROW_OPERATION_PTR,
      SQL_ATTR_PARAM_STATUS_PTR, SQL_ATTR_PARAMS_PROCESSED_PTR, SQL_ATTR_PARAM_OPERATION_PTR}},
    {Kind::Offset, {SQL_ATTR_ROW_BIND_OFFSET_PTR, SQL_ATTR_PARAM_BIND_OFFSET_PTR}},
    {Kind::Descriptor, {SQL_ATTR_APP_ROW_DESC, SQL_ATTR_APP_PARAM_DESC, SQL_ATTR_IMP_ROW_DESC}}};

inline const Identifiers kEnvironmentAttributes = {
    {Kind::Plain, {SQL_ATTR_ODBC_VERSION, SQL_ATTR_CONNECTION_POOLING, SQL_ATTR_OUTPUT_NTS}},
    {Kind::Text, {203, 204}}};

inline const Identifiers kFields = {
    {Kind::Plain,
     {SQL_DESC_COUNT, SQL_DESC_TYPE, SQL_DESC_CONCISE_TYPE, SQL_DESC_DATETIME_INTERVAL_CODE, SQL_DESC_SCALE,
      SQL_DESC_NULLABLE, 16385, 16386}},
    {Kind::Size,
     {SQL_DESC_ARRAY_SIZE, SQL_DESC_BIND_TYPE, SQL_DESC_LENGTH, SQL_DESC_OCTET_LENGTH, SQL_DESC_PRECISION,
      SQL_DESC_DATETIME_INTERVAL_PRECISION}},
    {Kind::Text, {SQL_DESC_NAME, SQL_DESC_TABLE_NAME}},
    {Kind::Buffer,
     {SQL_DESC_DATA_PTR, SQL_DESC_INDICATOR_PTR, SQL_DESC_OCTET_LENGTH_PTR, SQL_DESC_ARRAY_STATUS_PTR,
      SQL_DESC_ROWS_PROCESSED_PTR}},
    {Kind::Offset, {SQL_DESC_BIND_OFFSET_PTR}}};

inline const Identifiers kTypes = {
    {Kind::Plain,
     {SQL_C_CHAR, SQL_C_WCHAR, SQL_C_BINARY, SQL_C_DEFAULT, SQL_C_SLONG, SQL_C_ULONG, SQL_C_SSHORT,
      SQL_C_STINYINT, SQL_C_BIT, SQL_C_SBIGINT, SQL_C_FLOAT, SQL_C_DOUBLE, SQL_C_NUMERIC, SQL_C_GUID,
      SQL_C_TYPE_DATE, SQL_C_TYPE_TIME, SQL_C_TIMESTAMP, SQL_C_INTERVAL_YEAR, SQL_C_INTERVAL_DAY_TO_SECOND,
      SQL_ARD_TYPE, SQL_INTERVAL, 12345}}};

// clang-format on

inline const Identifiers kCompletions = {{Kind::Plain, {SQL_DRIVER_NOPROMPT, SQL_DRIVER_COMPLETE, 7}}};
inline const Identifiers kOrientations = {
    {Kind::Plain, {SQL_FETCH_NEXT, SQL_FETCH_NEXT, SQL_FETCH_PRIOR, 7}}};
inline const Identifiers kOptions = {{Kind::Plain, {SQL_CLOSE, SQL_UNBIND, SQL_RESET_PARAMS, SQL_DROP, 7}}};

// The binding offsets to which attributes and fields of Kind::Offset point.
inline constexpr SQLLEN kOffsets[] = {0, 8, 3, 64, -8};

}  // namespace Kovra::Misuse
