#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstring>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "DrillClient/Ascii.h"
#include "DrillClient/MinorType.h"

/// The Drill client library connects to a server, runs queries and lists the server's metadata.
///
/// Every request runs on a thread of its own, which calls the request's listener. Strings are UTF-8 and
/// numbers are little-endian. Functions throw only std::bad_alloc; they report other failures through
/// statuses and error objects.
namespace Drill {

/// The current or final status of a request.
enum status_t : std::int32_t {
  QRY_SUCCESS = 0,
  QRY_FAILURE = 1,
  QRY_SUCCESS_WITH_INFO = 2,
  QRY_NO_MORE_DATA = 3,
  QRY_CANCEL = 4,
  QRY_OUT_OF_BOUNDS = 5,
  QRY_CLIENT_OUTOFMEM = 6,
  QRY_INTERNAL_ERROR = 7,
  QRY_COMM_ERROR = 8,
  QRY_COMPLETED = 11,
  QRY_CANCELED = 12,
  QRY_FAILED = 13,
  QRY_UNKNOWN_QUERY = 14,
  QRY_TIMEOUT = 15,
};

enum class ConnectionStatus : std::int32_t {
  Success = 0,
  Failure = 1,
  HandshakeFailure = 2,
  ZooKeeperFailure = 4,
  HandshakeTimeout = 5,
  HostNotFound = 6,
  AuthenticationFailure = 7,
  BadRpcVersion = 8,
  InvalidProperty = 100,  ///< a property was rejected before anything was sent
};

/// Describes why a request failed. If the connection was lost, the message begins with a code in brackets,
/// such as "[30001] ...".
struct DrillClientError {
  status_t status = QRY_FAILURE;
  std::string msg;
};

// ---- Result data ----

enum class DataMode : std::int32_t { Optional = 0, Required = 1, Repeated = 2 };

/// Describes one column of a result.
struct FieldMetadata {
  std::string name;
  MinorType minorType = MinorType::VARCHAR;
  DataMode dataMode = DataMode::Optional;
  std::int32_t precision = 0;  ///< digits or characters; 0 if the type has no precision
  std::int32_t scale = 0;
};

/// The largest number of columns that a result may have. ODBC counts them in 16 signed bits.
inline constexpr std::size_t kMaxColumns = INT16_MAX;
/// Returns the error for a result with more than kMaxColumns columns.
inline DrillClientError MakeTooManyColumnsError(std::size_t columns) {
  return {QRY_OUT_OF_BOUNDS, "The result has " + std::to_string(columns) +
                                 " columns, but the driver can return at most " +
                                 std::to_string(kMaxColumns) + ". Select fewer columns."};
}

/// The values of one column in a batch, as arrays that can be read in place. kMinorTypes describes the format
/// of each type. A vector is immutable, so any thread may read it.
class ValueVector {
 public:
  struct Arrays {
    const char* data;              ///< all values, back to back; may be unaligned
    const std::uint32_t* offsets;  ///< size + 1 offsets into `data`, for variable-width types
    const std::uint8_t* nulls;     ///< one byte per row: 1 for NULL, 0 for a value
  };
  /// Creates a view of the arrays and keeps `memory`, their owner, alive.
  ValueVector(MinorType type, std::size_t size, const Arrays& arrays, std::shared_ptr<const void> memory)
      : m_width(GetValueWidth(type)), m_size(size), m_arrays(arrays), m_memory(std::move(memory)) {}

  std::size_t size() const { return m_size; }
  bool isNull(std::size_t row) const { return m_arrays.nulls[row] != 0; }

  /// Returns the bytes of a value, which stay valid as long as the batch. The bytes of a NULL are arbitrary.
  std::string_view getValue(std::size_t row) const {
    if (m_width != 0) return {m_arrays.data + row * m_width, m_width};
    const std::uint32_t begin = m_arrays.offsets[row];
    return {m_arrays.data + begin, m_arrays.offsets[row + 1] - begin};
  }

  /// Returns a value of a fixed-width type. T must have the type's width: get<std::int64_t>(row).
  template <class T>
  T get(std::size_t row) const {
    T value;
    std::memcpy(&value, m_arrays.data + row * sizeof(T), sizeof(T));
    return value;
  }

  std::size_t getWidth() const { return m_width; }  ///< 0 for a variable-width type
  /// Returns the size of all values in bytes.
  std::size_t getDataSize() const {
    return m_width != 0 ? m_size * m_width : m_arrays.offsets[m_size] - m_arrays.offsets[0];
  }
  const char* getData() const { return m_arrays.data; }
  const std::uint32_t* getOffsets() const { return m_arrays.offsets; }
  const std::uint8_t* getNulls() const { return m_arrays.nulls; }

 private:
  std::size_t m_width, m_size;
  Arrays m_arrays;
  std::shared_ptr<const void> m_memory;
};

/// Consecutive rows of a result, stored column by column. A batch shares ownership of its memory, so it may
/// outlive its query and its client.
class RecordBatch {
 public:
  RecordBatch(std::shared_ptr<const std::vector<FieldMetadata>> fields, std::vector<ValueVector> vectors)
      : m_fields(std::move(fields)),
        m_vectors(std::move(vectors)),
        m_numRecords(m_vectors.empty() ? 0 : m_vectors[0].size()) {
    for (const ValueVector& vector : m_vectors) m_dataSize += vector.getDataSize();
  }
  /// Creates a batch of records without fields, such as those of a JSON file with only empty objects.
  explicit RecordBatch(std::size_t numRecords) : m_numRecords(numRecords) {}

  std::size_t getNumFields() const { return m_vectors.size(); }
  std::size_t getNumRecords() const { return m_numRecords; }
  /// Returns the size of all values in bytes.
  std::size_t getDataSize() const { return m_dataSize; }
  const FieldMetadata& getFieldMetadata(std::size_t column) const { return (*m_fields)[column]; }
  const ValueVector& getVector(std::size_t column) const { return m_vectors[column]; }

 private:
  std::shared_ptr<const std::vector<FieldMetadata>> m_fields;
  std::vector<ValueVector> m_vectors;
  std::size_t m_numRecords, m_dataSize = 0;
};

// ---- Date and time values, split into their fields ----

struct DateHolder {
  explicit constexpr DateHolder(std::int64_t epochMilliseconds)
      : DateHolder(std::chrono::year_month_day(
            std::chrono::floor<std::chrono::days>(std::chrono::sys_time<std::chrono::milliseconds>(
                std::chrono::milliseconds(epochMilliseconds))))) {}
  explicit constexpr DateHolder(std::chrono::year_month_day date)
      : year(int(date.year())), month(unsigned(date.month())), day(unsigned(date.day())) {}

  std::int32_t year;
  std::uint32_t month, day;
};

struct TimeHolder {
  explicit constexpr TimeHolder(std::int32_t millisecondsOfDay)
      : hour(millisecondsOfDay / 3'600'000),
        minute(millisecondsOfDay / 60'000 % 60),
        second(millisecondsOfDay / 1000 % 60),
        millisecond(millisecondsOfDay % 1000) {}

  std::uint32_t hour, minute, second, millisecond;
};

struct DateTimeHolder : DateHolder, TimeHolder {
  explicit constexpr DateTimeHolder(std::int64_t epochMilliseconds)
      : DateHolder(epochMilliseconds),
        TimeHolder(static_cast<std::int32_t>((epochMilliseconds % kDay + kDay) % kDay)) {}

 private:
  static constexpr std::int64_t kDay = 86'400'000;
};

/// Returns the whole days in a number of months. They have their mean length: 400 years have 146,097 days.
constexpr std::int64_t MonthsToDays(std::int64_t months) { return months * 146'097 / (400 * 12); }

// ---- Requests ----

class RequestThread;
/// Identifies a request. The handle is valid until it is passed to freeQueryResources.
using QueryHandle = RequestThread*;

enum class QueryType : std::int32_t { SQL = 1 };

enum class Searchability : std::int32_t { None = 1, OnlyLike = 2, AllButLike = 3, All = 4 };
enum class Updatability : std::int32_t { ReadOnly = 1, Writable = 2 };

/// A column that a prepared query will return.
struct PreparedColumn : FieldMetadata {
  std::string label, catalogName, schemaName, tableName;
  std::string dataType;  ///< the SQL name, such as "CHARACTER VARYING"; empty if the server named none
  bool isNullable = true, isSigned = false, isCaseSensitive = false;
  Searchability searchability = Searchability::All;
  Updatability updatability = Updatability::ReadOnly;
};

struct PreparedStatement {
  std::string sql;
  std::vector<PreparedColumn> columns;
  std::string serverHandle;  ///< the server's opaque handle; empty if no server prepared the statement
};

/// Receives the result of a query, one batch per call. A result without rows normally still has one empty
/// batch that describes the columns, but a server may send no batch at all. The listener owns each batch and
/// frees it with freeRecordBatch.
///
/// The last call has no batch. It has an error if the query failed; otherwise getQueryStatus returns
/// QRY_COMPLETED or QRY_CANCELED.
///
/// The next batch isn't delivered until the listener returns. If the listener returns anything but
/// QRY_SUCCESS, the query is canceled and the listener isn't called again. If the listener throws
/// std::bad_alloc for a batch, the query fails. It must not throw from its last call.
using QueryResultsListener = status_t (*)(QueryHandle, RecordBatch*, const DrillClientError*);

/// Receives either a prepared statement or an error. It is called exactly once per request, even if the
/// request couldn't be started.
using PreparedStatementListener = status_t (*)(void* context, const PreparedStatement*,
                                               const DrillClientError*);

/// Receives either all records of a metadata request or an error. It is called exactly once per request, even
/// if the request couldn't be started.
template <class Record>
using MetadataListener = status_t (*)(void* context, const std::vector<Record>*, const DrillClientError*);

// ---- Server metadata ----

namespace meta {

struct CatalogMetadata {
  std::string catalogName;
  std::optional<std::string> description, connect;
};

struct SchemaMetadata {
  std::string catalogName, schemaName;
  std::optional<std::string> owner, type, mutability;
};

struct TableMetadata {
  std::string catalogName, schemaName, tableName;
  std::optional<std::string> type;
};

struct ColumnMetadata {
  std::string catalogName, schemaName, tableName, columnName;
  std::optional<std::string> dataType, defaultValue, intervalType;
  std::optional<bool> isNullable;
  std::optional<std::int32_t> ordinalPosition, columnSize, charMaxLength, charOctetLength, numericPrecision,
      numericRadix, numericScale, intervalPrecision;
};

}  // namespace meta

enum class CorrelationNames : std::int32_t { None = 1, Different = 2, Any = 3 };
enum class CollationSupport : std::int32_t { None = 1, GroupBy = 2 };
enum class GroupBySupport : std::int32_t { None = 0, EqualsSelect = 1, ContainsSelect = 2, Unrelated = 3 };
enum class IdentifierCase : std::int32_t { Lower = 0, Mixed = 1, Upper = 2, Sensitive = 3 };
enum class NullCollation : std::int32_t { AtStart = 0, AtEnd = 1, High = 2, Low = 3 };

// Flags for the bit masks in ServerInfo.
namespace Subqueries {
inline constexpr std::uint32_t kCorrelated = 2, kComparison = 4, kExists = 8, kIn = 16, kQuantified = 32;
}
namespace OuterJoins {
inline constexpr std::uint32_t kAll = 0xFE, kAllComparisonOperators = 0x80;
}
inline constexpr std::uint32_t kAllDateTimeLiterals = 0x1FFFE;
inline constexpr std::uint32_t kUnion = 2, kUnionAll = 4;

/// The server's name, version and capabilities. A maximum of 0 means that there is no limit or that the limit
/// is unknown.
struct ServerInfo {
  std::string serverName;
  std::uint32_t majorVersion = 0, minorVersion = 0, patchVersion = 0;
  bool allTablesSelectable = false;
  bool catalogAtStart = false;
  std::string catalogSeparator, catalogTerm;
  bool columnAliasing = false;
  bool nullPlusNonNullIsNull = false;
  CorrelationNames correlationNames = CorrelationNames::None;
  bool readOnly = false;
  CollationSupport collation = CollationSupport::None;
  GroupBySupport groupBy = GroupBySupport::None;
  IdentifierCase identifierCase = IdentifierCase::Mixed, quotedIdentifierCase = IdentifierCase::Mixed;
  std::string identifierQuote;
  std::vector<std::string> sqlKeywords;
  bool likeEscapeClause = false;
  std::uint32_t maxBinaryLiteralLength = 0, maxCatalogNameLength = 0, maxCharLiteralLength = 0,
                maxColumnNameLength = 0, maxColumnsInGroupBy = 0, maxColumnsInOrderBy = 0,
                maxColumnsInSelect = 0, maxCursorNameLength = 0, maxStatements = 0, maxRowSize = 0,
                maxSchemaNameLength = 0, maxStatementLength = 0, maxTableNameLength = 0,
                maxTablesInSelect = 0, maxUserNameLength = 0;
  bool rowSizeIncludesLongData = false;
  NullCollation nullCollation = NullCollation::High;
  std::vector<std::string> numericFunctions, stringFunctions, systemFunctions, dateTimeFunctions;
  bool unrelatedOrderByColumns = false;
  std::string schemaTerm, searchEscape, specialCharacters, tableTerm;
  bool transactions = false;
  /// A combination of the flags in Drill::Subqueries.
  std::uint32_t subqueries = 0;
  /// The bit masks of ODBC's SQL_DATETIME_LITERALS, SQL_OJ_CAPABILITIES and SQL_UNION, shifted left by one
  /// bit.
  std::uint32_t dateTimeLiterals = 0, outerJoins = 0, unions = 0;
};

class Backend;
class Session;

// The library is built with hidden symbols, and exports only the classes below.
#pragma GCC visibility push(default)

class DrillClient;

/// Provides the server's capabilities and lists its catalogs, schemas, tables and columns. Patterns have the
/// syntax of LIKE, with the escape character "\". DrillClient::getMetadata creates this object, which must be
/// freed before the client. Any thread may call it.
class Metadata {
 public:
  const ServerInfo& getServerInfo() const;
  bool isConvertSupported(MinorType from, MinorType to) const;

  status_t getCatalogs(const std::string& pattern, MetadataListener<meta::CatalogMetadata> listener,
                       void* context, QueryHandle* handle);
  status_t getSchemas(const std::string& catalogPattern, const std::string& schemaPattern,
                      MetadataListener<meta::SchemaMetadata> listener, void* context, QueryHandle* handle);
  /// Lists the tables whose type is in `tableTypes`, which holds upper-case names. Null selects all types.
  status_t getTables(const std::string& catalogPattern, const std::string& schemaPattern,
                     const std::string& tablePattern, const std::vector<std::string>* tableTypes,
                     MetadataListener<meta::TableMetadata> listener, void* context, QueryHandle* handle);
  status_t getColumns(const std::string& catalogPattern, const std::string& schemaPattern,
                      const std::string& tablePattern, const std::string& columnPattern,
                      MetadataListener<meta::ColumnMetadata> listener, void* context, QueryHandle* handle);

 private:
  friend class DrillClient;
  Metadata(Session& session, std::shared_ptr<const Backend> backend)
      : m_session(session), m_backend(std::move(backend)) {}

  Session& m_session;
  std::shared_ptr<const Backend> m_backend;
};

// ---- Client ----

/// A snapshot of the settings in DrillClientConfig.
struct ClientConfiguration {
  std::chrono::seconds handshakeTimeout{5}, queryTimeout{0}, heartbeat{15};
  std::string applicationName, clientName = "Drill client library";
  std::string saslPluginPath;
};

/// The process-wide settings. A connection copies them when it connects, so later changes don't affect it.
/// Any thread may call these functions.
class DrillClientConfig {
 public:
  static void setHandshakeTimeout(std::int32_t seconds);
  /// Sets the longest wait for the next batch of a query, or for the response to another request; 0 means no
  /// limit.
  static void setQueryTimeout(std::int32_t seconds);
  static void setHeartbeatFrequency(std::int32_t seconds);
  static void setApplicationName(const std::string& name);
  static void setClientName(const std::string& name);
  static void setSaslPluginPath(const std::string& folder);
  static ClientConfiguration get();
};

/// The user properties of a connection: key-value pairs such as the user name, the authentication mechanism
/// and the schema. Properties that this library doesn't use itself are passed on to the server.
///
/// For the host "embedded", the library serves SQLite databases instead of connecting to a server. This mode
/// has properties of its own:
/// - dataFolder: each file NAME.db in this folder is the schema NAME. The default is the folder in the
///   environment variable DRILL_CLIENT_DATA or, without it, SampleData beside the library. Only the latter is
///   read-only.
/// - rowsPerBatch: the maximum number of rows in a batch; 4096 by default.
/// - serverName, serverVersion: the name and version to report in ServerInfo.
/// - connectStatus, connectError: make connect fail with this status and message.
/// - failAfterBatches: simulates a lost connection after this many batches.
/// - delayMs: delays every batch and every response by this many milliseconds.
class DrillUserProperties {
 public:
  struct KeyLess {
    bool operator()(std::string_view left, std::string_view right) const {
      return std::ranges::lexicographical_compare(left, right, {}, ToUpperAscii, ToUpperAscii);
    }
  };
  using Map = std::map<std::string, std::string, KeyLess>;

  /// Sets a property, replacing any earlier value. Keys are case-insensitive.
  void setProperty(const std::string& key, const std::string& value) { m_properties[key] = value; }
  const Map& getProperties() const { return m_properties; }

 private:
  Map m_properties;
};

/// The error of every request on a connection that was inherited through fork().
inline constexpr char kInheritedConnectionError[] =
    "[30001] The connection belongs to the parent process and can't be used after fork(); open a new one.";

/// A connection to a Drill server or to the embedded databases. Any thread may send requests, and several
/// requests may run at the same time.
///
/// The last three parameters of every request function are `listener`, `context` and `handle`. The handle is
/// written before the listener's first call, and the request exists until the handle is passed to
/// freeQueryResources. The returned status shows only whether the request was started. The listener receives
/// the outcome in either case. If a function throws std::bad_alloc, there is no request: the handle isn't
/// written and the listener isn't called.
class DrillClient {
 public:
  DrillClient();
  ~DrillClient();  ///< cancels and frees all remaining requests
  DrillClient(const DrillClient&) = delete;
  DrillClient& operator=(const DrillClient&) = delete;

  /// Starts the process-wide log. If `file` is null or can't be opened, the log goes to standard error. The
  /// levels are 0 trace, 1 debug, 2 information, 3 warning, 4 error and 5 fatal.
  static void initLogging(const char* file, std::int32_t level);

  /// Connects and logs in, after closing any earlier connection. The address is "local=host:port" for one
  /// server, or "zk=quorum/root/id" for a cluster that is registered in ZooKeeper.
  ConnectionStatus connect(const std::string& address, const DrillUserProperties& properties,
                           ClientConfiguration configuration = DrillClientConfig::get());
  /// Returns the reason why connect failed, or an empty string if it succeeded.
  const std::string& getError() const;
  /// Returns the name of the Drill server that connect couldn't resolve. The string is empty after any other
  /// failure, including an unknown ZooKeeper host.
  const std::string& getUnknownHost() const;
  /// Returns true if the connection is open and hasn't been lost.
  bool isConnected() const;
  /// Cancels all running requests and closes the connection. Their handles must still be freed.
  void close();

  status_t submitQuery(QueryType type, const std::string& sql, QueryResultsListener listener, void* context,
                       QueryHandle* handle);
  status_t prepareQuery(const std::string& sql, PreparedStatementListener listener, void* context,
                        QueryHandle* handle);
  status_t executeQuery(const PreparedStatement& statement, QueryResultsListener listener, void* context,
                        QueryHandle* handle);

  /// Requests cancellation and returns without waiting. The listener gets its last call as usual, with the
  /// status QRY_CANCELED unless the query ended first.
  void cancelQuery(QueryHandle handle);
  /// Lets the request wait for the server without the limit that DrillClientConfig::setQueryTimeout has set.
  void removeTimeout(QueryHandle handle);
  /// Cancels the request, waits for its thread, and frees its error, prepared statement or records. After
  /// this function returns, the listener isn't running and won't be called again. To avoid a deadlock, a
  /// listener must neither call this function nor wait for a thread that does.
  void freeQueryResources(QueryHandle handle);
  /// Frees a batch. Any thread may call this function, even after the client was destroyed.
  static void freeRecordBatch(RecordBatch* batch);

  static status_t getQueryStatus(QueryHandle handle);
  static void* getApplicationContext(QueryHandle handle);

  /// Returns a new Metadata object, which the caller frees with freeMetadata, or null if not connected.
  Metadata* getMetadata();
  void freeMetadata(Metadata* metadata);

 private:
  std::unique_ptr<Session> m_session;
};

#pragma GCC visibility pop

}  // namespace Drill
