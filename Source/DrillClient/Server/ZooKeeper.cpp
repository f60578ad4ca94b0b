/*
 * Finds Drill's online servers by asking the members of a ZooKeeper quorum. FindServers lets the
 * members compete through Race, and QueryMember opens a session with one of them, lists the
 * children of the cluster's path and reads the registration in each child. Messages are big-endian
 * with a length in front, and a session has one request under way at a time, so the next response
 * belongs to the last request. Lost connections and damaged responses become a ConnectionFailure
 * that names the member.
 */
#include "DrillClient/Server/ZooKeeper.h"

#include <poll.h>

#include <algorithm>
#include <concepts>
#include <random>

#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/Protocol.h"

namespace Drill {
namespace {

constexpr std::size_t kMaxResponseSize = 4 << 20;  // four times ZooKeeper's own default limit
constexpr std::size_t kMaxHostNameLength = 255;

// These numbers are part of ZooKeeper's protocol and are sent as they are, so they can't be
// renumbered.
enum class Operation : std::int32_t { GetData = 4, GetChildren = 8, Close = -11 };
// A variable of this type may also hold a number that isn't listed, because sendAndWait converts
// whatever arrives. ListServers reports such an error by its number.
enum class ErrorCode : std::int32_t { None = 0, NoNode = -101, NotAuthorized = -102 };

[[noreturn]] void FailLookup(const std::string& text) {
  throw ConnectionFailure{ConnectionStatus::ZooKeeperFailure, text};
}

template <std::integral T>
void Append(std::string& bytes, T number) {
  // The highest byte goes first: a 32-bit 258 becomes 0, 0, 1, 2. The argument's type sets the
  // number of bytes, so it must match the protocol's field.
  for (int shift = 8 * (sizeof(T) - 1); shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
}
void Append(std::string& bytes, std::string_view text) {
  Append(bytes, static_cast<std::int32_t>(text.size()));
  bytes += text;
}

// Reads the big-endian fields of a ZooKeeper response in order. Throws a DamagedMessage if the response is
// too short.
class Response {
 public:
  explicit Response(std::string bytes) : m_bytes(std::move(bytes)) {}

  std::string_view take(std::size_t size) {
    // `m_at` never exceeds the size, so the subtraction can't wrap around. The returned view
    // points into `m_bytes` and is valid only while this object stays in place.
    if (m_bytes.size() - m_at < size) throw DamagedMessage();
    m_at += size;
    return std::string_view(m_bytes).substr(m_at - size, size);
  }
  std::int32_t takeNumber() {
    std::uint32_t number = 0;
    for (const char byte : take(4)) number = number << 8 | static_cast<unsigned char>(byte);
    return static_cast<std::int32_t>(number);
  }
  // ZooKeeper sends the length -1 for null, which gives an empty string here. Without the max(),
  // it would turn into a huge size and take() would throw.
  std::string_view takeString() { return take(std::max(takeNumber(), 0)); }

 private:
  std::string m_bytes;
  std::size_t m_at = 0;
};

// A session with one member of the quorum. Only the few requests that are needed to list Drill's servers are
// implemented.
class ZooKeeper {
 public:
  ZooKeeper(const Endpoint& server, const TimeLimit& limit) : m_socket(server, limit), m_limit(limit) {
    static constexpr std::int32_t kProtocolVersion = 0, kSessionTimeoutMs = 10'000;
    static constexpr std::int64_t kLastTransactionSeen = 0, kNewSession = 0;
    static constexpr std::size_t kSessionPasswordSize = 16;
    std::string request;
    // The types of the constants give the layout: 4 + 8 + 4 + 8 bytes, then a length of 4 and the
    // 16 bytes of the password, 44 in all. This first message has no request id or operation, so
    // makeRequest isn't used.
    Append(request, kProtocolVersion);
    Append(request, kLastTransactionSeen);
    Append(request, kSessionTimeoutMs);
    Append(request, kNewSession);
    Append(request, std::string(kSessionPasswordSize, '\0'));
    send(request);
    // The content isn't needed, but the response must be taken off the stream, or sendAndWait
    // would read it as the answer to the first request.
    receive();
  }
  ~ZooKeeper() {
    try {
      // The answer isn't awaited, because the socket is destroyed right afterwards.
      send(makeRequest(Operation::Close));
    } catch (const std::exception&) {
      // ZooKeeper ends the session by itself when it times out.
    }
  }

  /// Sends a request for a path. Returns ZooKeeper's error code and the body of the response.
  std::pair<ErrorCode, Response> sendAndWait(Operation operation, const std::string& path) {
    std::string request = makeRequest(operation);
    Append(request, path);
    request += '\0';  // Don't set a watch.
    send(request);
    Response response = receive();
    response.take(sizeof(std::int32_t) + sizeof(std::int64_t));  // Skip the request and transaction ids.
    const ErrorCode error{response.takeNumber()};
    // The response keeps its position after the 4 + 8 + 4 = 16 bytes of the header, so the
    // caller's first read starts at the body.
    return {error, std::move(response)};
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
    // The loop waits in its body and sends in its last expression, so a wait precedes each send.
    // If the socket takes only some of the bytes, the next round continues with the rest.
    for (std::string_view left = bytes; !left.empty(); left.remove_prefix(m_socket.send(left)))
      m_socket.wait(POLLOUT, m_limit);
  }

  std::string receiveBytes(std::size_t size) {
    std::string bytes(size, '\0');
    // A response may arrive in pieces, so `left` shrinks by the bytes received until `bytes` is
    // full.
    for (std::span<char> left = bytes; !left.empty(); left = left.subspan(m_socket.receive(left)))
      m_socket.wait(POLLIN, m_limit);
    return bytes;
  }

  Response receive() {
    const std::int32_t size = Response(receiveBytes(4)).takeNumber();
    // The server chooses this length, and receiveBytes allocates that much at once, so it is
    // limited to 4 * 1,048,576 = 4,194,304 bytes first.
    if (size < 0 || static_cast<std::size_t>(size) > kMaxResponseSize) throw DamagedMessage();
    return Response(receiveBytes(size));
  }

  Socket m_socket;
  const TimeLimit& m_limit;
  std::int32_t m_requests = 0;
};

// Returns the address of the server in a ZooKeeper node, or nullopt if the node is invalid or the server
// isn't online.
std::optional<Endpoint> ReadOnlineServer(std::string_view node) {
  std::string_view endpoint, host;
  std::uint64_t port = 0;
  // A registration without a state leaves this value unchanged, so its server counts as online.
  auto state = Protocol::ServerState::Online;
  try {
    ReadFields(node, Field{Protocol::Registration::kEndpoint, endpoint});
    ReadFields(endpoint, Field{Protocol::Endpoint::kAddress, host},
               Field{Protocol::Endpoint::kUserPort, port}, Field{Protocol::Endpoint::kState, state});
  } catch (const protozero::exception&) {
    return std::nullopt;
  }
  // The port is read with 64 bits so that 65567 is rejected here; cut to 16 bits, it would pass as
  // 31.
  const bool isValid = !host.empty() && host.size() <= kMaxHostNameLength && port != 0 && port <= UINT16_MAX;
  if (state != Protocol::ServerState::Online || !isValid) return std::nullopt;
  // `host` is a view into the node's bytes, which the caller soon discards, so it is copied.
  return Endpoint{std::string(host), std::to_string(port)};
}

std::vector<Endpoint> ListServers(ZooKeeper& zooKeeper, const std::string& path) {
  auto [error, children] = zooKeeper.sendAndWait(Operation::GetChildren, path);
  if (error == ErrorCode::NoNode) FailLookup("The path " + path + " doesn't exist.");
  if (error == ErrorCode::NotAuthorized) FailLookup("Reading " + path + " isn't permitted.");
  if (error != ErrorCode::None)
    FailLookup("Reading " + path + " failed with error " + std::to_string(static_cast<std::int32_t>(error)) +
               ".");

  std::vector<Endpoint> online;
  for (std::int32_t left = children.takeNumber(); left > 0; --left) {
    auto [nodeError, node] =
        zooKeeper.sendAndWait(Operation::GetData, path + "/" + std::string(children.takeString()));
    // A server may have unregistered since the children were listed. Its node is skipped so that
    // the others can still be used.
    if (nodeError != ErrorCode::None) continue;
    if (std::optional<Endpoint> server = ReadOnlineServer(node.takeString()))
      online.push_back(std::move(*server));
  }
  // An empty list counts as a failure, so that this member can't win the race with it.
  if (online.empty()) FailLookup("No server is online under " + path + ".");
  return online;
}

// Returns the servers that one member of the quorum lists. The message of every failure names the member.
std::vector<Endpoint> QueryMember(const Endpoint& member, const std::string& path, const TimeLimit& limit) {
  try {
    ZooKeeper zooKeeper(member, limit);
    return ListServers(zooKeeper, path);
  } catch (ConnectionFailure& failure) {
    // The text may name the member already, and the search avoids naming it twice. The exception
    // is caught by reference, so `throw` passes on the changed text.
    if (failure.text.find(ToString(member)) == failure.text.npos)
      failure.text.insert(0, ToString(member) + ": ");
    throw;
  } catch (const ConnectionLost&) {
    FailLookup(ToString(member) + " closed the connection, as ZooKeeper does while it has no quorum.");
  } catch (const DamagedMessage&) {
    FailLookup(ToString(member) + " sent an invalid response; check that it is a ZooKeeper server.");
  }
}

}  // namespace

std::vector<Endpoint> FindServers(std::vector<Endpoint> quorum, const std::string& path, Deadline deadline) {
  std::random_device random;
  std::ranges::shuffle(quorum, random);
  std::vector<std::vector<Endpoint>> lists(quorum.size());
  const RaceResult race = Race(quorum.size(), deadline, [&](std::size_t i, const TimeLimit& limit) {
    // Each attempt writes only to its own element, and `lists` has its full size beforehand, so
    // attempts that run at the same time don't disturb each other.
    lists[i] = QueryMember(quorum[i], path, limit);
  });
  if (race.winner) {
    std::ranges::shuffle(lists[*race.winner], random);
    return lists[*race.winner];
  }
  ConnectionFailure summary{ConnectionStatus::HostNotFound, ""};
  for (const ConnectionFailure& failure : race.failures) {
    // The summary keeps HostNotFound only if every member failed that way; a single other failure
    // makes it ZooKeeperFailure.
    if (failure.status != ConnectionStatus::HostNotFound) summary.status = ConnectionStatus::ZooKeeperFailure;
    summary.text += (summary.text.empty() ? "" : " ") + failure.text;
  }
  throw summary;
}

}  // namespace Drill
