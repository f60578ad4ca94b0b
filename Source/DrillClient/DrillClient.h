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

/// The Drill client library: connects, runs queries and answers questions about the server's schemas.
///
/// Every request runs on a thread of its own and reports to a listener, which that thread calls. Texts are
/// UTF-8 and numbers little-endian. Functions throw nothing but std::bad_alloc; failures are statuses and
/// error objects.
namespace Drill {

/// How a request stands or ended.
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
  InvalidProperty = 100,  ///< found before anything was sent
};

/// Why a request failed. A text that begins with a code in brackets, as "[30001] ...", tells of a lost
/// connection.
struct DrillClientError {
  status_t status = QRY_FAILURE;
  std::string msg;
};

// ---- Result data ----

enum class DataMode : std::int32_t { Optional = 0, Required = 1, Repeated = 2 };

struct FieldMetadata {
  std::string name;
  MinorType minorType = MinorType::VARCHAR;
  DataMode dataMode = DataMode::Optional;
  std::int32_t precision = 0;  ///< digits, or characters; 0 when the type doesn't say
  std::int32_t scale = 0;
};

/// The values of one column in a batch: arrays that can be read in place, row by row or as a whole.
class ValueVector {
 public:
  struct Arrays {
    const char* data;              ///< all values, one after the other; perhaps not aligned
    const std::uint32_t* offsets;  ///< size + 1 places in the data, for types whose values differ in length
    const std::uint8_t* nulls;     ///< 1 for a null
  };
  /// `memory` keeps the arrays.
  ValueVector(MinorType type, std::size_t size, const Arrays& arrays, std::shared_ptr<const void> memory)
      : m_width(GetValueWidth(type)), m_size(size), m_arrays(arrays), m_memory(std::move(memory)) {}

  std::size_t size() const { return m_size; }
  bool isNull(std::size_t row) const { return m_arrays.nulls[row] != 0; }

  /// The value's bytes, valid as long as the batch; of a null, any bytes.
  std::string_view getValue(std::size_t row) const {
    if (m_width != 0) return {m_arrays.data + row * m_width, m_width};
    const std::uint32_t begin = m_arrays.offsets[row];
    return {m_arrays.data + begin, m_arrays.offsets[row + 1] - begin};
  }

  /// A value of a fixed-width type: get<std::int64_t>(row).
  template <class T>
  T get(std::size_t row) const {
    T value;
    std::memcpy(&value, m_arrays.data + row * sizeof(T), sizeof(T));
    return value;
  }

  std::size_t getWidth() const { return m_width; }  ///< 0: see the offsets
  const char* getData() const { return m_arrays.data; }
  const std::uint32_t* getOffsets() const { return m_arrays.offsets; }
  const std::uint8_t* getNulls() const { return m_arrays.nulls; }

 private:
  std::size_t m_width, m_size;
  Arrays m_arrays;
  std::shared_ptr<const void> m_memory;
};

/// Some rows of a result, column by column. It depends on nothing else: it may outlive its query and its
/// client.
class RecordBatch {
 public:
  RecordBatch(std::shared_ptr<const std::vector<FieldMetadata>> fields, std::vector<ValueVector> vectors)
      : m_fields(std::move(fields)), m_vectors(std::move(vectors)) {}

  std::size_t getNumFields() const { return m_vectors.size(); }
  std::size_t getNumRecords() const { return m_vectors.empty() ? 0 : m_vectors[0].size(); }
  const FieldMetadata& getFieldMetadata(std::size_t column) const { return (*m_fields)[column]; }
  const ValueVector& getVector(std::size_t column) const { return m_vectors[column]; }

 private:
  std::shared_ptr<const std::vector<FieldMetadata>> m_fields;
  std::vector<ValueVector> m_vectors;
};

// Calendar fields of date and time values.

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

// ---- Requests ----

class Request;
/// A request that was sent. It is valid until freeQueryResources.
using QueryHandle = Request*;

enum class QueryType : std::int32_t { SQL = 1 };

enum class Searchability : std::int32_t { None = 1, OnlyLike = 2, AllButLike = 3, All = 4 };
enum class Updatability : std::int32_t { ReadOnly = 1, Writable = 2 };

/// A column that a prepared query will return.
struct PreparedColumn : FieldMetadata {
  std::string label, catalogName, schemaName, tableName;
  std::string dataType;  ///< SQL name, as "CHARACTER VARYING"
  bool isNullable = true, isSigned = false, isCaseSensitive = false;
  Searchability searchability = Searchability::All;
  Updatability updatability = Updatability::ReadOnly;
};

struct PreparedStatement {
  std::string sql;
  std::vector<PreparedColumn> columns;
  std::string serverHandle;  ///< by which the server knows it; empty if it wasn't prepared by one
};

/// Receives a result: a first batch with fields also when there are no rows (unless a server sent none), then
/// one last call without batch and error, after which getQueryStatus tells how the query ended
/// (QRY_COMPLETED, QRY_CANCELED). A failure is the last call too: it has an error and no batch. The batch
/// belongs to the listener, which frees it with freeRecordBatch. The next rows wait until the listener
/// returns; any answer but QRY_SUCCESS ends the query without a further call.
using QueryResultsListener = status_t (*)(QueryHandle, RecordBatch*, const DrillClientError*);

/// Called exactly once a request, also when it could not start: with the context given at the request, and
/// with either a prepared statement or an error.
using PreparedStatementListener = status_t (*)(void* context, const PreparedStatement*,
                                               const DrillClientError*);

/// Called exactly once a request, also when it could not start: with either all records or an error.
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

/// What the server is and can do. A length or a number of 0 means that there is no limit or that it isn't
/// known.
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
  /// Flags: 2 correlated, 4 in a comparison, 8 EXISTS, 16 IN, 32 quantified.
  std::uint32_t subqueries = 0;
  /// Flags, each twice the value that ODBC gives it in SQL_DATETIME_LITERALS, SQL_OJ_CAPABILITIES and
  /// SQL_UNION.
  std::uint32_t dateTimeLiterals = 0, outerJoins = 0, unions = 0;
};

class Backend;
class Session;

// What the library exports, though it is built with hidden symbols.
#pragma GCC visibility push(default)

class DrillClient;

/// Answers questions about the server. Patterns are those of LIKE with the escape character "\".
class Metadata {
 public:
  const ServerInfo& getServerInfo() const;
  bool isConvertSupported(MinorType from, MinorType to) const;

  status_t getCatalogs(const std::string& pattern, MetadataListener<meta::CatalogMetadata> listener,
                       void* context, QueryHandle* handle);
  status_t getSchemas(const std::string& catalogPattern, const std::string& schemaPattern,
                      MetadataListener<meta::SchemaMetadata> listener, void* context, QueryHandle* handle);
  /// Table types are given in upper case; null asks for all.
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

/// A copy of the values of DrillClientConfig.
struct ClientConfiguration {
  std::chrono::seconds handshakeTimeout{5}, queryTimeout{0}, heartbeat{15};
  std::string applicationName, clientName = "Drill client library";
  std::string saslPluginPath;
};

/// Settings of the whole process. Each connection takes them as they are when it connects.
class DrillClientConfig {
 public:
  static void setHandshakeTimeout(std::int32_t seconds);
  /// The longest wait for the next rows of a query; 0 waits for ever.
  static void setQueryTimeout(std::int32_t seconds);
  static void setHeartbeatFrequency(std::int32_t seconds);
  static void setApplicationName(const std::string& name);
  static void setClientName(const std::string& name);
  static void setSaslPluginPath(const std::string& folder);
  static ClientConfiguration get();
};

/// What a connection is told beside its address: who connects, how, and to which schema. Servers also get the
/// properties that this library doesn't know.
///
/// At the host "embedded" the library answers by itself, from embedded databases. Their own properties:
///   dataFolder       each NAME.db in it is the schema NAME; without this property the environment variable
///                    DRILL_CLIENT_DATA names the folder, else it is SampleData beside the library
///   rowsPerBatch     4096 unless set
///   serverName, serverVersion        what the server says it is
///   connectStatus, connectError      make connect fail with this number and text
///   failAfterBatches, delayMs        lose the connection after so many batches; wait before every answer
class DrillUserProperties {
 public:
  struct KeyLess {
    bool operator()(std::string_view left, std::string_view right) const {
      return std::ranges::lexicographical_compare(left, right, {}, ToUpperAscii, ToUpperAscii);
    }
  };
  using Map = std::map<std::string, std::string, KeyLess>;

  /// Keys are case-insensitive. A later value replaces an earlier one.
  void setProperty(const std::string& key, const std::string& value) { m_properties[key] = value; }
  const Map& getProperties() const { return m_properties; }

 private:
  Map m_properties;
};

/// The error of every request on a connection that was inherited through fork().
inline constexpr char kInheritedConnectionError[] =
    "[30001] The connection belongs to the parent process and can't be used after fork(); open a new one.";

/// A connection. Any thread may send requests, several at a time.
///
/// Listener, context and handle come last in every request: the handle is written before the first call of
/// the listener, and the request lives until the handle is given to freeQueryResources. The status that a
/// request returns only says whether it was sent; what became of it, the listener is told in every case.
class DrillClient {
 public:
  DrillClient();
  ~DrillClient();  ///< cancels and frees whatever is still open
  DrillClient(const DrillClient&) = delete;
  DrillClient& operator=(const DrillClient&) = delete;

  /// Starts the log of the process. Without a file it goes to the standard error output.
  /// Levels: 0 trace, 1 debug, 2 information, 3 warning, 4 error, 5 fatal.
  static void initLogging(const char* file, std::int32_t level);

  /// Address: "local=host:port", or "zk=quorum/root/id" for a cluster that ZooKeeper knows.
  ConnectionStatus connect(const std::string& address, const DrillUserProperties& properties,
                           ClientConfiguration configuration = DrillClientConfig::get());
  const std::string& getError() const;  ///< why connect failed
  /// The server whose name connect couldn't resolve. Empty after other failures, and for ZooKeeper's own
  /// hosts.
  const std::string& getUnknownHost() const;
  /// False also when the server has gone since.
  bool isConnected() const;
  void close();

  status_t submitQuery(QueryType type, const std::string& sql, QueryResultsListener listener, void* context,
                       QueryHandle* handle);
  status_t prepareQuery(const std::string& sql, PreparedStatementListener listener, void* context,
                        QueryHandle* handle);
  status_t executeQuery(const PreparedStatement& statement, QueryResultsListener listener, void* context,
                        QueryHandle* handle);

  /// Asks the query to end soon. Its listener is told when it has, unless it ended by itself before.
  void cancelQuery(QueryHandle handle);
  /// Ends the request and frees its errors, prepared statement and records. When it returns no listener runs,
  /// and none will be called. So a listener must neither call it nor wait for its caller.
  void freeQueryResources(QueryHandle handle);
  /// On any thread, at any time.
  static void freeRecordBatch(RecordBatch* batch);

  static status_t getQueryStatus(QueryHandle handle);
  static void* getApplicationContext(QueryHandle handle);

  /// Null while not connected.
  Metadata* getMetadata();
  void freeMetadata(Metadata* metadata);

 private:
  std::unique_ptr<Session> m_session;
};

#pragma GCC visibility pop

}  // namespace Drill
