#pragma once

#include "DSI/Core/IPropertySource.h"

// Properties are the numbered, typed values that the ODBC layer and a data source exchange through
// IPropertySource. Each kind of object has its own range of ids. The defaults are in DSIDriver.cpp,
// DSIEnvironment.cpp, DSIStatement.cpp and DSIConnection.cpp.
//
// A property without a comment holds the ODBC attribute or SQLGetInfo information type of the same name. The
// RESERVED properties have no effect.

namespace Kovra::DSI {

using TextProperty = Property<Support::kovra_wstring>;
using Int16Property = Property<std::int16_t>;
using UInt16Property = Property<std::uint16_t>;
using Int32Property = Property<std::int32_t>;
using UInt32Property = Property<std::uint32_t>;
using UIntNativeProperty = Property<std::uint64_t>;

// ---- Properties of IDriver ----
inline constexpr UInt16Property DSI_DRIVER_ACTIVE_ENVIRONMENTS{1};
inline constexpr UInt32Property DSI_DRIVER_ASYNC_MODE{2};
inline constexpr TextProperty DSI_DRIVER_NAME{3};
inline constexpr TextProperty DSI_DRIVER_ODBC_VER{4};
inline constexpr TextProperty DSI_DRIVER_VER{5};
inline constexpr UInt16Property DSI_DRIVER_FILE_USAGE{6};
// The maximum size, in bytes, of one part passed to IQueryExecutor::PushParamData.
inline constexpr Int32Property DSI_DRIVER_PUSH_SIZE{8};
// If 1, every SQL statement passes through IConnection::ToNativeSQL before it is prepared.
inline constexpr Int32Property DSI_DRIVER_TRANSLATE_SQL{10};
inline constexpr UInt32Property DSI_DRIVER_ODBC_INTERFACE_CONFORMANCE{11};
// If 1, SQLGetData can read any column in any order, including bound columns.
inline constexpr Int16Property DSI_DRIVER_FULL_GETDATA{12};
inline constexpr UInt32Property DSI_DRIVER_STANDARD_CLI_CONFORMANCE{13};
// The EncodingType of SQL_CHAR, SQL_VARCHAR and SQL_LONGVARCHAR values.
inline constexpr Int16Property DSI_DRIVER_CHAR_ENCODING{14};
// The EncodingType of SQL_WCHAR, SQL_WVARCHAR and SQL_WLONGVARCHAR values.
inline constexpr Int16Property DSI_DRIVER_WCHAR_ENCODING{15};
inline constexpr TextProperty DSI_DRIVER_XOPEN_CLI_YEAR{16};
// If 1, an exact number below 1 is formatted as "0.5" instead of ".5".
inline constexpr UInt32Property DSI_DRIVER_LEADING_ZERO{17};
// The MEMORY and SWAP properties hold the driver-wide settings of a memory manager, for data sources that
// have one. The ODBC layer and the Drill driver don't read them.
inline constexpr UInt16Property DSI_DRIVER_MEMORY_STRATEGY{18};
inline constexpr UIntNativeProperty DSI_DRIVER_MEMORY_LIMIT{19};
// If 1, a new connection receives the credentials of the user who runs the process.
inline constexpr UInt32Property DSI_DRIVER_LOCAL_CREDENTIALS{20};
// If 1, the leading field of a formatted interval is padded with zeros to its precision.
inline constexpr UInt32Property DSI_DRIVER_PAD_INTERVALS{21};
// If 1, FilteredMetadataResult filters the rows of catalog results. If 0, the data source must do so.
inline constexpr UInt32Property DSI_DRIVER_FILTER_CATALOG_RESULTS{22};
inline constexpr UInt16Property DSI_DRIVER_MEMORY_THRESHOLD_PERCENT{23};
inline constexpr TextProperty DSI_DRIVER_RESERVED_24{24};
// If 1, a formatted timestamp or time includes its fractional seconds even when they are zero.
inline constexpr UInt32Property DSI_DRIVER_KEEP_TIMESTAMP_FRACTION{25};
inline constexpr UInt32Property DSI_DRIVER_KEEP_TIME_FRACTION{26};
// If 1, an exact numeric zero is formatted as "0", regardless of its scale.
inline constexpr UInt32Property DSI_DRIVER_PLAIN_ZERO{27};
inline constexpr UInt32Property DSI_DRIVER_ASYNC_DBC_FUNCTIONS{28};
// If 1, statements are allocated, prepared and closed without taking the connection lock.
inline constexpr UInt32Property DSI_DRIVER_CONCURRENT_STATEMENTS{29};
// If 1, the size of a floating-point column or parameter is its SQL_DESC_PRECISION, not its SQL_DESC_LENGTH.
inline constexpr UInt32Property DSI_DRIVER_DESCRIBE_WITH_PRECISION{30};
inline constexpr UIntNativeProperty DSI_DRIVER_SWAP_DISK_LIMIT{31};
// If 1, character data fetched as SQL_C_BINARY is first converted to the driver's encoding.
inline constexpr UInt32Property DSI_DRIVER_RECODE_TEXT_AS_BINARY{32};
inline constexpr UInt32Property DSI_DRIVER_SWAP_FILE_ENCRYPTION{33};
// If 0, SQLConnect and SQLDriverConnect with SQL_DRIVER_NOPROMPT skip IConnection::UpdateConnectionSettings.
inline constexpr UInt32Property DSI_DRIVER_EXCHANGE_SETTINGS{34};
// An application that turns auto-commit off before connecting gets an error, unless the data source already
// reports transaction support. If this property is 0, the request is still applied after connecting, provided
// that the data source then supports transactions. If it is 1, the request is discarded.
inline constexpr UInt32Property DSI_DRIVER_REFUSE_EARLY_AUTOCOMMIT{35};
// If 1, applications may set SQL_ATTR_TRANSLATE_LIB and SQL_ATTR_TRANSLATE_OPTION.
inline constexpr UInt32Property DSI_DRIVER_TRANSLATION_ATTRIBUTES{37};
inline constexpr UInt32Property DSI_DRIVER_RESERVED_38{38};
inline constexpr Int32Property DSI_DRIVER_TRACE_QUERIES{40};
// The value of DSI_DRIVER_TRACE_QUERIES with which SQL statements are logged at info level.
inline constexpr std::int32_t kTraceQueryText = 4;

// ---- Properties of IEnvironment ----
inline constexpr Int32Property DSI_ENV_OUTPUT_NTS{1};
inline constexpr UInt16Property DSI_ENV_MAX_DRIVER_CONNECTIONS{2};
inline constexpr Int32Property DSI_ENV_ODBC_VERSION{3};
// If this is CatalogClient::kOleDb, catalog results have the form that OLE DB expects.
inline constexpr Int32Property DSI_ENV_CLIENT_KIND{4};
inline constexpr TextProperty DSI_ENV_APPLICATION_KEY{5};
inline constexpr TextProperty DSI_ENV_PRIVATE_DRIVER_LOCATION{6};

// ---- Properties of IStatement ----
inline constexpr UIntNativeProperty DSI_STMT_MAX_LENGTH{1};
inline constexpr UIntNativeProperty DSI_STMT_MAX_ROWS{2};
inline constexpr UIntNativeProperty DSI_STMT_QUERY_TIMEOUT{3};
inline constexpr UIntNativeProperty DSI_STMT_RETRIEVE_DATA{5};
inline constexpr UIntNativeProperty DSI_STMT_ROWSET_SIZE{6};
// The MAXIMUM and MINIMUM properties limit the values that applications may set. Zero means no limit.
inline constexpr UIntNativeProperty DSI_STMT_MAX_LENGTH_MAXIMUM{100};
inline constexpr UIntNativeProperty DSI_STMT_MAX_LENGTH_MINIMUM{101};
inline constexpr UIntNativeProperty DSI_STMT_MAX_ROWS_MAXIMUM{102};
inline constexpr UIntNativeProperty DSI_STMT_MAX_ROWS_MINIMUM{103};
inline constexpr UIntNativeProperty DSI_STMT_QUERY_TIMEOUT_MAXIMUM{104};
inline constexpr UIntNativeProperty DSI_STMT_QUERY_TIMEOUT_MINIMUM{105};
inline constexpr UIntNativeProperty DSI_STMT_ROWSET_SIZE_MAXIMUM{106};
inline constexpr UIntNativeProperty DSI_STMT_ROWSET_SIZE_MINIMUM{107};
inline constexpr UIntNativeProperty DSI_STMT_NOSCAN{108};

// ---- Properties of IConnection ----
inline constexpr TextProperty DSI_CONN_ACCESSIBLE_PROCEDURES{1};
inline constexpr TextProperty DSI_CONN_ACCESSIBLE_TABLES{2};
inline constexpr UInt16Property DSI_CONN_RESERVED_3{3};
inline constexpr UInt32Property DSI_CONN_AGGREGATE_FUNCTIONS{4};
inline constexpr UInt32Property DSI_CONN_ALTER_DOMAIN{5};
inline constexpr UInt32Property DSI_CONN_ALTER_TABLE{6};
inline constexpr UInt32Property DSI_CONN_BOOKMARK_PERSISTENCE{7};
inline constexpr UInt16Property DSI_CONN_CATALOG_LOCATION{8};
inline constexpr TextProperty DSI_CONN_CATALOG_NAME{9};
inline constexpr TextProperty DSI_CONN_CATALOG_NAME_SEPARATOR{10};
inline constexpr TextProperty DSI_CONN_CATALOG_TERM{11};
inline constexpr UInt32Property DSI_CONN_CATALOG_USAGE{12};
inline constexpr TextProperty DSI_CONN_COLLATION_SEQ{13};
inline constexpr TextProperty DSI_CONN_COLUMN_ALIAS{14};
inline constexpr UInt16Property DSI_CONN_CONCAT_NULL_BEHAVIOR{15};
inline constexpr UInt32Property DSI_CONN_ACCESS_MODE{16};
inline constexpr Int32Property DSI_CONN_ANSI_APP{17};
inline constexpr UInt32Property DSI_CONN_AUTO_IPD{18};
inline constexpr UInt32Property DSI_CONN_AUTOCOMMIT{19};
inline constexpr UInt32Property DSI_CONN_CONNECTION_DEAD{20};
inline constexpr UInt32Property DSI_CONN_CONNECTION_TIMEOUT{21};
inline constexpr TextProperty DSI_CONN_CURRENT_CATALOG{22};
inline constexpr UInt32Property DSI_CONN_LOGIN_TIMEOUT{23};
inline constexpr UInt32Property DSI_CONN_PACKET_SIZE{24};
inline constexpr UIntNativeProperty DSI_CONN_QUIET_MODE{25};
inline constexpr UInt32Property DSI_CONN_TXN_ISOLATION{26};
inline constexpr UInt32Property DSI_CONN_CONVERT_FUNCTIONS{27};
inline constexpr UInt16Property DSI_CONN_CORRELATION_NAME{28};
inline constexpr UInt32Property DSI_CONN_CREATE_ASSERTION{29};
inline constexpr UInt32Property DSI_CONN_CREATE_CHARACTER_SET{30};
inline constexpr UInt32Property DSI_CONN_CREATE_COLLATION{31};
inline constexpr UInt32Property DSI_CONN_CREATE_DOMAIN{32};
inline constexpr UInt32Property DSI_CONN_CREATE_SCHEMA{33};
inline constexpr UInt32Property DSI_CONN_CREATE_TABLE{34};
inline constexpr UInt32Property DSI_CONN_CREATE_TRANSLATION{35};
inline constexpr UInt32Property DSI_CONN_CREATE_VIEW{36};
inline constexpr UInt16Property DSI_CONN_CURSOR_COMMIT_BEHAVIOR{37};
inline constexpr UInt16Property DSI_CONN_CURSOR_ROLLBACK_BEHAVIOR{38};
inline constexpr UInt32Property DSI_CONN_CURSOR_SENSITIVITY{39};
inline constexpr TextProperty DSI_CONN_DATA_SOURCE_READ_ONLY{40};
inline constexpr TextProperty DSI_CONN_DBMS_NAME{41};
inline constexpr TextProperty DSI_CONN_DBMS_VER{42};
inline constexpr UInt32Property DSI_CONN_DATETIME_LITERALS{43};
inline constexpr UInt32Property DSI_CONN_DDL_INDEX{44};
inline constexpr UInt32Property DSI_CONN_DEFAULT_TXN_ISOLATION{45};
inline constexpr TextProperty DSI_CONN_DESCRIBE_PARAMETER{46};
inline constexpr UInt32Property DSI_CONN_DROP_ASSERTION{47};
inline constexpr UInt32Property DSI_CONN_DROP_CHARACTER_SET{48};
inline constexpr UInt32Property DSI_CONN_DROP_COLLATION{49};
inline constexpr UInt32Property DSI_CONN_DROP_DOMAIN{50};
inline constexpr UInt32Property DSI_CONN_DROP_SCHEMA{51};
inline constexpr UInt32Property DSI_CONN_DROP_TABLE{52};
inline constexpr UInt32Property DSI_CONN_DROP_TRANSLATION{53};
inline constexpr UInt32Property DSI_CONN_DROP_VIEW{54};
inline constexpr TextProperty DSI_CONN_EXPRESSIONS_IN_ORDERBY{55};
inline constexpr UInt16Property DSI_CONN_GROUP_BY{56};
inline constexpr UInt16Property DSI_CONN_IDENTIFIER_CASE{57};
inline constexpr TextProperty DSI_CONN_IDENTIFIER_QUOTE_CHAR{58};
inline constexpr UInt32Property DSI_CONN_INDEX_KEYWORDS{59};
inline constexpr UInt32Property DSI_CONN_INSERT_STATEMENT{60};
inline constexpr TextProperty DSI_CONN_INTEGRITY{61};
inline constexpr TextProperty DSI_CONN_KEYWORDS{62};
inline constexpr TextProperty DSI_CONN_LIKE_ESCAPE_CLAUSE{63};
inline constexpr UInt32Property DSI_CONN_MAX_ASYNC_CONCURRENT_STATEMENTS{64};
inline constexpr UInt32Property DSI_CONN_MAX_BINARY_LITERAL_LEN{65};
inline constexpr UInt16Property DSI_CONN_MAX_CATALOG_NAME_LEN{66};
inline constexpr UInt32Property DSI_CONN_MAX_CHAR_LITERAL_LEN{67};
inline constexpr UInt16Property DSI_CONN_MAX_COLUMN_NAME_LEN{68};
inline constexpr UInt16Property DSI_CONN_MAX_COLUMNS_IN_GROUP_BY{69};
inline constexpr UInt16Property DSI_CONN_MAX_COLUMNS_IN_INDEX{70};
inline constexpr UInt16Property DSI_CONN_MAX_COLUMNS_IN_ORDER_BY{71};
inline constexpr UInt16Property DSI_CONN_MAX_COLUMNS_IN_SELECT{72};
inline constexpr UInt16Property DSI_CONN_MAX_COLUMNS_IN_TABLE{73};
inline constexpr UInt16Property DSI_CONN_MAX_CONCURRENT_ACTIVITIES{74};
inline constexpr UInt16Property DSI_CONN_MAX_CURSOR_NAME_LEN{75};
inline constexpr UInt16Property DSI_CONN_MAX_IDENTIFIER_LEN{76};
inline constexpr UInt32Property DSI_CONN_MAX_INDEX_SIZE{77};
inline constexpr UInt16Property DSI_CONN_MAX_PROCEDURE_NAME_LEN{78};
inline constexpr UInt32Property DSI_CONN_MAX_ROW_SIZE{79};
inline constexpr TextProperty DSI_CONN_MAX_ROW_SIZE_INCLUDES_LONG{80};
inline constexpr UInt16Property DSI_CONN_MAX_SCHEMA_NAME_LEN{81};
inline constexpr UInt32Property DSI_CONN_MAX_STATEMENT_LEN{82};
inline constexpr UInt16Property DSI_CONN_MAX_TABLE_NAME_LEN{83};
inline constexpr UInt16Property DSI_CONN_MAX_TABLES_IN_SELECT{84};
inline constexpr UInt16Property DSI_CONN_MAX_USER_NAME_LEN{85};
inline constexpr TextProperty DSI_CONN_MULT_RESULT_SETS{86};
inline constexpr TextProperty DSI_CONN_MULTIPLE_ACTIVE_TXN{87};
inline constexpr UInt16Property DSI_CONN_NON_NULLABLE_COLUMNS{88};
inline constexpr UInt16Property DSI_CONN_NULL_COLLATION{89};
inline constexpr UInt32Property DSI_CONN_NUMERIC_FUNCTIONS{90};
inline constexpr Int16Property DSI_CONN_ODBC_SQL_CONFORMANCE{91};
inline constexpr UInt32Property DSI_CONN_OJ_CAPABILITIES{92};
inline constexpr TextProperty DSI_CONN_ORDER_BY_COLUMNS_IN_SELECT{93};
inline constexpr TextProperty DSI_CONN_OUTER_JOINS{94};
inline constexpr UInt32Property DSI_CONN_PARAM_ARRAY_ROW_COUNTS{95};
inline constexpr TextProperty DSI_CONN_PROCEDURE_TERM{96};
inline constexpr TextProperty DSI_CONN_PROCEDURES{97};
inline constexpr UInt16Property DSI_CONN_QUOTED_IDENTIFIER_CASE{98};
inline constexpr TextProperty DSI_CONN_SCHEMA_TERM{99};
inline constexpr UInt32Property DSI_CONN_SCHEMA_USAGE{100};
inline constexpr TextProperty DSI_CONN_SERVER_NAME{101};
inline constexpr TextProperty DSI_CONN_SPECIAL_CHARACTERS{102};
inline constexpr UInt32Property DSI_CONN_SQL_CONFORMANCE{103};
inline constexpr UInt32Property DSI_CONN_STRING_FUNCTIONS{104};
inline constexpr UInt32Property DSI_CONN_SUBQUERIES{105};
inline constexpr UInt32Property DSI_CONN_CONVERT_BIGINT{106};
inline constexpr UInt32Property DSI_CONN_CONVERT_BINARY{107};
inline constexpr UInt32Property DSI_CONN_CONVERT_BIT{108};
inline constexpr UInt32Property DSI_CONN_CONVERT_CHAR{109};
inline constexpr UInt32Property DSI_CONN_CONVERT_GUID{110};
inline constexpr UInt32Property DSI_CONN_CONVERT_DATE{111};
inline constexpr UInt32Property DSI_CONN_CONVERT_DECIMAL{112};
inline constexpr UInt32Property DSI_CONN_CONVERT_DOUBLE{113};
inline constexpr UInt32Property DSI_CONN_CONVERT_FLOAT{114};
inline constexpr UInt32Property DSI_CONN_CONVERT_INTEGER{115};
inline constexpr UInt32Property DSI_CONN_CONVERT_INTERVAL_YEAR_MONTH{116};
inline constexpr UInt32Property DSI_CONN_CONVERT_INTERVAL_DAY_TIME{117};
inline constexpr UInt32Property DSI_CONN_CONVERT_LONGVARBINARY{118};
inline constexpr UInt32Property DSI_CONN_CONVERT_LONGVARCHAR{119};
inline constexpr UInt32Property DSI_CONN_CONVERT_NUMERIC{120};
inline constexpr UInt32Property DSI_CONN_CONVERT_REAL{121};
inline constexpr UInt32Property DSI_CONN_CONVERT_SMALLINT{122};
inline constexpr UInt32Property DSI_CONN_CONVERT_TIME{123};
inline constexpr UInt32Property DSI_CONN_CONVERT_TIMESTAMP{124};
inline constexpr UInt32Property DSI_CONN_CONVERT_TINYINT{125};
inline constexpr UInt32Property DSI_CONN_CONVERT_VARBINARY{126};
inline constexpr UInt32Property DSI_CONN_CONVERT_VARCHAR{127};
inline constexpr UInt32Property DSI_CONN_CONVERT_WCHAR{128};
inline constexpr UInt32Property DSI_CONN_CONVERT_WLONGVARCHAR{129};
inline constexpr UInt32Property DSI_CONN_CONVERT_WVARCHAR{130};
inline constexpr UInt32Property DSI_CONN_SYSTEM_FUNCTIONS{131};
inline constexpr TextProperty DSI_CONN_TABLE_TERM{132};
inline constexpr UInt32Property DSI_CONN_TIMEDATE_ADD_INTERVALS{133};
inline constexpr UInt32Property DSI_CONN_TIMEDATE_DIFF_INTERVALS{134};
inline constexpr UInt32Property DSI_CONN_TIMEDATE_FUNCTIONS{135};
inline constexpr UInt16Property DSI_CONN_TXN_CAPABLE{136};
inline constexpr UInt32Property DSI_CONN_TXN_ISOLATION_OPTION{137};
inline constexpr UInt32Property DSI_CONN_UNION{138};
inline constexpr TextProperty DSI_CONN_USER_NAME{139};
inline constexpr UInt32Property DSI_CONN_BATCH_ROW_COUNT{140};
inline constexpr UInt32Property DSI_CONN_BATCH_SUPPORT{141};
inline constexpr UInt32Property DSI_CONN_DYNAMIC_CURSOR_ATTRIBUTES1{142};
inline constexpr UInt32Property DSI_CONN_DYNAMIC_CURSOR_ATTRIBUTES2{143};
inline constexpr UInt32Property DSI_CONN_FORWARD_ONLY_CURSOR_ATTRIBUTES1{144};
inline constexpr UInt32Property DSI_CONN_FORWARD_ONLY_CURSOR_ATTRIBUTES2{145};
inline constexpr UInt32Property DSI_CONN_INFO_SCHEMA_VIEWS{146};
inline constexpr UInt32Property DSI_CONN_KEYSET_CURSOR_ATTRIBUTES1{147};
inline constexpr UInt32Property DSI_CONN_KEYSET_CURSOR_ATTRIBUTES2{148};
inline constexpr UInt32Property DSI_CONN_PARAM_ARRAY_SELECTS{149};
inline constexpr TextProperty DSI_CONN_ROW_UPDATES{150};
inline constexpr TextProperty DSI_CONN_SEARCH_PATTERN_ESCAPE{151};
inline constexpr UInt32Property DSI_CONN_STATIC_CURSOR_ATTRIBUTES1{152};
inline constexpr UInt32Property DSI_CONN_STATIC_CURSOR_ATTRIBUTES2{153};
inline constexpr UInt32Property DSI_CONN_SQL92_DATETIME_FUNCTIONS{154};
inline constexpr UInt32Property DSI_CONN_SQL92_FOREIGN_KEY_DELETE_RULE{155};
inline constexpr UInt32Property DSI_CONN_SQL92_FOREIGN_KEY_UPDATE_RULE{156};
inline constexpr UInt32Property DSI_CONN_SQL92_NUMERIC_VALUE_FUNCTIONS{157};
inline constexpr UInt32Property DSI_CONN_SQL92_PREDICATES{158};
inline constexpr UInt32Property DSI_CONN_SQL92_GRANT{159};
inline constexpr UInt32Property DSI_CONN_SQL92_RELATIONAL_JOIN_OPERATORS{160};
inline constexpr UInt32Property DSI_CONN_SQL92_REVOKE{161};
inline constexpr UInt32Property DSI_CONN_SQL92_ROW_VALUE_CONSTRUCTOR{162};
inline constexpr UInt32Property DSI_CONN_SQL92_STRING_FUNCTIONS{163};
inline constexpr UInt32Property DSI_CONN_SQL92_VALUE_EXPRESSIONS{164};
inline constexpr UInt32Property DSI_CONN_RESERVED_165{165};
inline constexpr UInt16Property DSI_CONN_RESERVED_166{166};
// The completed connection string, which the ODBC layer sets when it connects.
inline constexpr TextProperty DSI_CONN_CONNECTION_STRING{167};
inline constexpr Int16Property DSI_CONN_ASYNC_DBC_FUNCTIONS_ENABLE{168};
inline constexpr TextProperty DSI_CONN_DRIVER_NAME{169};
inline constexpr TextProperty DSI_CONN_DRIVER_VER{170};
inline constexpr TextProperty DSI_CONN_TRANSLATE_LIB{171};
inline constexpr UInt32Property DSI_CONN_TRANSLATE_OPTION{172};
// The EncodingType of the application's narrow strings.
inline constexpr Int16Property DSI_CONN_ANSI_ENCODING{173};
inline constexpr UInt32Property DSI_CONN_RESERVED_174{174};
// If 1, executing a statement that has an open cursor closes the cursor instead of failing.
inline constexpr UInt32Property DSI_CONN_REEXECUTE_WITH_OPEN_CURSOR{175};
// Flags that decide whether an execution returns SQL_ERROR when none of its parameter sets succeeded.
inline constexpr UInt32Property DSI_CONN_PARAM_SET_FAILURE_FLAGS{176};
// Flags for IStatement::ExecuteBatch.
inline constexpr UInt32Property DSI_CONN_BATCH_FLAGS{177};
inline constexpr std::uint32_t kBatchStopsAtError = 1;
// Flags that let an application bind fewer or more parameters than the SQL statement has markers.
inline constexpr UInt32Property DSI_CONN_ODBC_VALIDATE_PARAMETER_COUNT{178};
inline constexpr std::int32_t kConnectionPropertyCount = 178;

}  // namespace Kovra::DSI
