#pragma once

#include <memory>
#include <mutex>
#include <stop_token>
#include <utility>
#include <vector>

#include "DrillClient/DrillClient.h"
#include "Halvo/Core/HVConnectionSettings.h"
#include "Support/ILogger.h"
#include "Support/PlatformAbstraction/Threading/Semaphore.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Halvo {

class HalvoClient;

struct FreeRecordBatch {
  void operator()(Drill::RecordBatch* batch) const { Drill::DrillClient::freeRecordBatch(batch); }
};
using RecordBatchPtr = std::unique_ptr<Drill::RecordBatch, FreeRecordBatch>;

struct RequestCloser {
  HalvoClient* client = nullptr;
  void operator()(Drill::QueryHandle request) const;
};
// A request that was sent. Closing it ends it: from then on no listener is called, and what its answer
// consisted of (but not the batches) is gone. Don't close it on a thread that a listener is called on.
using DrillRequest = std::unique_ptr<Drill::Request, RequestCloser>;

// Hears of a query's rows, on a thread of the Drill client library.
class IQueryListener {
 public:
  virtual ~IQueryListener() = default;
  // Gets each batch, and at the end a call with neither batch nor error. An error is the end, too. The next
  // batch waits until this returns. False: nothing more is wanted, and there will be no further call.
  virtual bool Update(Drill::QueryHandle query, RecordBatchPtr batch,
                      const Drill::DrillClientError* error) = 0;
};

// The answer to a question that was waited for: a Drill::PreparedStatement, or a std::vector of records.
template <class T>
class DrillAnswer {
 public:
  DrillAnswer() = default;
  DrillAnswer(DrillRequest request, const T* result, const Drill::DrillClientError* error)
      : m_request(std::move(request)), m_result(result), m_error(error) {}

  explicit operator bool() const { return m_result && !m_error; }
  const T& operator*() const { return *m_result; }

  // Why there is none.
  Drill::status_t GetStatus() const {
    if (m_error) return m_error->status;
    return m_result ? Drill::QRY_SUCCESS : Drill::QRY_FAILURE;
  }
  std::string GetErrorText() const { return m_error ? m_error->msg : std::string(); }

 private:
  DrillRequest m_request;  // owns what the others point to
  const T* m_result = nullptr;
  const Drill::DrillClientError* m_error = nullptr;
};

struct ServerIdentity {
  std::string name;
  std::uint32_t majorVersion = 0, minorVersion = 0, patchVersion = 0;

  bool IsDremio() const;
};

// A session with a Drill server, from connect to disconnect. The connection owns it; its statements send
// their queries through it, from any thread, and are gone before it goes.
class HalvoClient {
 public:
  // Connects. Throws an ErrorException that says why it can't.
  HalvoClient(Support::ILogger& log, const HVConnectionSettings& settings);
  ~HalvoClient();
  HalvoClient(const HalvoClient&) = delete;
  HalvoClient& operator=(const HalvoClient&) = delete;

  // Learns the columns of a query that is to be executed later. Waits for the answer, until it is told to
  // stop.
  DrillAnswer<Drill::PreparedStatement> PrepareQuery(const Support::kovra_wstring& sql, std::stop_token stop);

  // Send a query. The listener is told of the outcome in every case, maybe before these return, and has to
  // live as long as the request.
  DrillRequest ExecuteStatementDirect(const Support::kovra_wstring& sql, IQueryListener& listener);
  DrillRequest ExecutePreparedStatement(const Drill::PreparedStatement& statement, IQueryListener& listener);
  // Asks the query to end soon. Its listener is told when it has.
  void CancelStatement(Drill::QueryHandle request) noexcept;

  // False once the server has gone.
  bool IsConnected() const { return m_client.isConnected(); }
  // As the server says, unless the settings say something else.
  const ServerIdentity& GetServerIdentity() const { return m_server; }
  // Null if the server has none to offer.
  Drill::Metadata* GetMetadata() const { return m_metadata.get(); }
  // Whether the server has a catalog of that name. The first question asks the server; it throws HY008 when
  // it is told to stop.
  bool IsCatalog(const Support::kovra_wstring& name, std::stop_token stop);
  // Whether the server prepares queries and answers catalog functions. If not, both take ordinary queries.
  bool HasServerMetadataSupport() const { return m_hasServerMetadataSupport; }
  // Asks the server's metadata and waits for the answer, until it is told to stop. `send` is called with what
  // every request ends with:
  //   client.Ask<std::vector<Drill::meta::TableMetadata>>(stop, [&](auto... end) {
  //     client.GetMetadata()->getTables(catalogs, schemas, tables, nullptr, end...);
  //   });
  template <class T, class Send>
  DrillAnswer<T> Ask(std::stop_token stop, Send send);

 private:
  friend RequestCloser;
  struct MetadataFreer {
    Drill::DrillClient& client;
    void operator()(Drill::Metadata* metadata) const { client.freeMetadata(metadata); }
  };

  void DetectServer();
  std::vector<Support::kovra_wstring> ReadCatalogs(std::stop_token stop);
  void CloseStatement(Drill::QueryHandle request);

  Support::ILogger& m_log;
  const HVConnectionSettings& m_settings;
  Drill::DrillClient m_client;
  std::unique_ptr<Drill::Metadata, MetadataFreer> m_metadata{nullptr, {m_client}};
  ServerIdentity m_server;
  bool m_hasServerMetadataSupport = false;
  std::mutex m_catalogsLock;
  std::vector<Support::kovra_wstring> m_catalogs;  // empty until the server was asked
};

template <class T, class Send>
DrillAnswer<T> HalvoClient::Ask(std::stop_token stop, Send send) {
  struct Waiter {
    Support::Semaphore answered;
    const T* result = nullptr;
    const Drill::DrillClientError* error = nullptr;
  } waiter;
  Drill::status_t (*const listener)(void*, const T*, const Drill::DrillClientError*) =
      [](void* context, const T* result, const Drill::DrillClientError* error) {
        Waiter& waiting = *static_cast<Waiter*>(context);
        waiting.result = result;
        waiting.error = error;
        waiting.answered.Post();
        return error ? error->status : Drill::QRY_SUCCESS;
      };
  Drill::QueryHandle request = nullptr;
  send(listener, static_cast<void*>(&waiter), &request);
  {
    const std::stop_callback cancel(std::move(stop), [&] { CancelStatement(request); });
    waiter.answered.Wait();
  }
  return {DrillRequest(request, {this}), waiter.result, waiter.error};
}

}  // namespace Kovra::Halvo
