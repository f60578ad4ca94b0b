/*
 * Connects to a server and carries messages over a non-blocking socket, with or without encryption
 * layers. Connecting resolves the host, then tries its addresses in turn within one time limit. An
 * outgoing message passes through the layers into an output buffer, which is drained as far as the
 * socket accepts. Incoming bytes take the reverse way through the layers and are then assembled
 * into messages. Senders don't learn of a lost connection; the receiving thread gets the
 * exception.
 */
#include "DrillClient/Server/Transport.h"

#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <system_error>

#include "DrillClient/Server/Fields.h"

namespace Drill {
namespace {

std::string DescribeError(int error) { return std::generic_category().message(error); }

using Addresses = std::shared_ptr<const addrinfo>;

// Calls getaddrinfo and returns its error code.
int LookUp(const Endpoint& endpoint, int flags, Addresses& addresses) {
  // On failure, `addresses` stays unchanged. On success it owns the whole list, which is freed
  // with its last copy.
  addrinfo hints{}, *found = nullptr;
  hints.ai_socktype = SOCK_STREAM;
  hints.ai_flags = flags;
  const int error = getaddrinfo(endpoint.host.c_str(), endpoint.port.c_str(), &hints, &found);
  if (error == 0) addresses.reset(found, freeaddrinfo);
  return error;
}

Addresses Resolve(const Endpoint& endpoint, const TimeLimit& limit) {
  // The resolver would stop at the NUL, and so resolve a different host name.
  if (endpoint.host.find('\0') != endpoint.host.npos)
    throw ConnectionFailure{ConnectionStatus::Failure, "The host name contains a NUL character."};
  // If the limit is reached, this function throws while the lookup may still be running. The
  // lookup therefore shares ownership of the result and has its own copy of the endpoint.
  const auto addresses = std::make_shared<Addresses>();
  // Numeric addresses and localhost need no name server, so their lookup can't block and needs no extra
  // thread.
  if (LookUp(endpoint, endpoint.host == "localhost" ? 0 : AI_NUMERICHOST, *addresses) == 0) return *addresses;
  RunWithin(
      limit, "The name server didn't resolve \"" + endpoint.host + "\" in time.", [endpoint, addresses] {
        if (const int error = LookUp(endpoint, 0, *addresses); error != 0)
          throw ConnectionFailure{
              ConnectionStatus::HostNotFound,
              "The host \"" + endpoint.host + "\" isn't known: " + gai_strerror(error) + ".", endpoint.host};
      });
  return *addresses;
}

// Waits until the socket is ready. Returns false once the time limit is reached, even for a ready socket;
// otherwise a peer that keeps sending could bypass the limit.
bool WaitFor(int descriptor, short events, const TimeLimit& limit) {
  // A requested stop shuts the socket down, which ends the poll early; isOver() then tells this
  // from real readiness. The destructor of the callback waits for a running call, so the
  // descriptor can't be closed and reused under it.
  const std::stop_callback interrupt(limit.stop.get_token(),
                                     [descriptor] { shutdown(descriptor, SHUT_RDWR); });
  pollfd entry{descriptor, events, 0};
  return PollUntil({&entry, 1}, limit.deadline) && !limit.isOver();
}

// Returns a connected socket. On failure, returns -1 and sets `error`.
int Connect(const addrinfo& address, const TimeLimit& limit, int& error) {
  const int descriptor = socket(address.ai_family, address.ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (descriptor < 0) {
    error = errno;
    return -1;
  }
  const int on = 1;
  setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
  error = connect(descriptor, address.ai_addr, address.ai_addrlen) == 0 ? 0 : errno;
  // The connection is still being made. The socket becomes writable when the attempt ends, and
  // SO_ERROR then holds its outcome, with 0 for success.
  if (error == EINPROGRESS) {
    socklen_t size = sizeof(error);
    if (!WaitFor(descriptor, POLLOUT, limit)) {
      error = ETIMEDOUT;
    } else if (getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &error, &size) != 0) {
      error = errno;
    }
  }
  if (error == 0) return descriptor;
  close(descriptor);
  return -1;
}

}  // namespace

bool PollUntil(std::span<pollfd> descriptors, Deadline deadline) {
  using std::chrono::milliseconds;
  // poll takes its timeout as an int, so a distant deadline is waited for in slices of at most an
  // hour.
  static constexpr milliseconds kMaxPollTime = std::chrono::hours(1);
  for (;;) {
    // Rounding up keeps the loop from spinning with a timeout of 0 during the last fraction of a
    // millisecond. Once the deadline has passed, the descriptors are still polled once without
    // waiting.
    const auto left = std::chrono::ceil<milliseconds>(deadline - std::chrono::steady_clock::now());
    const auto time = static_cast<int>(std::clamp(left, milliseconds(0), kMaxPollTime).count());
    if (poll(descriptors.data(), descriptors.size(), time) > 0) return true;
    if (left.count() <= 0) return false;
  }
}

Socket::Socket(const Endpoint& endpoint, const TimeLimit& limit) {
  const Addresses addresses = Resolve(endpoint, limit);
  int left = 0, error = 0;
  for (const addrinfo* address = addresses.get(); address != nullptr; address = address->ai_next) ++left;
  for (const addrinfo* address = addresses.get(); address != nullptr && m_descriptor < 0;
       address = address->ai_next) {
    // Each address gets a share of the remaining time, so that a silent one can't use it all.
    const auto now = std::chrono::steady_clock::now();
    // With 30 seconds and three addresses left, the first gets 10 seconds. If it fails at once,
    // the second gets 15. The copied stop source shares its state, so a stop ends each of these
    // attempts.
    m_descriptor = Connect(*address, {now + (limit.deadline - now) / left--, limit.stop}, error);
  }
  if (m_descriptor < 0)
    throw ConnectionFailure{
        // `error` comes from the last address tried, so it alone decides between the two statuses.
        error == ETIMEDOUT ? ConnectionStatus::HandshakeTimeout : ConnectionStatus::Failure,
        ToString(endpoint) + " can't be reached: " + DescribeError(error) + "."};
}

Socket::~Socket() { close(m_descriptor); }

std::size_t Socket::receive(std::span<char> buffer) {
  const ssize_t size = recv(m_descriptor, buffer.data(), buffer.size(), 0);
  if (size > 0) return size;
  // The peer has ended the stream. This can't be returned as 0, which tells the caller to wait and
  // retry.
  if (size == 0) throw ConnectionLost("the server closed the connection");
  if (errno == EAGAIN || errno == EINTR) return 0;
  throw ConnectionLost(DescribeError(errno));
}

std::size_t Socket::send(std::string_view bytes) {
  // Without MSG_NOSIGNAL, writing to a closed connection would raise SIGPIPE, which by default
  // ends the process.
  const ssize_t size = ::send(m_descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL);
  if (size >= 0) return size;
  if (errno == EAGAIN || errno == EINTR) return 0;
  throw ConnectionLost(DescribeError(errno));
}

void Socket::wait(short events, const TimeLimit& limit) {
  if (!WaitFor(m_descriptor, events, limit)) limit.check();
}

// The descriptor stays open, so another thread can still use it: its poll wakes up and its calls
// fail.
void Socket::shutDown() { shutdown(m_descriptor, SHUT_RDWR); }

void Transport::addLayer(std::unique_ptr<EncryptionLayer> layer) {
  if (!m_input.isEmpty() || m_decodedAt != m_decoded.size())
    throw ConnectionLost("unexpected bytes arrived before the encryption began");
  m_layers.push_back(std::move(layer));
}

bool Transport::send(std::string message) noexcept {
  const std::lock_guard lock(m_mutex);
  try {
    // The layer added last encodes first. With layers A and B added in this order, a message
    // passes B, then A, and receive() decodes with A, then B. The lock also covers the append, so
    // bytes leave in the order in which they were encoded.
    for (auto layer = m_layers.rbegin(); layer != m_layers.rend(); ++layer)
      message = (*layer)->encode(message);
    if (m_output.empty()) {
      m_output = std::move(message);
    } else {
      m_output += message;
    }
  } catch (const std::exception&) {
    // The server couldn't decrypt the next message if this one were missing.
    m_sendError = std::current_exception();
    // This wakes the receiving thread, whose failing read then reports m_sendError.
    m_socket->shutDown();
  }
  return sendOutput();
}

bool Transport::flush() noexcept {
  const std::lock_guard lock(m_mutex);
  return sendOutput();
}

// The caller must hold m_mutex. Returns true after a loss too, since nothing is left to wait for.
bool Transport::sendOutput() noexcept {
  try {
    while (!m_output.empty()) {
      const std::size_t sent = m_socket->send(m_output);
      if (sent == 0) return false;
      m_output.erase(0, sent);
    }
  } catch (const std::exception&) {
    m_output.clear();
  }
  return true;
}

std::size_t Transport::receiveBytes(std::span<char> buffer) {
  try {
    return m_socket->receive(buffer);
  } catch (const ConnectionLost&) {
    const std::lock_guard lock(m_mutex);
    // The shutdown in send() looks like a connection closed by the server, so the stored cause
    // takes precedence.
    if (m_sendError) std::rethrow_exception(m_sendError);
    throw;
  }
}

bool Transport::receive() {
  if (m_layers.empty()) {
    const std::size_t size = receiveBytes(m_input.getFreeSpace());
    m_input.add(size);
    return size != 0;
  }
  std::array<char, 64 << 10> encoded;
  const std::size_t size = receiveBytes(encoded);
  // Call the layers even without new bytes: the previous ones may have ended the encryption.
  std::string bytes(encoded.data(), size);
  // Lock only after reading, because receiveBytes() locks the same mutex on failure. Encoding and
  // decoding share the layers' state and so must not overlap.
  const std::lock_guard lock(m_mutex);
  for (const auto& layer : m_layers) bytes = layer->decode(bytes);
  // This replaces the old bytes, so next() must have used them up before.
  m_decoded = std::move(bytes);
  m_decodedAt = 0;
  return size != 0 || !m_decoded.empty();
}

std::optional<Message> Transport::next() {
  for (;;) {
    std::optional<Message> message = m_input.next();
    // Decoded bytes may exceed the free space, so they are copied in portions, and complete
    // messages are taken out between them.
    if (message || m_decodedAt == m_decoded.size()) return message;
    const std::span<char> buffer = m_input.getFreeSpace();
    const std::size_t size = std::min(buffer.size(), m_decoded.size() - m_decodedAt);
    std::memcpy(buffer.data(), m_decoded.data() + m_decodedAt, size);
    m_input.add(size);
    m_decodedAt += size;
  }
}

Message Transport::sendAndWait(RpcType type, std::string_view body, const TimeLimit& limit) {
  static constexpr std::int32_t kId = 1;  // Only one request is pending at a time.
  static constexpr std::size_t kMaxResponseSize = 4 << 20;
  send(EncodeMessage(MessageMode::Request, kId, type, body));
  for (;;) {
    while (std::optional<Message> message = next()) {
      if (message->mode == MessageMode::Ping)
        send(EncodeMessage(MessageMode::Pong, message->id, RpcType::Handshake, Acknowledgement()));
      // A Failure is returned like a Response, so the caller must check the mode. Messages of
      // other modes are dropped.
      if (message->mode == MessageMode::Response || message->mode == MessageMode::Failure) return *message;
    }
    if (m_input.getIncompleteSize() > kMaxResponseSize) throw DamagedMessage();
    // Flush before reading more, or a peer that pings without reading would make the pongs pile up.
    while (!flush()) m_socket->wait(POLLOUT, limit);
    // While bytes keep arriving, wait() isn't called, so the limit needs its own check.
    limit.check();
    if (!receive()) m_socket->wait(POLLIN, limit);
  }
}

}  // namespace Drill
