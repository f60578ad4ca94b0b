#include "DSI/Client/DSIConnection.h"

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

// What SQLGetInfo and SQLGetConnectAttr answer for a data source that says nothing else: a read-only one with
// catalogs and schemas and without procedures and transactions.
constexpr PropertyDefault kDefaults[] = {
    {DSI_CONN_ACCESSIBLE_PROCEDURES, u"Y"},
    {DSI_CONN_ACCESSIBLE_TABLES, u"Y"},
    {DSI_CONN_RESERVED_3, 0},
    {DSI_CONN_AGGREGATE_FUNCTIONS, 127},
    {DSI_CONN_ALTER_DOMAIN, 1},
    {DSI_CONN_ALTER_TABLE, 0x100},
    {DSI_CONN_BOOKMARK_PERSISTENCE, 0},
    {DSI_CONN_CATALOG_LOCATION, 1},
    {DSI_CONN_CATALOG_NAME, u"Y"},
    {DSI_CONN_CATALOG_NAME_SEPARATOR, u"."},
    {DSI_CONN_CATALOG_TERM, u"catalog"},
    {DSI_CONN_CATALOG_USAGE, 0x1F},
    {DSI_CONN_COLLATION_SEQ, u""},
    {DSI_CONN_COLUMN_ALIAS, u"Y"},
    {DSI_CONN_CONCAT_NULL_BEHAVIOR, 0},
    {DSI_CONN_ACCESS_MODE, 0},
    {DSI_CONN_ANSI_APP, 0},
    {DSI_CONN_AUTO_IPD, 1},
    {DSI_CONN_AUTOCOMMIT, 1},
    {DSI_CONN_CONNECTION_DEAD, 0},
    {DSI_CONN_CONNECTION_TIMEOUT, 0},
    {DSI_CONN_CURRENT_CATALOG, u""},
    {DSI_CONN_LOGIN_TIMEOUT, 0},
    {DSI_CONN_PACKET_SIZE, 0x1000},
    {DSI_CONN_QUIET_MODE, 0},
    {DSI_CONN_TXN_ISOLATION, 1},
    {DSI_CONN_CONVERT_FUNCTIONS, 3},
    {DSI_CONN_CORRELATION_NAME, 2},
    {DSI_CONN_CREATE_ASSERTION, 0},
    {DSI_CONN_CREATE_CHARACTER_SET, 0},
    {DSI_CONN_CREATE_COLLATION, 0},
    {DSI_CONN_CREATE_DOMAIN, 0},
    {DSI_CONN_CREATE_SCHEMA, 0},
    {DSI_CONN_CREATE_TABLE, 0},
    {DSI_CONN_CREATE_TRANSLATION, 0},
    {DSI_CONN_CREATE_VIEW, 0},
    {DSI_CONN_CURSOR_COMMIT_BEHAVIOR, 1},
    {DSI_CONN_CURSOR_ROLLBACK_BEHAVIOR, 1},
    {DSI_CONN_CURSOR_SENSITIVITY, 0},
    {DSI_CONN_DATA_SOURCE_READ_ONLY, u"Y"},
    {DSI_CONN_DBMS_NAME, u"TEXT"},
    {DSI_CONN_DBMS_VER, u"00.00.0000"},
    {DSI_CONN_DATETIME_LITERALS, 0xFFFF},
    {DSI_CONN_DDL_INDEX, 0},
    {DSI_CONN_DEFAULT_TXN_ISOLATION, 1},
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
    {DSI_CONN_GROUP_BY, 2},
    {DSI_CONN_IDENTIFIER_CASE, 4},
    {DSI_CONN_IDENTIFIER_QUOTE_CHAR, u"\""},
    {DSI_CONN_INDEX_KEYWORDS, 0},
    {DSI_CONN_INSERT_STATEMENT, 7},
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
    {DSI_CONN_NON_NULLABLE_COLUMNS, 0},
    {DSI_CONN_NULL_COLLATION, 1},
    {DSI_CONN_NUMERIC_FUNCTIONS, 0xFFFFFF},
    {DSI_CONN_ODBC_SQL_CONFORMANCE, 1},
    {DSI_CONN_OJ_CAPABILITIES, 127},
    {DSI_CONN_ORDER_BY_COLUMNS_IN_SELECT, u"N"},
    {DSI_CONN_OUTER_JOINS, u"Y"},
    {DSI_CONN_PARAM_ARRAY_ROW_COUNTS, 1},
    {DSI_CONN_PROCEDURE_TERM, u""},
    {DSI_CONN_PROCEDURES, u"N"},
    {DSI_CONN_QUOTED_IDENTIFIER_CASE, 3},
    {DSI_CONN_SCHEMA_TERM, u"schema"},
    {DSI_CONN_SCHEMA_USAGE, 0x1F},
    {DSI_CONN_SERVER_NAME, u""},
    {DSI_CONN_SPECIAL_CHARACTERS, u""},
    {DSI_CONN_SQL_CONFORMANCE, 1},
    {DSI_CONN_STRING_FUNCTIONS, 0x77FFF},
    {DSI_CONN_SUBQUERIES, 31},
    {DSI_CONN_CONVERT_BIGINT, 0xF87FFF},
    {DSI_CONN_CONVERT_BINARY, 0xE40F01},
    {DSI_CONN_CONVERT_BIT, 0xE47FFF},
    {DSI_CONN_CONVERT_CHAR, 0x1FFFFFF},
    {DSI_CONN_CONVERT_GUID, 0x1E00F01},
    {DSI_CONN_CONVERT_DATE, 0xE28F01},
    {DSI_CONN_CONVERT_DECIMAL, 0xF863FF},
    {DSI_CONN_CONVERT_DOUBLE, 0xF87FFF},
    {DSI_CONN_CONVERT_FLOAT, 0xF87FFF},
    {DSI_CONN_CONVERT_INTEGER, 0xF87FFF},
    {DSI_CONN_CONVERT_INTERVAL_YEAR_MONTH, 0xE86F1F},
    {DSI_CONN_CONVERT_INTERVAL_DAY_TIME, 0xF06F1F},
    {DSI_CONN_CONVERT_LONGVARBINARY, 0xE40F01},
    {DSI_CONN_CONVERT_LONGVARCHAR, 0x1FBF3FF},
    {DSI_CONN_CONVERT_NUMERIC, 0xF863FF},
    {DSI_CONN_CONVERT_REAL, 0xF87FFF},
    {DSI_CONN_CONVERT_SMALLINT, 0xF87FFF},
    {DSI_CONN_CONVERT_TIME, 0xE30F01},
    {DSI_CONN_CONVERT_TIMESTAMP, 0xE38F01},
    {DSI_CONN_CONVERT_TINYINT, 0xF87FFF},
    {DSI_CONN_CONVERT_VARBINARY, 0xE40F01},
    {DSI_CONN_CONVERT_VARCHAR, 0x1FFFFFF},
    {DSI_CONN_CONVERT_WCHAR, 0x1FFFFFF},
    {DSI_CONN_CONVERT_WLONGVARCHAR, 0x1FBF3FF},
    {DSI_CONN_CONVERT_WVARCHAR, 0x1FFFFFF},
    {DSI_CONN_SYSTEM_FUNCTIONS, 7},
    {DSI_CONN_TABLE_TERM, u"table"},
    {DSI_CONN_TIMEDATE_ADD_INTERVALS, 0x1FF},
    {DSI_CONN_TIMEDATE_DIFF_INTERVALS, 0x1FF},
    {DSI_CONN_TIMEDATE_FUNCTIONS, 0xFFFFF},
    {DSI_CONN_TXN_CAPABLE, 0},
    {DSI_CONN_TXN_ISOLATION_OPTION, 1},
    {DSI_CONN_UNION, 3},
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
    {DSI_CONN_PARAM_ARRAY_SELECTS, 3},
    {DSI_CONN_ROW_UPDATES, u"N"},
    {DSI_CONN_SEARCH_PATTERN_ESCAPE, u"\\"},
    {DSI_CONN_STATIC_CURSOR_ATTRIBUTES1, 0},
    {DSI_CONN_STATIC_CURSOR_ATTRIBUTES2, 0},
    {DSI_CONN_SQL92_DATETIME_FUNCTIONS, 7},
    {DSI_CONN_SQL92_FOREIGN_KEY_DELETE_RULE, 0},
    {DSI_CONN_SQL92_FOREIGN_KEY_UPDATE_RULE, 0},
    {DSI_CONN_SQL92_NUMERIC_VALUE_FUNCTIONS, 0},
    {DSI_CONN_SQL92_PREDICATES, 0x3F07},
    {DSI_CONN_SQL92_GRANT, 16},
    {DSI_CONN_SQL92_RELATIONAL_JOIN_OPERATORS, 0x15A},
    {DSI_CONN_SQL92_REVOKE, 16},
    {DSI_CONN_SQL92_ROW_VALUE_CONSTRUCTOR, 15},
    {DSI_CONN_SQL92_STRING_FUNCTIONS, 6},
    {DSI_CONN_SQL92_VALUE_EXPRESSIONS, 13},
    {DSI_CONN_RESERVED_165, 0},
    {DSI_CONN_RESERVED_166, 0},
    {DSI_CONN_CONNECTION_STRING, u""},
    {DSI_CONN_ASYNC_DBC_FUNCTIONS_ENABLE, 1},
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
static_assert(std::size(kDefaults) == kConnectionPropertyCount &&
              std::ranges::is_sorted(kDefaults, {}, &PropertyDefault::id));

bool IsCredentialKey(const kovra_wstring& key) {
  return key.IsEqual(u"UID", Support::ComparisonMode::CaseInsensitive) ||
         key.IsEqual(u"PWD", Support::ComparisonMode::CaseInsensitive);
}

bool IsSupplied(const DSIConnSettingRequestMap& settings, const kovra_wstring& key, bool acceptEmpty) {
  const auto found = settings.find(key);
  return found != settings.end() && (acceptEmpty || !found->second.GetWStringValue().IsEmpty());
}

}  // namespace

DSIConnection::DSIConnection(IEnvironment& environment)
    : m_environment(environment),
      m_properties(kDefaults, "DSIConnPropNotFound"),
      m_locale(Support::KovraSettingReader::GetDriverLocale()) {
  CopyDriverProperties();
}

void DSIConnection::CopyDriverProperties() {
  const IDriver& driver = m_environment.GetDriver();
  m_properties.Set(DSI_CONN_DRIVER_NAME, driver.GetProperty(DSI_DRIVER_NAME));
  m_properties.Set(DSI_CONN_DRIVER_VER, driver.GetProperty(DSI_DRIVER_VER));
  const auto wideEncoding = static_cast<Support::EncodingType>(driver.Get(DSI_DRIVER_WCHAR_ENCODING));
  m_properties.Set(
      DSI_CONN_COLLATION_SEQ,
      AttributeData(kovra_wstring(Support::EncodingTraits::GetEncodingName(wideEncoding)) + u"_BINARY"));
  m_properties.Set(DSI_CONN_ANSI_ENCODING,
                   AttributeData(static_cast<std::int16_t>(kovra_wstring::GetAnsiEncoding())));
}

bool DSIConnection::PromptDialog(const DSIConnSettingResponseMap&, DSIConnSettingRequestMap&, void*, bool) {
  KOVRA_THROW(DSIException(Support::DIAG_IM008, u"PromptDialogNotSupported"));
}

bool DSIConnection::IsSensitiveSettingKey(const kovra_wstring& key) const { return IsCredentialKey(key); }
bool DSIConnection::IsUserCredentialKey(const kovra_wstring& key) const { return IsCredentialKey(key); }

void DSIConnection::RememberSettings(const DSIConnSettingRequestMap& settings) {
  const auto getText = [&](const char16_t* key, const kovra_wstring& otherwise) {
    const Support::Variant* value = GetOptionalSetting(key, settings);
    return value ? value->GetWStringValue() : otherwise;
  };
  m_dataSourceName = getText(u"DSN", u"");
  m_locale = getText(u"LOCALE", Support::KovraSettingReader::GetDriverLocale()).GetAsUtf8();
}

void DSIConnection::Reset() {
  m_properties.RestoreDefaults();
  CopyDriverProperties();
  DoReset();
}

void DSIConnection::BeginTransaction() { KOVRA_THROW(DSIException(u"FuncNotSupported")); }
void DSIConnection::Commit() { KOVRA_THROW(DSIException(u"FuncNotSupported")); }
void DSIConnection::Rollback() { KOVRA_THROW(DSIException(u"FuncNotSupported")); }

void DSIConnection::SetProperty(std::int32_t id, AttributeData value) {
  if (id == DSI_CONN_CURRENT_CATALOG && !IsValidCatalog(value.GetWStringValue())) {
    KOVRA_THROW(DSIException(Support::DIAG_3D000, u"InvalidCurrentCatalog", {value.GetWStringValue()}));
  }
  m_properties.Set(id, std::move(value));
}

bool DSIConnection::IsValueSupported(std::int32_t id, const AttributeData& value) const {
  return (id != DSI_CONN_ACCESS_MODE && id != DSI_CONN_AUTOCOMMIT) || value.GetUIntNativeValue() <= 1;
}

void DSIConnection::VerifySetting(const kovra_wstring& key, const DSIConnSettingRequestMap& settings,
                                  std::vector<Support::Variant> values, DSIConnSettingResponseMap& response,
                                  DSIConnSetting::Kind kind, bool acceptEmpty) {
  if (!IsSupplied(settings, key, acceptEmpty)) {
    response.try_emplace(key, DSIConnSetting{kind, key, std::move(values), acceptEmpty});
  }
}

void DSIConnection::VerifyOptionalSetting(const kovra_wstring& key, const DSIConnSettingRequestMap& settings,
                                          DSIConnSettingResponseMap& response, bool acceptEmpty) {
  VerifySetting(key, settings, {u"?"}, response, DSIConnSetting::Kind::Optional, acceptEmpty);
}

void DSIConnection::VerifyRequiredSetting(const kovra_wstring& key, const DSIConnSettingRequestMap& settings,
                                          DSIConnSettingResponseMap& response, bool acceptEmpty) {
  VerifySetting(key, settings, {u"?"}, response, DSIConnSetting::Kind::Required, acceptEmpty);
}

const Support::Variant* DSIConnection::GetOptionalSetting(const kovra_wstring& key,
                                                          const DSIConnSettingRequestMap& settings) {
  const auto found = settings.find(key);
  return found != settings.end() ? &found->second : nullptr;
}

const Support::Variant& DSIConnection::GetRequiredSetting(const kovra_wstring& key,
                                                          const DSIConnSettingRequestMap& settings) {
  if (const Support::Variant* value = GetOptionalSetting(key, settings)) return *value;
  KOVRA_THROW(DSIException(Support::DIAG_28000, u"DSIReqSettingNotFound", {key}));
}

bool HasSchemaSupport(const IConnection& connection) {
  return !connection.Get(DSI_CONN_SCHEMA_TERM).IsEmpty() && connection.Get(DSI_CONN_SCHEMA_USAGE) != 0;
}

}  // namespace Kovra::DSI
