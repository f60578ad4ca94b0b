#pragma once

#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "DrillClient/Server/Messages.h"
#include "DrillClient/Server/Transport.h"
#include "DrillClient/StopSignal.h"

namespace Drill {

/// Multiplexes RPC requests over one connection to a Drill server. A reader thread dispatches the incoming
/// messages and sends the pings; any thread may send a request. The Server and its running queries share
/// ownership. Functions throw a DrillClientError on failure.
class Channel {
 public:
  /// Starts the reader thread, which sends a ping every `heartbeat`; zero disables pings. A query fails if
  /// `maxQueuedSize` bytes of its result are unread while the reader can't pause.
  Channel(std::unique_ptr<Transport> transport, std::string serverName, std::chrono::seconds heartbeat,
          std::size_t maxQueuedSize = 1 << 30);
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

  /// A query, shared by its caller and the reader thread. The channel's mutex guards all members except
  /// `changed`.
  struct Query {
    enum class State {
      Running,    ///< The caller needs the batches.
      Abandoned,  ///< The batches are discarded. The reader thread will cancel the query, unless it ends
                  ///< first.
      Canceling,  ///< The reader thread has sent the cancel request.
      Ended       ///< The server has refused the query or sent its final state.
    };

    std::int32_t coordinationId = 0;  ///< identifies the RunQuery request
    std::condition_variable_any changed;
    State state = State::Running;
    std::optional<QueryId> id;  ///< set when the response to RunQuery arrives
    std::deque<Message> batches;
    std::size_t queuedSize = 0;  ///< the size of `batches` in bytes
    /// Set when a running query ends. The status is QRY_COMPLETED if it succeeded.
    std::optional<DrillClientError> outcome;
    // Abandoning the query sets the following members.
    Deadline cancelTime;  ///< when the reader thread sends the cancel request
    /// When the channel stops waiting for the id and the final state.
    Deadline endDeadline = Deadline::max();
  };
  /// Sends a RunQuery request as soon as the server has ended the abandoned queries, and doesn't wait for the
  /// response. The caller must call abandon() when it no longer needs the query.
  std::shared_ptr<Query> startQuery(std::string_view body, const StopSignal& stop);
  /// Waits for the query's next QueryData message. Returns nullopt when the query has completed.
  std::optional<Message> nextBatch(Query& query, const StopSignal& stop);
  /// Discards the query's remaining batches, and lets the reader thread cancel it. Does nothing if the query
  /// has already ended.
  void abandon(Query& query) noexcept;

 private:
  /// An RPC request other than RunQuery, which waits for its response. The channel's mutex guards all members
  /// except `changed`.
  struct Request {
    std::int32_t coordinationId = 0;
    std::condition_variable_any changed;
    std::optional<Message> response;
  };

  void close(std::string reason) noexcept;
  void reply(const Message& request, MessageMode mode);
  void wakeReader() const noexcept;

  void runReader() noexcept;
  void waitForEvents(bool isReading, Deadline deadline);
  void dispatch(Message message);
  void handleResponse(Message message);
  void handleQueryUpdate(Message message);
  // The caller of the following functions must hold m_mutex.
  /// Adds the request to `list`, which is m_requests or m_queries, and sends it.
  template <class T>
  void send(RpcType type, std::string_view body, const std::shared_ptr<T>& request,
            std::vector<std::shared_ptr<T>>& list);
  void waitForAbandonedQueries(std::unique_lock<std::mutex>& lock, const StopSignal& stop);
  std::shared_ptr<Query> findEndingQuery() const;
  bool shouldPauseReading() const;
  bool isAnyQueryIdPending() const;
  void handleQueryResponse(std::shared_ptr<Query> query, const Message& response);
  void deliver(std::shared_ptr<Query> query, Message message);
  void end(std::shared_ptr<Query> query, const QueryUpdate& update);
  Deadline cancelAbandonedQueries();

  const std::unique_ptr<Transport> m_transport;
  const std::string m_serverName;
  const std::chrono::seconds m_heartbeat;
  const std::size_t m_maxQueuedSize;
  const int m_wake;                 // an eventfd that wakes the reader thread
  std::size_t m_unsentReplies = 0;  // used only by the reader thread

  mutable std::mutex m_mutex;  // guards the members below, the requests and the queries
  bool m_isOpen = true;
  // The reason for a regular close. It is stored in advance, because closing must not need memory.
  std::string m_closeReason = "[30001] The connection was closed.";
  bool m_isPaused = false;  // whether the reader has stopped reading the socket
  std::int32_t m_lastId = 0;
  std::vector<std::shared_ptr<Request>> m_requests;  // those that have no response yet
  std::vector<std::shared_ptr<Query>> m_queries;     // those that haven't ended
  int m_waitingStarts = 0;  // the calls of startQuery that wait for the end of the abandoned queries
  // The server may send a query's batches and even its final state before the response with the query id.
  // Such messages wait here.
  std::multimap<QueryId, Message> m_earlyMessages;
  std::size_t m_earlySize = 0;  // the size of m_earlyMessages in bytes

  std::thread m_reader;
};

}  // namespace Drill
