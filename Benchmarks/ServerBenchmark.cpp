// What the way from a Drill server takes: a million rows, encoded beforehand and sent from memory, read
// through the driver manager with bound columns, 1,000 rows a call. Beside it a bare loop receives the same
// bytes and does nothing with them.

#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstdlib>
#include <thread>

#include "Application.h"
#include "DrillClient/Server/EncodedBatch.h"

namespace {

constexpr std::int32_t kRows = 1'000'000, kRowsPerBatch = 20'000;
constexpr Drill::QueryId kQuery{1, 2};

std::string EncodeResult() {
  std::string result;
  for (std::int32_t first = 0; first < kRows; first += kRowsPerBatch) {
    std::vector<std::int64_t> ids;
    std::vector<double> amounts;
    std::vector<std::uint32_t> ends{0};
    std::string customers;
    for (std::int32_t row = first; row < first + kRowsPerBatch; ++row) {
      ids.push_back(row * std::int64_t{1'000'003});
      amounts.push_back(row / 7.0);
      customers += "Customer, number " + std::to_string(row % 1000);
      ends.push_back(static_cast<std::uint32_t>(customers.size()));
    }
    using enum Drill::MinorType;
    using Drill::DataMode, Drill::Optional, Drill::Bytes;
    const std::string areValues(kRowsPerBatch, '\1');
    result += Drill::Encode(kRowsPerBatch,
                            {Optional(areValues, {BIGINT, DataMode::Required, Bytes(ids)}),
                             Optional(areValues, {FLOAT8, DataMode::Required, Bytes(amounts)}),
                             Optional(areValues, Drill::Variable(VARCHAR, ends, customers))},
                            kQuery);
  }
  std::string end;
  protozero::pbf_writer writer(end);
  writer.add_enum(1, static_cast<int>(Drill::QueryState::Completed));
  writer.add_message(2, Drill::Encode(kQuery));
  return result + Drill::EncodeMessage(Drill::MessageMode::Request, 0, Drill::RpcType::QueryResult, end);
}

// Answers every query with the same rows.
class Server {
 public:
  Server() : m_socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof(address);
    bind(m_socket, reinterpret_cast<sockaddr*>(&address), size);
    listen(m_socket, 10);
    getsockname(m_socket, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
    std::thread([this] {
      for (;;) std::thread([this, client = accept(m_socket, nullptr, nullptr)] { Serve(client); }).detach();
    }).detach();
  }

  const std::string result = EncodeResult();
  std::uint16_t port = 0;

 private:
  static void Send(int client, std::string_view bytes) {
    for (ssize_t sent = 0; !bytes.empty(); bytes.remove_prefix(sent)) {
      sent = send(client, bytes.data(), bytes.size(), MSG_NOSIGNAL);
      if (sent < 0) return;
    }
  }

  void Serve(int client) const {
    Drill::MessageAssembler messages;
    for (;;) {
      const std::span<char> room = messages.getRoom();
      const ssize_t size = recv(client, room.data(), room.size(), 0);
      if (size <= 0) break;
      messages.add(size);
      while (const auto message = messages.next()) Answer(client, *message);
    }
    close(client);
  }

  void Answer(int client, const Drill::Message& message) const {
    using enum Drill::RpcType;
    using Drill::MessageMode;
    if (message.mode != MessageMode::Request) return;
    if (message.type == Handshake)
      Send(client, Drill::EncodeMessage(MessageMode::Response, message.id, Handshake, "\x10\x05\x18\x01"));
    if (message.type != RunQuery) return;
    Send(client, Drill::EncodeMessage(MessageMode::Response, message.id, QueryHandle, Drill::Encode(kQuery)));
    Send(client, result);
  }

  const int m_socket;
};

const Server& GetServer() {
  static const Server& server = *new Server;
  return server;
}

void BareLoop(benchmark::State& state) {
  const Server& server = GetServer();
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(server.port);
  const int connection = socket(AF_INET, SOCK_STREAM, 0);
  if (connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof(address)) != 0) std::abort();
  const std::string query =
      Drill::EncodeMessage(Drill::MessageMode::Request, 1, Drill::RpcType::RunQuery, "");
  const std::size_t answer = Drill::EncodeMessage(Drill::MessageMode::Response, 1,
                                                  Drill::RpcType::QueryHandle, Drill::Encode(kQuery))
                                 .size();
  std::vector<char> buffer(1 << 20);
  for (auto _ : state) {
    send(connection, query.data(), query.size(), 0);
    for (std::size_t left = answer + server.result.size(); left > 0;)
      left -= recv(connection, buffer.data(), buffer.size(), 0);
  }
  close(connection);
  state.SetBytesProcessed(state.iterations() * server.result.size());
}

void Driver(benchmark::State& state) {
  const Server& server = GetServer();
  const Application application("DRIVER=" DRIVER_FOLDER
                                "/libHalvoODBC.so;ConnectionType=Direct;Host=127.0.0.1;AuthenticationType=No "
                                "Authentication;Port=" +
                                std::to_string(server.port));
  static constexpr std::size_t kRowset = 1000, kCapacity = 41;
  std::vector<std::int64_t> ids(kRowset);
  std::vector<double> amounts(kRowset);
  std::vector<char> customers(kRowset * kCapacity);
  std::vector<SQLLEN> idLengths(kRowset), amountLengths(kRowset), customerLengths(kRowset);
  SQLULEN fetched = 0;
  SQLSetStmtAttr(application.statement, SQL_ATTR_ROW_ARRAY_SIZE, SQLPOINTER(kRowset), 0);
  SQLSetStmtAttr(application.statement, SQL_ATTR_ROWS_FETCHED_PTR, &fetched, 0);
  SQLBindCol(application.statement, 1, SQL_C_SBIGINT, ids.data(), 0, idLengths.data());
  SQLBindCol(application.statement, 2, SQL_C_DOUBLE, amounts.data(), 0, amountLengths.data());
  SQLBindCol(application.statement, 3, SQL_C_CHAR, customers.data(), kCapacity, customerLengths.data());
  for (auto _ : state) {
    SQLULEN rows = 0;
    SQLExecDirect(application.statement, reinterpret_cast<SQLCHAR*>(const_cast<char*>("SELECT")), SQL_NTS);
    while (SQLFetch(application.statement) == SQL_SUCCESS) rows += fetched;
    SQLFreeStmt(application.statement, SQL_CLOSE);
    if (rows != kRows) state.SkipWithError("rows are missing");
  }
  state.SetBytesProcessed(state.iterations() * server.result.size());
}

// The time that passes, as an application sees it.
BENCHMARK(BareLoop)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Driver)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
