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

/// The other side hung up, or can't be reached any more.
class ConnectionLost : public std::exception {
 public:
  explicit ConnectionLost(std::string reason) : m_reason(std::move(reason)) {}
  const char* what() const noexcept override { return m_reason.c_str(); }

 private:
  std::string m_reason;
};

/// Waits for any of them; false if the time is over before.
bool PollUntil(std::span<pollfd> ends, Deadline deadline);

/// Bytes to and from another machine, without waiting except in wait(). Throws ConnectionLost.
class Socket {
 public:
  /// Tries all addresses of the host. Throws a ConnectionFailure if none answers in time.
  Socket(const Endpoint& endpoint, const TimeLimit& limit);
  ~Socket();
  Socket(const Socket&) = delete;
  Socket& operator=(const Socket&) = delete;

  int getDescriptor() const { return m_descriptor; }
  std::size_t receive(std::span<char> room);        ///< 0 if nothing has come
  std::size_t send(std::string_view bytes);         ///< how many it could take
  void wait(short events, const TimeLimit& limit);  ///< for POLLIN or POLLOUT; throws a ConnectionFailure
  void shutDown();

 private:
  int m_descriptor = -1;
};

/// Changes bytes on their way and back. One thread at a time.
class Layer {
 public:
  virtual ~Layer() = default;
  virtual std::string encode(std::string_view plain) = 0;
  virtual std::string decode(std::string_view coded) = 0;
};

/// Messages to and from a server. Any thread may send; one receives.
class Transport {
 public:
  explicit Transport(std::unique_ptr<Socket> socket) : m_socket(std::move(socket)) {}

  Socket& getSocket() { return *m_socket; }
  /// Passes all further bytes through the layer. Throws ConnectionLost if received bytes are still unread,
  /// because the layer hasn't authenticated them.
  void addLayer(std::unique_ptr<Layer> layer);

  /// Sends what the socket takes, and keeps the rest for flush(). What a lost connection doesn't take any
  /// more is dropped: whoever receives will hear of it. False if something is left.
  bool send(std::string_view message);
  bool flush();

  /// Takes what has come, without waiting; false if there is nothing. Throws ConnectionLost. All messages
  /// have to be taken out before.
  bool receive();
  /// The next message that is whole.
  std::optional<Message> next();

  /// Sends a request and waits for its answer; only while connecting.
  Message ask(RpcType type, std::string_view body, const TimeLimit& limit);

 private:
  bool sendOutput();

  const std::unique_ptr<Socket> m_socket;
  MessageAssembler m_input;
  std::string m_decoded;  // and not in m_input yet, from m_decodedAt on
  std::size_t m_decodedAt = 0;
  std::mutex m_mutex;  // for what follows
  std::vector<std::unique_ptr<Layer>> m_layers;
  std::string m_output;
};

}  // namespace Drill
