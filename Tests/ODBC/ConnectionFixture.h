/*
 * Runs ODBC tests against the driver without a real data source. ConnectionFixture writes
 * temporary ini files, makes the driver's environment create TestServer connections, and starts
 * the driver; its destructor shuts the driver down again. TestServer appends the calls it receives
 * to one static string, which a test fetches and clears with TakeEvents. Its public static members
 * choose the server's behavior: a test sets them before the call they affect, and the fixture's
 * destructor restores them.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <mutex>
#include <string>
#include <utility>

#include "DSI/Core/DSIException.h"
#include "DSI/TestDataSource.h"
#include "ODBC/ODBCTypes.h"
#include "ScriptedStatement.h"
#include "TemporaryFolder.h"

namespace Kovra::ODBC {

// A fake data source connection. It requires HOST, UID and PWD, accepts only one password, supports
// transactions, and records the calls that it receives. Some values of HOST change its behavior: "again"
// requests HOST again, "nowhere" throws 08S01, "picky" connects but posts error 08004, and "old" posts a
// warning.
class TestServer : public DSI::TestConnection {
 public:
  using TestConnection::TestConnection;

  // Checks the settings given so far and puts into `response` what is still requested or was
  // added. An empty HOST passes, but an empty UID or PWD counts as missing, hence the different
  // last argument.
  void UpdateConnectionSettings(const DSI::DSIConnSettingRequestMap& settings,
                                DSI::DSIConnSettingResponseMap& response) override {
    VerifyRequiredSetting(u"HOST", settings, response, true);
    VerifyRequiredSetting(u"UID", settings, response, false);
    VerifyRequiredSetting(u"PWD", settings, response, false);
    VerifySetting(u"MODE", settings, {u"Fast", u"Safe"}, response, DSI::DSIConnSetting::Kind::Optional, true);
    if (settings.contains(u"BAD")) PostWarning(DSI::DSIException(DIAG_01S00, u"FuncNotSupported"));
    const auto host = settings.find(u"HOST");
    // HOST is requested again although it has a value, so a connection attempt ends before
    // Connect.
    if (host != settings.end() && host->second == Variant(u"again"))
      response[u"HOST"].kind = DSI::DSIConnSetting::Kind::Required;
    // A Processed setting is not requested from the application. It adds PORT=4711, which then
    // reaches Connect with the others.
    if (!settings.contains(u"PORT"))
      response[u"PORT"] = {DSI::DSIConnSetting::Kind::Processed, {}, {u"4711"}};
  }

  void Connect(const DSI::DSIConnSettingRequestMap& settings) override {
    RememberSettings(settings);
    Set(DSI::DSI_CONN_TXN_CAPABLE, s_transactionCapability);
    Set(DSI::DSI_CONN_DATA_SOURCE_READ_ONLY, s_isReadOnly ? u"Y" : u"N");
    Set(DSI::DSI_CONN_MULTIPLE_ACTIVE_TXN, s_allowsManyTransactions ? u"Y" : u"N");
    std::string text = "Connect";
    for (const auto& [key, value] : settings)
      text += " " + key.GetAsUtf8() + "=<" + value.GetStringValue() + ">";
    // Recorded before the checks below, so a refused attempt also leaves its event.
    Record(text);
    const kovra_wstring host = GetRequiredSetting(u"HOST", settings).GetWStringValue();
    if (GetRequiredSetting(u"PWD", settings).GetWStringValue() != u"s;{e}c")
      throw DSI::DSIException(DIAG_28000, u"FuncNotSupported");
    if (host == u"nowhere") throw DSI::DSIException(DIAG_08S01, u"FuncNotSupported");
    // PostError does not throw, so Connect returns normally and the driver has to notice the
    // posted error itself.
    if (host == u"picky") GetWarningListener()->PostError(DSI::DSIException(DIAG_08004, u"FuncNotSupported"));
    if (host == u"old") PostWarning(DSI::DSIException(DIAG_01000, u"FuncNotSupported"));
  }

  bool PromptDialog(const DSI::DSIConnSettingResponseMap& response, DSI::DSIConnSettingRequestMap& settings,
                    void* window, bool onlyRequired) override {
    if (!window) return TestConnection::PromptDialog(response, settings, window, onlyRequired);
    Record("Prompt");
    if (!response.contains(u"PWD")) return false;  // the user cancels unless PWD is requested
    settings[u"PWD"] = u"s;{e}c";
    return true;
  }

  std::unique_ptr<DSI::IStatement> CreateStatement() override {
    return std::make_unique<ScriptedStatement>(*this);
  }
  void Disconnect() override { Record("Disconnect"); }
  void DoReset() override { Record("Reset"); }
  void BeginTransaction() override { Record("Begin"); }
  void Commit() override { Record("Commit"); }
  void Rollback() override { Record("Rollback"); }
  // Exact texts such as "BEGIN" stand for SQL that changes the transaction state: the translation
  // notifies the listener and returns the text unchanged.
  kovra_wstring ToNativeSQL(const kovra_wstring& sql, DSI::IStatement*, std::stop_token) override {
    if (sql == u"untranslatable") throw DSI::DSIException(u"FuncNotSupported");
    if (sql == u"BEGIN") GetTransactionStateListener()->NotifyBegin();
    if (sql == u"ROLLBACK") GetTransactionStateListener()->NotifyRollback(false);
    if (sql == u"COMMIT") GetTransactionStateListener()->NotifyCommit(true);
    return sql;
  }

  // Returns and clears the calls that all connections have recorded.
  static std::string TakeEvents() {
    const std::lock_guard lock(s_lock);
    return std::exchange(s_events, {});
  }

  // The whole event must match, so "Connect" alone fails nothing: that event also holds the
  // settings.
  inline static std::string s_failing;  // the call that fails, such as "Commit"
  inline static std::uint16_t s_transactionCapability = SQL_TC_ALL;
  inline static bool s_allowsManyTransactions = true;
  inline static bool s_isReadOnly = false;

 private:
  // Appends before it throws, so the failing call still appears in the events. The exception
  // leaves the calling method, which is how a test makes Commit or Rollback fail.
  static void Record(const std::string& event) {
    const std::lock_guard lock(s_lock);
    s_events += (s_events.empty() ? "" : ", ") + event;
    if (event == s_failing) throw DSI::DSIException(DIAG_40001, u"FuncNotSupported");
  }

  // Guards s_events. The public static members are plain variables, so set them while no other
  // thread uses the driver.
  inline static std::mutex s_lock;
  inline static std::string s_events;
};

// ODBC declares its input strings without const.
inline SQLCHAR* Text(const char* text) { return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text)); }

// Provides an environment and one connection handle for TestServer. Tests call the driver's exported
// functions directly, as a driver manager does.
class ConnectionFixture : public testing::Test {
 protected:
  ConnectionFixture() {
    static const TemporaryFolder folder;
    // Written once per process and shared by all fixtures. The bytes C3 BC are ü in UTF-8, and the
    // hex escape ends there because r is not a hex digit.
    static const std::string dataSources =
        folder.Write("odbc.ini",
                     "[Sample]\nDriver = x\nHost = z\xC3\xBCrich\nUid = scott\nPwd = s;{e}c\n"
                     "[Host only]\nHOST=h\n[ODBC]\nTrace=No\n");
    folder.Write("odbcinst.ini", "[x]\nDescription=a driver\n");
    setenv("ODBCSYSINI", folder.GetPath("").c_str(), 1);
    setenv("ODBCINI", dataSources.c_str(), 1);
    DSI::TestEnvironment::s_createConnection = [](DSI::IEnvironment& environment) {
      return std::make_unique<TestServer>(environment);
    };
    Start("");
  }
  ~ConnectionFixture() override {
    // Cleared before Stop, so that a call made during shutdown cannot throw through Record.
    TestServer::s_failing.clear();
    TestServer::s_transactionCapability = SQL_TC_ALL;
    TestServer::s_allowsManyTransactions = true;
    TestServer::s_isReadOnly = false;
    Stop();
  }

  // Starts the driver and allocates the handles. `settings` has extra lines for the driver's ini file.
  void Start(const std::string& settings) {
    // Start can run again after Stop, and each run rewrites the file. `settings` follows the
    // [Driver] line, so its lines belong to that section.
    DSI::TestDriver::s_iniFileName = m_folder.Write(
        "driver.ini", "[Driver]\nErrorMessagesPath=" PROJECT_FOLDER "/Resources/ErrorMessages/\n" + settings);
    EXPECT_EQ(SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &m_environment), SQL_SUCCESS);
    SetVersion(SQL_OV_ODBC3_80);
    m_connection = Allocate(SQL_HANDLE_DBC, m_environment);
    TestServer::TakeEvents();
  }
  void Stop() {
    // The connection handle is not freed first, so the driver has to release it along with the
    // environment.
    EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_ENV, m_environment), SQL_SUCCESS);
    EXPECT_EQ(DSI::TestDriver::s_count, 0);  // the driver has shut down, so no handle has leaked
  }

  void SetVersion(SQLLEN version) {
    EXPECT_EQ(SQLSetEnvAttr(m_environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(version), 0), SQL_SUCCESS);
  }

  static SQLHANDLE Allocate(SQLSMALLINT type, SQLHANDLE parent) {
    SQLHANDLE handle = nullptr;
    EXPECT_EQ(SQLAllocHandle(type, parent, &handle), SQL_SUCCESS);
    return handle;
  }

  static SQLRETURN DriverConnect(SQLHDBC connection, std::string text,
                                 SQLUSMALLINT completion = SQL_DRIVER_NOPROMPT, SQLHWND window = nullptr) {
    return SQLDriverConnect(connection, window, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS, nullptr, 0,
                            nullptr, completion);
  }
  void Connect() {
    ASSERT_EQ(DriverConnect(m_connection, "DSN=Sample"), SQL_SUCCESS) << GetRecords();
    TestServer::TakeEvents();
  }

  // Returns the SQLSTATEs of all diagnostic records, each followed by its message if `withText` is true.
  static std::string GetRecords(SQLSMALLINT type, SQLHANDLE handle, bool withText) {
    std::string records;
    SQLCHAR state[6], text[500];
    // Reading does not remove records, so a test can call GetStates and then GetRecords. A message
    // over 499 characters is cut off, which SQL_SUCCEEDED still accepts.
    for (SQLSMALLINT i = 1; SQL_SUCCEEDED(SQLGetDiagRec(type, handle, i, state, nullptr, text, 500, nullptr));
         ++i) {
      records += (i > 1 ? " " : "") + std::string(reinterpret_cast<char*>(state));
      if (withText) records += " " + std::string(reinterpret_cast<char*>(text));
    }
    return records;
  }
  std::string GetStates() const { return GetRecords(SQL_HANDLE_DBC, m_connection, false); }
  std::string GetRecords() const { return GetRecords(SQL_HANDLE_DBC, m_connection, true); }

  // Members are destroyed after the destructor body, so the folder outlives the Stop call there.
  const TemporaryFolder m_folder;
  SQLHANDLE m_environment = nullptr;
  SQLHANDLE m_connection = nullptr;
};

}  // namespace Kovra::ODBC
