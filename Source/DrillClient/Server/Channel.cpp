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

// A query's queue is full when it holds this many batches; see shouldPauseReading.
constexpr std::size_t kMaxQueuedBatches = 5;
// This limit replaces the previous one while the server ends an abandoned query.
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

void Abandon(Channel::Call& query) {
  const Deadline now = std::chrono::steady_clock::now();
  query.isAbandoned = true;
  query.cancelTime = query.batches.empty() ? now + kCancelDelay : now;
  query.endDeadline = now + kMaxEndTime;
}

bool IsEnd(const QueryUpdate& update) {
  return update.state >= QueryState::Completed && update.state <= QueryState::Failed;
}

[[noreturn]] void ThrowFailure(const Message& response) {
  throw DrillClientError{QRY_FAILURE, ReadFailure(response)};
}

}  // namespace

Channel::Channel(std::unique_ptr<Transport> transport, std::string serverName, std::chrono::seconds heartbeat)
    : m_transport(std::move(transport)),
      m_serverName(std::move(serverName)),
      m_heartbeat(heartbeat),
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
  const auto end = [](const auto& entry) {
    Call& call = *entry.second;
    if (call.isQuery && !call.isAbandoned) Abandon(call);
    call.isEndAwaited = true;
    call.changed.notify_all();
  };
  std::ranges::for_each(m_pending, end);
  std::ranges::for_each(m_queries, end);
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

std::int32_t Channel::send(RpcType type, std::string_view body, std::shared_ptr<Call> call) {
  std::int32_t id = 0;
  std::string message;
  {
    const std::lock_guard lock(m_mutex);
    if (!m_isOpen) throw DrillClientError{QRY_COMM_ERROR, m_closeReason};
    id = ++m_lastId;
    message = EncodeMessage(MessageMode::Request, id, type, body);
    m_pending.emplace(id, std::move(call));
    if (m_isPaused) wakeReader();
  }
  if (!m_transport->send(std::move(message))) wakeReader();
  return id;
}

Message Channel::sendAndWait(RpcType type, std::string_view body, const StopSignal& stop) {
  const auto call = std::make_shared<Call>();
  const std::int32_t id = send(type, body, call);
  std::unique_lock lock(m_mutex);
  try {
    stop.wait(lock, call->changed, [&] { return call->response || !m_isOpen; });
  } catch (...) {
    m_pending.erase(id);
    throw;
  }
  if (!call->response) throw DrillClientError{QRY_COMM_ERROR, m_closeReason};
  if (call->response->mode == MessageMode::Failure) ThrowFailure(*call->response);
  return std::move(*call->response);
}

// A Drill server never frees some of a canceled query's memory if the client sends another query before the
// canceled one has ended. Other requests have no such effect.
void Channel::waitForAbandonedQueries(const StopSignal& stop) {
  std::unique_lock lock(m_mutex);
  while (const std::shared_ptr<Call> ending = m_isOpen ? findEndingQuery() : nullptr) {
    ending->isEndAwaited = true;
    if (m_isPaused) wakeReader();
    stop.waitUntil(ending->endDeadline, lock, ending->changed,
                   [&] { return ending->end || ending->isRefused() || !m_isOpen; });
  }
}

std::shared_ptr<Channel::Call> Channel::startQuery(std::string_view body, const StopSignal& stop) {
  waitForAbandonedQueries(stop);
  auto query = std::make_shared<Call>();
  query->isQuery = true;
  send(RpcType::RunQuery, body, query);
  return query;
}

std::optional<Message> Channel::nextBatch(Call& query, const StopSignal& stop) {
  std::unique_lock lock(m_mutex);
  stop.wait(lock, query.changed,
            [&] { return !query.batches.empty() || query.end || query.isRefused() || !m_isOpen; });
  if (!query.batches.empty()) {
    Message batch = std::move(query.batches.front());
    query.batches.pop_front();
    if (m_isPaused) wakeReader();
    return batch;
  }
  if (query.isRefused()) ThrowFailure(*query.response);
  if (!query.end) throw DrillClientError{QRY_COMM_ERROR, m_closeReason};
  if (query.end->state == QueryState::Canceled)
    throw DrillClientError{QRY_CANCELED, "The server canceled the query."};
  if (query.end->state == QueryState::Failed)
    throw DrillClientError{QRY_FAILURE, ToString(query.end->errors)};
  return std::nullopt;
}

// The reader thread sends the cancel request, because an abandoned query must not fail to end for lack of
// memory here.
void Channel::abandon(Call& query) noexcept {
  const std::lock_guard lock(m_mutex);
  if (query.end || !m_isOpen) return;
  Abandon(query);
  query.batches.clear();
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
          const std::shared_ptr<Call> ending = findEndingQuery();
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
  for (const auto& [id, query] : m_queries) {
    if (!query->isAbandoned || query->isCanceled) continue;
    query->isCanceled = std::chrono::steady_clock::now() >= query->cancelTime;
    if (query->isCanceled) {
      // Coordination id 0 belongs to no pending request, so the response is ignored.
      m_transport->send(EncodeMessage(MessageMode::Request, 0, RpcType::CancelQuery, Encode(id)));
    } else {
      next = std::min(next, query->cancelTime);
    }
  }
  return next;
}

// Returns an abandoned query whose final state may still arrive in time, or null.
std::shared_ptr<Channel::Call> Channel::findEndingQuery() const {
  const auto isEnding = [now = std::chrono::steady_clock::now()](const auto& one) {
    return one.second->isAbandoned && now < one.second->endDeadline;
  };
  if (const auto found = std::ranges::find_if(m_pending, isEnding); found != m_pending.end())
    return found->second;
  const auto found = std::ranges::find_if(m_queries, isEnding);
  return found == m_queries.end() ? nullptr : found->second;
}

// The only way to slow the server down is to stop reading, which delays all of its messages. So the reader
// pauses only if a query's queue is full and no caller waits for anything else. The server can't end an
// abandoned query during a pause, so the queues may first grow longer.
bool Channel::shouldPauseReading() const {
  const std::shared_ptr<Call> ending = findEndingQuery();
  if (ending && ending->isEndAwaited) return false;
  const std::size_t maxBatches = ending ? kMaxQueuedBatchesUntilEnd : kMaxQueuedBatches;
  const auto isFull = [&](const auto& query) { return query.second->batches.size() >= maxBatches; };
  const auto needsData = [&](const auto& query) { return !query.second->isAbandoned && !isFull(query); };
  return m_pending.empty() && std::ranges::any_of(m_queries, isFull) &&
         std::ranges::none_of(m_queries, needsData);
}

bool Channel::isAnyResponseAwaited() const {
  return std::ranges::any_of(m_pending, [](const auto& one) { return !one.second->isAbandoned; });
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
  const auto found = m_pending.find(message.id);
  if (found == m_pending.end()) return;
  // If registerQuery throws, the call must still be in m_pending, so that close() wakes the waiting thread.
  const std::shared_ptr<Call> call = found->second;
  if (call->isQuery && message.mode == MessageMode::Response) registerQuery(call, message.body);
  m_pending.erase(found);
  call->response = std::move(message);
  call->changed.notify_all();
  if (!isAnyQueryIdPending()) {
    m_earlyMessages.clear();
    m_earlySize = 0;
  }
}

void Channel::registerQuery(const std::shared_ptr<Call>& query, std::string_view response) {
  QueryId id;
  ReadMessage(response, id);
  if (id == QueryId() || !m_queries.emplace(id, query).second) throw DamagedMessage();
  query->id = id;
  const auto [begin, end] = m_earlyMessages.equal_range(id);
  for (auto early = begin; early != end; ++early) {
    m_earlySize -= GetSize(early->second);
    deliver(query, std::move(early->second));
  }
  m_earlyMessages.erase(begin, end);
}

bool Channel::isAnyQueryIdPending() const {
  return std::ranges::any_of(m_pending, [](const auto& one) { return one.second->isQuery; });
}

void Channel::handleQueryUpdate(Message message) {
  const QueryId id = ReadQueryUpdate(message).id;
  const std::lock_guard lock(m_mutex);
  if (const auto found = m_queries.find(id); found != m_queries.end()) {
    deliver(found->second, std::move(message));
  } else if (isAnyQueryIdPending() && (!IsData(message) || isAnyResponseAwaited())) {
    if (m_earlySize > kMaxEarlySize)
      throw ConnectionLost("the server sent too much data for unknown queries");
    m_earlySize += GetSize(message);
    m_earlyMessages.emplace(id, std::move(message));
  }
}

void Channel::deliver(std::shared_ptr<Call> query, Message message) {
  if (IsData(message)) {
    if (query->isAbandoned) {
      query->cancelTime = {};  // There is more to come.
    } else {
      query->batches.push_back(std::move(message));
    }
  } else if (QueryUpdate update = ReadQueryUpdate(message); IsEnd(update)) {
    query->end = std::move(update);
    m_queries.erase(*query->id);
  }
  query->changed.notify_all();
}

}  // namespace Drill
