/*
 * Runs a list of SQL statements one after another on a single IStatement and returns one entry for
 * each statement attempted. Each text is optionally translated by the connection, then prepared
 * and executed on a data engine of its own. While the batch runs, a temporary listener replaces
 * the statement's own, so that posted and thrown errors end up in the entry of the statement that
 * caused them, while warnings still reach the original listener.
 */
#include "DSI/Core/IStatement.h"

#include <mutex>
#include <utility>

#include "DSI/Core/DSIException.h"
#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IConnection.h"
#include "DSI/Core/IDriver.h"
#include "DSI/Core/IEnvironment.h"
#include "DSI/Execution/IDataEngine.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DSI {
namespace {

using Support::ErrorException;
using Support::LogLevel;

// Replaces the statement's listener during a batch. It collects errors and forwards warnings.
class BatchWarningListener : public IWarningListener {
 public:
  explicit BatchWarningListener(IStatement& statement)
      : m_statement(statement), m_previous(statement.GetWarningListener()) {
    m_statement.RegisterWarningListener(this);
  }
  // Forwards the errors that arrived after the last TakeErrors, so that none is lost.
  ~BatchWarningListener() override {
    m_statement.RegisterWarningListener(m_previous);
    if (!m_previous) return;
    for (const ErrorException& error : m_errors) m_previous->PostError(error);
  }
  // A copy's destructor would restore the listener and forward the errors a second time.
  BatchWarningListener(const BatchWarningListener&) = delete;
  BatchWarningListener& operator=(const BatchWarningListener&) = delete;

  void PostError(const ErrorException& error) override {
    const std::lock_guard lock(m_lock);
    m_errors.push_back(error);
  }
  void PostWarning(const ErrorException& warning) override {
    if (m_previous) m_previous->PostWarning(warning);
  }
  std::vector<ErrorException> TakeErrors() {
    const std::lock_guard lock(m_lock);
    // Leaves the list empty, so the next statement doesn't inherit these errors.
    return std::exchange(m_errors, {});
  }

 private:
  IStatement& m_statement;
  IWarningListener* const m_previous;
  std::mutex m_lock;  // the data source may post errors from its own threads
  std::vector<ErrorException> m_errors;
};

// Executes one statement of a batch and returns its row count, if that is known.
std::optional<std::uint64_t> Execute(IStatement& statement, const Support::kovra_wstring& sql,
                                     const std::stop_token& stop) {
  const auto engine = statement.CreateDataEngine();
  const auto executor = engine->Prepare(sql, IDataEngine::Purpose::DirectExecute, stop);
  // Checked before Execute, so a statement with parameter markers fails without running.
  if (executor->GetNumParams() > 0) KOVRA_THROW(DSIException(u"ExecuteBatchParameters"));
  executor->Execute(stop);
  DSIResults& results = executor->GetResults();
  const IResult* result = results.GetCurrentResult();
  if (!result) KOVRA_THROW(DSIException(u"ExecuteBatchNoResults"));
  if (result->GetResultType() == IResult::Type::ResultSet)
    KOVRA_THROW(DSIException(u"ExecuteBatchResultSet"));
  // Read before MoveToNextResult, after which `result` may no longer be the current result.
  const std::optional<std::uint64_t> rowCount = result->GetRowCount();
  if (results.MoveToNextResult()) KOVRA_THROW(DSIException(u"ExecuteBatchMultipleResults"));
  return rowCount;
}

// Runs before ExecuteBatch clears the row count of a failed entry, so it tests the errors first: a
// count of 5 is logged as KNOWN_ROWCOUNT(5), but as ERRORS(0) if an error was posted too.
void LogOutcome(Support::ILogger& log, std::size_t index, const BatchEntry& entry) {
  const bool hasFailed = !entry.errors.empty();
  const char* const outcome = hasFailed ? "ERRORS" : entry.rowCount ? "KNOWN_ROWCOUNT" : "UNKNOWN_ROWCOUNT";
  const unsigned long long rowCount = hasFailed ? 0 : entry.rowCount.value_or(0);
  KOVRA_LOG(log, LogLevel::Debug, "Kovra::DSI", "IStatement", "ExecuteBatch",
            "Result for statement %zu is %s(%llu)", index, outcome, rowCount);
}

}  // namespace

BatchResult IStatement::ExecuteBatch(const std::vector<Support::kovra_wstring>& statements,
                                     std::stop_token stop) {
  IConnection& connection = GetParentConnection();
  const IDriver& driver = connection.GetEnvironment().GetDriver();
  // Tests one bit, so other flags don't matter: 3 stops at an error, 2 does not.
  const bool stopsAtError = connection.Get(DSI_CONN_BATCH_FLAGS) & kBatchStopsAtError;
  const bool translates = driver.Get(DSI_DRIVER_TRANSLATE_SQL) == 1;
  const bool tracesQueries = driver.Get(DSI_DRIVER_TRACE_QUERIES) == kTraceQueryText;

  BatchResult result;
  result.reserve(statements.size());
  BatchWarningListener listener(*this);
  for (const Support::kovra_wstring& text : statements) {
    if (stop.stop_requested()) {
      // The cancelled statement gets an entry too: a stop noticed before the third of five
      // statements yields three entries, the last with HY008.
      result.emplace_back().errors.emplace_back(Support::DIAG_HY008, Support::COMPONENT_ODBC,
                                                u"OperationCanceled");
      break;
    }
    if (translates)
      KOVRA_LOG(GetLog(), LogLevel::Debug, "Kovra::DSI", "IStatement", "ExecuteBatch",
                "Query before IConnection::ToNativeSql: %s", text.GetAsUtf8().c_str());
    StartTimeout();
    const Support::kovra_wstring sql = translates ? connection.ToNativeSQL(text, this, stop) : text;
    if (tracesQueries)
      KOVRA_LOG(GetLog(), LogLevel::Info, "Kovra::DSI", "IStatement", "ExecuteBatch", "Executing query: %s",
                sql.GetAsUtf8().c_str());
    BatchEntry& entry = result.emplace_back();
    try {
      entry.rowCount = Execute(*this, sql, stop);
    } catch (...) {
      // Goes through the listener so that the thrown error follows those already posted for this
      // statement.
      listener.PostError(Support::GetCurrentErrorException());
    }
    entry.errors = listener.TakeErrors();
    LogOutcome(GetLog(), result.size() - 1, entry);
    if (entry.errors.empty()) continue;
    // A statement can post errors without throwing and still return a count. An entry with errors
    // never keeps one.
    entry.rowCount.reset();
    // After a failure, a requested stop ends the batch without adding a separate HY008 entry.
    if (stopsAtError || stop.stop_requested()) break;
  }
  return result;
}

}  // namespace Kovra::DSI
