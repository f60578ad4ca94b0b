// Executes 10,000 trivial statements: as one batch through IStatement::ExecuteBatch, and one by one through
// SQLExecDirect.

#include <benchmark/benchmark.h>

#include "ODBC/Driver/HandleMap.h"
#include "ODBC/ScriptedStatement.h"
#include "ODBC/Statement/Statement.h"

namespace Kovra::ODBC {
namespace {

constexpr std::size_t kStatementCount = 10'000;
constexpr char kStatement[] = "1 changed";

struct ScriptedConnection : DSI::TestConnection {
  using TestConnection::TestConnection;
  // Statements of this connection answer from a script, so the benchmarks time the driver's own
  // work and not that of a data source.
  std::unique_ptr<DSI::IStatement> CreateStatement() override {
    return std::make_unique<ScriptedStatement>(*this);
  }
};

class Handles {
 public:
  Handles() {
    // The factory is static and has to be in place before the connection handle is allocated
    // below, or the driver wouldn't get a ScriptedConnection.
    DSI::TestEnvironment::s_createConnection = [](DSI::IEnvironment& environment) {
      return std::make_unique<ScriptedConnection>(environment);
    };
    SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &m_environment);
    SQLSetEnvAttr(m_environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
    SQLHDBC connection;
    SQLAllocHandle(SQL_HANDLE_DBC, m_environment, &connection);
    SQLCHAR settings[] = "DRIVER=x";
    SQLDriverConnect(connection, nullptr, settings, SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
    SQLAllocHandle(SQL_HANDLE_STMT, connection, &m_statement);
  }
  ~Handles() { SQLFreeHandle(SQL_HANDLE_ENV, m_environment); }

  SQLHENV m_environment;
  SQLHSTMT m_statement;
};

void Batch(benchmark::State& state) {
  const Handles handles;
  // Resolves the ODBC handle to the driver's own object, because ExecuteBatch is called on it
  // directly and not through an ODBC function.
  const auto statement = HandleMap::Lookup<Statement>(handles.m_statement);
  // Built before the loop, so that creating 10,000 strings isn't timed.
  const std::vector<kovra_wstring> statements(kStatementCount, kovra_wstring(kStatement));
  for (auto _ : state)
    if (statement->GetDSIStatement().ExecuteBatch(statements).back().rowCount != 1)
      state.SkipWithError("The batch failed");
}
BENCHMARK(Batch)->Unit(benchmark::kMillisecond);

void OneByOne(benchmark::State& state) {
  const Handles handles;
  std::string text = kStatement;
  // One iteration covers the whole 10,000 statements, as in Batch, so the two times per iteration
  // compare directly.
  for (auto _ : state)
    for (std::size_t i = 0; i < kStatementCount; ++i)
      if (SQLExecDirect(handles.m_statement, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS) != SQL_SUCCESS)
        state.SkipWithError("SQLExecDirect failed");
}
BENCHMARK(OneByOne)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace Kovra::ODBC
