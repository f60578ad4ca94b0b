// A minimal data source that accepts parameters, backed by an in-memory SQLite database. ParameterBenchmark
// uses it to measure the overhead of the ODBC layer.

#include <sqlite3.h>

#include "DSI/Client/DSIRowCountResult.h"
#include "DSI/TestDataSource.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"

namespace Kovra::DSI {
namespace {

// Owns one prepared statement on a database handle that it only borrows. It must be destroyed
// before its connection, because sqlite3_close refuses to close a database that still has
// unfinalized statements.
class SqliteExecutor : public IQueryExecutor {
 public:
  SqliteExecutor(sqlite3* database, const std::string& sql) : m_database(database) {
    // A throwing constructor skips the destructor, but a failed prepare leaves the statement null,
    // so there is nothing to finalize.
    if (sqlite3_prepare_v2(database, sql.c_str(), -1, &m_statement, nullptr) != SQLITE_OK) Fail();
  }
  ~SqliteExecutor() override { sqlite3_finalize(m_statement); }

  void Execute(std::stop_token) override {
    Step();
    m_results.Clear();
    m_results.AddResult(std::make_unique<DSIRowCountResult>(1));
  }
  DSIResults& GetResults() override { return m_results; }
  std::shared_ptr<const DSIResultSetColumns> GetPrepareMetadata() override { return nullptr; }
  std::uint16_t GetNumParams() override {
    return static_cast<std::uint16_t>(sqlite3_bind_parameter_count(m_statement));
  }

  // Runs the statement once for each parameter set. If one set fails, Step throws: the later sets
  // do not run, and m_results keeps what it held before.
  void ExecuteSets(const ParameterSets& sets, std::stop_token stop) override {
    const auto parameters = sets.inputs.GetParameters();
    if (parameters.empty()) return IQueryExecutor::ExecuteSets(sets, std::move(stop));
    std::uint64_t count = 0;
    while (sets.inputs.MoveToNextSet()) {
      // SQLite numbers parameters from 1 and the vector from 0, so parameters[0] is bound as
      // number 1.
      for (int i = 0; i < static_cast<int>(parameters.size()); ++i)
        Bind(i + 1, parameters[i]->GetInputData());
      Step();
      // Status numbers also start at 1, hence the increment before the call. After three sets,
      // count is 3 and serves as the row count.
      sets.statuses.SetStatus(++count, IParameterSetStatuses::Status::Success);
    }
    m_results.Clear();
    m_results.AddResult(std::make_unique<DSIRowCountResult>(count));
  }

 private:
  // SQLITE_STATIC makes SQLite keep the pointer to the text instead of copying it. The input
  // buffer must therefore stay unchanged until Step has run, which is why ExecuteSets steps before
  // it moves to the next set.
  void Bind(int number, const Support::SqlData& value) {
    if (value.IsNull())
      sqlite3_bind_null(m_statement, number);
    else if (value.GetMetadata().IsIntegerType())
      sqlite3_bind_int64(m_statement, number, value.GetValue<std::int64_t>());
    else if (value.GetMetadata().IsApproximateType())
      sqlite3_bind_double(m_statement, number, value.GetValue<double>());
    else
      sqlite3_bind_text(m_statement, number, static_cast<const char*>(value.GetBuffer()),
                        static_cast<int>(value.GetLength()), SQLITE_STATIC);
  }
  // Only SQLITE_DONE counts as success, so a statement that yields a row ends in Fail. The reset
  // makes the statement ready for new bindings and the next run.
  void Step() {
    if (sqlite3_step(m_statement) != SQLITE_DONE) Fail();
    sqlite3_reset(m_statement);
  }
  // Reads the error from the connection, so no other SQLite call may come between the failing call
  // and this one.
  [[noreturn]] void Fail() const {
    throw Support::ErrorException::WithText(Support::DIAG_GENERAL_ERROR, sqlite3_errcode(m_database),
                                            Support::Utf8ToWString(sqlite3_errmsg(m_database)));
  }

  sqlite3* const m_database;
  sqlite3_stmt* m_statement = nullptr;
  DSIResults m_results;
};

class SqliteConnection : public TestConnection {
 public:
  explicit SqliteConnection(IEnvironment& environment) : TestConnection(environment) {
    sqlite3_open(":memory:", &m_database);
  }
  ~SqliteConnection() override { sqlite3_close(m_database); }
  std::unique_ptr<IStatement> CreateStatement() override { return std::make_unique<Statement>(*this); }

 private:
  struct Statement : DSIStatement {
    explicit Statement(SqliteConnection& owner) : DSIStatement(owner), connection(owner) {}
    std::unique_ptr<IDataEngine> CreateDataEngine() override { return std::make_unique<Engine>(*this); }
    SqliteConnection& connection;
  };
  struct Engine : DSIDataEngine {
    explicit Engine(Statement& owner) : DSIDataEngine(owner), database(owner.connection.m_database) {}
    std::unique_ptr<IQueryExecutor> Prepare(const Support::kovra_wstring& sql, Purpose,
                                            std::stop_token) override {
      return std::make_unique<SqliteExecutor>(database, sql.GetAsUtf8());
    }
    sqlite3* const database;
  };

  sqlite3* m_database = nullptr;
};

}  // namespace

std::unique_ptr<IDriver> CreateDriver() {
  Support::KovraSettingReader::SetIniFileName("none.ini");
  // Connections are created through this static hook, so it is set before the driver is handed
  // out.
  TestEnvironment::s_createConnection = [](IEnvironment& environment) {
    return std::make_unique<SqliteConnection>(environment);
  };
  return std::make_unique<TestDriver>();
}

}  // namespace Kovra::DSI
