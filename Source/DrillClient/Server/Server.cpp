#include "DrillClient/Server/Server.h"

#include <protozero/pbf_writer.hpp>

#include "DrillClient/ColumnType.h"
#include "DrillClient/Server/Batches.h"
#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/Handshake.h"
#include "DrillClient/Server/ServerMeta.h"

namespace Drill {
namespace {

// ---- What is asked ----

enum class PlanType : std::int32_t { Sql = 1, PreparedStatement = 5 };

std::string EncodeQuery(const PreparedStatement& statement) {
  static constexpr std::int32_t kStreamFull = 1;
  std::string bytes;
  protozero::pbf_writer writer(bytes);
  writer.add_enum(1, kStreamFull);
  if (statement.serverHandle.empty()) {
    writer.add_enum(2, static_cast<std::int32_t>(PlanType::Sql));
    writer.add_string(3, statement.sql);
  } else {
    writer.add_enum(2, static_cast<std::int32_t>(PlanType::PreparedStatement));
    writer.add_message(5, statement.serverHandle);
  }
  return bytes;
}

std::string EncodeFilters(std::initializer_list<std::string> patterns) {
  std::string bytes;
  protozero::pbf_writer writer(bytes);
  std::uint32_t number = 0;
  for (const std::string& pattern : patterns) {
    protozero::pbf_writer filter(writer, ++number);
    filter.add_string(1, pattern);
    filter.add_string(2, "\\");
  }
  return bytes;
}

}  // namespace

// ---- What is answered ----

namespace meta {

void ReadMessage(std::string_view bytes, CatalogMetadata& record) {
  ReadFields(bytes, Field{1, record.catalogName}, Field{2, record.description}, Field{3, record.connect});
}

void ReadMessage(std::string_view bytes, SchemaMetadata& record) {
  ReadFields(bytes, Field{1, record.catalogName}, Field{2, record.schemaName}, Field{3, record.owner},
             Field{4, record.type}, Field{5, record.mutability});
}

void ReadMessage(std::string_view bytes, TableMetadata& record) {
  ReadFields(bytes, Field{1, record.catalogName}, Field{2, record.schemaName}, Field{3, record.tableName},
             Field{4, record.type});
}

void ReadMessage(std::string_view bytes, ColumnMetadata& record) {
  ReadFields(bytes, Field{1, record.catalogName}, Field{2, record.schemaName}, Field{3, record.tableName},
             Field{4, record.columnName}, Field{5, record.ordinalPosition}, Field{6, record.defaultValue},
             Field{7, record.isNullable}, Field{8, record.dataType}, Field{9, record.charMaxLength},
             Field{10, record.charOctetLength}, Field{11, record.numericPrecision},
             Field{12, record.numericRadix}, Field{13, record.numericScale}, Field{15, record.intervalType},
             Field{16, record.intervalPrecision}, Field{17, record.columnSize});
}

}  // namespace meta

void ReadMessage(std::string_view bytes, PreparedColumn& column) {
  std::int32_t searchability = 0, updatability = 0;
  ReadFields(bytes, Field{1, column.catalogName}, Field{2, column.schemaName}, Field{3, column.tableName},
             Field{4, column.name}, Field{5, column.label}, Field{6, column.dataType},
             Field{7, column.isNullable}, Field{8, column.precision}, Field{9, column.scale},
             Field{10, column.isSigned}, Field{13, searchability}, Field{14, updatability},
             Field{16, column.isCaseSensitive});
  if (searchability != 0) column.searchability = static_cast<Searchability>(searchability);
  if (updatability != 0) column.updatability = static_cast<Updatability>(updatability);
  const TypeFacts* const type = ParseDeclaredType(column.dataType).facts;
  column.minorType = type == nullptr ? MinorType::LATE : type->minorType;
  column.dataMode = column.isNullable ? DataMode::Optional : DataMode::Required;
}

void ReadMessage(std::string_view bytes, PreparedStatement& statement) {
  ReadFields(bytes, Field{1, statement.columns}, Field{2, statement.serverHandle});
}

namespace {

// Asks something that is answered by a status, this object (or several of a vector), and maybe an error.
template <class Answer>
Answer Ask(Channel& channel, RpcType type, std::string_view body, const StopSignal& stop) {
  enum class Status : std::int32_t { Ok = 1, TimedOut = 3 } status{};
  Answer answer;
  std::vector<ServerError> errors;
  const Message message = channel.ask(type, body, stop);
  try {
    ReadFields(message.body, Field{1, status}, Field{2, answer}, Field{3, errors});
  } catch (const protozero::exception& error) {
    throw channel.fail(error);
  }
  if (status != Status::Ok)
    throw DrillClientError{status == Status::TimedOut ? QRY_TIMEOUT : QRY_FAILURE, ToText(errors)};
  return answer;
}

class ServerRows : public Rows {
 public:
  ServerRows(std::shared_ptr<Channel> channel, const PreparedStatement& statement, const StopSignal& stop)
      : m_channel(std::move(channel)), m_stop(stop), m_query(m_channel->startQuery(EncodeQuery(statement))) {}
  ~ServerRows() override { m_channel->giveUp(*m_query); }

  std::unique_ptr<RecordBatch> next() override {
    m_stop.check();
    const std::optional<Message> message = m_channel->nextBatch(*m_query, m_stop);
    if (!message) return nullptr;
    try {
      return ReadBatch(*message);
    } catch (const protozero::exception& error) {
      throw m_channel->fail(error);
    }
  }

 private:
  const std::shared_ptr<Channel> m_channel;
  const StopSignal& m_stop;
  const std::shared_ptr<Channel::Exchange> m_query;
};

}  // namespace

Server::Server(const Address& address, const ServerOptions& options) {
  const auto timeout = options.configuration.handshakeTimeout;
  const Deadline deadline =
      timeout.count() > 0 ? std::chrono::steady_clock::now() + timeout : Deadline::max();
  ServerConnection server = Connect(address, options, deadline);
  m_info = std::move(server.info);
  m_conversions = std::move(server.conversions);
  m_channel = std::make_shared<Channel>(std::move(server.transport), ToText(server.endpoint),
                                        options.configuration.heartbeat);
}

PreparedStatement Server::prepare(const std::string& sql, const StopSignal& stop) {
  std::string request;
  // The server puts the query in parentheses. A comment on its last line would swallow the closing one.
  protozero::pbf_writer(request).add_string(1, sql + '\n');
  auto statement = Ask<PreparedStatement>(*m_channel, RpcType::CreatePreparedStatement, request, stop);
  statement.sql = sql;
  return statement;
}

std::unique_ptr<Rows> Server::execute(const PreparedStatement& statement, const StopSignal& stop) {
  return std::make_unique<ServerRows>(m_channel, statement, stop);
}

std::vector<meta::CatalogMetadata> Server::listCatalogs(const NamePatterns& names, const StopSignal& stop) {
  return Ask<std::vector<meta::CatalogMetadata>>(*m_channel, RpcType::GetCatalogs,
                                                 EncodeFilters({names.catalog}), stop);
}

std::vector<meta::SchemaMetadata> Server::listSchemas(const NamePatterns& names, const StopSignal& stop) {
  return Ask<std::vector<meta::SchemaMetadata>>(*m_channel, RpcType::GetSchemas,
                                                EncodeFilters({names.catalog, names.schema}), stop);
}

std::vector<meta::TableMetadata> Server::listTables(const NamePatterns& names, const TableTypes& types,
                                                    const StopSignal& stop) {
  if (types && types->empty()) return {};  // a server would list all
  std::string request = EncodeFilters({names.catalog, names.schema, names.table});
  protozero::pbf_writer writer(request);
  for (const std::string& type : types.value_or(std::vector<std::string>())) writer.add_string(4, type);
  return Ask<std::vector<meta::TableMetadata>>(*m_channel, RpcType::GetTables, request, stop);
}

std::vector<meta::ColumnMetadata> Server::listColumns(const NamePatterns& names, const StopSignal& stop) {
  return Ask<std::vector<meta::ColumnMetadata>>(
      *m_channel, RpcType::GetColumns,
      EncodeFilters({names.catalog, names.schema, names.table, names.column}), stop);
}

}  // namespace Drill
