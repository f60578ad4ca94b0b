#pragma once

#include <cstdint>

/// The protobuf messages of Drill's RPC protocol, with the numbers of the fields that this library uses.
/// They are defined in the folder protocol/src/main/protobuf of Drill's source code.
/// Messages are written with protozero::pbf_writer and read with ReadFields, so no code is generated.
namespace Drill::Protocol {

using FieldNumber = std::uint32_t;

// ---- Field values ----

inline constexpr std::int32_t kCurrentRpcVersion = 5;
inline constexpr std::int32_t kUserChannel = 2;
inline constexpr std::int32_t kSaslSupportsEncryption = 2;
/// The results mode in which the server streams the whole result.
inline constexpr std::int32_t kStreamFull = 1;
inline constexpr std::int32_t kCollateInGroupBy = 1;
inline constexpr std::int32_t kOrderByUnrelatedColumns = 1;

enum class HandshakeStatus : std::int32_t {
  Success = 1,
  RpcVersionMismatch = 2,
  AuthenticationFailed = 3,
  UnknownFailure = 4,
  AuthenticationRequired = 5,
};
enum class SaslStatus : std::int32_t { Start = 1, InProgress = 2, Success = 3, Failed = 4 };
enum class ServerState : std::int32_t { Starting = 0, Online = 1, Leaving = 2, Offline = 3 };
enum class PlanType : std::int32_t { Sql = 1, PreparedStatement = 5 };
enum class ResponseStatus : std::int32_t { Ok = 1, TimedOut = 3 };

// ---- Framing and errors ----

/// The outermost message. On the wire it has a length prefix, which is a varint.
struct Envelope {
  enum Number : FieldNumber { kHeader = 1, kBody = 2, kRawData = 3 };
};

struct Header {
  enum Number : FieldNumber { kMode = 1, kCoordinationId = 2, kRpcType = 3 };
};

/// The body of an acknowledgement, a ping and a pong.
struct Ack {
  enum Number : FieldNumber { kOk = 1 };
};

/// The layout shared by the responses to prepare, metadata and GetServerMeta requests.
struct Response {
  enum Number : FieldNumber { kStatus = 1, kPayload = 2, kError = 3 };
};

struct Error {
  enum Number : FieldNumber { kMessage = 4, kException = 5 };
};

struct Exception {
  enum Number : FieldNumber { kMessage = 2 };
};

// ---- Connecting ----

struct UserToBitHandshake {
  enum Number : FieldNumber {
    kChannel = 1,
    kSupportListening = 2,
    kRpcVersion = 3,
    kCredentials = 4,
    kProperties = 5,
    kSupportComplexTypes = 6,
    kSupportTimeout = 7,
    kClientInfos = 8,
    kSaslSupport = 9
  };
};

struct Credentials {
  enum Number : FieldNumber { kUserName = 1 };
};

struct Properties {
  enum Number : FieldNumber { kProperty = 1 };
};

struct Property {
  enum Number : FieldNumber { kKey = 1, kValue = 2 };
};

/// The name and version of a client or a server.
struct Infos {
  enum Number : FieldNumber {
    kName = 1,
    kVersion = 2,
    kMajorVersion = 3,
    kMinorVersion = 4,
    kPatchVersion = 5,
    kApplication = 6
  };
};

struct BitToUserHandshake {
  enum Number : FieldNumber {
    kRpcVersion = 2,
    kStatus = 3,
    kErrorMessage = 5,
    kServerInfos = 6,
    kMechanisms = 7,
    kSupportedRequests = 8,
    kEncrypted = 9,
    kMaxWrappedSize = 10
  };
};

struct SaslMessage {
  enum Number : FieldNumber { kMechanism = 1, kData = 2, kStatus = 3 };
};

/// The content of a server's node in ZooKeeper.
struct Registration {
  enum Number : FieldNumber { kEndpoint = 3 };
};

struct Endpoint {
  enum Number : FieldNumber { kAddress = 1, kUserPort = 2, kState = 7 };
};

// ---- Queries ----

struct RunQuery {
  enum Number : FieldNumber { kResultsMode = 1, kType = 2, kPlan = 3, kPreparedStatementHandle = 5 };
};

struct QueryId {
  enum Number : FieldNumber { kPart1 = 1, kPart2 = 2 };
};

struct QueryData {
  enum Number : FieldNumber { kQueryId = 1, kRecordBatchDef = 3 };
};

struct QueryResult {
  enum Number : FieldNumber { kState = 1, kQueryId = 2, kError = 3 };
};

struct RecordBatchDef {
  enum Number : FieldNumber { kRecordCount = 1, kField = 2 };
};

/// The description of a column in a batch, or of one of the vectors that make up a column.
struct Field {
  enum Number : FieldNumber { kType = 1, kName = 2, kChild = 3, kValueCount = 4, kBufferLength = 7 };
};

struct FieldType {
  enum Number : FieldNumber { kMinorType = 1, kMode = 2, kPrecision = 4, kScale = 5 };
};

struct FieldName {
  enum Number : FieldNumber { kName = 2 };
};

struct PrepareRequest {
  enum Number : FieldNumber { kSql = 1 };
};

struct PreparedStatement {
  enum Number : FieldNumber { kColumn = 1, kHandle = 2 };
};

struct PreparedColumn {
  enum Number : FieldNumber {
    kCatalog = 1,
    kSchema = 2,
    kTable = 3,
    kName = 4,
    kLabel = 5,
    kDataType = 6,
    kNullable = 7,
    kPrecision = 8,
    kScale = 9,
    kSigned = 10,
    kSearchability = 13,
    kUpdatability = 14,
    kCaseSensitivity = 16
  };
};

// ---- Metadata ----

/// The layout shared by the four metadata requests. Field 4 depends on the request.
struct MetadataRequest {
  enum Number : FieldNumber {
    kCatalogFilter = 1,
    kSchemaFilter = 2,
    kTableFilter = 3,
    kColumnFilter = 4,
    kTableType = 4
  };
};

struct Filter {
  enum Number : FieldNumber { kPattern = 1, kEscape = 2 };
};

struct CatalogRecord {
  enum Number : FieldNumber { kName = 1, kDescription = 2, kConnect = 3 };
};

struct SchemaRecord {
  enum Number : FieldNumber { kCatalog = 1, kName = 2, kOwner = 3, kType = 4, kMutable = 5 };
};

struct TableRecord {
  enum Number : FieldNumber { kCatalog = 1, kSchema = 2, kName = 3, kType = 4 };
};

struct ColumnRecord {
  enum Number : FieldNumber {
    kCatalog = 1,
    kSchema = 2,
    kTable = 3,
    kName = 4,
    kOrdinalPosition = 5,
    kDefault = 6,
    kNullable = 7,
    kDataType = 8,
    kCharMaxLength = 9,
    kCharOctetLength = 10,
    kNumericPrecision = 11,
    kNumericRadix = 12,
    kNumericScale = 13,
    kIntervalType = 15,
    kIntervalPrecision = 16,
    kColumnSize = 17
  };
};

struct ServerMeta {
  enum Number : FieldNumber {
    kAllTablesSelectable = 1,
    kBlobIncludedInMaxRowSize = 2,
    kCatalogAtStart = 3,
    kCatalogSeparator = 4,
    kCatalogTerm = 5,
    kCollate = 6,
    kColumnAliasing = 7,
    kConvert = 8,
    kCorrelationNames = 9,
    kDateTimeFunctions = 10,
    kDateTimeLiterals = 11,
    kGroupBy = 12,
    kIdentifierCase = 13,
    kIdentifierQuote = 14,
    kLikeEscapeClause = 15,
    kMaxBinaryLiteralLength = 16,
    kMaxCatalogNameLength = 17,
    kMaxCharLiteralLength = 18,
    kMaxColumnNameLength = 19,
    kMaxColumnsInGroupBy = 20,
    kMaxColumnsInOrderBy = 21,
    kMaxColumnsInSelect = 22,
    kMaxCursorNameLength = 23,
    kMaxRowSize = 25,
    kMaxSchemaNameLength = 26,
    kMaxStatementLength = 27,
    kMaxStatements = 28,
    kMaxTableNameLength = 29,
    kMaxTablesInSelect = 30,
    kMaxUserNameLength = 31,
    kNullCollation = 32,
    kNullPlusNonNullEqualsNull = 33,
    kNumericFunctions = 34,
    kOrderBy = 35,
    kOuterJoins = 36,
    kQuotedIdentifierCase = 37,
    kReadOnly = 38,
    kSchemaTerm = 39,
    kSearchEscape = 40,
    kSpecialCharacters = 42,
    kSqlKeywords = 43,
    kStringFunctions = 44,
    kSubqueries = 45,
    kSystemFunctions = 46,
    kTableTerm = 47,
    kTransactions = 48,
    kUnions = 49
  };
};

struct Conversion {
  enum Number : FieldNumber { kFrom = 1, kTo = 2 };
};

}  // namespace Drill::Protocol
