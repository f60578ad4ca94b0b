#pragma once

#include <poll.h>

#include <chrono>
#include <exception>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "DrillClient/Server/Messages.h"
#include "DrillClient/Server/ServerOptions.h"
#include "DrillClient/Server/TimeLimit.h"

namespace Drill {

/// The exception for a connection that the peer has closed or that has become unusable.
class ConnectionLost : public std::exception {
 public:
  explicit ConnectionLost(std::string reason) : m_reason(std::move(reason)) {}
  const char* what() const noexcept override { return m_reason.c_str(); }

 private:
  std::string m_reason;
};

/// Waits for an event on any of the file descriptors. Returns false if the deadline passes first.
bool PollUntil(std::span<pollfd> descriptors, Deadline deadline);

/// A non-blocking TCP socket. Only the constructor and wait() block; receive() and send() throw
/// ConnectionLost on failure.
class Socket {
 public:
  /// Connects to the first address of the host that accepts the connection. Throws a ConnectionFailure if
  /// none does in time.
  Socket(const Endpoint& endpoint, const TimeLimit& limit);
  ~Socket();
  Socket(const Socket&) = delete;
  Socket& operator=(const Socket&) = delete;

  int getDescriptor() const { return m_descriptor; }
  /// Returns the number of bytes received, which is 0 if none are available.
  std::size_t receive(std::span<char> buffer);
  /// Returns the number of bytes sent, which may be fewer than were given.
  std::size_t send(std::string_view bytes);
  /// Waits for POLLIN or POLLOUT. Throws a ConnectionFailure when the time limit is reached.
  void wait(short events, const TimeLimit& limit);
  void shutDown();

 private:
  int m_descriptor = -1;
};

/// Encrypts outgoing and decrypts incoming bytes, with TLS or SASL. A layer isn't thread-safe; the Transport
/// that owns it serializes the calls. Both functions throw ConnectionLost on failure.
class EncryptionLayer {
 public:
  virtual ~EncryptionLayer() = default;
  virtual std::string encode(std::string_view plain) = 0;
  /// Returns the bytes that can be decrypted so far. If the server has ended the encryption, the first call
  /// that has none to return throws. `encoded` may be empty.
  virtual std::string decode(std::string_view encoded) = 0;
};

/// Sends and receives messages over a socket and its encryption layers. Any thread may send, but only one
/// thread may receive. After the login, a Channel owns the transport.
class Transport {
 public:
  explicit Transport(std::unique_ptr<Socket> socket) : m_socket(std::move(socket)) {}

  Socket& getSocket() { return *m_socket; }
  /// Passes all further bytes through the layer. Throws ConnectionLost if received bytes are still unread,
  /// because the layer hasn't authenticated them.
  void addLayer(std::unique_ptr<EncryptionLayer> layer);

  /// Sends as much of the message as the socket accepts, and buffers the rest. Returns false if bytes remain
  /// for flush(). On a lost connection the bytes are dropped, and receive() reports the loss. If there is no
  /// memory for the message, the connection is lost.
  bool send(std::string message) noexcept;
  /// Sends buffered bytes without blocking. Returns false if some remain.
  bool flush() noexcept;

  /// Reads the available bytes without blocking, and returns false if there are none. Call it only after
  /// next() has returned nullopt. Throws ConnectionLost.
  bool receive();
  /// Returns the next complete message, or nullopt if more bytes are needed.
  std::optional<Message> next();

  /// Sends a request and waits for its response. This is only for the handshake and the login, before a
  /// Channel reads the socket.
  Message sendAndWait(RpcType type, std::string_view body, const TimeLimit& limit);

 private:
  bool sendOutput() noexcept;
  std::size_t receiveBytes(std::span<char> buffer);

  const std::unique_ptr<Socket> m_socket;
  MessageAssembler m_input;
  std::string m_decoded;  // decrypted bytes; the first m_decodedAt of them have been copied to m_input
  std::size_t m_decodedAt = 0;
  std::mutex m_mutex;  // guards the members below
  std::vector<std::unique_ptr<EncryptionLayer>> m_layers;
  std::string m_output;
  std::exception_ptr m_sendError;  // why a message couldn't be encrypted or stored
};

}  // namespace Drill
