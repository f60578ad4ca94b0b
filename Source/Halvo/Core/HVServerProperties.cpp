/*
 * Fills in a connection's answers to SQLGetInfo in layers, each of which may overwrite the one
 * before. First come the base class's defaults, then kDefaults for Drill, then what the server
 * reports, and last the adjustments that the settings ask for. The reported values come mostly
 * from kServerProperties, which pairs a property with a function that computes it from the
 * metadata. Most of these functions are templates that take a member of ServerInfo as an argument,
 * so a new property often needs just another row. They only read the metadata; SetServerProperties
 * and its Set helpers change the connection.
 */
#include "Halvo/Core/HVServerProperties.h"

#include <sql.h>
#include <sqlext.h>

#include <algorithm>
#include <cstdio>
#include <limits>
#include <span>

#include "Halvo/DataEngine/DrillTypes.h"

namespace Kovra::Halvo {
namespace {

using namespace DSI;
using Drill::ServerInfo;
using Support::AttributeData;

// Names only the narrow character types, so the defaults built from it promise no conversion to
// SQL_CVT_WCHAR or SQL_CVT_WVARCHAR.
constexpr std::uint32_t kToStrings = SQL_CVT_CHAR | SQL_CVT_VARCHAR;
// Serves twice: kDefaults adds SQL_FN_TSI_FRAC_SECOND to it, and SetNameAndVersion uses it alone
// for servers that can't add fractions of a second.
constexpr std::uint32_t kIntervalsWithoutFractions = SQL_FN_TSI_SECOND | SQL_FN_TSI_MINUTE | SQL_FN_TSI_HOUR |
                                                     SQL_FN_TSI_DAY | SQL_FN_TSI_MONTH | SQL_FN_TSI_YEAR;
// Reported for name lengths if nonZeroNameMaxLen is on. ODBC uses 0 for a limit that is absent or
// unknown, which an application might take for a buffer size.
constexpr std::uint16_t kNonZeroNameLength = 255;

// The defaults for Drill that differ from DSIConnection's. The table also lists the properties that an
// earlier connection may have changed and that kServerProperties doesn't cover, so that they are reset.
constexpr PropertyDefault kDefaults[] = {
    {DSI_CONN_CATALOG_USAGE, SQL_CU_DML_STATEMENTS | SQL_CU_PROCEDURE_INVOCATION | SQL_CU_TABLE_DEFINITION |
                                 SQL_CU_INDEX_DEFINITION | SQL_CU_PRIVILEGE_DEFINITION},
    {DSI_CONN_SCHEMA_USAGE, SQL_SU_DML_STATEMENTS | SQL_SU_TABLE_DEFINITION},
    {DSI_CONN_MAX_CONCURRENT_ACTIVITIES, 1},
    {DSI_CONN_MAX_ASYNC_CONCURRENT_STATEMENTS, 1},
    {DSI_CONN_IDENTIFIER_QUOTE_CHAR, u"`"},
    {DSI_CONN_SUBQUERIES, SQL_SQ_EXISTS | SQL_SQ_IN | SQL_SQ_CORRELATED_SUBQUERIES},
    {DSI_CONN_COLLATION_SEQ, u"UTF-8"},
    {DSI_CONN_CONVERT_FUNCTIONS, SQL_FN_CVT_CAST},
    {DSI_CONN_SQL92_VALUE_EXPRESSIONS, SQL_SVE_CASE | SQL_SVE_CAST | SQL_SVE_COALESCE | SQL_SVE_NULLIF},
    {DSI_CONN_NUMERIC_FUNCTIONS,
     SQL_FN_NUM_ABS | SQL_FN_NUM_ACOS | SQL_FN_NUM_ASIN | SQL_FN_NUM_ATAN | SQL_FN_NUM_COS | SQL_FN_NUM_EXP |
         SQL_FN_NUM_MOD | SQL_FN_NUM_SIGN | SQL_FN_NUM_SIN | SQL_FN_NUM_SQRT | SQL_FN_NUM_TAN |
         SQL_FN_NUM_PI | SQL_FN_NUM_DEGREES | SQL_FN_NUM_POWER | SQL_FN_NUM_RADIANS | SQL_FN_NUM_ROUND},
    {DSI_CONN_STRING_FUNCTIONS, SQL_FN_STR_CONCAT | SQL_FN_STR_LTRIM | SQL_FN_STR_LENGTH |
                                    SQL_FN_STR_LOCATE_2 | SQL_FN_STR_LCASE | SQL_FN_STR_RTRIM |
                                    SQL_FN_STR_SUBSTRING | SQL_FN_STR_UCASE | SQL_FN_STR_ASCII},
    {DSI_CONN_TIMEDATE_ADD_INTERVALS, kIntervalsWithoutFractions | SQL_FN_TSI_FRAC_SECOND},
    {DSI_CONN_TIMEDATE_DIFF_INTERVALS, 0},
    {DSI_CONN_TIMEDATE_FUNCTIONS, SQL_FN_TD_NOW},
    {DSI_CONN_SYSTEM_FUNCTIONS, SQL_FN_SYS_IFNULL},
    {DSI_CONN_SQL92_NUMERIC_VALUE_FUNCTIONS, SQL_SNVF_BIT_LENGTH | SQL_SNVF_CHAR_LENGTH | SQL_SNVF_EXTRACT |
                                                 SQL_SNVF_OCTET_LENGTH | SQL_SNVF_POSITION},
    {DSI_CONN_SQL92_STRING_FUNCTIONS, SQL_SSF_LOWER | SQL_SSF_UPPER | SQL_SSF_SUBSTRING | SQL_SSF_TRIM_BOTH |
                                          SQL_SSF_TRIM_LEADING | SQL_SSF_TRIM_TRAILING},
    {DSI_CONN_CONVERT_BIGINT, kToNumbers | kToStrings},
    {DSI_CONN_CONVERT_INTEGER, kToNumbers | kToStrings},
    {DSI_CONN_CONVERT_VARCHAR, kToNumbers | kToStrings | SQL_CVT_VARBINARY},
    {DSI_CONN_CONVERT_CHAR, kToNumbers | SQL_CVT_VARCHAR | SQL_CVT_VARBINARY},
    {DSI_CONN_CONVERT_DOUBLE, kToNumbers | kToStrings},
    {DSI_CONN_CONVERT_FLOAT, kToNumbers | kToStrings},
    {DSI_CONN_CONVERT_VARBINARY, kToNumbers | SQL_CVT_VARCHAR},
    {DSI_CONN_CONVERT_DATE, kToStrings | SQL_CVT_VARBINARY | SQL_CVT_DATE | SQL_CVT_TIMESTAMP},
    {DSI_CONN_CONVERT_TIME, kToStrings | SQL_CVT_VARBINARY | SQL_CVT_TIME},
    {DSI_CONN_CONVERT_TIMESTAMP,
     kToStrings | SQL_CVT_VARBINARY | SQL_CVT_DATE | SQL_CVT_TIME | SQL_CVT_TIMESTAMP},
    {DSI_CONN_CONVERT_BINARY, 0},
    {DSI_CONN_CONVERT_BIT, 0},
    {DSI_CONN_CONVERT_GUID, 0},
    {DSI_CONN_CONVERT_DECIMAL, 0},
    {DSI_CONN_CONVERT_INTERVAL_YEAR_MONTH, 0},
    {DSI_CONN_CONVERT_INTERVAL_DAY_TIME, 0},
    {DSI_CONN_CONVERT_LONGVARBINARY, 0},
    {DSI_CONN_CONVERT_LONGVARCHAR, 0},
    {DSI_CONN_CONVERT_NUMERIC, 0},
    {DSI_CONN_CONVERT_REAL, 0},
    {DSI_CONN_CONVERT_SMALLINT, 0},
    {DSI_CONN_CONVERT_TINYINT, 0},
    {DSI_CONN_CONVERT_WCHAR, 0},
    {DSI_CONN_CONVERT_WLONGVARCHAR, 0},
    {DSI_CONN_CONVERT_WVARCHAR, 0},
    {DSI_CONN_PARAM_ARRAY_ROW_COUNTS, 0},
    {DSI_CONN_PARAM_ARRAY_SELECTS, 0},
    {DSI_CONN_ALTER_DOMAIN, 0},
    {DSI_CONN_ALTER_TABLE, 0},
    {DSI_CONN_SQL92_GRANT, 0},
    {DSI_CONN_SQL92_REVOKE, 0},
    {DSI_CONN_DESCRIBE_PARAMETER, u"N"},
    {DSI_CONN_INSERT_STATEMENT, SQL_IS_INSERT_LITERALS | SQL_IS_INSERT_SEARCHED},
    {DSI_CONN_CREATE_VIEW, SQL_CV_CREATE_VIEW},
    {DSI_CONN_DROP_VIEW, SQL_DV_DROP_VIEW},
    {DSI_CONN_DATA_SOURCE_READ_ONLY, u"N"},
    {DSI_CONN_LIKE_ESCAPE_CLAUSE, u"N"},  // Drill supports ESCAPE, but not ODBC's {escape}
    {DSI_CONN_NULL_COLLATION, SQL_NC_HIGH},
    {DSI_CONN_OUTER_JOINS, u"F"},
    {DSI_CONN_OJ_CAPABILITIES,
     SQL_OJ_LEFT | SQL_OJ_RIGHT | SQL_OJ_FULL | SQL_OJ_NESTED | SQL_OJ_NOT_ORDERED | SQL_OJ_INNER},
    {DSI_CONN_SQL92_RELATIONAL_JOIN_OPERATORS,
     SQL_SRJO_FULL_OUTER_JOIN | SQL_SRJO_INNER_JOIN | SQL_SRJO_LEFT_OUTER_JOIN | SQL_SRJO_RIGHT_OUTER_JOIN},
    {DSI_CONN_SERVER_NAME, u""},
    {DSI_CONN_DBMS_NAME, u"Drill"},
    {DSI_CONN_DBMS_VER, u"00.00.0000"},
};

// ---- Properties that the server reports ----

// Maps the name of a scalar function, as the server lists it, to its SQLGetInfo bit. Drill lists some
// functions that it refuses in an {fn} escape, and some whose results differ from ODBC's. For example,
// DAYOFWEEK counts Monday as 1, and SECOND returns fractions, which a CAST to INTEGER rounds up to 60. Such
// functions have no row, and kDefaults omits them, too.
struct NamedBit {
  // Compared exactly, including case, with the name that the server lists.
  std::string_view name;
  // One SQL_FN_* bit. GetFunctions combines the bits of the matching rows with OR.
  std::uint32_t bit;
};

// CEILING, COT, FLOOR, LOG10 and RAND have a row here but no bit in kDefaults, so they are offered
// only if the server lists them.
constexpr NamedBit kNumericFunctions[] = {
    {"ABS", SQL_FN_NUM_ABS},     {"ACOS", SQL_FN_NUM_ACOS},       {"ASIN", SQL_FN_NUM_ASIN},
    {"ATAN", SQL_FN_NUM_ATAN},   {"CEILING", SQL_FN_NUM_CEILING}, {"COS", SQL_FN_NUM_COS},
    {"COT", SQL_FN_NUM_COT},     {"DEGREES", SQL_FN_NUM_DEGREES}, {"EXP", SQL_FN_NUM_EXP},
    {"FLOOR", SQL_FN_NUM_FLOOR}, {"LOG10", SQL_FN_NUM_LOG10},     {"MOD", SQL_FN_NUM_MOD},
    {"PI", SQL_FN_NUM_PI},       {"POWER", SQL_FN_NUM_POWER},     {"RADIANS", SQL_FN_NUM_RADIANS},
    {"RAND", SQL_FN_NUM_RAND},   {"ROUND", SQL_FN_NUM_ROUND},     {"SIGN", SQL_FN_NUM_SIGN},
    {"SIN", SQL_FN_NUM_SIN},     {"SQRT", SQL_FN_NUM_SQRT},       {"TAN", SQL_FN_NUM_TAN},
};
// LOCATE maps to the bit for the form with two arguments. SQL_FN_STR_LOCATE would also promise the
// optional start position. SetServerProperties may remove SUBSTRING and REPEAT again, depending on
// convertToCast.
constexpr NamedBit kStringFunctions[] = {
    {"ASCII", SQL_FN_STR_ASCII}, {"LENGTH", SQL_FN_STR_LENGTH}, {"CONCAT", SQL_FN_STR_CONCAT},
    {"LCASE", SQL_FN_STR_LCASE}, {"LEFT", SQL_FN_STR_LEFT},     {"LOCATE", SQL_FN_STR_LOCATE_2},
    {"LTRIM", SQL_FN_STR_LTRIM}, {"REPEAT", SQL_FN_STR_REPEAT}, {"REPLACE", SQL_FN_STR_REPLACE},
    {"RIGHT", SQL_FN_STR_RIGHT}, {"RTRIM", SQL_FN_STR_RTRIM},   {"SUBSTRING", SQL_FN_STR_SUBSTRING},
    {"UCASE", SQL_FN_STR_UCASE},
};
// Of these, kDefaults contains only NOW, so the other functions are offered only to applications
// whose server lists them.
constexpr NamedBit kTimeDateFunctions[] = {
    {"CURDATE", SQL_FN_TD_CURDATE},
    {"CURTIME", SQL_FN_TD_CURTIME},
    {"DAYOFMONTH", SQL_FN_TD_DAYOFMONTH},
    {"DAYOFYEAR", SQL_FN_TD_DAYOFYEAR},
    {"HOUR", SQL_FN_TD_HOUR},
    {"MINUTE", SQL_FN_TD_MINUTE},
    {"MONTH", SQL_FN_TD_MONTH},
    {"NOW", SQL_FN_TD_NOW},
    {"QUARTER", SQL_FN_TD_QUARTER},
    {"TIMESTAMPADD", SQL_FN_TD_TIMESTAMPADD},
    {"WEEK", SQL_FN_TD_WEEK},
    {"YEAR", SQL_FN_TD_YEAR},
};
// IFNULL is also the default, so the server's list can only confirm it or withdraw it.
constexpr NamedBit kSystemFunctions[] = {
    {"IFNULL", SQL_FN_SYS_IFNULL},
};

// Each of the following functions computes a property's value from the server's metadata. kServerProperties
// assigns them to the properties.

template <auto Text>
AttributeData GetText(const Drill::Metadata& server) {
  // `Text` is a member pointer fixed at compile time, which makes every instance a plain function
  // that fits ServerProperty::get. An empty string from the server is passed on as it is and
  // replaces the default.
  return AttributeData(Support::Utf8ToWString(server.getServerInfo().*Text));
}

// `Yes` and `No` can be swapped for a flag whose sense is the reverse of the property's. For
// example, if unrelatedOrderByColumns is true, ORDER BY may use columns outside the select list,
// so DSI_CONN_ORDER_BY_COLUMNS_IN_SELECT becomes "N".
template <bool ServerInfo::*Flag, char16_t Yes = u'Y', char16_t No = u'N'>
AttributeData GetYesNo(const Drill::Metadata& server) {
  return AttributeData(Support::kovra_wstring(std::u16string(1, server.getServerInfo().*Flag ? Yes : No)));
}

// Translates an enumeration or a bool of ServerInfo into an ODBC value, by using it as an index into
// `Values`. Returns `Fallback` if it is out of range.
template <auto Code, std::uint16_t Fallback, std::uint16_t... Values>
AttributeData GetCode(const Drill::Metadata& server) {
  // The order must follow the numeric values of the enumeration, because nothing else links the
  // two. For a bool, the first value stands for false and the second for true.
  static constexpr std::uint16_t kValues[] = {Values...};
  // The unsigned type turns a negative code into a huge index, so the single comparison below
  // covers both ends of the range.
  const auto code = static_cast<std::size_t>(server.getServerInfo().*Code);
  // For DSI_CONN_NULL_COLLATION, code 2 selects the third value, SQL_NC_HIGH, and code 4 is past
  // the end and gives the fallback, SQL_NC_LOW.
  return AttributeData(code < std::size(kValues) ? kValues[code] : Fallback);
}

// For properties that ODBC defines with 32 bits. The value needs no conversion, and a 0 keeps its
// meaning of no limit or an unknown one.
template <std::uint32_t ServerInfo::*Limit>
AttributeData GetLimit(const Drill::Metadata& server) {
  return AttributeData(server.getServerInfo().*Limit);
}
template <std::uint32_t ServerInfo::*Limit>
AttributeData GetShortLimit(const Drill::Metadata& server) {
  // ODBC defines these limits with 16 bits. A plain cast would turn 65536 into 0, which means "no
  // limit or unknown", so larger values are capped at 65535; 1024 stays 1024.
  return AttributeData(static_cast<std::uint16_t>(
      std::min<std::uint32_t>(server.getServerInfo().*Limit, std::numeric_limits<std::uint16_t>::max())));
}

// Converts a bit mask of ServerInfo to ODBC's, in which every bit is one position lower.
template <std::uint32_t ServerInfo::*Flags>
AttributeData GetFlags(const Drill::Metadata& server) {
  // Bit 0 of the server's mask has no counterpart and is shifted out, so 0x7 and 0x6 both become
  // 0x3.
  return AttributeData(server.getServerInfo().*Flags >> 1);
}

// `Functions` is a reference to one of the arrays above, so its length is known and std::end
// works. As a template argument, it needs static storage, which the tables have at namespace
// scope.
template <auto Names, const auto& Functions>
AttributeData GetFunctions(const Drill::Metadata& server) {
  std::uint32_t mask = 0;
  for (const std::string& name : server.getServerInfo().*Names) {
    // A name without a row, such as DAYOFWEEK, yields the end of the table and is skipped. This is
    // how functions that the driver must not offer are filtered out.
    const NamedBit* row = std::ranges::find(Functions, name, &NamedBit::name);
    if (row != std::end(Functions)) mask |= row->bit;
  }
  // Names listed twice do no harm, since OR sets a bit only once. An empty list gives 0, which
  // replaces the default instead of keeping it.
  return AttributeData(mask);
}

// Returns the SQL_CVT_* bits of the types to which the server can convert `source`.
std::uint32_t GetConversions(const Drill::Metadata& server, const DrillType& source) {
  std::uint32_t mask = 0;
  for (const DrillType& target : GetDrillTypes()) {
    // A type whose targetBit is 0 could add nothing to the mask, so the server isn't asked about
    // it. If several types share a bit, one supported conversion is enough to set it.
    const std::uint32_t bit = target.conversions.targetBit;
    if (bit != 0 && server.isConvertSupported(source.type, target.type)) mask |= bit;
  }
  // Corrects the server's answer for this source type. The false targets are removed before the
  // unreported ones are added, so a bit in both masks ends up set. For example, a mask of 0b0111
  // with falseTargets 0b0100 and unreportedTargets 0b1000 gives 0b1011.
  return (mask & ~source.conversions.falseTargets) | source.conversions.unreportedTargets;
}

AttributeData GetGroupBy(const Drill::Metadata& server) {
  // The property holds a single value, so support for COLLATE in GROUP BY hides what the server
  // says in groupBy. Otherwise, codes 2 and 3 both give SQL_GB_GROUP_BY_CONTAINS_SELECT, and codes
  // above 3 give SQL_GB_NOT_SUPPORTED.
  if (server.getServerInfo().collation == Drill::CollationSupport::GroupBy)
    return AttributeData(std::uint16_t{SQL_GB_COLLATE});
  // Drill's "unrelated" only means that the select list may omit grouped columns.
  return GetCode<&ServerInfo::groupBy, SQL_GB_NOT_SUPPORTED, SQL_GB_NOT_SUPPORTED,
                 SQL_GB_GROUP_BY_EQUALS_SELECT, SQL_GB_GROUP_BY_CONTAINS_SELECT,
                 SQL_GB_GROUP_BY_CONTAINS_SELECT>(server);
}

AttributeData GetKeywords(const Drill::Metadata& server) {
  // Drill reserves these words for its own statements and functions, but doesn't report them.
  std::string keywords =
      "ANALYZE,CALL,COMPUTE,CURRENT_PATH,DATABASES,ESTIMATE,FILES,IF,JAR,METADATA,PI,PROPERTIES,REFRESH,"
      "SAMPLE,SCHEMAS,SESSION_ID,STATISTICS,TABLES,USE";
  // The fixed list isn't empty, so putting a comma before each word never leaves one at the start.
  // Duplicates aren't removed: a word that is also in the fixed list appears twice.
  for (const std::string& word : server.getServerInfo().sqlKeywords) keywords += ',' + word;
  return AttributeData(Support::Utf8ToWString(keywords));
}

// The flags need a table because ODBC numbers them in another order, so the shift in GetFlags
// wouldn't do.
AttributeData GetSubqueries(const Drill::Metadata& server) {
  // kBits[i] is ODBC's equivalent of the flag 2 << i in ServerInfo::subqueries.
  static constexpr std::uint32_t kBits[] = {SQL_SQ_CORRELATED_SUBQUERIES, SQL_SQ_COMPARISON, SQL_SQ_EXISTS,
                                            SQL_SQ_IN, SQL_SQ_QUANTIFIED};
  std::uint32_t mask = SQL_SQ_IN;  // Drill supports IN, but doesn't report it
  for (std::size_t i = 0; i < std::size(kBits); ++i) {
    // With subqueries at 0x0A, the tests for 2 (i = 0) and 8 (i = 2) succeed, so the result is
    // SQL_SQ_CORRELATED_SUBQUERIES, SQL_SQ_EXISTS and the SQL_SQ_IN set above.
    if (server.getServerInfo().subqueries & (2u << i)) mask |= kBits[i];
  }
  return AttributeData(mask);
}

AttributeData GetDefaultIsolation(const Drill::Metadata& server) {
  // ODBC expects 0 from a data source without transactions. The cast selects the unsigned 32-bit
  // type, since the constant from the ODBC header is signed.
  return AttributeData(
      static_cast<std::uint32_t>(server.getServerInfo().transactions ? SQL_TXN_READ_UNCOMMITTED : 0));
}

// Links a property to the function that computes it. A plain function pointer is enough, as the
// functions keep no state, and it lets the table be a constant.
struct ServerProperty {
  std::int32_t id;
  AttributeData (*get)(const Drill::Metadata&);
};

// SetServerProperties walks this table twice: first to restore the base defaults, then, if the
// server describes itself, to compute the values. A property that is also in kDefaults, such as
// DSI_CONN_NULL_COLLATION, keeps Drill's default when the second pass doesn't run. A second row
// for the same property would overwrite the first.
constexpr ServerProperty kServerProperties[] = {
    {DSI_CONN_ACCESSIBLE_TABLES, GetYesNo<&ServerInfo::allTablesSelectable>},
    {DSI_CONN_CATALOG_LOCATION, GetCode<&ServerInfo::catalogAtStart, SQL_CL_START, SQL_CL_END, SQL_CL_START>},
    {DSI_CONN_CATALOG_NAME_SEPARATOR, GetText<&ServerInfo::catalogSeparator>},
    {DSI_CONN_CATALOG_TERM, GetText<&ServerInfo::catalogTerm>},
    {DSI_CONN_COLUMN_ALIAS, GetYesNo<&ServerInfo::columnAliasing>},
    {DSI_CONN_CONCAT_NULL_BEHAVIOR,
     GetCode<&ServerInfo::nullPlusNonNullIsNull, SQL_CB_NULL, SQL_CB_NON_NULL, SQL_CB_NULL>},
    {DSI_CONN_CORRELATION_NAME, GetCode<&ServerInfo::correlationNames, SQL_CN_ANY, SQL_CN_ANY, SQL_CN_NONE,
                                        SQL_CN_DIFFERENT, SQL_CN_ANY>},
    {DSI_CONN_DATA_SOURCE_READ_ONLY, GetYesNo<&ServerInfo::readOnly>},
    {DSI_CONN_DATETIME_LITERALS, GetFlags<&ServerInfo::dateTimeLiterals>},
    {DSI_CONN_GROUP_BY, GetGroupBy},
    // Drill claims to store identifiers in upper case, but keeps their case.
    {DSI_CONN_IDENTIFIER_CASE, GetCode<&ServerInfo::identifierCase, SQL_IC_MIXED, SQL_IC_LOWER, SQL_IC_MIXED,
                                       SQL_IC_MIXED, SQL_IC_SENSITIVE>},
    {DSI_CONN_KEYWORDS, GetKeywords},
    {DSI_CONN_MAX_BINARY_LITERAL_LEN, GetLimit<&ServerInfo::maxBinaryLiteralLength>},
    {DSI_CONN_MAX_CATALOG_NAME_LEN, GetShortLimit<&ServerInfo::maxCatalogNameLength>},
    {DSI_CONN_MAX_CHAR_LITERAL_LEN, GetLimit<&ServerInfo::maxCharLiteralLength>},
    {DSI_CONN_MAX_COLUMN_NAME_LEN, GetShortLimit<&ServerInfo::maxColumnNameLength>},
    {DSI_CONN_MAX_COLUMNS_IN_GROUP_BY, GetShortLimit<&ServerInfo::maxColumnsInGroupBy>},
    {DSI_CONN_MAX_COLUMNS_IN_ORDER_BY, GetShortLimit<&ServerInfo::maxColumnsInOrderBy>},
    {DSI_CONN_MAX_COLUMNS_IN_SELECT, GetShortLimit<&ServerInfo::maxColumnsInSelect>},
    {DSI_CONN_MAX_CURSOR_NAME_LEN, GetShortLimit<&ServerInfo::maxCursorNameLength>},
    {DSI_CONN_MAX_ASYNC_CONCURRENT_STATEMENTS, GetLimit<&ServerInfo::maxStatements>},
    {DSI_CONN_MAX_ROW_SIZE, GetLimit<&ServerInfo::maxRowSize>},
    {DSI_CONN_MAX_ROW_SIZE_INCLUDES_LONG, GetYesNo<&ServerInfo::rowSizeIncludesLongData>},
    {DSI_CONN_MAX_SCHEMA_NAME_LEN, GetShortLimit<&ServerInfo::maxSchemaNameLength>},
    {DSI_CONN_MAX_STATEMENT_LEN, GetLimit<&ServerInfo::maxStatementLength>},
    {DSI_CONN_MAX_TABLE_NAME_LEN, GetShortLimit<&ServerInfo::maxTableNameLength>},
    {DSI_CONN_MAX_TABLES_IN_SELECT, GetShortLimit<&ServerInfo::maxTablesInSelect>},
    {DSI_CONN_MAX_USER_NAME_LEN, GetShortLimit<&ServerInfo::maxUserNameLength>},
    {DSI_CONN_NULL_COLLATION,
     GetCode<&ServerInfo::nullCollation, SQL_NC_LOW, SQL_NC_START, SQL_NC_END, SQL_NC_HIGH, SQL_NC_LOW>},
    {DSI_CONN_NUMERIC_FUNCTIONS, GetFunctions<&ServerInfo::numericFunctions, kNumericFunctions>},
    {DSI_CONN_OJ_CAPABILITIES, GetFlags<&ServerInfo::outerJoins>},
    {DSI_CONN_ORDER_BY_COLUMNS_IN_SELECT, GetYesNo<&ServerInfo::unrelatedOrderByColumns, u'N', u'Y'>},
    {DSI_CONN_QUOTED_IDENTIFIER_CASE,
     GetCode<&ServerInfo::quotedIdentifierCase, SQL_IC_SENSITIVE, SQL_IC_LOWER, SQL_IC_MIXED, SQL_IC_UPPER>},
    {DSI_CONN_SCHEMA_TERM, GetText<&ServerInfo::schemaTerm>},
    {DSI_CONN_SEARCH_PATTERN_ESCAPE, GetText<&ServerInfo::searchEscape>},
    {DSI_CONN_SPECIAL_CHARACTERS, GetText<&ServerInfo::specialCharacters>},
    {DSI_CONN_STRING_FUNCTIONS, GetFunctions<&ServerInfo::stringFunctions, kStringFunctions>},
    {DSI_CONN_SUBQUERIES, GetSubqueries},
    {DSI_CONN_SYSTEM_FUNCTIONS, GetFunctions<&ServerInfo::systemFunctions, kSystemFunctions>},
    {DSI_CONN_TABLE_TERM, GetText<&ServerInfo::tableTerm>},
    {DSI_CONN_TIMEDATE_FUNCTIONS, GetFunctions<&ServerInfo::dateTimeFunctions, kTimeDateFunctions>},
    {DSI_CONN_TXN_CAPABLE, GetCode<&ServerInfo::transactions, SQL_TC_NONE, SQL_TC_NONE, SQL_TC_ALL>},
    {DSI_CONN_DEFAULT_TXN_ISOLATION, GetDefaultIsolation},
    {DSI_CONN_UNION, GetFlags<&ServerInfo::unions>},
};

void SetConversions(DSIConnection& connection, const Drill::Metadata& server) {
  for (const DrillType& type : GetDrillTypes()) {
    const UInt32Property property = type.conversions.sourceProperty;
    // A sourceProperty of zero marks a type that has no SQL_CONVERT_* property of its own, so
    // there is nothing to set for it.
    if (property != UInt32Property{})
      connection.SetProperty(property, AttributeData(GetConversions(server, type)));
  }
  // Must follow the loop, because it reads the mask for FLOAT that the loop may have replaced.
  // REAL gets the same targets as FLOAT, and itself as well.
  connection.Set(DSI_CONN_CONVERT_REAL, connection.Get(DSI_CONN_CONVERT_FLOAT) | std::uint32_t{SQL_CVT_REAL});
}

// Needs a client with metadata; SetServerProperties calls it only after HasServerMetadataSupport
// has returned true.
void SetNameAndVersion(DSIConnection& connection, const HalvoClient& client) {
  const ServerIdentity& server = client.GetServerIdentity();
  char version[40];
  // ODBC prescribes the form ##.##.####, so version 1.21.2 becomes "01.21.0002". The widths are
  // minimums: larger numbers aren't cut, and even three numbers of ten digits need only 33 bytes
  // with the terminator.
  std::snprintf(version, sizeof version, "%02u.%02u.%04u", server.majorVersion, server.minorVersion,
                server.patchVersion);
  connection.Set(DSI_CONN_SERVER_NAME, Support::Utf8ToWString(server.name));
  connection.Set(DSI_CONN_DBMS_VER, Support::Utf8ToWString(version));
  // Replaces the "Drill" from kDefaults, which is set again at the start of the next
  // SetServerProperties call.
  if (server.IsDremio()) connection.Set(DSI_CONN_DBMS_NAME, u"Dremio");

  const ServerInfo& info = client.GetMetadata()->getServerInfo();
  // For example, Drill 1.14 gets the shorter list, while 1.15 keeps the one from kDefaults, which
  // includes fractions.
  if (server.IsDremio() || (info.majorVersion <= 1 && info.minorVersion < 15)) {
    // These servers don't support SQL_TSI_FRAC_SECOND.
    connection.Set(DSI_CONN_TIMEDATE_ADD_INTERVALS, kIntervalsWithoutFractions);
  }
}

}  // namespace

void SetServerProperties(DSIConnection& connection, const HVConnectionSettings& settings,
                         const HalvoClient& client) {
  // The handle may have been connected to another server before.
  for (const ServerProperty& row : kServerProperties) connection.RestoreDefault(row.id);
  // Has to come after RestoreDefault, because some properties, such as DSI_CONN_NUMERIC_FUNCTIONS,
  // are in both tables and Drill's default must win.
  for (const PropertyDefault& row : kDefaults) connection.SetProperty(row.id, row.GetValue());
  // Comes from the settings alone, so it is the same whether or not the server describes itself.
  connection.Set(DSI_CONN_CURRENT_CATALOG, Support::Utf8ToWString(settings.catalog));
  // Queries fail with the wrong identifier quote, so it is taken from the server even if
  // GetMetadataWithQueries is on.
  if (const Drill::Metadata* server = client.GetMetadata())
    connection.SetProperty(DSI_CONN_IDENTIFIER_QUOTE_CHAR, GetText<&ServerInfo::identifierQuote>(*server));

  // Apart from the identifier quote, the reported values are used either as a whole or not at all.
  if (client.HasServerMetadataSupport()) {
    connection.GetDriverLog().Log(Support::LogLevel::Info, "Kovra::Halvo", "HVConnection",
                                  "SetServerProperties", "Server/Client support. Get properties from there.");
    SetNameAndVersion(connection, client);
    SetConversions(connection, *client.GetMetadata());
    // Overwrites the defaults set above. For example, DSI_CONN_DATA_SOURCE_READ_ONLY changes from
    // "N" to the server's own flag.
    for (const ServerProperty& row : kServerProperties)
      connection.SetProperty(row.id, row.get(*client.GetMetadata()));
  } else {
    connection.Set(DSI_CONN_DEFAULT_TXN_ISOLATION, 0);
    // Takes back the usage bits that kDefaults has just set. In ODBC, 0 means that catalogs aren't
    // supported, so applications don't qualify names with one.
    connection.Set(DSI_CONN_CATALOG_USAGE, 0);
  }

  if (!settings.convertToCast) {
    // Drill refuses {fn SUBSTRING(...)} of a VARCHAR(n), and truncates {fn REPEAT('-', 3)} to "-".
    constexpr std::uint32_t kNeedRewriting = SQL_FN_STR_SUBSTRING | SQL_FN_STR_REPEAT;
    // Edits the current value, so it must run after both sources of it: kDefaults contains
    // SUBSTRING, and the server's list can add REPEAT. The other bits stay as they are.
    connection.Set(DSI_CONN_STRING_FUNCTIONS, connection.Get(DSI_CONN_STRING_FUNCTIONS) & ~kNeedRewriting);
  }
  if (settings.nonZeroNameMaxLen) {
    // Runs after the server's limits are set and replaces them whatever they are, so a reported
    // 1024 becomes 255, too.
    for (const UInt16Property property : {DSI_CONN_MAX_CATALOG_NAME_LEN, DSI_CONN_MAX_SCHEMA_NAME_LEN,
                                          DSI_CONN_MAX_TABLE_NAME_LEN, DSI_CONN_MAX_COLUMN_NAME_LEN})
      connection.Set(property, kNonZeroNameLength);
  }
  // Comes after the server's value, so that it overrides the SQL_TC_NONE of a server without
  // transactions. The default isolation level isn't changed.
  if (settings.enableSimulatedTransactions) connection.Set(DSI_CONN_TXN_CAPABLE, SQL_TC_ALL);
}

}  // namespace Kovra::Halvo
