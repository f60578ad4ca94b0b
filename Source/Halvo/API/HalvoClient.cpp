#include "Halvo/API/HalvoClient.h"

#include <algorithm>
#include <charconv>

#include "Halvo/API/DrillConnect.h"
#include "Halvo/Core/HVException.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Halvo {
namespace {

using Support::LogLevel;

template <class... Arguments>
void Log(Support::ILogger& log, LogLevel level, const char* function, const char* format,
         const Arguments&... arguments) {
  log.Log(level, "Kovra::Halvo", "HalvoClient", function, format, arguments...);
}

Drill::status_t NotifyListener(Drill::QueryHandle query, Drill::RecordBatch* batch,
                               const Drill::DrillClientError* error) {
  auto& listener = *static_cast<IQueryListener*>(Drill::DrillClient::getApplicationContext(query));
  return listener.Update(query, RecordBatchPtr(batch), error) ? Drill::QRY_SUCCESS : Drill::QRY_CANCELED;
}

// Parses a version such as "1.16.0". Missing numbers become 0.
void ParseServerVersion(const std::string& text, ServerIdentity& server) {
  const char* at = text.data();
  const char* const end = at + text.size();
  for (std::uint32_t* number : {&server.majorVersion, &server.minorVersion, &server.patchVersion}) {
    *number = 0;
    at = std::from_chars(at, end, *number).ptr;
    if (at != end) ++at;
  }
}

}  // namespace

bool ServerIdentity::IsDremio() const {
  return Support::StringUtils::ToLower(name).find("dremio") != name.npos;
}

HalvoClient::HalvoClient(Support::ILogger& log, const HVConnectionSettings& settings)
    : m_log(log), m_settings(settings) {
  Log(m_log, LogLevel::Info, "HalvoClient",
      "Create a new Halvo Client [%p] (handshakeTimeout = %d, queryTimeout = %d)", static_cast<void*>(this),
      settings.handshakeTimeout, settings.queryTimeout);
  ConnectToDrill(m_client, settings, log);
  DetectServer();
}

HalvoClient::~HalvoClient() {
  Log(m_log, LogLevel::Info, "~HalvoClient", "Close the Halvo Client [%p]", static_cast<void*>(this));
}

void HalvoClient::DetectServer() {
  m_metadata.reset(m_client.getMetadata());
  if (m_metadata) {
    const Drill::ServerInfo& info = m_metadata->getServerInfo();
    m_server = {info.serverName, info.majorVersion, info.minorVersion, info.patchVersion};
  }
  if (!m_settings.customServerName.empty()) {
    Log(m_log, LogLevel::Trace, "DetectServer", "Override server name with custom input.");
    m_server.name = m_settings.customServerName;
  }
  if (!m_settings.customServerVersion.empty()) ParseServerVersion(m_settings.customServerVersion, m_server);

  const bool hasMetadataRequests = m_server.IsDremio() || m_server.majorVersion >= 2 ||
                                   (m_server.majorVersion == 1 && m_server.minorVersion >= 9);
  m_hasServerMetadataSupport =
      m_metadata && hasMetadataRequests && !m_settings.getMetadataWithQueries.value_or(false);
  if (m_settings.getMetadataWithQueries == false && !m_hasServerMetadataSupport)
    Log(m_log, LogLevel::Warning, "DetectServer", "Server does not support metadata API, using query mode.");
  Log(m_log, LogLevel::Info, "DetectServer", "Server/Client Metadata Support based on server version: %s.",
      m_hasServerMetadataSupport ? "true" : "false");
}

bool HalvoClient::IsCatalog(const Support::kovra_wstring& name, std::stop_token stop,
                            StatementDeadline deadline) {
  std::unique_lock lock(m_catalogsLock);
  if (m_catalogs.empty()) {
    // The lock is released during the request, because a thread that waits for a mutex can't be canceled.
    lock.unlock();
    auto catalogs = ReadCatalogs(std::move(stop), deadline);
    lock.lock();
    m_catalogs = std::move(catalogs);
  }
  return std::ranges::any_of(m_catalogs, [&](const auto& catalog) { return name.IsEqual(catalog, false); });
}

std::vector<Support::kovra_wstring> HalvoClient::ReadCatalogs(std::stop_token stop,
                                                              StatementDeadline deadline) {
  std::vector<Support::kovra_wstring> names;
  if (m_hasServerMetadataSupport && m_settings.isCatalogGiven) {
    names.push_back(Support::Utf8ToWString(m_settings.catalog));
  } else if (m_hasServerMetadataSupport) {
    // QueryTimeout still applies, because the statement can succeed without the response.
    if (deadline && m_settings.queryTimeout > 0)
      deadline = std::min(*deadline,
                          std::chrono::steady_clock::now() + std::chrono::seconds(m_settings.queryTimeout));
    const auto catalogs = SendAndWait<std::vector<Drill::meta::CatalogMetadata>>(
        stop, deadline, [this](auto... arguments) { m_metadata->getCatalogs("%", arguments...); });
    if (stop.stop_requested())
      KOVRA_THROW(HVException(HVErrors::kQueryCanceled, {u"Reading the catalog names"}));
    if (catalogs) {
      for (const auto& catalog : *catalogs) names.push_back(Support::Utf8ToWString(catalog.catalogName));
    } else {
      Log(m_log, LogLevel::Warning, "ReadCatalogs",
          "Get catalog name unsuccessful, using default DRILL. (%s)", catalogs.GetErrorText().c_str());
    }
  }
  if (names.empty()) names.emplace_back(u"DRILL");
  return names;
}

DrillResponse<Drill::PreparedStatement> HalvoClient::PrepareQuery(const Support::kovra_wstring& sql,
                                                                  std::stop_token stop,
                                                                  StatementDeadline deadline) {
  const std::string text = sql.GetAsUtf8();
  Log(m_log, LogLevel::Info, "PrepareQuery", "Prepare query '%s'", text.c_str());
  return SendAndWait<Drill::PreparedStatement>(
      std::move(stop), deadline, [&](auto... arguments) { m_client.prepareQuery(text, arguments...); });
}

DrillRequest HalvoClient::ExecuteStatementDirect(const Support::kovra_wstring& sql,
                                                 IQueryListener& listener) {
  const std::string text = sql.GetAsUtf8();
  Log(m_log, LogLevel::Info, "ExecuteStatementDirect", "Execute query '%s'", text.c_str());
  Drill::QueryHandle request = nullptr;
  m_client.submitQuery(Drill::QueryType::SQL, text, NotifyListener, &listener, &request);
  return {request, {this}};
}

DrillRequest HalvoClient::ExecutePreparedStatement(const Drill::PreparedStatement& statement,
                                                   IQueryListener& listener) {
  Log(m_log, LogLevel::Info, "ExecutePreparedStatement", "Execute query '%s'", statement.sql.c_str());
  Drill::QueryHandle request = nullptr;
  m_client.executeQuery(statement, NotifyListener, &listener, &request);
  return {request, {this}};
}

void HalvoClient::CancelStatement(Drill::QueryHandle request) noexcept {
  try {
    m_client.cancelQuery(request);
    Log(m_log, LogLevel::Debug, "CancelStatement", "Send cancel request to drill client.");
  } catch (...) {
    // Canceling is best effort: if the request can't be sent, the query keeps running.
  }
}

void HalvoClient::CloseStatement(Drill::QueryHandle request) {
  Log(m_log, LogLevel::Debug, "CloseStatement", "Close statement and free query resources");
  m_client.freeQueryResources(request);
}

void RequestCloser::operator()(Drill::QueryHandle request) const { client->CloseStatement(request); }

}  // namespace Kovra::Halvo
