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

constexpr std::size_t kMostWaiting = 5;  // batches of a query, before the others decide whether more are read
constexpr int kMostSilentPings = 2;
constexpr std::size_t kMostUnsentReplies = 100'000;

bool IsData(const Message& message) { return message.type == RpcType::QueryData; }

bool IsEnd(const QueryNews& news) {
  return news.state >= QueryState::Completed && news.state <= QueryState::Failed;
}

[[noreturn]] void ThrowFailure(const Message& answer) {
  throw DrillClientError{QRY_FAILURE, ReadFailure(answer)};
}

}  // namespace

Channel::Channel(std::unique_ptr<Transport> transport, std::string serverName, std::chrono::seconds heartbeat)
    : m_transport(std::move(transport)),
      m_serverName(std::move(serverName)),
      m_heartbeat(heartbeat),
      m_wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  if (m_wake < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
  try {
    m_reader = StartThread([this] { read(); });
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
  return m_closed.empty();
}

void Channel::close(const std::string& reason) {
  const std::lock_guard lock(m_mutex);
  if (!m_closed.empty()) return;
  m_closed = reason;
  for (const auto& [id, exchange] : m_unanswered) exchange->changed.notify_all();
  for (const auto& [id, query] : m_queries) query->changed.notify_all();
  wakeReader();
}

void Channel::closeInheritedDescriptors() {
  ::close(m_transport->getSocket().getDescriptor());
  ::close(m_wake);
}

DrillClientError Channel::fail(const std::exception& error) {
  const std::string reason =
      "[30001] The connection to " + m_serverName + " was lost: " + DescribeLoss(error) + ".";
  Log(LogLevel::Error, reason);
  close(reason);
  return {QRY_COMM_ERROR, reason};
}

// ---- Requests ----

std::int32_t Channel::send(RpcType type, std::string_view body, std::shared_ptr<Exchange> exchange) {
  std::int32_t id = 0;
  {
    const std::lock_guard lock(m_mutex);
    if (!m_closed.empty()) throw DrillClientError{QRY_COMM_ERROR, m_closed};
    id = ++m_lastId;
    m_unanswered.emplace(id, std::move(exchange));
    if (m_isPaused) wakeReader();
  }
  if (!m_transport->send(EncodeMessage(MessageMode::Request, id, type, body))) wakeReader();
  return id;
}

Message Channel::ask(RpcType type, std::string_view body, const StopSignal& stop) {
  const auto exchange = std::make_shared<Exchange>();
  const std::int32_t id = send(type, body, exchange);
  std::unique_lock lock(m_mutex);
  try {
    stop.wait(lock, exchange->changed, [&] { return exchange->answer || !m_closed.empty(); });
  } catch (...) {
    m_unanswered.erase(id);
    throw;
  }
  if (!exchange->answer) throw DrillClientError{QRY_COMM_ERROR, m_closed};
  if (exchange->answer->mode == MessageMode::Failure) ThrowFailure(*exchange->answer);
  return std::move(*exchange->answer);
}

std::shared_ptr<Channel::Exchange> Channel::startQuery(std::string_view body) {
  auto query = std::make_shared<Exchange>();
  query->isQuery = true;
  send(RpcType::RunQuery, body, query);
  return query;
}

std::optional<Message> Channel::nextBatch(Exchange& query, const StopSignal& stop) {
  std::unique_lock lock(m_mutex);
  const auto isRefused = [&] { return query.answer && query.answer->mode == MessageMode::Failure; };
  stop.wait(lock, query.changed,
            [&] { return !query.batches.empty() || query.end || isRefused() || !m_closed.empty(); });
  if (!query.batches.empty()) {
    Message batch = std::move(query.batches.front());
    query.batches.pop_front();
    if (m_isPaused) wakeReader();
    return batch;
  }
  if (isRefused()) ThrowFailure(*query.answer);
  if (!query.end) throw DrillClientError{QRY_COMM_ERROR, m_closed};
  if (query.end->state == QueryState::Cancelled)
    throw DrillClientError{QRY_CANCELED, "The server cancelled the query."};
  if (query.end->state == QueryState::Failed) throw DrillClientError{QRY_FAILURE, ToText(query.end->errors)};
  return std::nullopt;
}

void Channel::giveUp(Exchange& query) {
  const std::lock_guard lock(m_mutex);
  if (query.end || !m_closed.empty()) return;
  query.isGivenUp = true;
  query.batches.clear();
  if (m_isPaused) wakeReader();
  if (query.name) cancel(*query.name);  // else when its name comes
}

void Channel::cancel(const QueryId& query) {
  // Nobody waits for the answer.
  const bool isSent =
      m_transport->send(EncodeMessage(MessageMode::Request, 0, RpcType::CancelQuery, Encode(query)));
  if (!isSent) wakeReader();
}

// ---- Reading ----

void Channel::wakeReader() const { eventfd_write(m_wake, 1); }

void Channel::read() {
  using Clock = std::chrono::steady_clock;
  Deadline nextPing = m_heartbeat.count() > 0 ? Clock::now() + m_heartbeat : Deadline::max();
  int silentPings = 0;
  try {
    for (;;) {
      while (std::optional<Message> message = m_transport->next()) sort(std::move(*message));
      bool isReading = false;
      {
        const std::lock_guard lock(m_mutex);
        if (!m_closed.empty()) break;
        m_isPaused = isEveryoneBusy();
        isReading = !m_isPaused;
      }
      const bool hasNews = isReading && m_transport->receive();
      if (hasNews || !isReading) silentPings = 0;
      if (Clock::now() >= nextPing) {
        if (silentPings++ == kMostSilentPings) throw ConnectionLost("the server no longer answers");
        m_transport->send(EncodeMessage(MessageMode::Ping, 0, RpcType::Handshake, Acknowledgement()));
        nextPing = Clock::now() + m_heartbeat;
      }
      if (!hasNews) waitForNews(isReading, nextPing);
    }
  } catch (const std::exception& error) {
    fail(error);
  }
  m_transport->getSocket().shutDown();
}

// The only way to slow the server down is not to read, which delays all of its messages. So the reader pauses
// only if a query has enough batches and no caller waits for anything else. No caller waits for a cancelled
// query, however long the server takes to end it.
bool Channel::isEveryoneBusy() const {
  const auto isFull = [](const auto& query) { return query.second->batches.size() >= kMostWaiting; };
  const auto needsData = [&](const auto& query) { return !query.second->isGivenUp && !isFull(query); };
  return !isAnyAnswerAwaited() && std::ranges::any_of(m_queries, isFull) &&
         std::ranges::none_of(m_queries, needsData);
}

bool Channel::isAnyAnswerAwaited() const {
  return std::ranges::any_of(m_unanswered, [](const auto& one) { return !one.second->isGivenUp; });
}

void Channel::waitForNews(bool isReading, Deadline deadline) {
  const bool isWriting = !m_transport->flush();
  const auto events = static_cast<short>((isReading ? POLLIN : 0) | (isWriting ? POLLOUT : 0));
  // Without events the socket is left out: else one that the server closed would end every wait at once.
  pollfd ends[] = {{events == 0 ? -1 : m_transport->getSocket().getDescriptor(), events, 0},
                   {m_wake, POLLIN, 0}};
  PollUntil(ends, deadline);
  eventfd_t count;
  eventfd_read(m_wake, &count);
}

void Channel::reply(const Message& question, MessageMode mode) {
  const RpcType type = mode == MessageMode::Pong ? RpcType::Handshake : RpcType::Acknowledge;
  const bool isSent = m_transport->send(EncodeMessage(mode, question.id, type, Acknowledgement()));
  m_unsentReplies = isSent ? 0 : m_unsentReplies + 1;
  if (m_unsentReplies > kMostUnsentReplies) throw ConnectionLost("the server sends but doesn't read");
}

void Channel::sort(Message message) {
  switch (message.mode) {
    case MessageMode::Request:
      reply(message, MessageMode::Response);
      if (IsData(message) || message.type == RpcType::QueryResult) takeQueryNews(std::move(message));
      break;
    case MessageMode::Ping:
      reply(message, MessageMode::Pong);
      break;
    case MessageMode::Response:
    case MessageMode::Failure:
      takeAnswer(std::move(message));
      break;
    default:
      break;
  }
}

void Channel::takeAnswer(Message message) {
  const std::lock_guard lock(m_mutex);
  if (message.id < 0 || message.id > m_lastId) throw DamagedMessage();
  const auto found = m_unanswered.find(message.id);
  if (found == m_unanswered.end()) return;
  // The exchange stays registered until nothing can throw any more, so that close() wakes its waiter.
  const std::shared_ptr<Exchange> exchange = found->second;
  if (exchange->isQuery && message.mode == MessageMode::Response) nameQuery(exchange, message.body);
  m_unanswered.erase(found);
  exchange->answer = std::move(message);
  exchange->changed.notify_all();
  if (!isAnyQueryUnnamed()) m_early.clear();
}

void Channel::nameQuery(const std::shared_ptr<Exchange>& query, std::string_view answer) {
  QueryId name;
  ReadMessage(answer, name);
  if (name == QueryId() || !m_queries.emplace(name, query).second) throw DamagedMessage();
  query->name = name;
  if (query->isGivenUp) cancel(name);
  const auto [begin, end] = m_early.equal_range(name);
  for (auto early = begin; early != end; ++early) deliver(query, std::move(early->second));
}

bool Channel::isAnyQueryUnnamed() const {
  return std::ranges::any_of(m_unanswered, [](const auto& one) { return one.second->isQuery; });
}

void Channel::takeQueryNews(Message message) {
  const QueryId name = ReadQueryNews(message).id;
  const std::lock_guard lock(m_mutex);
  if (const auto found = m_queries.find(name); found != m_queries.end()) {
    deliver(found->second, std::move(message));
  } else if (isAnyQueryUnnamed() && (!IsData(message) || isAnyAnswerAwaited())) {
    m_early.emplace(name, std::move(message));
  }
}

void Channel::deliver(std::shared_ptr<Exchange> query, Message message) {
  if (IsData(message)) {
    if (!query->isGivenUp) query->batches.push_back(std::move(message));
  } else if (QueryNews news = ReadQueryNews(message); IsEnd(news)) {
    query->end = std::move(news);
    m_queries.erase(*query->name);
  }
  query->changed.notify_all();
}

}  // namespace Drill
