/*
 * Supplies what connections to different data sources share: properties, checks of connection
 * settings, and defaults that refuse dialogs and transactions. Properties start from a constant
 * table, over which the driver's own values are laid, both at construction and on Reset. The
 * Verify methods collect missing settings in a response map instead of throwing, so one pass can
 * report them all; GetRequiredSetting throws for a missing key. The data source name and the
 * locale are kept outside the properties, and Reset itself does not touch them.
 */
#include "DSI/Client/DSIConnection.h"

#include <sqlext.h>

#include <algorithm>
#include <array>

#include "DSI/Core/DSIException.h"
#include "DSI/Core/IDriver.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/Tools/Trace.h"

using Kovra::Support::AttributeData;
using Kovra::Support::kovra_wstring;

namespace Kovra::DSI {
namespace {

// Returns a bitmask with the given flag and all lower ones set.
constexpr std::uint32_t AllFlagsUpTo(std::uint32_t flag) { return 2 * flag - 1; }

// Groups of target types for the SQL_CONVERT_* information types.
constexpr std::uint32_t kCharacterTypes = SQL_CVT_CHAR | SQL_CVT_VARCHAR | SQL_CVT_LONGVARCHAR |
                                          SQL_CVT_WCHAR | SQL_CVT_WVARCHAR | SQL_CVT_WLONGVARCHAR;
// The rows for dates, times, GUIDs and intervals name SQL_CVT_BINARY and SQL_CVT_VARBINARY singly
// instead of using this group, because they leave out SQL_CVT_LONGVARBINARY.
constexpr std::uint32_t kBinaryTypes = SQL_CVT_BINARY | SQL_CVT_VARBINARY | SQL_CVT_LONGVARBINARY;
// SQL_CVT_BIT is not in this group, because the rows differ in it: integers can be converted to a
// bit, through kNumberTargets, but NUMERIC and DECIMAL cannot.
constexpr std::uint32_t kExactNumericTypes =
    SQL_CVT_NUMERIC | SQL_CVT_DECIMAL | SQL_CVT_TINYINT | SQL_CVT_SMALLINT | SQL_CVT_INTEGER | SQL_CVT_BIGINT;
constexpr std::uint32_t kApproximateTypes = SQL_CVT_FLOAT | SQL_CVT_REAL | SQL_CVT_DOUBLE;
// Used for numbers and long character types as the source. The rows of the two interval types name
// only their own flag, so neither kind of interval converts to the other.
constexpr std::uint32_t kIntervalTypes = SQL_CVT_INTERVAL_YEAR_MONTH | SQL_CVT_INTERVAL_DAY_TIME;
// The types to which integers and floating-point numbers can be converted.
constexpr std::uint32_t kNumberTargets = kCharacterTypes | kExactNumericTypes | kApproximateTypes |
                                         kIntervalTypes | SQL_CVT_BINARY | SQL_CVT_VARBINARY | SQL_CVT_BIT;

// The default results of SQLGetInfo and SQLGetConnectAttr. They describe a read-only data source that has
// catalogs and schemas, but no procedures or transactions. The table has one row for each connection
// property, sorted by id.
constexpr PropertyDefault kConnectionDefaults[] = {
    {DSI_CONN_ACCESSIBLE_PROCEDURES, u"Y"},
    {DSI_CONN_ACCESSIBLE_TABLES, u"Y"},
    {DSI_CONN_RESERVED_3, 0},
    {DSI_CONN_AGGREGATE_FUNCTIONS,
     SQL_AF_AVG | SQL_AF_COUNT | SQL_AF_MAX | SQL_AF_MIN | SQL_AF_SUM | SQL_AF_DISTINCT | SQL_AF_ALL},
    {DSI_CONN_ALTER_DOMAIN, SQL_AD_CONSTRAINT_NAME_DEFINITION},
    {DSI_CONN_ALTER_TABLE, SQL_AT_SET_COLUMN_DEFAULT},
    {DSI_CONN_BOOKMARK_PERSISTENCE, 0},
    {DSI_CONN_CATALOG_LOCATION, SQL_CL_START},
    {DSI_CONN_CATALOG_NAME, u"Y"},
    {DSI_CONN_CATALOG_NAME_SEPARATOR, u"."},
    {DSI_CONN_CATALOG_TERM, u"catalog"},
    {DSI_CONN_CATALOG_USAGE, SQL_CU_DML_STATEMENTS | SQL_CU_PROCEDURE_INVOCATION | SQL_CU_TABLE_DEFINITION |
                                 SQL_CU_INDEX_DEFINITION | SQL_CU_PRIVILEGE_DEFINITION},
    {DSI_CONN_COLLATION_SEQ, u""},
    {DSI_CONN_COLUMN_ALIAS, u"Y"},
    {DSI_CONN_CONCAT_NULL_BEHAVIOR, SQL_CB_NULL},
    {DSI_CONN_ACCESS_MODE, SQL_MODE_READ_WRITE},
    {DSI_CONN_ANSI_APP, 0},
    {DSI_CONN_AUTO_IPD, SQL_TRUE},
    {DSI_CONN_AUTOCOMMIT, SQL_AUTOCOMMIT_ON},
    {DSI_CONN_CONNECTION_DEAD, SQL_CD_FALSE},
    {DSI_CONN_CONNECTION_TIMEOUT, 0},
    {DSI_CONN_CURRENT_CATALOG, u""},
    {DSI_CONN_LOGIN_TIMEOUT, 0},
    {DSI_CONN_PACKET_SIZE, 4096},
    {DSI_CONN_QUIET_MODE, 0},
    {DSI_CONN_TXN_ISOLATION, SQL_TXN_READ_UNCOMMITTED},
    {DSI_CONN_CONVERT_FUNCTIONS, SQL_FN_CVT_CONVERT | SQL_FN_CVT_CAST},
    {DSI_CONN_CORRELATION_NAME, SQL_CN_ANY},
    {DSI_CONN_CREATE_ASSERTION, 0},
    {DSI_CONN_CREATE_CHARACTER_SET, 0},
    {DSI_CONN_CREATE_COLLATION, 0},
    {DSI_CONN_CREATE_DOMAIN, 0},
    {DSI_CONN_CREATE_SCHEMA, 0},
    {DSI_CONN_CREATE_TABLE, 0},
    {DSI_CONN_CREATE_TRANSLATION, 0},
    {DSI_CONN_CREATE_VIEW, 0},
    {DSI_CONN_CURSOR_COMMIT_BEHAVIOR, SQL_CB_CLOSE},
    {DSI_CONN_CURSOR_ROLLBACK_BEHAVIOR, SQL_CB_CLOSE},
    {DSI_CONN_CURSOR_SENSITIVITY, SQL_UNSPECIFIED},
    {DSI_CONN_DATA_SOURCE_READ_ONLY, u"Y"},
    {DSI_CONN_DBMS_NAME, u"TEXT"},
    {DSI_CONN_DBMS_VER, u"00.00.0000"},
    {DSI_CONN_DATETIME_LITERALS, AllFlagsUpTo(SQL_DL_SQL92_INTERVAL_MINUTE_TO_SECOND)},
    {DSI_CONN_DDL_INDEX, 0},
    {DSI_CONN_DEFAULT_TXN_ISOLATION, SQL_TXN_READ_UNCOMMITTED},
    {DSI_CONN_DESCRIBE_PARAMETER, u"Y"},
    {DSI_CONN_DROP_ASSERTION, 0},
    {DSI_CONN_DROP_CHARACTER_SET, 0},
    {DSI_CONN_DROP_COLLATION, 0},
    {DSI_CONN_DROP_DOMAIN, 0},
    {DSI_CONN_DROP_SCHEMA, 0},
    {DSI_CONN_DROP_TABLE, 0},
    {DSI_CONN_DROP_TRANSLATION, 0},
    {DSI_CONN_DROP_VIEW, 0},
    {DSI_CONN_EXPRESSIONS_IN_ORDERBY, u"Y"},
    {DSI_CONN_GROUP_BY, SQL_GB_GROUP_BY_CONTAINS_SELECT},
    {DSI_CONN_IDENTIFIER_CASE, SQL_IC_MIXED},
    {DSI_CONN_IDENTIFIER_QUOTE_CHAR, u"\""},
    {DSI_CONN_INDEX_KEYWORDS, SQL_IK_NONE},
    {DSI_CONN_INSERT_STATEMENT, SQL_IS_INSERT_LITERALS | SQL_IS_INSERT_SEARCHED | SQL_IS_SELECT_INTO},
    {DSI_CONN_INTEGRITY, u"N"},
    {DSI_CONN_KEYWORDS, u""},
    {DSI_CONN_LIKE_ESCAPE_CLAUSE, u"Y"},
    {DSI_CONN_MAX_ASYNC_CONCURRENT_STATEMENTS, 0},
    {DSI_CONN_MAX_BINARY_LITERAL_LEN, 0},
    {DSI_CONN_MAX_CATALOG_NAME_LEN, 0},
    {DSI_CONN_MAX_CHAR_LITERAL_LEN, 0},
    {DSI_CONN_MAX_COLUMN_NAME_LEN, 0},
    {DSI_CONN_MAX_COLUMNS_IN_GROUP_BY, 0},
    {DSI_CONN_MAX_COLUMNS_IN_INDEX, 0},
    {DSI_CONN_MAX_COLUMNS_IN_ORDER_BY, 0},
    {DSI_CONN_MAX_COLUMNS_IN_SELECT, 0},
    {DSI_CONN_MAX_COLUMNS_IN_TABLE, 0},
    {DSI_CONN_MAX_CONCURRENT_ACTIVITIES, 0},
    {DSI_CONN_MAX_CURSOR_NAME_LEN, 0},
    {DSI_CONN_MAX_IDENTIFIER_LEN, 255},
    {DSI_CONN_MAX_INDEX_SIZE, 0},
    {DSI_CONN_MAX_PROCEDURE_NAME_LEN, 0},
    {DSI_CONN_MAX_ROW_SIZE, 0},
    {DSI_CONN_MAX_ROW_SIZE_INCLUDES_LONG, u"N"},
    {DSI_CONN_MAX_SCHEMA_NAME_LEN, 256},
    {DSI_CONN_MAX_STATEMENT_LEN, 0},
    {DSI_CONN_MAX_TABLE_NAME_LEN, 0},
    {DSI_CONN_MAX_TABLES_IN_SELECT, 0},
    {DSI_CONN_MAX_USER_NAME_LEN, 0},
    {DSI_CONN_MULT_RESULT_SETS, u"N"},
    {DSI_CONN_MULTIPLE_ACTIVE_TXN, u"Y"},
    {DSI_CONN_NON_NULLABLE_COLUMNS, SQL_NNC_NULL},
    {DSI_CONN_NULL_COLLATION, SQL_NC_LOW},
    {DSI_CONN_NUMERIC_FUNCTIONS, AllFlagsUpTo(SQL_FN_NUM_TRUNCATE)},
    {DSI_CONN_ODBC_SQL_CONFORMANCE, SQL_OSC_CORE},
    {DSI_CONN_OJ_CAPABILITIES, SQL_OJ_LEFT | SQL_OJ_RIGHT | SQL_OJ_FULL | SQL_OJ_NESTED | SQL_OJ_NOT_ORDERED |
                                   SQL_OJ_INNER | SQL_OJ_ALL_COMPARISON_OPS},
    {DSI_CONN_ORDER_BY_COLUMNS_IN_SELECT, u"N"},
    {DSI_CONN_OUTER_JOINS, u"Y"},
    {DSI_CONN_PARAM_ARRAY_ROW_COUNTS, SQL_PARC_BATCH},
    {DSI_CONN_PROCEDURE_TERM, u""},
    {DSI_CONN_PROCEDURES, u"N"},
    {DSI_CONN_QUOTED_IDENTIFIER_CASE, SQL_IC_SENSITIVE},
    {DSI_CONN_SCHEMA_TERM, u"schema"},
    {DSI_CONN_SCHEMA_USAGE, SQL_SU_DML_STATEMENTS | SQL_SU_PROCEDURE_INVOCATION | SQL_SU_TABLE_DEFINITION |
                                SQL_SU_INDEX_DEFINITION | SQL_SU_PRIVILEGE_DEFINITION},
    {DSI_CONN_SERVER_NAME, u""},
    {DSI_CONN_SPECIAL_CHARACTERS, u""},
    {DSI_CONN_SQL_CONFORMANCE, SQL_SC_SQL92_ENTRY},
    {DSI_CONN_STRING_FUNCTIONS, AllFlagsUpTo(SQL_FN_STR_SPACE) & ~SQL_FN_STR_DIFFERENCE},
    {DSI_CONN_SUBQUERIES,
     SQL_SQ_COMPARISON | SQL_SQ_EXISTS | SQL_SQ_IN | SQL_SQ_QUANTIFIED | SQL_SQ_CORRELATED_SUBQUERIES},
    {DSI_CONN_CONVERT_BIGINT, kNumberTargets},
    {DSI_CONN_CONVERT_BINARY, kCharacterTypes | kBinaryTypes},
    {DSI_CONN_CONVERT_BIT,
     kCharacterTypes | kBinaryTypes | kExactNumericTypes | kApproximateTypes | SQL_CVT_BIT},
    {DSI_CONN_CONVERT_CHAR, AllFlagsUpTo(SQL_CVT_GUID)},
    {DSI_CONN_CONVERT_GUID, kCharacterTypes | SQL_CVT_BINARY | SQL_CVT_VARBINARY | SQL_CVT_GUID},
    {DSI_CONN_CONVERT_DATE,
     kCharacterTypes | SQL_CVT_BINARY | SQL_CVT_VARBINARY | SQL_CVT_DATE | SQL_CVT_TIMESTAMP},
    {DSI_CONN_CONVERT_DECIMAL, kCharacterTypes | kExactNumericTypes | kApproximateTypes | kIntervalTypes},
    {DSI_CONN_CONVERT_DOUBLE, kNumberTargets},
    {DSI_CONN_CONVERT_FLOAT, kNumberTargets},
    {DSI_CONN_CONVERT_INTEGER, kNumberTargets},
    {DSI_CONN_CONVERT_INTERVAL_YEAR_MONTH,
     kCharacterTypes | kExactNumericTypes | SQL_CVT_BINARY | SQL_CVT_VARBINARY | SQL_CVT_INTERVAL_YEAR_MONTH},
    {DSI_CONN_CONVERT_INTERVAL_DAY_TIME,
     kCharacterTypes | kExactNumericTypes | SQL_CVT_BINARY | SQL_CVT_VARBINARY | SQL_CVT_INTERVAL_DAY_TIME},
    {DSI_CONN_CONVERT_LONGVARBINARY, kCharacterTypes | kBinaryTypes},
    {DSI_CONN_CONVERT_LONGVARCHAR, kCharacterTypes | kExactNumericTypes | kApproximateTypes | kIntervalTypes |
                                       SQL_CVT_BIT | SQL_CVT_DATE | SQL_CVT_TIME | SQL_CVT_TIMESTAMP |
                                       SQL_CVT_GUID},
    {DSI_CONN_CONVERT_NUMERIC, kCharacterTypes | kExactNumericTypes | kApproximateTypes | kIntervalTypes},
    {DSI_CONN_CONVERT_REAL, kNumberTargets},
    {DSI_CONN_CONVERT_SMALLINT, kNumberTargets},
    {DSI_CONN_CONVERT_TIME,
     kCharacterTypes | SQL_CVT_BINARY | SQL_CVT_VARBINARY | SQL_CVT_TIME | SQL_CVT_TIMESTAMP},
    {DSI_CONN_CONVERT_TIMESTAMP,
     kCharacterTypes | SQL_CVT_BINARY | SQL_CVT_VARBINARY | SQL_CVT_DATE | SQL_CVT_TIME | SQL_CVT_TIMESTAMP},
    {DSI_CONN_CONVERT_TINYINT, kNumberTargets},
    {DSI_CONN_CONVERT_VARBINARY, kCharacterTypes | kBinaryTypes},
    {DSI_CONN_CONVERT_VARCHAR, AllFlagsUpTo(SQL_CVT_GUID)},
    {DSI_CONN_CONVERT_WCHAR, AllFlagsUpTo(SQL_CVT_GUID)},
    {DSI_CONN_CONVERT_WLONGVARCHAR, kCharacterTypes | kExactNumericTypes | kApproximateTypes |
                                        kIntervalTypes | SQL_CVT_BIT | SQL_CVT_DATE | SQL_CVT_TIME |
                                        SQL_CVT_TIMESTAMP | SQL_CVT_GUID},
    {DSI_CONN_CONVERT_WVARCHAR, AllFlagsUpTo(SQL_CVT_GUID)},
    {DSI_CONN_SYSTEM_FUNCTIONS, SQL_FN_SYS_USERNAME | SQL_FN_SYS_DBNAME | SQL_FN_SYS_IFNULL},
    {DSI_CONN_TABLE_TERM, u"table"},
    {DSI_CONN_TIMEDATE_ADD_INTERVALS, AllFlagsUpTo(SQL_FN_TSI_YEAR)},
    {DSI_CONN_TIMEDATE_DIFF_INTERVALS, AllFlagsUpTo(SQL_FN_TSI_YEAR)},
    {DSI_CONN_TIMEDATE_FUNCTIONS, AllFlagsUpTo(SQL_FN_TD_CURRENT_TIMESTAMP)},
    {DSI_CONN_TXN_CAPABLE, SQL_TC_NONE},
    {DSI_CONN_TXN_ISOLATION_OPTION, SQL_TXN_READ_UNCOMMITTED},
    {DSI_CONN_UNION, SQL_U_UNION | SQL_U_UNION_ALL},
    {DSI_CONN_USER_NAME, u""},
    {DSI_CONN_BATCH_ROW_COUNT, 0},
    {DSI_CONN_BATCH_SUPPORT, 0},
    {DSI_CONN_DYNAMIC_CURSOR_ATTRIBUTES1, 0},
    {DSI_CONN_DYNAMIC_CURSOR_ATTRIBUTES2, 0},
    {DSI_CONN_FORWARD_ONLY_CURSOR_ATTRIBUTES1, 0},
    {DSI_CONN_FORWARD_ONLY_CURSOR_ATTRIBUTES2, 0},
    {DSI_CONN_INFO_SCHEMA_VIEWS, 0},
    {DSI_CONN_KEYSET_CURSOR_ATTRIBUTES1, 0},
    {DSI_CONN_KEYSET_CURSOR_ATTRIBUTES2, 0},
    {DSI_CONN_PARAM_ARRAY_SELECTS, SQL_PAS_NO_SELECT},
    {DSI_CONN_ROW_UPDATES, u"N"},
    {DSI_CONN_SEARCH_PATTERN_ESCAPE, u"\\"},
    {DSI_CONN_STATIC_CURSOR_ATTRIBUTES1, 0},
    {DSI_CONN_STATIC_CURSOR_ATTRIBUTES2, 0},
    {DSI_CONN_SQL92_DATETIME_FUNCTIONS,
     SQL_SDF_CURRENT_DATE | SQL_SDF_CURRENT_TIME | SQL_SDF_CURRENT_TIMESTAMP},
    {DSI_CONN_SQL92_FOREIGN_KEY_DELETE_RULE, 0},
    {DSI_CONN_SQL92_FOREIGN_KEY_UPDATE_RULE, 0},
    {DSI_CONN_SQL92_NUMERIC_VALUE_FUNCTIONS, 0},
    {DSI_CONN_SQL92_PREDICATES, SQL_SP_EXISTS | SQL_SP_ISNOTNULL | SQL_SP_ISNULL | SQL_SP_UNIQUE |
                                    SQL_SP_LIKE | SQL_SP_IN | SQL_SP_BETWEEN | SQL_SP_COMPARISON |
                                    SQL_SP_QUANTIFIED_COMPARISON},
    {DSI_CONN_SQL92_GRANT, SQL_SG_WITH_GRANT_OPTION},
    {DSI_CONN_SQL92_RELATIONAL_JOIN_OPERATORS, SQL_SRJO_CROSS_JOIN | SQL_SRJO_FULL_OUTER_JOIN |
                                                   SQL_SRJO_INNER_JOIN | SQL_SRJO_LEFT_OUTER_JOIN |
                                                   SQL_SRJO_RIGHT_OUTER_JOIN},
    {DSI_CONN_SQL92_REVOKE, SQL_SR_GRANT_OPTION_FOR},
    {DSI_CONN_SQL92_ROW_VALUE_CONSTRUCTOR,
     SQL_SRVC_VALUE_EXPRESSION | SQL_SRVC_NULL | SQL_SRVC_DEFAULT | SQL_SRVC_ROW_SUBQUERY},
    {DSI_CONN_SQL92_STRING_FUNCTIONS, SQL_SSF_LOWER | SQL_SSF_UPPER},
    {DSI_CONN_SQL92_VALUE_EXPRESSIONS, SQL_SVE_CASE | SQL_SVE_COALESCE | SQL_SVE_NULLIF},
    {DSI_CONN_RESERVED_165, 0},
    {DSI_CONN_RESERVED_166, 0},
    {DSI_CONN_CONNECTION_STRING, u""},
    {DSI_CONN_ASYNC_DBC_FUNCTIONS_ENABLE, SQL_ASYNC_DBC_ENABLE_ON},
    {DSI_CONN_DRIVER_NAME, u""},
    {DSI_CONN_DRIVER_VER, u""},
    {DSI_CONN_TRANSLATE_LIB, u""},
    {DSI_CONN_TRANSLATE_OPTION, 0},
    {DSI_CONN_ANSI_ENCODING, 0},
    {DSI_CONN_RESERVED_174, 0},
    {DSI_CONN_REEXECUTE_WITH_OPEN_CURSOR, 0},
    {DSI_CONN_PARAM_SET_FAILURE_FLAGS, 0},
    {DSI_CONN_BATCH_FLAGS, 0},
    {DSI_CONN_ODBC_VALIDATE_PARAMETER_COUNT, 0},
};
// Stops the build if the number of rows differs from the number of properties or if the ids are
// out of order. A new property therefore needs a row at the place of its id, not at the end of the
// table.
static_assert(std::size(kConnectionDefaults) == kConnectionPropertyCount &&
              std::ranges::is_sorted(kConnectionDefaults, {}, &PropertyDefault::id));

// Compares without regard to case, so "pwd" matches as well as "PWD", and callers need not convert
// the key first.
bool IsCredentialKey(const kovra_wstring& key) {
  return key.IsEqual(u"UID", Support::ComparisonMode::CaseInsensitive) ||
         key.IsEqual(u"PWD", Support::ComparisonMode::CaseInsensitive);
}

// A key that is present with an empty value, as after "PWD=;", counts as supplied only if
// acceptEmpty is true. An absent key never does.
bool IsSupplied(const DSIConnSettingRequestMap& settings, const kovra_wstring& key, bool acceptEmpty) {
  const auto found = settings.find(key);
  return found != settings.end() && (acceptEmpty || !found->second.GetWStringValue().IsEmpty());
}

}  // namespace

// The table supplies a value for each property first, and CopyDriverProperties then replaces those
// that depend on the driver. The locale starts as that of the driver and stays so until
// RememberSettings is called.
DSIConnection::DSIConnection(IEnvironment& environment)
    : m_environment(environment),
      m_properties(kConnectionDefaults, "DSIConnPropNotFound"),
      m_locale(Support::KovraSettingReader::GetDriverLocale()) {
  CopyDriverProperties();
}

// Replaces table rows that are mere placeholders, such as the empty driver name and version.
// RestoreDefaults brings the placeholders back, so this must run after it as well as in the
// constructor. The environment must already be able to return its driver.
void DSIConnection::CopyDriverProperties() {
  const IDriver& driver = m_environment.GetDriver();
  m_properties.Set(DSI_CONN_DRIVER_NAME, driver.GetProperty(DSI_DRIVER_NAME));
  m_properties.Set(DSI_CONN_DRIVER_VER, driver.GetProperty(DSI_DRIVER_VER));
  // The driver property holds the encoding as a number, which is turned back into the enumeration
  // to look up its name. If that name is "UTF-16LE", for example, the collation is reported as
  // "UTF-16LE_BINARY".
  const auto wideEncoding = static_cast<Support::EncodingType>(driver.Get(DSI_DRIVER_WCHAR_ENCODING));
  m_properties.Set(
      DSI_CONN_COLLATION_SEQ,
      AttributeData(kovra_wstring(Support::EncodingTraits::GetEncodingName(wideEncoding)) + u"_BINARY"));
  // Stores the number of the encoding as it is at this moment. If the ANSI encoding changes later,
  // the property keeps the old number until the next Reset.
  m_properties.Set(DSI_CONN_ANSI_ENCODING,
                   AttributeData(static_cast<std::int16_t>(kovra_wstring::GetAnsiEncoding())));
}

// Fails with SQLSTATE IM008 whatever the arguments are, which is why they have no names. A data
// source that can show a dialog has to provide its own version.
bool DSIConnection::PromptDialog(const DSIConnSettingResponseMap&, DSIConnSettingRequestMap&, void*, bool) {
  KOVRA_THROW(DSIException(Support::DIAG_IM008, u"PromptDialogNotSupported"));
}

// Both questions have the same answer here: the user name counts as sensitive just like the
// password, and a setting under any other key counts as neither. A data source with further
// secrets, such as a token, has to extend the first test.
bool DSIConnection::IsSensitiveSettingKey(const kovra_wstring& key) const { return IsCredentialKey(key); }
bool DSIConnection::IsUserCredentialKey(const kovra_wstring& key) const { return IsCredentialKey(key); }

// Takes over the two settings that the connection itself needs later. Both members are assigned on
// every call, so a name or locale from earlier settings does not survive if the new ones lack the
// key.
void DSIConnection::RememberSettings(const DSIConnSettingRequestMap& settings) {
  const auto getText = [&](const char16_t* key, const kovra_wstring& otherwise) {
    const Support::Variant* value = GetOptionalSetting(key, settings);
    // Only an absent key leads to the fallback. A key with an empty value is found, so "LOCALE="
    // sets an empty locale rather than that of the driver.
    return value ? value->GetWStringValue() : otherwise;
  };
  m_dataSourceName = getText(u"DSN", u"");
  m_locale = getText(u"LOCALE", Support::KovraSettingReader::GetDriverLocale()).GetAsUtf8();
}

// Brings the properties back to their state after construction. The order matters: restoring the
// defaults erases the driver's values, so these are copied again, and DoReset comes last so that
// it finds the base properties complete and nothing overwrites what it sets.
void DSIConnection::Reset() {
  m_properties.RestoreDefaults();
  CopyDriverProperties();
  DoReset();
}

// This and the next two methods match the SQL_TC_NONE that the table reports for
// DSI_CONN_TXN_CAPABLE. A data source with transactions has to replace all three and report a
// different capability.
void DSIConnection::BeginTransaction() { KOVRA_THROW(DSIException(u"FuncNotSupported")); }
void DSIConnection::Commit() { KOVRA_THROW(DSIException(u"FuncNotSupported")); }
void DSIConnection::Rollback() { KOVRA_THROW(DSIException(u"FuncNotSupported")); }

// Checks a new catalog before anything is stored, so a rejected name leaves the current catalog in
// place and is reported with SQLSTATE 3D000. Values of other properties are stored without a
// check; in particular, this method does not consult IsValueSupported.
void DSIConnection::SetProperty(std::int32_t id, AttributeData value) {
  // The id is compared first, so the text of the value is requested only for the catalog, and
  // numeric properties never reach IsValidCatalog.
  if (id == DSI_CONN_CURRENT_CATALOG && !IsValidCatalog(value.GetWStringValue())) {
    KOVRA_THROW(DSIException(Support::DIAG_3D000, u"InvalidCurrentCatalog", {value.GetWStringValue()}));
  }
  m_properties.Set(id, std::move(value));
}

// The access mode and autocommit each have just two values in ODBC, 0 and 1, so 2 is refused for
// them. For any other property the answer is true, and the value is not even read.
bool DSIConnection::IsValueSupported(std::int32_t id, const AttributeData& value) const {
  return (id != DSI_CONN_ACCESS_MODE && id != DSI_CONN_AUTOCOMMIT) || value.GetUIntNativeValue() <= 1;
}

// Adds an entry to the response if the setting is missing and does nothing if it was supplied. It
// does not throw, so a caller can verify all its settings in a row and then look at the response:
// if nothing was added, nothing is missing.
void DSIConnection::VerifySetting(const kovra_wstring& key, const DSIConnSettingRequestMap& settings,
                                  std::vector<Support::Variant> values, DSIConnSettingResponseMap& response,
                                  DSIConnSetting::Kind kind, bool acceptEmpty) {
  if (!IsSupplied(settings, key, acceptEmpty)) {
    // Keeps the first entry for a key. If a setting was already reported as required, verifying it
    // again as optional does not weaken it.
    response.try_emplace(key, DSIConnSetting{kind, key, std::move(values), acceptEmpty});
  }
}

// The single value "?" stands for free input. BuildBrowseConnectResult writes such an entry with a
// leading "*" and ends it in "=?;", without braces.
void DSIConnection::VerifyOptionalSetting(const kovra_wstring& key, const DSIConnSettingRequestMap& settings,
                                          DSIConnSettingResponseMap& response, bool acceptEmpty) {
  VerifySetting(key, settings, {u"?"}, response, DSIConnSetting::Kind::Optional, acceptEmpty);
}

// Differs from the optional variant only in the kind, so the entry appears without the "*". It
// merely records the missing setting; GetRequiredSetting is the one that throws.
void DSIConnection::VerifyRequiredSetting(const kovra_wstring& key, const DSIConnSettingRequestMap& settings,
                                          DSIConnSettingResponseMap& response, bool acceptEmpty) {
  VerifySetting(key, settings, {u"?"}, response, DSIConnSetting::Kind::Required, acceptEmpty);
}

// Returns a pointer into the map, or null if the key is absent. The pointer is valid only as long
// as the map and this entry exist, so do not pass a temporary map. A setting with an empty value
// is found like any other.
const Support::Variant* DSIConnection::GetOptionalSetting(const kovra_wstring& key,
                                                          const DSIConnSettingRequestMap& settings) {
  const auto found = settings.find(key);
  return found != settings.end() ? &found->second : nullptr;
}

// Throws SQLSTATE 28000 with the key in the message if the setting is absent. An empty value is
// returned, not refused, even though VerifyRequiredSetting reports it as missing when acceptEmpty
// is false. The reference points into the map and shares its lifetime.
const Support::Variant& DSIConnection::GetRequiredSetting(const kovra_wstring& key,
                                                          const DSIConnSettingRequestMap& settings) {
  if (const Support::Variant* value = GetOptionalSetting(key, settings)) return *value;
  KOVRA_THROW(DSIException(Support::DIAG_28000, u"DSIReqSettingNotFound", {key}));
}

// Requires both a term for schemas and at least one kind of statement that accepts them. The
// default table has the term "schema" and five usage flags, so the answer is true unless a data
// source clears one of the two properties; clearing either is enough.
bool HasSchemaSupport(const IConnection& connection) {
  return !connection.Get(DSI_CONN_SCHEMA_TERM).IsEmpty() && connection.Get(DSI_CONN_SCHEMA_USAGE) != 0;
}

}  // namespace Kovra::DSI
