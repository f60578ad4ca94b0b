#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>
#include <vector>

#include "DrillClient/DrillClient.h"
#include "Halvo/Core/HVConnectionSettings.h"
#include "Support/ILogger.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Halvo {

class HalvoClient;

// When a wait for the server must end because of SQL_ATTR_QUERY_TIMEOUT. It is nullopt unless the application
// has set that attribute; the client library then limits each wait to the setting QueryTimeout.
using StatementDeadline = std::optional<std::chrono::steady_clock::time_point>;
inline constexpr std::chrono::steady_clock::time_point kNoDeadline =
    std::chrono::steady_clock::time_point::max();

struct FreeRecordBatch {
  void operator()(Drill::RecordBatch* batch) const { Drill::DrillClient::freeRecordBatch(batch); }
};
using RecordBatchPtr = std::unique_ptr<Drill::RecordBatch, FreeRecordBatch>;

struct RequestCloser {
  HalvoClient* client = nullptr;
  void operator()(Drill::QueryHandle request) const;
};
// Owns a request to the server. Destroying it cancels the request, stops all listener calls and frees the
// response, except for record batches. It must not be destroyed on a thread that calls a listener.
using DrillRequest = std::unique_ptr<Drill::RequestThread, RequestCloser>;

// Receives the result of a query, on a thread of the Drill client library.
class IQueryListener {
 public:
  virtual ~IQueryListener() = default;
  // Receives each batch. The last call has no batch, and has an error if the query failed. The next batch is
  // not delivered until this call returns. Returning false cancels the query, and no further call follows.
  // Only a call with a batch may throw, and only std::bad_alloc, which fails the query.
  virtual bool Update(Drill::QueryHandle query, RecordBatchPtr batch,
                      const Drill::DrillClientError* error) = 0;
};

// The response to a synchronous request: either an error or a T, which is a Drill::PreparedStatement or a
// std::vector of metadata records. Converts to true if it holds a T.
template <class T>
class DrillResponse {
 public:
  DrillResponse() = default;
  DrillResponse(DrillRequest request, const T* result, const Drill::DrillClientError* error, bool isTimedOut)
      : m_request(std::move(request)), m_result(result), m_error(error), m_isTimedOut(isTimedOut) {}

  explicit operator bool() const { return m_result && !m_error; }
  const T& operator*() const { return *m_result; }

  // Returns QRY_SUCCESS, or the status with which the request failed.
  Drill::status_t GetStatus() const {
    if (m_error) return m_isTimedOut ? Drill::QRY_TIMEOUT : m_error->status;
    return m_result ? Drill::QRY_SUCCESS : Drill::QRY_FAILURE;
  }
  std::string GetErrorText() const { return m_error ? m_error->msg : std::string(); }

 private:
  DrillRequest m_request;  // owns the objects that m_result and m_error point to
  const T* m_result = nullptr;
  const Drill::DrillClientError* m_error = nullptr;
  bool m_isTimedOut = false;  // whether the request was canceled at its deadline
};

// The product name and version of a server.
struct ServerIdentity {
  std::string name;
  std::uint32_t majorVersion = 0, minorVersion = 0, patchVersion = 0;

  bool IsDremio() const;
};

// A session with a Drill server, from connect to disconnect. HVConnection owns it. Statements may send
// requests through it from any thread, and must be destroyed before it.
class HalvoClient {
 public:
  // Connects to the server, or throws an ErrorException. `log` and `settings` must outlive the client.
  HalvoClient(Support::ILogger& log, const HVConnectionSettings& settings);
  ~HalvoClient();
  HalvoClient(const HalvoClient&) = delete;
  HalvoClient& operator=(const HalvoClient&) = delete;

  // Prepares a query on the server and waits for the response. `stop` and `deadline` cancel the request.
  DrillResponse<Drill::PreparedStatement> PrepareQuery(const Support::kovra_wstring& sql,
                                                       std::stop_token stop, StatementDeadline deadline = {});

  // These two functions send a query without waiting. The listener always receives the outcome, possibly
  // before the function returns, and must outlive the request.
  DrillRequest ExecuteStatementDirect(const Support::kovra_wstring& sql, IQueryListener& listener);
  DrillRequest ExecutePreparedStatement(const Drill::PreparedStatement& statement, IQueryListener& listener);
  // Requests that a query be canceled. Its listener is called when it has ended.
  void CancelStatement(Drill::QueryHandle request) noexcept;
  // Excludes a request from the setting QueryTimeout.
  void RemoveTimeout(Drill::QueryHandle request) { m_client.removeTimeout(request); }

  // Returns false once the connection has been lost.
  bool IsConnected() const { return m_client.isConnected(); }
  // Returns the name and version that the server reports, unless CustomServerName or CustomServerVersion
  // overrides them.
  const ServerIdentity& GetServerIdentity() const { return m_server; }
  // Returns the client library's metadata interface, or null if it has none for this connection.
  Drill::Metadata* GetMetadata() const { return m_metadata.get(); }
  // Returns whether `name` is the name of a catalog, ignoring case. The first call may request the names from
  // the server; it throws HY008 if `stop` cancels that request, and assumes "DRILL" if `deadline` passes.
  bool IsCatalog(const Support::kovra_wstring& name, std::stop_token stop, StatementDeadline deadline);
  // Returns whether the driver uses the server's prepare and metadata requests. If not, it uses ordinary
  // queries for both.
  bool HasServerMetadataSupport() const { return m_hasServerMetadataSupport; }
  // Sends a prepare or metadata request and waits for the response. `stop` and `deadline` cancel the request.
  // `send` receives the listener, the context and the handle, which are the last three arguments of every
  // request:
  //
  //   client.SendAndWait<std::vector<Drill::meta::TableMetadata>>(stop, deadline, [&](auto... arguments) {
  //     client.GetMetadata()->getTables(catalogs, schemas, tables, nullptr, arguments...);
  //   });
  template <class T, class Send>
  DrillResponse<T> SendAndWait(std::stop_token stop, StatementDeadline deadline, Send send);

 private:
  friend RequestCloser;
  struct MetadataFreer {
    Drill::DrillClient& client;
    void operator()(Drill::Metadata* metadata) const { client.freeMetadata(metadata); }
  };

  void DetectServer();
  std::vector<Support::kovra_wstring> ReadCatalogs(std::stop_token stop, StatementDeadline deadline);
  void CloseStatement(Drill::QueryHandle request);

  Support::ILogger& m_log;
  const HVConnectionSettings& m_settings;
  Drill::DrillClient m_client;
  std::unique_ptr<Drill::Metadata, MetadataFreer> m_metadata{nullptr, {m_client}};
  ServerIdentity m_server;
  bool m_hasServerMetadataSupport = false;
  std::mutex m_catalogsLock;                       // guards m_catalogs
  std::vector<Support::kovra_wstring> m_catalogs;  // empty until IsCatalog has read the names
};

template <class T, class Send>
DrillResponse<T> HalvoClient::SendAndWait(std::stop_token stop, StatementDeadline deadline, Send send) {
  struct Waiter {
    std::mutex lock;  // guards the members below
    std::condition_variable_any changed;
    bool hasResponse = false;
    const T* result = nullptr;
    const Drill::DrillClientError* error = nullptr;
  } waiter;
  Drill::status_t (*const listener)(void*, const T*, const Drill::DrillClientError*) =
      [](void* context, const T* result, const Drill::DrillClientError* error) {
        Waiter& waiting = *static_cast<Waiter*>(context);
        const std::lock_guard lock(waiting.lock);
        waiting.result = result;
        waiting.error = error;
        waiting.hasResponse = true;
        waiting.changed.notify_one();
        return error ? error->status : Drill::QRY_SUCCESS;
      };
  Drill::QueryHandle request = nullptr;
  send(listener, static_cast<void*>(&waiter), &request);
  if (deadline) RemoveTimeout(request);
  const auto hasResponse = [&] { return waiter.hasResponse; };
  std::unique_lock lock(waiter.lock);
  const bool isInTime = waiter.changed.wait_until(lock, stop, deadline.value_or(kNoDeadline), hasResponse);
  if (!isInTime) {
    CancelStatement(request);
    waiter.changed.wait(lock, hasResponse);
  }
  return {DrillRequest(request, {this}), waiter.result, waiter.error, !isInTime && !stop.stop_requested()};
}

}  // namespace Kovra::Halvo
