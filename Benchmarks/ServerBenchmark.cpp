// Measures how fast an application reads rows (BIGINT, DOUBLE, VARCHAR) from a server, compared with a reader
// that only acknowledges the batches. There are two servers. The real one, which ./drill-server --open
// starts, reads Parquet files. The other one runs in this process and replays encoded batches, so that the
// driver is the bottleneck.

#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <thread>

#include "Application.h"
#include "DrillClient/Server/EncodedBatch.h"
#include "TemporaryFolder.h"

namespace {

namespace Protocol = Drill::Protocol;
using Drill::MessageMode, Drill::RpcType;

// A TCP connection on the loopback interface.
class Socket {
 public:
  // Takes ownership of the descriptor, which the destructor closes. TCP_NODELAY sends small
  // messages such as acknowledgements at once, instead of holding them back to fill a packet.
  explicit Socket(int descriptor) : m_descriptor(descriptor) {
    const int isOn = 1;
    setsockopt(m_descriptor, IPPROTO_TCP, TCP_NODELAY, &isOn, sizeof isOn);
  }
  ~Socket() { close(m_descriptor); }
  // A copy would close the same descriptor twice. Connect can still return a Socket by value,
  // since the result is constructed in place.
  Socket(const Socket&) = delete;
  Socket& operator=(const Socket&) = delete;

  static sockaddr_in GetAddress(std::uint16_t port) {
    // Port and address are in network byte order. Port 0 makes bind choose a free port.
    return {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
  }
  static Socket Connect(std::uint16_t port) {
    const sockaddr_in address = GetAddress(port);
    const int descriptor = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
      throw std::runtime_error("No server listens on port " + std::to_string(port) + ".");
    return Socket(descriptor);
  }

  void Send(std::string_view bytes) const {
    // send may take only part of the bytes, so the loop drops what was sent and goes on with the
    // rest.
    for (ssize_t sent = 0; !bytes.empty(); bytes.remove_prefix(sent)) {
      // With MSG_NOSIGNAL, a closed connection gives an error here instead of a SIGPIPE that would
      // end the process. The error isn't passed on to the caller.
      sent = send(m_descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL);
      if (sent < 0) return;
    }
  }
  // Returns the number of bytes received, which is 0 when the peer has closed the connection.
  std::size_t Receive(std::span<char> buffer) const {
    // recv returns -1 on an error, which becomes 0, so callers treat a broken connection like a
    // closed one.
    return std::max<ssize_t>(recv(m_descriptor, buffer.data(), buffer.size(), 0), 0);
  }
  std::optional<Drill::Message> ReceiveMessage() {
    for (;;) {
      // One read can bring several messages or a part of one. Messages that are already buffered
      // come first, or the next read could block although a complete message is waiting.
      if (std::optional<Drill::Message> message = m_messages.next()) return message;
      const std::size_t size = Receive(m_messages.getFreeSpace());
      if (size == 0) return std::nullopt;
      m_messages.add(size);
    }
  }

 private:
  const int m_descriptor;
  Drill::MessageAssembler m_messages;
};

// A server and a query, with the number of rows that the query returns.
struct Source {
  std::uint16_t port;
  std::string query;
  std::int64_t rows;
};

std::string GetConnectionString(std::uint16_t port) {
  return "DRIVER=" DRIVER_FOLDER
         "/libHalvoODBC.so;ConnectionType=Direct;Host=127.0.0.1;AuthenticationType=No Authentication;Port=" +
         std::to_string(port);
}

void Execute(const Application& application, std::string sql) {
  // The statement is passed by value because ODBC wants a non-const pointer. SQL_NTS relies on the
  // null at the end of the string's data.
  if (!SQL_SUCCEEDED(SQLExecDirect(application.statement, reinterpret_cast<SQLCHAR*>(sql.data()), SQL_NTS)))
    throw std::runtime_error("This statement failed: " + sql);
}

// Throws if rows are missing, so that an incomplete result isn't mistaken for a fast one.
void CheckRows(std::int64_t rows, const Source& source) {
  if (rows != source.rows) throw std::runtime_error("Only " + std::to_string(rows) + " rows arrived.");
}

// ---- The replaying server ----

constexpr std::int32_t kReplayedRows = 1'000'000, kRowsPerBatch = 20'000;
// The query handle, the batches and the final state of a replayed result all carry this id.
constexpr Drill::QueryId kQuery{1, 2};

// Encodes the complete answer in advance: 50 batches of 20,000 rows, then the message that reports
// completion. Replay sends the string as it is, so the server spends no time on encoding while a
// reader is measured.
std::string EncodeResult() {
  std::string result;
  // The batch size must divide the number of rows. Otherwise the last batch would hold too many,
  // and CheckRows would throw.
  for (std::int32_t first = 0; first < kReplayedRows; first += kRowsPerBatch) {
    std::vector<std::int64_t> ids;
    std::vector<double> amounts;
    // Has one entry more than there are rows: text k runs from ends[k] to ends[k + 1]. The first
    // two texts have 18 characters each, so the list starts with 0, 18, 36.
    std::vector<std::uint32_t> ends{0};
    std::string customers;
    for (std::int32_t row = first; row < first + kRowsPerBatch; ++row) {
      // The factor is 64 bits wide, because a 32-bit product would overflow from row 2,148 on.
      ids.push_back(row * std::int64_t{1'000'003});
      amounts.push_back(row / 7.0);
      customers += "Customer, number " + std::to_string(row % 1000);
      ends.push_back(static_cast<std::uint32_t>(customers.size()));
    }
    using enum Drill::MinorType;
    using Drill::DataMode, Drill::Optional, Drill::Bytes;
    // One flag of 1 per row marks each value as present, since the columns are optional but
    // contain no nulls.
    const std::string presentFlags(kRowsPerBatch, '\1');
    result += Drill::Encode(kRowsPerBatch,
                            {Optional(presentFlags, {BIGINT, DataMode::Required, Bytes(ids)}),
                             Optional(presentFlags, {FLOAT8, DataMode::Required, Bytes(amounts)}),
                             Optional(presentFlags, Drill::VariableWidth(VARCHAR, ends, customers))},
                            kQuery);
  }
  // Completion has to follow the batches, because a reader such as Acknowledge stops at this
  // message.
  std::string end;
  protozero::pbf_writer writer(end);
  writer.add_enum(Protocol::QueryResult::kState, static_cast<int>(Drill::QueryState::Completed));
  writer.add_message(Protocol::QueryResult::kQueryId, Drill::Encode(kQuery));
  return result + Drill::EncodeMessage(Drill::MessageMode::Request, 0, Drill::RpcType::QueryResult, end);
}

// Answers every query of one client with the same result.
void Replay(int descriptor, std::string_view result) {
  std::string handshake;
  protozero::pbf_writer writer(handshake);
  writer.add_int32(Protocol::BitToUserHandshake::kRpcVersion, Protocol::kCurrentRpcVersion);
  writer.add_enum(Protocol::BitToUserHandshake::kStatus,
                  static_cast<int>(Protocol::HandshakeStatus::Success));
  // Owns the accepted descriptor, so the connection closes when the loop ends, which happens once
  // the client has disconnected.
  Socket client(descriptor);
  while (const auto message = client.ReceiveMessage()) {
    // Clients acknowledge batches with responses. These are skipped, so the server doesn't wait
    // for them and only TCP's flow control slows it down.
    if (message->mode != MessageMode::Request) continue;
    if (message->type == RpcType::Handshake)
      client.Send(EncodeMessage(MessageMode::Response, message->id, RpcType::Handshake, handshake));
    if (message->type != RpcType::RunQuery) continue;
    // Repeats the request's id, so that the client can match the handle to its query. The handle
    // goes out before the first batch.
    client.Send(EncodeMessage(MessageMode::Response, message->id, RpcType::QueryHandle, Encode(kQuery)));
    client.Send(result);
  }
}

const Source& GetReplayedSource() {
  // The setup runs on the first call, before that benchmark's timed loop. The socket listens
  // before the port is returned, so a client can connect at once.
  static const Source source = [] {
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address = Socket::GetAddress(0);
    socklen_t size = sizeof address;
    bind(listener, reinterpret_cast<sockaddr*>(&address), size);
    listen(listener, SOMAXCONN);
    // Port 0 was requested, so the port that the system chose must be read back.
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    // The thread's function object owns the encoded result. Its loop has no exit, so the views
    // passed to the Replay threads stay valid. The threads are detached because nothing waits for
    // them.
    std::thread([listener, result = EncodeResult()] {
      for (;;) std::thread(Replay, accept(listener, nullptr, nullptr), std::string_view(result)).detach();
    }).detach();
    // Replay doesn't look at the statement, so a bare "SELECT" is enough.
    return Source{ntohs(address.sin_port), "SELECT", kReplayedRows};
  }();
  return source;
}

// ---- The real server ----

// Returns the port of a "host:port" that ./drill-server has put into the environment.
std::uint16_t GetPort(const char* variable) {
  // The variable must be set, because a null pointer can't initialize the string. The port is what
  // follows the last colon: "localhost:8047" gives 8047. Without a colon, the whole text is read
  // as the number.
  const std::string address = std::getenv(variable);
  return static_cast<std::uint16_t>(std::stoi(address.substr(address.rfind(':') + 1)));
}

// Makes the server write the Parquet table, by joining two lists of numbers: the thousands and 0 to 999.
Source CreateTable(const Kovra::TemporaryFolder& folder) {
  const char* const wantedRows = std::getenv("BENCHMARK_ROWS");
  // Rounds down to whole thousands: BENCHMARK_ROWS=2500 gives 2 and thus a table of 2,000 rows. A
  // value below 1,000 gives an empty table.
  const std::int64_t thousands = (wantedRows ? std::stoll(wantedRows) : 10'000'000) / 1000;
  // Turns a file name in the folder into a table name, with a path relative to DRILL_WORKSPACE.
  // The backquotes allow slashes and dots in it.
  const auto getTable = [&](const std::string& name) {
    return "dfs.tmp.`" +
           std::filesystem::relative(folder.GetPath(name), std::getenv("DRILL_WORKSPACE")).string() + '`';
  };
  const auto writeNumbers = [&](const std::string& name, std::int64_t count) {
    std::string json;
    // Writes one JSON object per line. "zero" is the same in each, so joining on it pairs every
    // row of one file with every row of the other.
    for (std::int64_t i = 0; i < count; ++i) json += "{\"zero\": 0, \"i\": " + std::to_string(i) + "}\n";
    folder.Write(name, json);
    return getTable(name);
  };
  const std::uint16_t port = GetPort("DRILL_SERVER");
  // Both JSON files are written while the statement's text is put together, so they exist before
  // the server sees it. The pair a.i = 2 and b.i = 345 becomes number 2,345, with the id
  // 2,345,007,035 and the text "Customer, number 345". The temporary connection closes at the end
  // of this statement.
  Execute(
      Application(GetConnectionString(port)),
      "CREATE TABLE " + getTable("entries") +
          " AS SELECT (a.i * 1000 + b.i) * 1000003 AS id, CAST(a.i * 1000 + b.i AS DOUBLE) / 7 AS amount, "
          "CONCAT('Customer, number ', b.i) AS customer FROM " +
          writeNumbers("thousands.json", thousands) + " a JOIN " + writeNumbers("ones.json", 1000) +
          " b ON a.zero = b.zero");
  return {port, "SELECT id, amount, customer FROM " + getTable("entries"), thousands * 1000};
}

const Source& GetRealSource() {
  // Static, because the table must remain while benchmarks query it. It is declared before the
  // source, so it is also destroyed after it.
  static const Kovra::TemporaryFolder folder(std::getenv("DRILL_WORKSPACE"));
  static const Source source = CreateTable(folder);
  return source;
}

// ---- The readers ----

// Acknowledges the batches without decoding them. No client can be faster than this.
void Acknowledge(benchmark::State& state, const Source& source) {
  std::string handshake, runQuery;
  {
    using enum Protocol::UserToBitHandshake::Number;
    protozero::pbf_writer writer(handshake);
    writer.add_enum(kChannel, Protocol::kUserChannel);
    writer.add_bool(kSupportListening, true);
    writer.add_int32(kRpcVersion, Protocol::kCurrentRpcVersion);
    // The temporary writer adds a nested message. Its destructor, at the end of this statement,
    // fills in the message's length.
    protozero::pbf_writer(writer, kCredentials).add_string(Protocol::Credentials::kUserName, "a");
  }
  protozero::pbf_writer writer(runQuery);
  writer.add_enum(Protocol::RunQuery::kResultsMode, Protocol::kStreamFull);
  writer.add_enum(Protocol::RunQuery::kType, static_cast<int>(Protocol::PlanType::Sql));
  writer.add_string(Protocol::RunQuery::kPlan, source.query);
  Socket server = Socket::Connect(source.port);
  server.Send(EncodeMessage(MessageMode::Request, 1, RpcType::Handshake, handshake));
  // Waits for the answer to the handshake, so that it isn't read as part of the first query.
  // value() throws if the server has closed the connection.
  server.ReceiveMessage().value();
  for (auto _ : state) {
    server.Send(EncodeMessage(MessageMode::Request, 2, RpcType::RunQuery, runQuery));
    for (bool isComplete = false; !isComplete;) {
      const Drill::Message message = server.ReceiveMessage().value();
      // Responses, such as the one with the query handle, carry no rows and need no
      // acknowledgement.
      if (message.mode != MessageMode::Request) continue;
      // Each request is answered under its own id before its type is checked, so the final message
      // is acknowledged like the batches.
      server.Send(
          EncodeMessage(MessageMode::Response, message.id, RpcType::Acknowledge, Drill::Acknowledgement()));
      // Batches end here undecoded. Only a QueryResult is parsed, since it tells whether the query
      // is over.
      if (message.type != RpcType::QueryResult) continue;
      const auto result = ReadQueryUpdate(message);
      // A failed query wouldn't reach Completed, so without the exception the loop would go on
      // waiting.
      if (result.state == Drill::QueryState::Failed) throw std::runtime_error(ToString(result.errors));
      isComplete = result.state == Drill::QueryState::Completed;
    }
  }
}

// Measures SQLExecDirect together with `fetchAll`, which fetches the result and returns its number of rows.
template <class FetchAll>
void ReadResults(benchmark::State& state, const Source& source, const Application& application,
                 FetchAll fetchAll) {
  for (auto _ : state) {
    Execute(application, source.query);
    CheckRows(fetchAll(), source);
    // Frees the statement for the next execution but keeps its bound columns, which Bound sets up
    // only once. This belongs to the measured time.
    SQLFreeStmt(application.statement, SQL_CLOSE);
  }
}

// The longest text, such as "Customer, number 999", has 20 characters and fits. A truncated value
// would return SQL_SUCCESS_WITH_INFO, which ends the fetch loops early and makes CheckRows throw.
constexpr std::size_t kCapacity = 41;

// The rowset size is a template parameter, so that Bound<1000> and Bound<1> have the plain
// signature that Register stores for each reader.
template <std::size_t kRowset>
void Bound(benchmark::State& state, const Source& source) {
  const Application application(GetConnectionString(source.port));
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
  // Counting is enough here, because the driver has already written the bound values to the arrays
  // when SQLFetch returns.
  ReadResults(state, source, application, [&] {
    std::int64_t rows = 0;
    while (SQLFetch(application.statement) == SQL_SUCCESS) rows += fetched;
    return rows;
  });
}

void GetData(benchmark::State& state, const Source& source) {
  const Application application(GetConnectionString(source.port));
  ReadResults(state, source, application, [statement = application.statement] {
    std::int64_t rows = 0, id = 0;
    double amount = 0;
    char customer[kCapacity];
    SQLLEN length = 0;
    // Any call that doesn't return plain success ends the loop before the row is counted, so the
    // total comes out short and CheckRows throws.
    while (SQLFetch(statement) == SQL_SUCCESS &&
           SQLGetData(statement, 1, SQL_C_SBIGINT, &id, 0, &length) == SQL_SUCCESS &&
           SQLGetData(statement, 2, SQL_C_DOUBLE, &amount, 0, &length) == SQL_SUCCESS &&
           SQLGetData(statement, 3, SQL_C_CHAR, customer, sizeof customer, &length) == SQL_SUCCESS)
      ++rows;
    return rows;
  });
}

// Receives the JSON of Drill's REST API without parsing it.
void Rest(benchmark::State& state, const Source& source) {
  // The query goes into the JSON string unescaped, so it must not contain double quotes or
  // backslashes. The backquotes around the table name do no harm.
  const std::string body = R"({"queryType": "SQL", "query": ")" + source.query + "\"}";
  std::vector<char> buffer(1 << 20);
  for (auto _ : state) {
    // Each iteration opens a new connection. HTTP/1.0 lets the server close it after the response,
    // and Receive then returns 0, which ends the loop below.
    const Socket server = Socket::Connect(GetPort("DRILL_HTTP"));
    server.Send("POST /query.json HTTP/1.0\r\nContent-Type: application/json\r\nContent-Length: " +
                std::to_string(body.size()) + "\r\n\r\n" + body);
    std::int64_t size = 0;
    while (const std::size_t received = server.Receive(buffer)) size += received;
    // The literal's size includes its null, so this expects at least 19 bytes per row, or 190
    // million for ten million rows. Rows in JSON also repeat the column names and are longer, so a
    // response below this limit is an error or was cut off.
    if (size < source.rows * std::ssize("Customer, number 0"))
      throw std::runtime_error("The JSON is too short.");
  }
}

void Register(const std::string& server, const Source& (*getSource)()) {
  const auto add = [&](const char* name, void (*read)(benchmark::State&, const Source&)) {
    // Copies the two function pointers, because it runs after Register has returned. The source is
    // requested only when a benchmark runs, so a filtered-out server costs nothing, and its setup
    // stays outside the timed loop.
    const auto run = [=](benchmark::State& state) {
      read(state, getSource());
      // Linux reports ru_maxrss in kilobytes, hence the division by 1,024 for megabytes.
      rusage usage{};
      getrusage(RUSAGE_SELF, &usage);
      // This is the peak of the whole process so far.
      state.counters["peakMB"] = static_cast<double>(usage.ru_maxrss) / 1024;
    };
    benchmark::RegisterBenchmark((server + '/' + name).c_str(), run)
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
  };
  add("Acknowledge", Acknowledge);
  add("Rowsets", Bound<1000>);
  add("OneRow", Bound<1>);
  add("GetData", GetData);
  // The replaying server speaks only Drill's binary protocol, so the REST reader is left out for
  // it.
  if (getSource == GetRealSource) add("Rest", Rest);
}

// The real server comes first, so that its peak memory doesn't include the replayed batches.
const bool kIsRegistered = [] {
  // Registration happens while this constant is initialized, before the benchmarks are started.
  // Without DRILL_HTTP, only the replaying server is measured.
  if (std::getenv("DRILL_HTTP")) Register("Real", GetRealSource);
  Register("Replayed", GetReplayedSource);
  return true;
}();

}  // namespace
