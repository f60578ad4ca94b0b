#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <sstream>
#include <string>
#include <utility>

#include "DSI/Client/DSIDataEngine.h"
#include "DSI/Client/DSIRowCountResult.h"
#include "DSI/Client/DSISimpleResultSet.h"
#include "DSI/Core/DSIException.h"
#include "DSI/TestDataSource.h"
#include "ODBC/ODBCTypes.h"
#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::ODBC {

// Driver-defined descriptor fields of this data source.
inline constexpr SQLSMALLINT kColumnOrigin = 20001, kColumnNumber = 20002;

// Executes "SQL" that is a script for the behavior that a test needs. For example, "3 rows, 5 changed"
// produces two results: a result set with the values 1 to 3 in column "n", and a row count of 5. A script
// that contains "?" goes to ParameterExecutor instead. These words change the behavior:
//   syntax     Preparing fails.
//   failure    Executing fails.
//   broken     Reading the columns of the result set fails.
//   typed      The result set also has a DOUBLE, a DECIMAL(10,2) and a TIMESTAMP(3) column.
//   mixed      Column "n" is a SMALLINT in all results but the first.
//   late       The columns are unknown until the query is executed.
//   unknown    Row counts are unknown.
//   parameter  The query reports one parameter.
//   warning    Executing posts a warning.
//   complaint  Executing posts an error, but does not throw.
//   wait       Executing blocks until it is canceled. With "2 rows wait", fetching the third row blocks.
//   held       Fetching a row blocks while s_isHeld is true.
class ScriptedExecutor : public DSI::IQueryExecutor {
 public:
  ScriptedExecutor(std::string script, DSI::IStatement& statement)
      : m_script(std::move(script)), m_statement(statement) {
    if (HasWord("syntax")) throw DSI::DSIException(DIAG_42000, u"FuncNotSupported");
    ++s_count;
  }
  ~ScriptedExecutor() override { --s_count; }

  void Execute(std::stop_token stop) override {
    ++s_executions;
    m_stop = std::move(stop);
    m_results.Clear();
    if (HasWord("failure")) throw DSI::DSIException(DIAG_23000, u"FuncNotSupported");
    if (HasWord("warning")) m_statement.PostWarning(DSI::DSIException(DIAG_01000, u"FuncNotSupported"));
    if (HasWord("complaint"))
      m_statement.GetWarningListener()->PostError(DSI::DSIException(DIAG_23000, u"FuncNotSupported"));
    std::istringstream words(m_script);
    std::uint64_t number = 0;
    for (std::string word; words >> word;) {
      if (std::isdigit(static_cast<unsigned char>(word[0]))) number = std::stoul(word);
      if (word.starts_with("rows")) m_results.AddResult(std::make_unique<Rows>(*this, number));
      if (word.starts_with("changed"))
        m_results.AddResult(std::make_unique<DSI::DSIRowCountResult>(
            HasWord("unknown") ? std::nullopt : std::optional(number)));
    }
    if (HasWord("wait") && m_results.GetCount() == 0) WaitForCancel();
  }

  DSI::DSIResults& GetResults() override { return m_results; }
  std::shared_ptr<const DSI::DSIResultSetColumns> GetPrepareMetadata() override {
    return HasWord("rows") && !HasWord("late") ? MakeColumns() : nullptr;
  }

  std::uint16_t GetNumParams() override { return HasWord("parameter"); }

  inline static std::atomic<int> s_count = 0;       // the number of live executors
  inline static std::atomic<int> s_executions = 0;  // the number of Execute calls
  inline static std::atomic<int> s_waiting = 0;     // the number of threads blocked by "wait" or "held"
  inline static std::atomic<bool> s_isHeld = false;

 private:
  class Rows : public DSI::DSISimpleResultSet {
   public:
    Rows(ScriptedExecutor& executor, std::uint64_t count)
        : m_executor(executor),
          m_count(count),
          m_columns(executor.MakeColumns(executor.HasWord("mixed") && executor.m_results.GetCount() > 0)) {}

    std::shared_ptr<const DSI::DSIResultSetColumns> GetSelectColumns() const override {
      if (m_executor.HasWord("broken")) throw DSI::DSIException(DIAG_08S01, u"FuncNotSupported");
      return m_columns;
    }
    bool Move() override {
      if (m_executor.m_stop.stop_requested() || (m_row == m_count && m_executor.HasWord("wait")))
        m_executor.WaitForCancel();
      if (m_executor.HasWord("held")) {
        ++s_waiting;
        s_isHeld.wait(true);
        --s_waiting;
      }
      return m_row < m_count && ++m_row;
    }
    void RetrieveData(std::uint16_t, SqlData& target) override {
      if (target.GetLength() == sizeof(std::int16_t)) {
        target.GetValue<std::int16_t>() = static_cast<std::int16_t>(m_row);
      } else {
        target.GetValue<std::int32_t>() = static_cast<std::int32_t>(m_row);
      }
    }
    void CloseCursor() override { m_row = 0; }

   private:
    ScriptedExecutor& m_executor;
    const std::uint64_t m_count;
    std::uint64_t m_row = 0;
    const std::shared_ptr<const DSI::DSIResultSetColumns> m_columns;
  };

  std::shared_ptr<const DSI::DSIResultSetColumns> MakeColumns(bool isSmall = false) const {
    const auto columns = std::make_shared<DSI::DSIResultSetColumns>();
    const auto add = [&](const char16_t* name, std::int16_t type, std::int16_t precision = 0,
                         std::int16_t scale = 0) {
      auto metadata = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(type);
      if (precision) metadata->SetPrecision(precision);
      if (scale) metadata->SetScale(scale);
      DSI::DSIColumnMetadata column;
      column.name = name;
      column.isUnnamed = false;
      column.customFields = {{kColumnOrigin, AttributeData(kovra_wstring(u"script"))},
                             {kColumnNumber, AttributeData(std::int32_t{columns->GetColumnCount()})}};
      columns->AddColumn({std::move(metadata), std::move(column)});
    };
    add(u"n", isSmall ? SQL_SMALLINT : SQL_INTEGER);
    if (HasWord("typed")) {
      add(u"double", SQL_DOUBLE);
      add(u"decimal", SQL_DECIMAL, 10, 2);
      add(u"timestamp", SQL_TYPE_TIMESTAMP, 3);
    }
    return columns;
  }

  bool HasWord(const char* word) const { return m_script.find(word) != std::string::npos; }

  void WaitForCancel() {
    std::mutex lock;
    std::unique_lock guard(lock);
    ++s_waiting;
    std::condition_variable_any().wait_for(guard, m_stop, std::chrono::seconds(20), [] { return false; });
    --s_waiting;
    throw ErrorException(
        DIAG_HY008, COMPONENT_DSI,
        m_stop.stop_requested() ? u"FuncNotSupported" : u"The test did not cancel the query");
  }

  const std::string m_script;
  DSI::IStatement& m_statement;
  DSI::DSIResults m_results;
  std::stop_token m_stop;
};

// A data source statement that runs its SQL with ScriptedExecutor or ParameterExecutor.
class ScriptedStatement : public DSI::DSIStatement {
 public:
  using DSIStatement::DSIStatement;

  std::unique_ptr<DSI::IDataEngine> CreateDataEngine() override {
    return std::make_unique<DataEngine>(*this);
  }

 private:
  struct DataEngine : DSI::DSIDataEngine {
    explicit DataEngine(DSI::IStatement& owner) : DSIDataEngine(owner), statement(owner) {}
    std::unique_ptr<DSI::IQueryExecutor> Prepare(const kovra_wstring& sql, Purpose,
                                                 std::stop_token) override {
      const std::string script = sql.GetAsUtf8();
      if (script.find('?') != std::string::npos)
        return std::make_unique<DSI::ParameterExecutor>(script, statement);
      return std::make_unique<ScriptedExecutor>(script, statement);
    }
    DSI::IStatement& statement;
  };
};

}  // namespace Kovra::ODBC
