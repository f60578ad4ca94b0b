/*
 * Implements the public client interface as a thin layer over a session and a backend. Connecting
 * parses the address, builds an embedded engine or a server connection, and hands it to the
 * session. A request packs its arguments into two lambdas, one that asks the backend and one that
 * calls the listener, and the session's start function receives both. Metadata listings and
 * prepared statements share one helper for this, while queries stream batch by batch. Sessions
 * inherited through fork() are abandoned rather than destroyed, and the process-wide settings are
 * accessed under one mutex.
 */
#include "DrillClient/DrillClient.h"

#include <exception>

#include "DrillClient/Embedded/Engine.h"
#include "DrillClient/Log.h"
#include "DrillClient/Server/Server.h"
#include "DrillClient/Session.h"

namespace Drill {
namespace {

std::mutex g_configurationMutex;  // guards the configuration

// The configuration is never destroyed, because an application may connect from the destructor of a global
// object. It is created on first use, because loading the library must not need memory.
ClientConfiguration& GetConfiguration() {
  // The language makes this initialization thread-safe, but not access to the members, so callers
  // hold g_configurationMutex. If the allocation throws, the next call tries again.
  static ClientConfiguration& configuration = *new ClientConfiguration;
  return configuration;
}

// T is deduced from both arguments and must agree, which is why the timeout setters convert to
// seconds first. Strings are copied into the parameter before the lock is taken, so only a move
// happens under it.
template <class T>
void Configure(T ClientConfiguration::*setting, T value) {
  const std::lock_guard lock(g_configurationMutex);
  GetConfiguration().*setting = std::move(value);
}

// Starts a request whose response is a single object: a prepared statement or a list of records.
template <class Response, class Serve, class Listener>
status_t StartSingleResponseRequest(Session& session, Serve serve, Listener listener, void* context,
                                    QueryHandle* handle) {
  // The request owns the response, so the pointer that the listener gets stays valid until the
  // handle is freed. If the backend throws, nothing is stored.
  const auto serveAndStore = [serve](RequestThread& request, Backend& backend) {
    request.response = std::make_shared<Response>(serve(backend, request.stop));
    return true;
  };
  // The stored pointer has lost its type. The cast is right because both lambdas are instantiated
  // with the same Response. The listener's return value is ignored here.
  const auto report = [listener](RequestThread& request, const DrillClientError* error) {
    listener(request.context, static_cast<const Response*>(request.response.get()), error);
  };
  return session.start(context, handle, serveAndStore, report);
}

}  // namespace

using std::chrono::seconds;
void DrillClientConfig::setHandshakeTimeout(std::int32_t value) {
  Configure(&ClientConfiguration::handshakeTimeout, seconds(value));
}
void DrillClientConfig::setQueryTimeout(std::int32_t value) {
  Configure(&ClientConfiguration::queryTimeout, seconds(value));
}
void DrillClientConfig::setHeartbeatFrequency(std::int32_t value) {
  Configure(&ClientConfiguration::heartbeat, seconds(value));
}
void DrillClientConfig::setApplicationName(const std::string& name) {
  Configure(&ClientConfiguration::applicationName, name);
}
void DrillClientConfig::setClientName(const std::string& name) {
  Configure(&ClientConfiguration::clientName, name);
}
void DrillClientConfig::setSaslPluginPath(const std::string& folder) {
  Configure(&ClientConfiguration::saslPluginPath, folder);
}
ClientConfiguration DrillClientConfig::get() {
  const std::lock_guard lock(g_configurationMutex);
  // The copy is made before the lock is released, so a concurrent setter can't change a string
  // halfway through it.
  return GetConfiguration();
}

DrillClient::DrillClient() : m_session(std::make_unique<Session>()) {}
DrillClient::~DrillClient() {
  // A forked child has only the thread that called fork(), so the session's request threads don't
  // exist there. Releasing the pointer first leaks the session on purpose and keeps its destructor
  // from running; it is only closed.
  if (m_session->isInherited()) m_session.release()->close();
}

ConnectionStatus DrillClient::connect(const std::string& address, const DrillUserProperties& properties,
                                      ClientConfiguration configuration) {
  // Closing comes first, so the earlier connection is gone even if the new attempt fails.
  close();
  // The new session is allocated before the old one is given up, so m_session is never null, even
  // if the allocation throws. The inherited one is leaked, as in the destructor.
  if (m_session->isInherited()) std::exchange(m_session, std::make_unique<Session>()).release();
  ConnectionFailure failure{ConnectionStatus::Success, ""};
  try {
    const Properties userProperties(properties);
    const Address target = ParseAddress(address);
    // `configuration` is moved from here, so the query timeout below must be read from `options`,
    // in embedded mode too.
    const ServerOptions options(userProperties, std::move(configuration));
    std::shared_ptr<Backend> backend;
    if (target.isEmbedded()) {
      backend = std::make_shared<Engine>(ReadEmbeddedOptions(userProperties));
    } else {
      backend = std::make_shared<Server>(target, options);
    }
    m_session->connect(std::move(backend), options.configuration.queryTimeout);
  } catch (const ConnectionFailure& thrown) {
    failure = thrown;
  } catch (const DrillClientError& error) {
    failure = {ConnectionStatus::Failure, error.msg};
  } catch (const std::bad_alloc&) {
    throw;
  } catch (const std::exception& error) {
    failure = {ConnectionStatus::Failure, error.what()};
  }
  Log(LogLevel::Info, "Connect to ", address, ": ", failure.text.empty() ? "succeeded" : failure.text);
  // getError and getUnknownHost return references into this object, so the next connect changes
  // what they refer to.
  m_session->connectFailure = failure;
  return failure.status;
}

const std::string& DrillClient::getError() const { return m_session->connectFailure.text; }
const std::string& DrillClient::getUnknownHost() const { return m_session->connectFailure.unknownHost; }
bool DrillClient::isConnected() const {
  // The local shared_ptr keeps the backend alive during the check, even if another thread closes
  // the connection meanwhile.
  const std::shared_ptr<Backend> backend = m_session->getBackend();
  return backend && backend->isConnected();
}
void DrillClient::close() { m_session->close(); }

// The query type is ignored. Plain SQL takes the same path as a prepared statement, just without
// columns or a server handle.
status_t DrillClient::submitQuery(QueryType, const std::string& sql, QueryResultsListener listener,
                                  void* context, QueryHandle* handle) {
  return executeQuery({sql, {}, {}}, listener, context, handle);
}

status_t DrillClient::executeQuery(const PreparedStatement& statement, QueryResultsListener listener,
                                   void* context, QueryHandle* handle) {
  // The statement is captured by value because the lambda runs on the request's thread, possibly
  // after the caller's object is gone.
  const auto serve = [statement, listener](RequestThread& request, Backend& backend) {
    Log(LogLevel::Debug, "Query: ", statement.sql);
    const std::unique_ptr<Rows> rows = backend.execute(statement, request.stop);
    request.stop.restart();  // The backend may first have waited for another query to end.
    while (std::unique_ptr<RecordBatch> batch = rows->next()) {
      // Ownership passes to the listener with the call, so it must free the batch even when it
      // returns something other than QRY_SUCCESS.
      if (listener(&request, batch.release(), nullptr) != QRY_SUCCESS) {
        request.status = QRY_CANCELED;
        return false;
      }
      // The timeout applies to each batch, not to the whole query: with a limit of 30 seconds,
      // batches that arrive every 20 seconds can continue indefinitely.
      request.stop.restart();
    }
    request.status = QRY_COMPLETED;
    return true;
  };
  const auto report = [listener](RequestThread& request, const DrillClientError* error) {
    // A canceled query may end with an error from the interrupted backend. It is dropped so that
    // the listener sees a cancellation, not a failure.
    const bool isCanceled = request.status == QRY_CANCELED;
    listener(&request, nullptr, isCanceled ? nullptr : error);
  };
  return m_session->start(context, handle, serve, report);
}

status_t DrillClient::prepareQuery(const std::string& sql, PreparedStatementListener listener, void* context,
                                   QueryHandle* handle) {
  const auto serve = [sql](Backend& backend, const StopSignal& stop) {
    Log(LogLevel::Debug, "Prepare: ", sql);
    return backend.prepare(sql, stop);
  };
  return StartSingleResponseRequest<PreparedStatement>(*m_session, serve, listener, context, handle);
}

void DrillClient::cancelQuery(QueryHandle handle) {
  if (handle != nullptr && !m_session->isInherited()) handle->stop.cancel();
}
// Unlike cancelQuery, this needs a handle that isn't null.
void DrillClient::removeTimeout(QueryHandle handle) { handle->stop.removeTimeout(); }
void DrillClient::freeQueryResources(QueryHandle handle) { m_session->free(handle); }
void DrillClient::freeRecordBatch(RecordBatch* batch) { delete batch; }

status_t DrillClient::getQueryStatus(QueryHandle handle) {
  return handle == nullptr ? QRY_FAILURE : handle->status.load();
}
// A null result may mean either a null handle or a request that was started with a null context.
void* DrillClient::getApplicationContext(QueryHandle handle) {
  return handle == nullptr ? nullptr : handle->context;
}

Metadata* DrillClient::getMetadata() {
  std::shared_ptr<Backend> backend = m_session->getBackend();
  // The object shares ownership of the backend but only refers to the session, hence it must be
  // freed before the client.
  return backend ? new Metadata(*m_session, std::move(backend)) : nullptr;
}
void DrillClient::freeMetadata(Metadata* metadata) {
  if (!m_session->isInherited()) delete metadata;  // It may be the last owner of the backend.
}

// This and isConvertSupported answer directly from the backend that was current in getMetadata.
// The listing functions go through the session and use the backend that it passes to their lambda.
const ServerInfo& Metadata::getServerInfo() const { return m_backend->getServerInfo(); }
bool Metadata::isConvertSupported(MinorType from, MinorType to) const {
  return m_backend->isConvertSupported(from, to);
}

status_t Metadata::getCatalogs(const std::string& pattern, MetadataListener<meta::CatalogMetadata> listener,
                               void* context, QueryHandle* handle) {
  const auto list = [names = NamePatterns{pattern}](Backend& backend, const StopSignal& stop) {
    return backend.listCatalogs(names, stop);
  };
  return StartSingleResponseRequest<std::vector<meta::CatalogMetadata>>(m_session, list, listener, context,
                                                                        handle);
}

status_t Metadata::getSchemas(const std::string& catalogPattern, const std::string& schemaPattern,
                              MetadataListener<meta::SchemaMetadata> listener, void* context,
                              QueryHandle* handle) {
  const auto list = [names = NamePatterns{catalogPattern, schemaPattern}](Backend& backend,
                                                                          const StopSignal& stop) {
    return backend.listSchemas(names, stop);
  };
  return StartSingleResponseRequest<std::vector<meta::SchemaMetadata>>(m_session, list, listener, context,
                                                                       handle);
}

status_t Metadata::getTables(const std::string& catalogPattern, const std::string& schemaPattern,
                             const std::string& tablePattern, const std::vector<std::string>* tableTypes,
                             MetadataListener<meta::TableMetadata> listener, void* context,
                             QueryHandle* handle) {
  // A null pointer becomes nullopt, which selects all types. An empty list is different: it gives
  // an optional that holds a value.
  const auto list = [names = NamePatterns{catalogPattern, schemaPattern, tablePattern},
                     types = tableTypes ? Backend::TableTypes(*tableTypes) : std::nullopt](
                        Backend& backend, const StopSignal& stop) {
    return backend.listTables(names, types, stop);
  };
  return StartSingleResponseRequest<std::vector<meta::TableMetadata>>(m_session, list, listener, context,
                                                                      handle);
}

status_t Metadata::getColumns(const std::string& catalogPattern, const std::string& schemaPattern,
                              const std::string& tablePattern, const std::string& columnPattern,
                              MetadataListener<meta::ColumnMetadata> listener, void* context,
                              QueryHandle* handle) {
  // The patterns go from catalog down to column. All are strings, so the compiler wouldn't notice
  // a swapped pair.
  const auto list = [names = NamePatterns{catalogPattern, schemaPattern, tablePattern, columnPattern}](
                        Backend& backend, const StopSignal& stop) {
    return backend.listColumns(names, stop);
  };
  return StartSingleResponseRequest<std::vector<meta::ColumnMetadata>>(m_session, list, listener, context,
                                                                       handle);
}

}  // namespace Drill
