/*
 * Connects to the sample data source and checks its product name and a commit, then checks that
 * logs and traces keep passwords and tokens out. DrillConnection owns the two handles and returns
 * either the completed connection string or a diagnostic. For the second test, the parent sets the
 * environment variables, a child process connects and exits, and the parent then searches the
 * files that the child left.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sql.h>
#include <sqlext.h>
#include <unistd.h>

#include "PrivateConfiguration.h"

namespace Kovra {
namespace {

SQLCHAR* Text(const char* text) { return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text)); }

class DrillConnection {
 public:
  DrillConnection() {
    SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &m_environment);
    SQLSetEnvAttr(m_environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, m_environment, &handle);
  }
  ~DrillConnection() {
    SQLDisconnect(handle);
    SQLFreeHandle(SQL_HANDLE_DBC, handle);
    SQLFreeHandle(SQL_HANDLE_ENV, m_environment);
  }

  // Connects. Returns the completed connection string, or the first diagnostic message.
  std::string Connect(const std::string& connectionString) {
    SQLCHAR text[1000] = "", state[6];
    SQLSMALLINT length = 0;
    const SQLRETURN result = SQLDriverConnect(handle, nullptr, Text(connectionString.c_str()), SQL_NTS, text,
                                              sizeof text, &length, SQL_DRIVER_NOPROMPT);
    // The message replaces the connection string in the same buffer, also for
    // SQL_SUCCESS_WITH_INFO. Text beyond 999 characters is cut off.
    if (result != SQL_SUCCESS)
      SQLGetDiagRec(SQL_HANDLE_DBC, handle, 1, state, nullptr, text, sizeof text, &length);
    return reinterpret_cast<char*>(text);
  }

  SQLHDBC handle = nullptr;

 private:
  SQLHENV m_environment = nullptr;
};

TEST(Drill, ConnectsToTheSampleData) {
  DrillConnection connection;
  ASSERT_EQ(SQLConnect(connection.handle, Text("Drill Sample"), SQL_NTS, nullptr, 0, nullptr, 0),
            SQL_SUCCESS);
  char name[20] = "";
  SQLSMALLINT length = 0;
  ASSERT_EQ(SQLGetInfo(connection.handle, SQL_DBMS_NAME, name, sizeof name, &length), SQL_SUCCESS);
  EXPECT_STREQ(name, "Drill");
  // Many applications turn off auto-commit right after connecting.
  EXPECT_EQ(SQLSetConnectAttr(connection.handle, SQL_ATTR_AUTOCOMMIT, SQLPOINTER(SQL_AUTOCOMMIT_OFF), 0),
            SQL_SUCCESS);
  // With auto-commit off, a commit must succeed even though no statement has run.
  EXPECT_EQ(SQLEndTran(SQL_HANDLE_DBC, connection.handle, SQL_COMMIT), SQL_SUCCESS);
}

// Joins the files in no particular order and doesn't enter subfolders, so the result is fit only
// for searching.
std::string ReadAllFiles(const std::string& folder) {
  std::string content;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    std::ifstream stream(file.path());
    content.append(std::istreambuf_iterator(stream), {});
  }
  return content;
}

// The driver reads its trace setting once per process, so this test connects in a child process. GoogleTest
// runs death tests before all others.
TEST(DrillDeathTest, WritesNoSecretIntoLogsAndTraces) {
  const std::string home = std::getenv("HOME") ? std::getenv("HOME") : "";
  // The logs get a folder of their own, so that the search below doesn't read registry.ini.
  const TemporaryFolder folder, logs;
  std::filesystem::create_directories(folder.GetPath(".config/kovra"));
  folder.Write(
      ".config/kovra/registry.ini",
      "[SOFTWARE\\Kovra\\Kovra Halvo ODBC Driver\\Driver]\nLogLevel=6\nLogPath=" + logs.GetPath("") + "\n");
  // The child inherits these variables, so they must be set before it starts.
  setenv("HOME", folder.GetPath("").c_str(), 1);
  setenv("TR4CE", ("4f:" + logs.GetPath("trace")).c_str(), 1);

  // The settings end inside the open brace, and each call adds a status and the closing brace, as
  // in "connectStatus=7}". All four secrets contain the word "secret", so one search finds any of
  // them.
  const auto connect = [] {
    const std::string settings =
        "DSN=Drill Sample;AuthenticationType=Plain;UID=somebody;PWD=secret1;Password=secret4;"
        "AdvancedProperties={token=secret2;QueryTimeout=9;connectStatus=";
    DrillConnection connection;
    std::cerr << connection.Connect(settings + "0}");
    // The handle must be disconnected before it can connect again.
    SQLDisconnect(connection.handle);
    std::cerr << connection.Connect(settings + "7}");
    std::cerr << connection.Connect(settings + "?}");
    SQLConnect(connection.handle, Text("Drill Sample"), SQL_NTS, Text("somebody"), SQL_NTS, Text("secret3"),
               SQL_NTS);
    // Ends the child without destructors or exit handlers, so the files hold just what was written
    // up to here.
    _exit(0);
  };
  // Returns once the child has ended. The empty pattern accepts whatever it printed.
  EXPECT_EXIT(connect(), testing::ExitedWithCode(0), "");
  unsetenv("TR4CE");
  setenv("HOME", home.c_str(), 1);

  const std::string written = ReadAllFiles(logs.GetPath(""));
  // These two checks prove that the connects were logged; without them, empty files would pass the
  // search for secrets.
  EXPECT_THAT(written, testing::HasSubstr("PWD"));
  EXPECT_THAT(written, testing::HasSubstr("HandleConnect"));
  EXPECT_THAT(written, testing::Not(testing::HasSubstr("secret")));
  // SQL statements can hold secrets, too.
  for (const auto& file : std::filesystem::directory_iterator(logs.GetPath("")))
    EXPECT_EQ(file.status().permissions(), std::filesystem::perms(0600)) << file;
}

}  // namespace
}  // namespace Kovra
