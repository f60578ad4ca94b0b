#include "DrillClient/Server/Channel.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "DrillClient/Log.h"
#include "DrillClient/Server/Fields.h"
#include "DrillClient/Thread.h"

namespace Drill {
namespace {

// A query's queue is full when it holds this many batches or bytes; see shouldPauseReading.
constexpr std::size_t kMaxQueuedBatches = 5, kFullQueueSize = 4 << 20;
// This limit replaces the previous ones while the server ends an abandoned query.
constexpr std::size_t kMaxQueuedBatchesUntilEnd = 50;
// An application often closes a cursor after the last row, but before the query's final state arrives. Such a
// query gets this time to end by itself.
constexpr std::chrono::milliseconds kCancelDelay(20);
// An abandoned query delays the next query and closing for at most this time, because a Drill server never
// ends some of them.
constexpr std::chrono::seconds kMaxEndTime(2);
constexpr int kMaxUnansweredPings = 2;
constexpr std::size_t kMaxUnsentReplies = 100'000;
// A Drill server sends a query's id at once, so only a few batches can arrive before it.
constexpr std::size_t kMaxEarlySize = 64 << 20;

bool IsData(const Message& message) { return message.type == RpcType::QueryData; }

std::size_t GetSize(const Message& message) { return sizeof(message) + message.size; }

void Abandon(Channel::Query& query) {
  const Deadline now = std::chrono::steady_clock::now();
  query.state = Channel::Query::State::Abandoned;
  query.cancelTime = query.batches.empty() ? now + kCancelDelay : now;
  query.endDeadline = now + kMaxEndTime;
}

DrillClientError GetOutcome(const QueryUpdate& end) {
  switch (end.state) {
    case QueryState::Completed:
      return {QRY_COMPLETED, {}};
    case QueryState::Canceled:
      return {QRY_CANCELED, "The server canceled the query."};
    default:
      return {QRY_FAILURE, ToString(end.errors)};
  }
}

bool IsEnd(const QueryUpdate& update) {
  return update.state >= QueryState::Completed && update.state <= QueryState::Failed;
}

}  // namespace

Channel::Channel(std::unique_ptr<Transport> transport, std::string serverName, std::chrono::seconds heartbeat,
                 std::size_t maxQueuedSize)
    : m_transport(std::move(transport)),
      m_serverName(std::move(serverName)),
      m_heartbeat(heartbeat),
      m_maxQueuedSize(maxQueuedSize),
      m_wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  if (m_wake < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
  try {
    m_reader = StartThread([this] { runReader(); });
  } catch (...) {
    ::close(m_wake);
    throw;
  }
}

Channel::~Channel() {
  close();
  m_reader.join();
  ::close(m_wake);
}

bool Channel::isOpen() const {
  const std::lock_guard lock(m_mutex);
  return m_isOpen;
}

void Channel::close(std::string reason) noexcept {
  const std::lock_guard lock(m_mutex);
  if (!std::exchange(m_isOpen, false)) return;
  if (!reason.empty()) m_closeReason = std::move(reason);
  for (const auto& request : m_requests) request->changed.notify_all();
  for (const auto& query : m_queries) {
    // The caller can still read the batches that have arrived, and then gets an error.
    if (query->state == Query::State::Running) Abandon(*query);
    query->changed.notify_all();
  }
  wakeReader();
}

void Channel::closeInheritedDescriptors() noexcept {
  ::close(m_transport->getSocket().getDescriptor());
  ::close(m_wake);
}

void Channel::fail(const std::exception& error) noexcept {
  std::string reason;
  try {
    reason = "[30001] The connection to " + m_serverName + " was lost: " + DescribeReadError(error) + ".";
  } catch (const std::bad_alloc&) {
    // Without memory for the reason, the connection is closed like any other.
  }
  Log(LogLevel::Error, reason);
  close(std::move(reason));
}

DrillClientError Channel::getCloseError() const {
  const std::lock_guard lock(m_mutex);
  return {QRY_COMM_ERROR, m_closeReason};
}

// ---- Requests ----

template <class T>
void Channel::send(RpcType type, std::string_view body, const std::shared_ptr<T>& request,
                   std::vector<std::shared_ptr<T>>& list) {
  if (!m_isOpen) throw DrillClientError{QRY_COMM_ERROR, m_closeReason};
  request->coordinationId = ++m_lastId;
  std::string message = EncodeMessage(MessageMode::Request, request->coordinationId, type, body);
  list.push_back(request);
  if (!m_transport->send(std::move(message)) || m_isPaused) wakeReader();
}

Message Channel::sendAndWait(RpcType type, std::string_view body, const StopSignal& stop) {
  const auto request = std::make_shared<Request>();
  std::unique_lock lock(m_mutex);
  send(type, body, request, m_requests);
  try {
    stop.wait(lock, request->changed, [&] { return request->response || !m_isOpen; });
  } catch (...) {
    std::erase(m_requests, request);
    throw;
  }
  if (!request->response) throw DrillClientError{QRY_COMM_ERROR, m_closeReason};
  if (request->response->mode == MessageMode::Failure)
    throw DrillClientError{QRY_FAILURE, ReadFailure(*request->response)};
  return std::move(*request->response);
}

// A Drill server never frees some of a canceled query's memory if the client sends another query before the
// canceled one has ended. Other requests have no such effect.
void Channel::waitForAbandonedQueries(std::unique_lock<std::mutex>& lock, const StopSignal& stop) {
  // Counts this call until it returns or throws. Meanwhile, the reader thread doesn't pause.
  struct Counter {
    explicit Counter(int& count) : m_count(count) { ++m_count; }
    ~Counter() { --m_count; }
    int& m_count;
  } const counter(m_waitingStarts);
  while (const std::shared_ptr<Query> ending = m_isOpen ? findEndingQuery() : nullptr) {
    if (m_isPaused) wakeReader();
    stop.waitUntil(ending->endDeadline, lock, ending->changed,
                   [&] { return ending->state == Query::State::Ended || !m_isOpen; });
  }
}

std::shared_ptr<Channel::Query> Channel::startQuery(std::string_view body, const StopSignal& stop) {
  auto query = std::make_shared<Query>();
  // The lock is held until the query is sent, so that no other thread can abandon one after the wait.
  std::unique_lock lock(m_mutex);
  waitForAbandonedQueries(lock, stop);
  send(RpcType::RunQuery, body, query, m_queries);
  return query;
}

std::optional<Message> Channel::nextBatch(Query& query, const StopSignal& stop) {
  std::unique_lock lock(m_mutex);
  stop.wait(lock, query.changed, [&] { return !query.batches.empty() || query.outcome || !m_isOpen; });
  if (!query.batches.empty()) {
    Message batch = std::move(query.batches.front());
    query.batches.pop_front();
    query.queuedSize -= GetSize(batch);
    if (m_isPaused) wakeReader();
    return batch;
  }
  // close() has abandoned the query, so batches may be missing even if the server has completed it.
  if (!query.outcome) throw DrillClientError{QRY_COMM_ERROR, m_closeReason};
  if (query.outcome->status != QRY_COMPLETED) throw *query.outcome;
  return std::nullopt;
}

// The reader thread sends the cancel request, because an abandoned query must not fail to end for lack of
// memory here.
void Channel::abandon(Query& query) noexcept {
  const std::lock_guard lock(m_mutex);
  if (query.state != Query::State::Running || !m_isOpen) return;
  Abandon(query);
  query.batches.clear();
  query.queuedSize = 0;
  wakeReader();
}

// ---- Reading ----

void Channel::wakeReader() const noexcept { eventfd_write(m_wake, 1); }

void Channel::runReader() noexcept {
  using Clock = std::chrono::steady_clock;
  Deadline nextPing = m_heartbeat.count() > 0 ? Clock::now() + m_heartbeat : Deadline::max();
  int unansweredPings = 0;
  try {
    for (;;) {
      while (std::optional<Message> message = m_transport->next()) dispatch(std::move(*message));
      bool isReading = false;
      Deadline wakeTime;
      {
        const std::lock_guard lock(m_mutex);
        wakeTime = std::min(nextPing, cancelAbandonedQueries());
        if (!m_isOpen) {
          // Disconnecting too early has the same effect as sending a query; see waitForAbandonedQueries.
          const std::shared_ptr<Query> ending = findEndingQuery();
          if (!ending) break;
          wakeTime = std::min(wakeTime, ending->endDeadline);
        }
        m_isPaused = shouldPauseReading();
        isReading = !m_isPaused;
      }
      const bool hasReceived = isReading && m_transport->receive();
      if (hasReceived || !isReading) unansweredPings = 0;
      if (Clock::now() >= nextPing) {
        if (unansweredPings++ == kMaxUnansweredPings)
          throw ConnectionLost("the server stopped responding to pings");
        m_transport->send(EncodeMessage(MessageMode::Ping, 0, RpcType::Handshake, Acknowledgement()));
        nextPing = Clock::now() + m_heartbeat;
      }
      if (!hasReceived) waitForEvents(isReading, wakeTime);
    }
  } catch (const std::exception& error) {
    fail(error);
  }
  m_transport->getSocket().shutDown();
}

// Returns when to call this function again.
Deadline Channel::cancelAbandonedQueries() {
  Deadline next = Deadline::max();
  for (const auto& query : m_queries) {
    if (query->state != Query::State::Abandoned || !query->id) continue;
    if (std::chrono::steady_clock::now() < query->cancelTime) {
      next = std::min(next, query->cancelTime);
    } else {
      // No request has the coordination id 0, so the response is ignored.
      m_transport->send(EncodeMessage(MessageMode::Request, 0, RpcType::CancelQuery, Encode(*query->id)));
      query->state = Query::State::Canceling;
    }
  }
  return next;
}

// Returns an abandoned query whose final state may still arrive in time, or null.
std::shared_ptr<Channel::Query> Channel::findEndingQuery() const {
  const auto isEnding = [now = std::chrono::steady_clock::now()](const auto& query) {
    return query->state != Query::State::Running && now < query->endDeadline;
  };
  const auto found = std::ranges::find_if(m_queries, isEnding);
  return found == m_queries.end() ? nullptr : *found;
}

// The only way to slow the server down is to stop reading, which delays all of its messages. So reading
// pauses only when every running query has this many unread batches; the first row that applies counts:
//
//   Situation                                                       Unread batches
//   A request has no response yet                                   no limit
//   An abandoned query has no id yet, so it can't be canceled       no limit
//   The next query or closing waits for an abandoned query's end    no limit
//   An abandoned query hasn't ended                                 kMaxQueuedBatchesUntilEnd
//   None of these                                                   kMaxQueuedBatches or kFullQueueSize
//
// An abandoned query counts for at most kMaxEndTime. deliver() limits the memory that the batches take.
bool Channel::shouldPauseReading() const {
  const bool hasEndingQuery = findEndingQuery() != nullptr;
  const bool isEndAwaited = m_waitingStarts > 0 || !m_isOpen;  // by the next query, or by closing
  if (!m_requests.empty() || isAnyQueryIdPending() || (hasEndingQuery && isEndAwaited)) return false;
  const auto isFull = [&](const auto& query) {
    return hasEndingQuery ? query->batches.size() >= kMaxQueuedBatchesUntilEnd
                          : query->batches.size() >= kMaxQueuedBatches || query->queuedSize >= kFullQueueSize;
  };
  const auto needsData = [&](const auto& query) {
    return query->state == Query::State::Running && !isFull(query);
  };
  return std::ranges::any_of(m_queries, isFull) && std::ranges::none_of(m_queries, needsData);
}

void Channel::waitForEvents(bool isReading, Deadline deadline) {
  const bool isWriting = !m_transport->flush();
  const auto events = static_cast<short>((isReading ? POLLIN : 0) | (isWriting ? POLLOUT : 0));
  // Omit the socket if no event is wanted. Otherwise, once the server has closed the connection, poll would
  // always return immediately.
  pollfd descriptors[] = {{events == 0 ? -1 : m_transport->getSocket().getDescriptor(), events, 0},
                          {m_wake, POLLIN, 0}};
  PollUntil(descriptors, deadline);
  eventfd_t count;
  eventfd_read(m_wake, &count);
}

void Channel::reply(const Message& request, MessageMode mode) {
  const RpcType type = mode == MessageMode::Pong ? RpcType::Handshake : RpcType::Acknowledge;
  const bool isSent = m_transport->send(EncodeMessage(mode, request.id, type, Acknowledgement()));
  m_unsentReplies = isSent ? 0 : m_unsentReplies + 1;
  if (m_unsentReplies > kMaxUnsentReplies) throw ConnectionLost("the server keeps sending but doesn't read");
}

void Channel::dispatch(Message message) {
  switch (message.mode) {
    case MessageMode::Request:
      reply(message, MessageMode::Response);
      if (IsData(message) || message.type == RpcType::QueryResult) handleQueryUpdate(std::move(message));
      break;
    case MessageMode::Ping:
      reply(message, MessageMode::Pong);
      break;
    case MessageMode::Response:
    case MessageMode::Failure:
      handleResponse(std::move(message));
      break;
    default:
      break;
  }
}

void Channel::handleResponse(Message message) {
  const std::lock_guard lock(m_mutex);
  if (message.id < 0 || message.id > m_lastId) throw DamagedMessage();
  if (const auto found = std::ranges::find(m_requests, message.id, &Request::coordinationId);
      found != m_requests.end()) {
    (*found)->response = std::move(message);
    (*found)->changed.notify_all();
    m_requests.erase(found);
  } else if (const auto query = std::ranges::find(m_queries, message.id, &Query::coordinationId);
             query != m_queries.end() && !(*query)->id) {
    handleQueryResponse(*query, message);
  }
}

void Channel::handleQueryResponse(std::shared_ptr<Query> query, const Message& response) {
  if (response.mode == MessageMode::Failure) {
    QueryUpdate refusal;
    refusal.state = QueryState::Failed;
    ReadMessage(response.body, refusal.errors);
    end(query, refusal);
  } else {
    QueryId id;
    ReadMessage(response.body, id);
    if (id == QueryId() || std::ranges::find(m_queries, id, &Query::id) != m_queries.end())
      throw DamagedMessage();
    query->id = id;
    const auto [first, last] = m_earlyMessages.equal_range(id);
    for (auto early = first; early != last; ++early) {
      m_earlySize -= GetSize(early->second);
      deliver(query, std::move(early->second));
    }
    m_earlyMessages.erase(first, last);
  }
  if (!isAnyQueryIdPending()) {
    m_earlyMessages.clear();
    m_earlySize = 0;
  }
}

bool Channel::isAnyQueryIdPending() const {
  const auto isPending = [now = std::chrono::steady_clock::now()](const auto& query) {
    return !query->id && now < query->endDeadline;
  };
  return std::ranges::any_of(m_queries, isPending);
}

void Channel::handleQueryUpdate(Message message) {
  const QueryId id = ReadQueryUpdate(message).id;
  const std::lock_guard lock(m_mutex);
  const auto mayBelongTo = [&](const auto& query) {
    return !query->id && (!IsData(message) || query->state == Query::State::Running);
  };
  if (const auto found = std::ranges::find(m_queries, id, &Query::id); found != m_queries.end()) {
    deliver(*found, std::move(message));
  } else if (std::ranges::any_of(m_queries, mayBelongTo)) {
    if (m_earlySize > kMaxEarlySize)
      throw ConnectionLost("the server sent too much data for unknown queries");
    m_earlySize += GetSize(message);
    m_earlyMessages.emplace(id, std::move(message));
  }
}

void Channel::deliver(std::shared_ptr<Query> query, Message message) {
  if (!IsData(message)) {
    if (const QueryUpdate update = ReadQueryUpdate(message); IsEnd(update)) end(query, update);
  } else if (query->state != Query::State::Running) {
    query->cancelTime = {};  // There is more to come.
  } else if (query->queuedSize < m_maxQueuedSize) {
    query->queuedSize += GetSize(message);
    query->batches.push_back(std::move(message));
    query->changed.notify_all();
  } else {
    query->outcome = {QRY_OUT_OF_BOUNDS,
                      "Too much of the result was unread while another statement used the connection. Read "
                      "the result first, or use a second connection."};
    Abandon(*query);
    query->batches.clear();
    query->queuedSize = 0;
    query->changed.notify_all();
  }
}

void Channel::end(std::shared_ptr<Query> query, const QueryUpdate& update) {
  std::erase(m_queries, query);
  if (query->state == Query::State::Running) query->outcome = GetOutcome(update);
  query->state = Query::State::Ended;
  query->changed.notify_all();
}

}  // namespace Drill
