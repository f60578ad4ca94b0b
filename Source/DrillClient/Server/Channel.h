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

/// All that is said between this connection and its server. One thread reads the socket and sorts what comes;
/// any thread may ask. Failures are thrown as DrillClientErrors.
class Channel {
 public:
  /// Sends a sign of life every `heartbeat`; never if that is 0.
  Channel(std::unique_ptr<Transport> transport, std::string serverName, std::chrono::seconds heartbeat);
  ~Channel();
  Channel(const Channel&) = delete;
  Channel& operator=(const Channel&) = delete;

  bool isOpen() const;
  /// Ends the conversation, and all requests with this text.
  void close(const std::string& reason = "[30001] The connection was closed.");
  /// See Backend::closeInheritedDescriptors.
  void closeInheritedDescriptors();
  /// Closes it because what came can't be read.
  DrillClientError fail(const std::exception& error);

  /// Sends a request and waits for its answer.
  Message ask(RpcType type, std::string_view body, const StopSignal& stop);

  /// What belongs to a request. The channel's mutex is for all but `changed`.
  struct Exchange {
    std::condition_variable_any changed;
    std::optional<Message> answer;
    // Only queries have more.
    bool isQuery = false, isGivenUp = false;
    std::optional<QueryId> name;
    std::deque<Message> batches;
    std::optional<QueryNews> end;
  };
  std::shared_ptr<Exchange> startQuery(std::string_view body);
  /// The query's next message of data, or none at its end.
  std::optional<Message> nextBatch(Exchange& query, const StopSignal& stop);
  /// Nobody wants the rest of it.
  void giveUp(Exchange& query);

 private:
  /// Returns the coordination id of the request.
  std::int32_t send(RpcType type, std::string_view body, std::shared_ptr<Exchange> exchange);
  void reply(const Message& question, MessageMode mode);
  void wakeReader() const;

  void read();
  void waitForNews(bool isReading, Deadline deadline);
  void sort(Message message);
  void takeAnswer(Message message);
  void takeQueryNews(Message message);
  // With the mutex locked.
  bool isEveryoneBusy() const;
  bool isAnyQueryUnnamed() const;
  bool isAnyAnswerAwaited() const;
  void nameQuery(const std::shared_ptr<Exchange>& query, std::string_view answer);
  void deliver(std::shared_ptr<Exchange> query, Message message);
  void cancel(const QueryId& query);

  const std::unique_ptr<Transport> m_transport;
  const std::string m_serverName;
  const std::chrono::seconds m_heartbeat;
  const int m_wake;                 // an eventfd that ends the reader's wait
  std::size_t m_unsentReplies = 0;  // used by the reader only

  mutable std::mutex m_mutex;  // for what follows, and for the exchanges
  std::string m_closed;        // why it is; empty while it isn't
  bool m_isPaused = false;
  std::int32_t m_lastId = 0;
  std::map<std::int32_t, std::shared_ptr<Exchange>> m_unanswered;
  std::map<QueryId, std::shared_ptr<Exchange>> m_queries;  // at work at the server
  // Of queries whose names haven't come yet.
  std::multimap<QueryId, Message> m_early;

  std::thread m_reader;
};

}  // namespace Drill
