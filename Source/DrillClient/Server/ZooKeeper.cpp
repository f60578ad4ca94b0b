#include "DrillClient/Server/ZooKeeper.h"

#include <poll.h>

#include <algorithm>
#include <concepts>
#include <random>

#include "DrillClient/Server/Fields.h"

namespace Drill {
namespace {

constexpr std::size_t kLongestAnswer = 4 << 20;  // ZooKeeper itself allows a quarter of that

enum class Operation : std::int32_t { GetData = 4, GetChildren = 8, Close = -11 };

template <std::integral T>
void Append(std::string& bytes, T number) {
  for (int shift = 8 * (sizeof(T) - 1); shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
}
void Append(std::string& bytes, std::string_view text) {
  Append(bytes, static_cast<std::int32_t>(text.size()));
  bytes += text;
}

// Takes an answer apart from its beginning. Throws a DamagedMessage when it ends too soon.
class Answer {
 public:
  explicit Answer(std::string bytes) : m_bytes(std::move(bytes)) {}

  std::string_view take(std::size_t size) {
    if (m_bytes.size() - m_at < size) throw DamagedMessage();
    m_at += size;
    return std::string_view(m_bytes).substr(m_at - size, size);
  }
  std::int32_t takeNumber() {
    std::uint32_t number = 0;
    for (const char byte : take(4)) number = number << 8 | static_cast<unsigned char>(byte);
    return static_cast<std::int32_t>(number);
  }
  std::string_view takeText() { return take(std::max(takeNumber(), 0)); }

 private:
  std::string m_bytes;
  std::size_t m_at = 0;
};

// A session with one of the quorum's servers.
class ZooKeeper {
 public:
  ZooKeeper(const Endpoint& server, Deadline deadline) : m_socket(server, deadline), m_deadline(deadline) {
    static constexpr std::int32_t kSessionTimeout = 10'000;
    std::string request;
    Append(request, std::int32_t{0});
    Append(request, std::int64_t{0});
    Append(request, kSessionTimeout);
    Append(request, std::int64_t{0});
    Append(request, std::string(16, '\0'));
    send(request);
    receive();
  }
  ~ZooKeeper() {
    try {
      send(makeRequest(Operation::Close));
    } catch (const std::exception&) {
    } catch (const ConnectionFailure&) {
    }
  }

  /// None if the path doesn't exist.
  std::optional<Answer> ask(Operation operation, const std::string& path) {
    std::string request = makeRequest(operation);
    Append(request, path);
    request += '\0';  // no watching
    send(request);
    Answer answer = receive();
    answer.take(4 + 8);
    return answer.takeNumber() == 0 ? std::optional(std::move(answer)) : std::nullopt;
  }

 private:
  std::string makeRequest(Operation operation) {
    std::string request;
    Append(request, ++m_requests);
    Append(request, static_cast<std::int32_t>(operation));
    return request;
  }

  void send(std::string_view message) {
    std::string bytes;
    Append(bytes, message);
    for (std::string_view left = bytes; !left.empty(); left.remove_prefix(m_socket.send(left)))
      m_socket.wait(POLLOUT, m_deadline);
  }

  std::string receiveBytes(std::size_t size) {
    std::string bytes(size, '\0');
    for (std::span<char> left = bytes; !left.empty(); left = left.subspan(m_socket.receive(left)))
      m_socket.wait(POLLIN, m_deadline);
    return bytes;
  }

  Answer receive() {
    const std::int32_t size = Answer(receiveBytes(4)).takeNumber();
    if (size < 0 || static_cast<std::size_t>(size) > kLongestAnswer) throw DamagedMessage();
    return Answer(receiveBytes(size));
  }

  Socket m_socket;
  const Deadline m_deadline;
  std::int32_t m_requests = 0;
};

enum class ServerState : std::int32_t { Starting, Online, Leaving, Offline };

struct Registration {
  Endpoint endpoint;
  ServerState state = ServerState::Online;
};

Registration ReadRegistration(std::string_view bytes) {
  Registration server;
  std::string_view endpoint;
  std::uint16_t port = 0;
  ReadFields(bytes, Field{3, endpoint});
  ReadFields(endpoint, Field{1, server.endpoint.host}, Field{2, port}, Field{7, server.state});
  server.endpoint.port = std::to_string(port);
  return server;
}

std::vector<Endpoint> ListServers(ZooKeeper& zooKeeper, const std::string& path) {
  std::vector<Endpoint> online;
  std::optional<Answer> children = zooKeeper.ask(Operation::GetChildren, path);
  for (std::int32_t left = children ? children->takeNumber() : 0; left > 0; --left) {
    std::optional<Answer> data =
        zooKeeper.ask(Operation::GetData, path + "/" + std::string(children->takeText()));
    if (!data) continue;  // it has gone meanwhile
    Registration server = ReadRegistration(data->takeText());
    if (server.state == ServerState::Online) online.push_back(std::move(server.endpoint));
  }
  return online;
}

}  // namespace

std::vector<Endpoint> FindServers(std::vector<Endpoint> quorum, const std::string& path, Deadline deadline) {
  std::random_device random;
  std::ranges::shuffle(quorum, random);
  ConnectionFailure why;
  for (std::size_t i = 0; i < quorum.size(); ++i) {
    // One that doesn't answer leaves time for the others.
    const auto now = std::chrono::steady_clock::now();
    try {
      ZooKeeper zooKeeper(quorum[i], now + (deadline - now) / (quorum.size() - i));
      std::vector<Endpoint> servers = ListServers(zooKeeper, path);
      std::ranges::shuffle(servers, random);
      if (!servers.empty()) return servers;
      why = {ConnectionStatus::ZooKeeperFailure, "No server is online under " + path + "."};
    } catch (const ConnectionFailure& failure) {
      const bool isUnknown = failure.status == ConnectionStatus::HostNotFound;
      why = {isUnknown ? failure.status : ConnectionStatus::ZooKeeperFailure, failure.text};
    } catch (const std::exception& error) {
      why = {ConnectionStatus::ZooKeeperFailure, ToText(quorum[i]) + ": " + error.what() + "."};
    }
  }
  throw why;
}

}  // namespace Drill
