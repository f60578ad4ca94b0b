#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <openssl/ssl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <protozero/pbf_writer.hpp>
#include <thread>

#include "Certificates.h"
#include "DrillClient/Server/Channel.h"
#include "DrillClient/Server/Protocol.h"
#include "DrillClient/Server/Tls.h"
#include "DrillClient/Thread.h"

namespace Drill {
namespace {

// A server that accepts one connection and sends what the test tells it to.
class Peer {
 public:
  Peer() {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof(address);
    EXPECT_EQ(bind(m_listener, reinterpret_cast<sockaddr*>(&address), size), 0);
    EXPECT_EQ(listen(m_listener, 1), 0);
    getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &size);
    port = std::to_string(ntohs(address.sin_port));
  }
  ~Peer() {
    close(m_connection);
    close(m_listener);
  }
  std::unique_ptr<Socket> connect() {
    auto client = std::make_unique<Socket>(Endpoint{"127.0.0.1", port}, limit);
    m_connection = ::accept(m_listener, nullptr, nullptr);
    return client;
  }
  void send(const std::string& message) {
    EXPECT_EQ(::send(m_connection, message.data(), message.size(), MSG_NOSIGNAL), ssize_t(message.size()));
  }
  int getConnection() const { return m_connection; }
  void hangUp() { shutdown(m_connection, SHUT_RDWR); }

  const TimeLimit limit{std::chrono::steady_clock::now() + std::chrono::minutes(1), {}};
  std::string port;

 private:
  const int m_listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  int m_connection = -1;
};

const std::string kEncodedId = Encode(QueryId{1, 2});

// Returns a QueryData message for the query with kEncodedId.
std::string MakeBatch(std::size_t size) {
  std::string batch;
  protozero::pbf_writer writer(batch);
  writer.add_message(Protocol::QueryData::kQueryId, kEncodedId);
  writer.add_string(Protocol::QueryData::kRecordBatchDef, std::string(size, '\0'));
  return EncodeMessage(MessageMode::Request, 1, RpcType::QueryData, batch);
}

// While a request waits for its response, the reader can't pause, so the unread batches of a query pile up.
TEST(Channel, AQueryFailsIfItsUnreadBatchesFillTheMemory) {
  Peer peer;
  constexpr std::size_t kMaxQueuedSize = 10'000'000, kBatchSize = 100'000;
  Channel channel(std::make_unique<Transport>(peer.connect()), "server", std::chrono::seconds(0),
                  kMaxQueuedSize);
  const StopSignal stop(std::chrono::seconds(0));
  const auto query = channel.startQuery({}, stop);
  peer.send(EncodeMessage(MessageMode::Response, query->coordinationId, RpcType::QueryHandle, kEncodedId));
  std::jthread waiting(
      [&] { EXPECT_THROW(channel.sendAndWait(RpcType::GetTables, {}, stop), DrillClientError); });

  const std::string message = MakeBatch(kBatchSize);
  EXPECT_NO_THROW({  // Batches that have been read don't count.
    for (std::size_t sent = 0; sent < 2 * kMaxQueuedSize; sent += kBatchSize) {
      peer.send(message);
      channel.nextBatch(*query, stop);
    }
  });
  for (std::size_t sent = 0; sent < 10 * kMaxQueuedSize; sent += kBatchSize) peer.send(message);
  try {
    channel.nextBatch(*query, stop);
    ADD_FAILURE() << "The batches were kept.";
  } catch (const DrillClientError& error) {
    EXPECT_THAT(error.msg, testing::HasSubstr("use a second connection"));
  }
  peer.hangUp();  // ends the wait for the response
}

// Otherwise, the server could neither end the query nor free its memory. The application drops the query in
// the first case. In the second one, the query fails because of its unread batches.
TEST(Channel, KeepsReadingIfTheServerTakesLongToEndADroppedQuery) {
  for (const std::size_t maxQueuedSize : {1'000'000'000, 10'000'000}) {
    Peer peer;
    Channel channel(std::make_unique<Transport>(peer.connect()), "server", std::chrono::seconds(0),
                    maxQueuedSize);
    const StopSignal stop(std::chrono::seconds(0));
    const auto large = channel.startQuery({}, stop), refused = channel.startQuery({}, stop);
    peer.send(EncodeMessage(MessageMode::Response, large->coordinationId, RpcType::QueryHandle, kEncodedId));
    for (int i = 0; i < 2; ++i) peer.send(MakeBatch(10'000'000));
    peer.send(EncodeMessage(MessageMode::Failure, refused->coordinationId, RpcType::RunQuery, {}));
    EXPECT_THROW(channel.nextBatch(*refused, stop), DrillClientError);  // The batches arrived before that.
    channel.abandon(*large);
    std::this_thread::sleep_for(std::chrono::seconds(3));
    peer.hangUp();
    for (int i = 0; i < 1000 && channel.isOpen(); ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_FALSE(channel.isOpen()) << maxQueuedSize;
  }
}

// The client refuses each request for a renegotiation with an alert, which it must not store endlessly.
TEST(Transport, EndlessTlsRenegotiationsEndTheConnection) {
  const Kovra::Certificates authority;
  const std::vector<std::string> certificate = authority.Issue();
  Peer peer;
  auto socket = peer.connect();
  std::thread server = StartThread([&] {  // with SIGPIPE blocked
    SSL_CTX* const context = SSL_CTX_new(TLS_server_method());
    SSL_CTX_use_certificate_file(context, certificate[1].c_str(), SSL_FILETYPE_PEM);
    SSL_CTX_use_PrivateKey_file(context, certificate[2].c_str(), SSL_FILETYPE_PEM);
    SSL* const tls = SSL_new(context);
    SSL_set_fd(tls, peer.getConnection());
    EXPECT_EQ(SSL_accept(tls), 1);
    for (int i = 0; i < 10'000 && SSL_renegotiate(tls) == 1 && SSL_do_handshake(tls) == 1; ++i) continue;
    peer.hangUp();
    SSL_free(tls);
    SSL_CTX_free(context);
  });
  const TlsOptions options{"tlsv12", "", false, false};
  auto layer = StartTls(*socket, "localhost", MakeTlsContext(options), options, peer.limit);
  Transport transport(std::move(socket));
  transport.addLayer(std::move(layer));
  try {
    for (;;) {
      if (!transport.receive()) transport.getSocket().wait(POLLIN, peer.limit);
    }
  } catch (const ConnectionLost& lost) {
    EXPECT_THAT(lost.what(), testing::HasSubstr("renegotiating"));
  }
  transport.getSocket().shutDown();
  server.join();
}

}  // namespace
}  // namespace Drill
