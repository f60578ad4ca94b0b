#pragma once

#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "DrillClient/Server/Messages.h"
#include "DrillClient/Server/Transport.h"
#include "DrillClient/StopSignal.h"

namespace Drill {

/// Multiplexes RPC requests over one connection to a Drill server. A reader thread dispatches the incoming
/// messages and sends the pings; any thread may send a request. The Server and its running queries share
/// ownership. Functions throw a DrillClientError on failure.
class Channel {
 public:
  /// Starts the reader thread, which sends a ping every `heartbeat`; zero disables pings.
  Channel(std::unique_ptr<Transport> transport, std::string serverName, std::chrono::seconds heartbeat);
  ~Channel();
  Channel(const Channel&) = delete;
  Channel& operator=(const Channel&) = delete;

  bool isOpen() const;
  /// Closes the connection. All waiting and future requests fail. The destructor waits for the reader thread,
  /// which first lets the server end the abandoned queries.
  void close() noexcept { close({}); }
  /// See Backend::closeInheritedDescriptors.
  void closeInheritedDescriptors() noexcept;
  /// Closes the connection because reading failed.
  void fail(const std::exception& error) noexcept;
  /// Returns the error with which requests fail after the connection was closed.
  DrillClientError getCloseError() const;

  /// Sends a request and waits for its response.
  Message sendAndWait(RpcType type, std::string_view body, const StopSignal& stop);

  /// The state of one request, shared by its caller and the reader thread. The channel's mutex guards all
  /// members except `changed`.
  struct Call {
    std::condition_variable_any changed;
    std::optional<Message> response;
    // The remaining members are used only by queries.
    bool isQuery = false, isAbandoned = false, isCanceled = false;
    std::optional<QueryId> id;  ///< set when the response to RunQuery arrives
    std::deque<Message> batches;
    std::optional<QueryUpdate> end;  ///< the final state
    // These members are used only by abandoned queries.
    Deadline cancelTime;        ///< when the reader thread sends the cancel request
    Deadline endDeadline;       ///< when the channel stops waiting for the final state
    bool isEndAwaited = false;  ///< whether the next query or closing waits for the final state

    bool isRefused() const { return response && response->mode == MessageMode::Failure; }
  };
  /// Sends a RunQuery request as soon as the server has ended the abandoned queries, and doesn't wait for the
  /// response. The caller must call abandon() when it no longer needs the query.
  std::shared_ptr<Call> startQuery(std::string_view body, const StopSignal& stop);
  /// Waits for the query's next QueryData message. Returns nullopt when the query has completed.
  std::optional<Message> nextBatch(Call& query, const StopSignal& stop);
  /// Discards the query's remaining batches, and lets the reader thread cancel it. Does nothing if the query
  /// has already ended.
  void abandon(Call& query) noexcept;

 private:
  void close(std::string reason) noexcept;
  /// Returns the coordination id of the request.
  std::int32_t send(RpcType type, std::string_view body, std::shared_ptr<Call> call);
  void reply(const Message& request, MessageMode mode);
  void waitForAbandonedQueries(const StopSignal& stop);
  void wakeReader() const noexcept;

  void runReader() noexcept;
  void waitForEvents(bool isReading, Deadline deadline);
  void dispatch(Message message);
  void handleResponse(Message message);
  void handleQueryUpdate(Message message);
  // The caller of the following functions must hold m_mutex.
  std::shared_ptr<Call> findEndingQuery() const;
  bool shouldPauseReading() const;
  bool isAnyQueryIdPending() const;
  bool isAnyResponseAwaited() const;
  void registerQuery(const std::shared_ptr<Call>& query, std::string_view response);
  void deliver(std::shared_ptr<Call> query, Message message);
  Deadline cancelAbandonedQueries();

  const std::unique_ptr<Transport> m_transport;
  const std::string m_serverName;
  const std::chrono::seconds m_heartbeat;
  const int m_wake;                 // an eventfd that wakes the reader thread
  std::size_t m_unsentReplies = 0;  // used only by the reader thread

  mutable std::mutex m_mutex;  // guards the members below and all Call objects
  bool m_isOpen = true;
  // The reason for a regular close. It is stored in advance, because closing must not need memory.
  std::string m_closeReason = "[30001] The connection was closed.";
  bool m_isPaused = false;  // whether the reader has stopped reading the socket
  std::int32_t m_lastId = 0;
  // The requests that have no response yet, by coordination id.
  std::map<std::int32_t, std::shared_ptr<Call>> m_pending;
  // The queries that are running on the server.
  std::map<QueryId, std::shared_ptr<Call>> m_queries;
  // The server may send a query's batches and even its final state before the response with the query id.
  // Such messages wait here.
  std::multimap<QueryId, Message> m_earlyMessages;
  std::size_t m_earlySize = 0;  // the size of m_earlyMessages in bytes

  std::thread m_reader;
};

}  // namespace Drill
