#include <gmock/gmock.h>

#include "ConnectionFixture.h"
#include "ODBC/Driver/HandleMap.h"
#include "ODBC/Statement/Statement.h"

namespace Kovra::ODBC {
namespace {

// No ODBC function calls ExecuteBatch, so these tests call it directly. The statement's diagnostics show what
// an application would see.
class BatchTest : public ConnectionFixture {
 protected:
  BatchTest() {
    Connect();
    m_handle = Allocate(SQL_HANDLE_STMT, m_connection);
    m_statement = HandleMap::Lookup<Statement>(m_handle);
  }
  ~BatchTest() override {
    m_statement.reset();
    SQLDisconnect(m_connection);
  }

  // Executes a batch and returns one word for each statement: its row count, "?" if the count is unknown, or
  // the message key of its error followed by "!".
  std::string Execute(const std::vector<kovra_wstring>& texts, std::stop_token stop = {}) {
    std::string result;
    for (const DSI::BatchEntry& entry : m_statement->GetDSIStatement().ExecuteBatch(texts, stop)) {
      result += result.empty() ? "" : " ";
      for (const ErrorException& error : entry.errors) result += error.GetMessageKey().GetAsUtf8() + "!";
      if (entry.errors.empty()) result += entry.rowCount ? std::to_string(*entry.rowCount) : "?";
    }
    return result;
  }
  std::string GetRecords() { return ConnectionFixture::GetRecords(SQL_HANDLE_STMT, m_handle, false); }

  SQLHANDLE m_handle;
  std::shared_ptr<Statement> m_statement;
};

TEST_F(BatchTest, ReportsTheOutcomeOfEachStatement) {
  EXPECT_EQ(Execute({}), "");
  EXPECT_EQ(Execute({u"5 changed", u"unknown changed", u"syntax", u"failure", u"0 changed"}),
            "5 ? FuncNotSupported! FuncNotSupported! 0");
  EXPECT_EQ(
      Execute({u"2 rows", u"nothing", u"1 changed, 2 changed", u"parameter", u"7 changed"}),
      "ExecuteBatchResultSet! ExecuteBatchNoResults! ExecuteBatchMultipleResults! ExecuteBatchParameters! 7");
  EXPECT_EQ(GetRecords(), "");
}

TEST_F(BatchTest, CanStopAtTheFirstFailure) {
  m_statement->GetParentConnection().GetDSIConnection().Set(DSI::DSI_CONN_BATCH_FLAGS, 1);
  const int before = ScriptedExecutor::s_executions;
  EXPECT_EQ(Execute({u"5 changed", u"failure", u"6 changed"}), "5 FuncNotSupported!");
  EXPECT_EQ(ScriptedExecutor::s_executions, before + 2);
}

// The listener cancels the batch when the second statement posts its warning. That statement still succeeds.
TEST_F(BatchTest, StartsNoStatementAfterACancel) {
  struct Canceler : IWarningListener {
    void PostError(const ErrorException&) override {}
    void PostWarning(const ErrorException&) override { source.request_stop(); }
    std::stop_source source;
  } canceler;
  m_statement->GetDSIStatement().RegisterWarningListener(&canceler);
  const int before = ScriptedExecutor::s_executions;
  EXPECT_EQ(
      Execute({u"1 changed", u"2 changed warning", u"3 changed", u"4 changed"}, canceler.source.get_token()),
      "1 2 OperationCanceled!");
  EXPECT_EQ(ScriptedExecutor::s_executions, before + 2);
  m_statement->GetDSIStatement().RegisterWarningListener(&m_statement->GetDiagManager());
}

TEST_F(BatchTest, ForwardsWarningsAndCollectsErrors) {
  DSI::IWarningListener* const listener = m_statement->GetDSIStatement().GetWarningListener();
  EXPECT_EQ(Execute({u"1 changed warning", u"2 changed complaint"}), "1 FuncNotSupported!");
  EXPECT_EQ(GetRecords(), "01000");
  EXPECT_EQ(m_statement->GetDSIStatement().GetWarningListener(), listener);

  // A statement that cannot be translated never reaches the data engine, and the whole batch throws.
  DSI::GetCurrentDriver()->Set(DSI::DSI_DRIVER_TRANSLATE_SQL, 1);
  EXPECT_THROW(Execute({u"1 changed", u"untranslatable"}), DSI::DSIException);
  EXPECT_EQ(m_statement->GetDSIStatement().GetWarningListener(), listener);
}

}  // namespace
}  // namespace Kovra::ODBC
