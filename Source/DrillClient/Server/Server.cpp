/*
 * Turns backend calls into Drill protocol messages and the replies into the library's structures.
 * Metadata and prepare calls encode a body and hand it to RequestPayload, which waits for the
 * reply on the shared Channel, checks its status and returns the decoded payload. Queries take
 * another path: execute creates a ServerRows, which starts the query in its constructor and
 * decodes a batch per call of next. What prepare leaves in a PreparedStatement, a server handle or
 * just the SQL text, decides what EncodeQuery sends. Rows share ownership of the Channel, so it
 * lives on while rows exist.
 */
#include "DrillClient/Server/Server.h"

#include <algorithm>
#include <charconv>
#include <protozero/pbf_writer.hpp>

#include "DrillClient/Server/Batches.h"
#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/Handshake.h"
#include "DrillClient/Server/NestedColumn.h"
#include "DrillClient/Server/Protocol.h"
#include "DrillClient/Server/ServerMeta.h"

namespace Drill {
namespace {

// ---- Requests ----

std::string EncodeQuery(const PreparedStatement& statement) {
  using enum Protocol::RunQuery::Number;
  std::string bytes;
  protozero::pbf_writer writer(bytes);
  writer.add_enum(kResultsMode, Protocol::kStreamFull);
  // The handle is empty if prepare had to fall back to probing, or if the statement was built from
  // bare SQL as in probeColumns. The server then gets the text to plan.
  if (statement.serverHandle.empty()) {
    writer.add_enum(kType, static_cast<std::int32_t>(Protocol::PlanType::Sql));
    writer.add_string(kPlan, statement.sql);
  } else {
    writer.add_enum(kType, static_cast<std::int32_t>(Protocol::PlanType::PreparedStatement));
    // ReadMessage stored the handle as undecoded bytes, and they go back as they came, so its
    // inner layout doesn't matter here.
    writer.add_message(kPreparedStatementHandle, statement.serverHandle);
  }
  return bytes;
}

// Encodes a metadata request with the filters up to and including `last`.
std::string EncodeFilters(const NamePatterns& names, Protocol::MetadataRequest::Number last) {
  using enum Protocol::MetadataRequest::Number;
  std::string bytes;
  protozero::pbf_writer writer(bytes);
  const auto add = [&](Protocol::MetadataRequest::Number field, const std::string& pattern) {
    // This relies on the field numbers rising from catalog to column. With `last` set to
    // kSchemaFilter, the catalog and schema patterns are written and the other two calls return
    // here.
    if (field > last) return;
    // The nested writer fills in the length of the submessage when it is destroyed at the end of
    // the lambda, so one filter is complete before the next begins.
    protozero::pbf_writer filter(writer, field);
    filter.add_string(Protocol::Filter::kPattern, pattern);
    filter.add_string(Protocol::Filter::kEscape, "\\");
  };
  add(kCatalogFilter, names.catalog);
  add(kSchemaFilter, names.schema);
  add(kTableFilter, names.table);
  add(kColumnFilter, names.column);
  return bytes;
}

// Maps the SQL type name of a prepared column to the type in which its values arrive. Returns LATE for an
// unknown name.
MinorType ToMinorType(std::string_view sqlName) {
  // Drill sends fixed-length strings in VARCHAR vectors.
  if (sqlName == "CHARACTER" || sqlName == "NATIONAL CHARACTER") return MinorType::VARCHAR;
  // A null result means that the name is unknown, which becomes LATE rather than an error, so one
  // odd column doesn't make the whole statement unusable.
  const MinorTypeInfo* const info = FindMinorType(sqlName);
  return info == nullptr ? MinorType::LATE : info->type;
}

}  // namespace

// ---- Responses ----

namespace meta {

// This overload and the next three stand in the namespace of their record types, where
// argument-dependent lookup finds them.
void ReadMessage(std::string_view bytes, CatalogMetadata& record) {
  using enum Protocol::CatalogRecord::Number;
  ReadFields(bytes, Field{kName, record.catalogName}, Field{kDescription, record.description},
             Field{kConnect, record.connect});
}

void ReadMessage(std::string_view bytes, SchemaMetadata& record) {
  using enum Protocol::SchemaRecord::Number;
  ReadFields(bytes, Field{kCatalog, record.catalogName}, Field{kName, record.schemaName},
             Field{kOwner, record.owner}, Field{kType, record.type}, Field{kMutable, record.mutability});
}

void ReadMessage(std::string_view bytes, TableMetadata& record) {
  using enum Protocol::TableRecord::Number;
  ReadFields(bytes, Field{kCatalog, record.catalogName}, Field{kSchema, record.schemaName},
             Field{kName, record.tableName}, Field{kType, record.type});
}

void ReadMessage(std::string_view bytes, ColumnMetadata& record) {
  using enum Protocol::ColumnRecord::Number;
  ReadFields(bytes, Field{kCatalog, record.catalogName}, Field{kSchema, record.schemaName},
             Field{kTable, record.tableName}, Field{kName, record.columnName},
             Field{kOrdinalPosition, record.ordinalPosition}, Field{kDefault, record.defaultValue},
             Field{kNullable, record.isNullable}, Field{kDataType, record.dataType},
             Field{kCharMaxLength, record.charMaxLength}, Field{kCharOctetLength, record.charOctetLength},
             Field{kNumericPrecision, record.numericPrecision}, Field{kNumericRadix, record.numericRadix},
             Field{kNumericScale, record.numericScale}, Field{kIntervalType, record.intervalType},
             Field{kIntervalPrecision, record.intervalPrecision}, Field{kColumnSize, record.columnSize});
}

}  // namespace meta

// Besides copying fields, this derives the minor type and data mode, which the message doesn't
// carry in that form. Both depend on fields read first, so they are set after ReadFields.
void ReadMessage(std::string_view bytes, PreparedColumn& column) {
  std::int32_t searchability = 0, updatability = 0;
  using enum Protocol::PreparedColumn::Number;
  ReadFields(bytes, Field{kCatalog, column.catalogName}, Field{kSchema, column.schemaName},
             Field{kTable, column.tableName}, Field{kName, column.name}, Field{kLabel, column.label},
             Field{kDataType, column.dataType}, Field{kNullable, column.isNullable},
             Field{kPrecision, column.precision}, Field{kScale, column.scale},
             Field{kSigned, column.isSigned}, Field{kSearchability, searchability},
             Field{kUpdatability, updatability}, Field{kCaseSensitivity, column.isCaseSensitive});
  // Zero means that the field was absent or unknown, and then the column keeps its initial value.
  if (searchability != 0) column.searchability = static_cast<Searchability>(searchability);
  if (updatability != 0) column.updatability = static_cast<Updatability>(updatability);
  column.minorType = ToMinorType(column.dataType);
  column.dataMode = column.isNullable ? DataMode::Optional : DataMode::Required;
}

// Changes the description of a map, list or union to that of its JSON text.
void DescribeNestedAsJson(PreparedColumn& column) {
  static constexpr std::string_view kNestedTypes[] = {"STRUCT", "MAP", "ARRAY", "UNION"};
  // Columns from probeColumns have no SQL type name, so they match nothing here and stay as they
  // are.
  if (std::ranges::find(kNestedTypes, column.dataType) == std::end(kNestedTypes)) return;
  DescribeAsJson(column);
  // The name is looked up last because it must match the minor type that the column has after
  // DescribeAsJson.
  column.dataType = GetMinorTypeInfo(column.minorType).sqlName;
}

void ReadMessage(std::string_view bytes, PreparedStatement& statement) {
  using enum Protocol::PreparedStatement::Number;
  // The count is checked on the raw bytes, before any column is decoded into the vector.
  CheckColumnCount(bytes, kColumn);
  statement.columns.clear();  // A response may repeat the statement.
  ReadFields(bytes, Field{kColumn, statement.columns}, Field{kHandle, statement.serverHandle});
}

namespace {

// Sends a request whose response has the layout of Protocol::Response, and returns the payload. Throws a
// DrillClientError unless the status is Ok.
template <class Payload>
Payload RequestPayload(Channel& channel, RpcType type, std::string_view body, const StopSignal& stop) {
  using Protocol::ResponseStatus;
  ResponseStatus status{};
  Payload payload;
  ServerErrors errors;
  // This call stands outside the try block, so its own errors reach the caller unchanged. Only a
  // reply that can't be decoded is treated as a failure of the channel.
  const Message message = channel.sendAndWait(type, body, stop);
  try {
    ReadFields(message.body, Field{Protocol::Response::kStatus, status},
               Field{Protocol::Response::kPayload, payload}, Field{Protocol::Response::kError, errors});
  } catch (const protozero::exception& error) {
    // The channel is told first, so that getCloseError can report this failure. Callers thus never
    // see a protozero exception from here.
    channel.fail(error);
    throw channel.getCloseError();
  }
  if (status != ResponseStatus::Ok)
    throw DrillClientError{status == ResponseStatus::TimedOut ? QRY_TIMEOUT : QRY_FAILURE, ToString(errors)};
  return payload;
}

// Decrements the line numbers of the position in a message, such as "VALIDATION ERROR: From line 2, column 8
// to line 2, column 12: ...". The rest of the message may quote names from the query, which must not change.
void DecrementLineNumbers(std::string& message) {
  static constexpr std::string_view kLine = "line ";
  // The search takes the earliest of the known phrases. If none occurs, `at` stays npos, the
  // searches below find nothing and the message is unchanged.
  std::size_t at = message.npos;
  for (const char* start :
       {"ERROR: From line ", "ERROR: At line ", "ERROR: Lexical error at line ", "\" at line "})
    at = std::min(at, message.find(start));
  // The search for the end starts at the first "line ", behind the colon of "ERROR:". In the
  // example above it stops at the colon after "column 12", so both 2s become 1 and the quoted text
  // behind is left alone.
  const std::size_t end = message.find_first_of(":.", message.find(kLine, at));
  while ((at = message.find(kLine, at)) < end) {
    at += kLine.size();
    int line = 0;
    const char* const number = message.data() + at;
    const char* const next = std::from_chars(number, message.data() + message.size(), line).ptr;
    if (line > 1) message.replace(at, static_cast<std::size_t>(next - number), std::to_string(line - 1));
  }
}

// The result of one running query. The caller's StopSignal is held by reference and must outlive
// this object, while the channel is kept alive by shared ownership.
class ServerRows : public Rows {
 public:
  ServerRows(std::shared_ptr<Channel> channel, const PreparedStatement& statement, NestedValues nestedValues,
             const StopSignal& stop)
      : m_channel(std::move(channel)),
        m_nestedValues(nestedValues),
        m_stop(stop),
        m_query(m_channel->startQuery(EncodeQuery(statement), stop)) {}
  // This runs whether or not all batches were read, so a caller may drop the rows at any point.
  ~ServerRows() override { m_channel->abandon(*m_query); }

  std::unique_ptr<RecordBatch> next() override {
    m_stop.check();
    const std::optional<Message> message = m_channel->nextBatch(*m_query, m_stop);
    // A null batch tells the caller that the result has ended.
    if (!message) return nullptr;
    try {
      return ReadBatch(*message, m_nestedValues);
    } catch (const protozero::exception& error) {
      m_channel->fail(error);
      throw m_channel->getCloseError();
    }
  }

 private:
  const std::shared_ptr<Channel> m_channel;
  const NestedValues m_nestedValues;
  const StopSignal& m_stop;
  // Declared after m_channel because members are initialized in this order, and starting the query
  // uses m_channel.
  const std::shared_ptr<Channel::Query> m_query;
};

}  // namespace

Server::Server(const Address& address, const ServerOptions& options) : m_nestedValues(options.nestedValues) {
  const auto timeout = options.configuration.handshakeTimeout;
  // A timeout of zero or less means no limit.
  const Deadline deadline =
      timeout.count() > 0 ? std::chrono::steady_clock::now() + timeout : Deadline::max();
  ServerConnection server = Connect(address, options, deadline);
  m_info = std::move(server.info);
  // This has to wait until the handshake has delivered the version. For example, 1.17 switches to
  // JsonFromOldServer, while 1.18 and 2.0 keep Json.
  if (m_nestedValues == NestedValues::Json && m_info.majorVersion <= 1 && m_info.minorVersion < 18)
    m_nestedValues = NestedValues::JsonFromOldServer;
  m_conversions = std::move(server.conversions);
  m_channel = std::make_shared<Channel>(std::move(server.transport), ToString(server.endpoint),
                                        options.configuration.heartbeat);
}

PreparedStatement Server::prepare(const std::string& sql, const StopSignal& stop) {
  // The server puts the query in parentheses. The first newline keeps the column numbers in its errors right,
  // and the last one keeps a trailing line comment from hiding the closing parenthesis.
  const std::string query = '\n' + sql + '\n';
  std::string request;
  protozero::pbf_writer(request).add_string(Protocol::PrepareRequest::kSql, query);
  PreparedStatement statement;
  try {
    statement =
        RequestPayload<PreparedStatement>(*m_channel, RpcType::CreatePreparedStatement, request, stop);
  } catch (DrillClientError& error) {
    // The leading newline moved the user's text down by one line, so the positions are moved back.
    // The error is caught by reference, so the rethrow below carries the corrected text.
    DecrementLineNumbers(error.msg);
    // The server fails to describe some types that it can return, such as Parquet's MAP and unsigned
    // integers.
    if (error.msg != "Failed to create prepared statement.") throw;
    // The assignment above didn't happen, so the handle is still empty and execute will send the
    // SQL text. LIMIT 0 asks for the columns without rows.
    statement.columns = probeColumns("SELECT * FROM (" + query + ") LIMIT 0", stop);
  }
  // The user's own text is kept, without the added newlines.
  statement.sql = sql;
  if (m_nestedValues != NestedValues::Null) std::ranges::for_each(statement.columns, DescribeNestedAsJson);
  return statement;
}

// Returns the columns of a query without rows. They have no SQL type name.
std::vector<PreparedColumn> Server::probeColumns(const std::string& sql, const StopSignal& stop) {
  PreparedStatement query;
  query.sql = sql;
  std::vector<PreparedColumn> columns;
  const std::unique_ptr<Rows> rows = execute(query, stop);
  while (const std::unique_ptr<RecordBatch> batch = rows->next()) {
    // Each batch replaces the columns of the one before, so the last batch determines the result.
    columns.clear();
    for (std::size_t i = 0; i < batch->getNumFields(); ++i) {
      PreparedColumn& column = columns.emplace_back();
      // Only the FieldMetadata part is assigned; the label and nullability are then derived from
      // it.
      static_cast<FieldMetadata&>(column) = batch->getFieldMetadata(i);
      column.label = column.name;
      // Anything but Required counts as nullable, including a repeated column.
      column.isNullable = column.dataMode != DataMode::Required;
    }
  }
  return columns;
}

std::unique_ptr<Rows> Server::execute(const PreparedStatement& statement, const StopSignal& stop) {
  // The query starts in the constructor, so an error on starting it is thrown from here and not
  // from the first next.
  return std::make_unique<ServerRows>(m_channel, statement, m_nestedValues, stop);
}

std::vector<meta::CatalogMetadata> Server::listCatalogs(const NamePatterns& names, const StopSignal& stop) {
  return RequestPayload<std::vector<meta::CatalogMetadata>>(
      *m_channel, RpcType::GetCatalogs, EncodeFilters(names, Protocol::MetadataRequest::kCatalogFilter),
      stop);
}

std::vector<meta::SchemaMetadata> Server::listSchemas(const NamePatterns& names, const StopSignal& stop) {
  return RequestPayload<std::vector<meta::SchemaMetadata>>(
      *m_channel, RpcType::GetSchemas, EncodeFilters(names, Protocol::MetadataRequest::kSchemaFilter), stop);
}

std::vector<meta::TableMetadata> Server::listTables(const NamePatterns& names, const TableTypes& types,
                                                    const StopSignal& stop) {
  if (types && types->empty()) return {};  // The server would treat an empty list as no filter.
  std::string request = EncodeFilters(names, Protocol::MetadataRequest::kTableFilter);
  // A second writer can append to the finished filters because a protobuf message is just a
  // sequence of fields. Without a type list the loop adds nothing, and the server doesn't filter
  // by type.
  protozero::pbf_writer writer(request);
  for (const std::string& type : types.value_or(std::vector<std::string>()))
    writer.add_string(Protocol::MetadataRequest::kTableType, type);
  return RequestPayload<std::vector<meta::TableMetadata>>(*m_channel, RpcType::GetTables, request, stop);
}

std::vector<meta::ColumnMetadata> Server::listColumns(const NamePatterns& names, const StopSignal& stop) {
  return RequestPayload<std::vector<meta::ColumnMetadata>>(
      *m_channel, RpcType::GetColumns, EncodeFilters(names, Protocol::MetadataRequest::kColumnFilter), stop);
}

}  // namespace Drill
