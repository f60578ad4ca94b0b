/*
 * Calls the ODBC connect functions through the driver manager and checks return codes, diagnostics
 * and the information that a connection gives. The fixture holds one environment and one
 * connection handle for a test; ExpectConnected takes the result of a connect call, queries the
 * connection and closes it, so several connects can follow each other on the same handle. Some
 * tests change the state of the whole process or system file, such as HOME, the descriptor limit
 * or odbc.ini, and undo that before they end. The last test does without the fixture and connects
 * from 16 threads at once.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <thread>
#include <vector>

#include "Application.h"

namespace Kovra {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class Connect : public testing::Test {
 protected:
  // The ODBC version must be set before the environment gives out a connection handle; without it
  // the second allocation fails with a sequence error.
  Connect() {
    SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment);
    SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
  }
  // A connected handle can't be freed, and an environment can't be freed before its connections,
  // hence this order. After ExpectConnected the connection is already closed, and the error that
  // SQLDisconnect then returns is ignored.
  ~Connect() override {
    SQLDisconnect(connection);
    SQLFreeHandle(SQL_HANDLE_DBC, connection);
    SQLFreeHandle(SQL_HANDLE_ENV, environment);
  }

  std::string GetError() { return GetDiagnostic(SQL_HANDLE_DBC, connection); }
  // Takes the return code of a call already made, so it fits all the connect functions.
  // SQL_SUCCESS_WITH_INFO counts as a failure too. ASSERT_EQ leaves only this function, so the
  // calling test goes on. The final disconnect makes the handle ready for the next connect.
  void ExpectConnected(SQLRETURN result) {
    ASSERT_EQ(result, SQL_SUCCESS) << GetError();
    SQLCHAR name[30] = "";
    EXPECT_EQ(SQLGetInfo(connection, SQL_DBMS_NAME, name, sizeof name, nullptr), SQL_SUCCESS) << GetError();
    EXPECT_STRNE(reinterpret_cast<char*>(name), "");
    EXPECT_EQ(SQLDisconnect(connection), SQL_SUCCESS) << GetError();
  }

  SQLHENV environment = nullptr;
  SQLHDBC connection = nullptr;
};

// ODBC declares input strings as non-const. The cast needs an SQLWCHAR of two bytes, as unixODBC
// defines it by default.
SQLWCHAR* ToWide(const char16_t* text) { return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text)); }

TEST_F(Connect, WithEveryConnectFunction) {
  ExpectConnected(SQLConnect(connection, ToSql("Drill Sample"), SQL_NTS, nullptr, 0, nullptr, 0));
  ExpectConnected(SQLConnectW(connection, ToWide(u"Drill Sample"), SQL_NTS, nullptr, 0, nullptr, 0));

  SQLWCHAR completed[500];
  SQLSMALLINT length = 0;
  // The wide function counts the buffer in characters, so it gets 500 and not the size in bytes.
  // There is no window handle for a dialog, so the string and the data source must supply all that
  // is required.
  ExpectConnected(SQLDriverConnectW(connection, nullptr, ToWide(u"DSN=Drill Sample;Schema=cp"), SQL_NTS,
                                    completed, std::size(completed), &length, SQL_DRIVER_COMPLETE_REQUIRED));
  EXPECT_GT(length, 0);
  ExpectConnected(SQLDriverConnect(connection, nullptr, ToSql("DSN=Drill Sample"), SQL_NTS, nullptr, 0,
                                   nullptr, SQL_DRIVER_NOPROMPT));
}

// unixODBC remembers a data source for 20 seconds and splits long lines, so the driver reads odbc.ini itself.
TEST_F(Connect, ReadsTheDataSourceAsItIsWritten) {
  // The part before the letters has 35 characters, so the line has 2035. The cases below that cut
  // it at 990 keep 955 of the letters.
  const std::string longLine = "AdvancedProperties=IncludedSchemas=" + std::string(2000, 'a');
  // The entries end up at the end of the section [Changed]. An empty error means that the
  // connection must succeed; otherwise the message must contain the text. Repeating Schema or an
  // SSL entry of the same meaning is accepted, but SSL=0 followed by "ssl = 1" is an error, as is
  // an SSL=1 in a second section of the same name.
  const struct {
    std::string entries, error;
  } cases[] = {
      {"  AdvancedProperties=EnforceSaslEncrypt=1", "(40075) EnforceSaslEncrypt=1 requires encryption"},
      {"Schema=cp\nSchema=sample\nSSL=0\nSSL=0\n  SSL=0", ""},
      {"SSL=1\nSSL=true", ""},
      {longLine + "\r", ""},
      {longLine + ";EnforceSaslEncrypt=1", "(40075) EnforceSaslEncrypt=1 requires encryption"},
      {"AdvancedProperties={EnforceSaslEncrypt=1;IncludedSchemas=" + std::string(900, 'a') + "}\nSchema=cp",
       "(40075) EnforceSaslEncrypt=1 requires encryption"},
      // odbcinst splits such a line when it rewrites the file.
      {longLine.substr(0, 990) + "\naaa\nSchema=cp", ""},
      {longLine.substr(0, 990) + ";Enforce\nSaslEncrypt=1\nSchema=cp", "(40080) An entry AdvancedProperties"},
      // An entry that doesn't count must not ask for protection.
      {"SSL=0\nssl = 1", "(40080) An entry ssl"},
      {"AdvancedProperties=QueryTimeout=5\nAdvancedProperties=EnforceSaslEncrypt=1",
       "(40080) An entry AdvancedProperties"},
      {"[Changed]\nSSL=1", "(40080) An entry SSL"},
  };
  // This is the system's file. PrivateConfiguration sets the user's file to another one.
  const std::string path = std::string(std::getenv("ODBCSYSINI")) + "/odbc.ini";
  for (const auto& [entries, error] : cases) {
    SCOPED_TRACE(entries);
    // Opening the file truncates it, so no case sees the entries of the one before. The temporary
    // stream is closed at the end of this statement, so the file is complete when SQLConnect runs.
    std::ofstream(path) << "[Changed]\nDriver=Kovra Halvo ODBC Driver\nConnectionType=Direct\nHost=embedded\n"
                        << "Port=1\nAuthenticationType=No Authentication\n"
                        << entries << '\n';
    const SQLRETURN result = SQLConnect(connection, ToSql("Changed"), SQL_NTS, nullptr, 0, nullptr, 0);
    if (error.empty()) {
      ExpectConnected(result);
    } else {
      EXPECT_EQ(result, SQL_ERROR);
      EXPECT_THAT(GetError(), HasSubstr(error));
    }
  }
  // Later tests in this process must not find this data source file.
  std::filesystem::remove(path);
}

#ifndef __SANITIZE_ADDRESS__  // This build's checks need file descriptors of their own.
// If odbc.ini counted as missing, an SSL=1 in it would be lost.
TEST_F(Connect, FailsIfTheProcessHasNoFileDescriptorLeft) {
  // The driver manager needs no file after this connection.
  const Application loaded;
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  // Only the soft limit becomes 0. The hard limit stays, because a process without privileges
  // couldn't raise it again. Descriptors that are already open keep working.
  const rlimit none = {0, limit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  const SQLRETURN result = SQLConnect(connection, ToSql("Drill Sample"), SQL_NTS, nullptr, 0, nullptr, 0);
  // The limit is restored before the checks, so that they and the connect below can open files
  // again.
  setrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_EQ(result, SQL_ERROR);
  EXPECT_THAT(GetError(), HasSubstr("Too many open files"));
  // The same connect must succeed now, which shows that the failure wasn't remembered.
  ExpectConnected(SQLConnect(connection, ToSql("Drill Sample"), SQL_NTS, nullptr, 0, nullptr, 0));
}
#endif

// The driver manager reports only that the driver failed to start, so the driver prints the reason on stderr.
TEST_F(Connect, FailsIfASettingIsInvalid) {
  const TemporaryFolder folder;
  // The value is copied, because the pointer from getenv may become invalid when setenv changes
  // the variable.
  const std::string home = std::getenv("HOME") ? std::getenv("HOME") : "";
  std::filesystem::create_directories(folder.GetPath(".config/kovra"));
  setenv("HOME", folder.GetPath("").c_str(), 1);
  const struct {
    const char *setting, *reason;
  } cases[] = {{"LogLevel is 6", "/.config/kovra/registry.ini' is not valid in line 2; write "},
               {"ANSIEncoding=klingon", "The setting ANSIEncoding names an unknown encoding"}};
  for (const auto& [setting, reason] : cases) {
    folder.Write(".config/kovra/registry.ini",
                 "[SOFTWARE\\Kovra\\Kovra Halvo ODBC Driver\\Driver]\n" + std::string(setting) + "\n");
    // Some applications, such as pyodbc, connect again after a failure.
    for (int attempt = 1; attempt <= 2; ++attempt) {
      SCOPED_TRACE(testing::Message() << setting << ", attempt " << attempt);
      // Each attempt captures stderr anew, so the second one must print the reason again.
      // GetCapturedStderr ends the capture, which has to happen before the next one starts.
      testing::internal::CaptureStderr();
      EXPECT_EQ(SQLDriverConnect(connection, nullptr, ToSql("DSN=Drill Sample"), SQL_NTS, nullptr, 0, nullptr,
                                 SQL_DRIVER_NOPROMPT),
                SQL_ERROR);
      EXPECT_THAT(GetError(), StartsWith("IM004"));
      EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr(reason));
    }
  }
  setenv("HOME", home.c_str(), 1);
}

TEST_F(Connect, ByBrowsing) {
  const char* inputs[] = {"DRIVER=Kovra Halvo ODBC Driver",
                          "ConnectionType=Direct;AuthenticationType=No Authentication",
                          "Host=embedded;Port=1"};
  const char* expectedOutputs[] = {"AuthenticationType:AuthenticationType=?;ConnectionType:ConnectionType=?;",
                                   "Host:Host=?;Port:Port=?;"};
  SQLCHAR output[2000] = "";
  // Each call supplies what the output of the previous one asked for. The first two inputs leave
  // something open and return SQL_NEED_DATA; the third completes the connection after the loop.
  // StartsWith allows further attributes to follow the expected ones.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(SQLBrowseConnect(connection, ToSql(inputs[i]), SQL_NTS, output, sizeof output, nullptr),
              SQL_NEED_DATA)
        << GetError();
    EXPECT_THAT(reinterpret_cast<char*>(output), StartsWith(expectedOutputs[i]));
  }
  ExpectConnected(SQLBrowseConnect(connection, ToSql(inputs[2]), SQL_NTS, output, sizeof output, nullptr));
}

struct Failure {
  const char* settings;  // the connection string
  // the SQLSTATE, with which the text from GetError begins
  const char* state;
  const char* text;  // a substring of the message
};

// All cases use one handle, which works because a failed connect leaves it unconnected. Settings
// in the connection string take precedence over those of the data source, so a case names only
// what it changes. An empty text matches any message, so the HYT00 case checks the state alone.
TEST_F(Connect, ReportsTheReasonForAFailure) {
  const Failure failures[] = {
      {"DRIVER=Kovra Halvo ODBC Driver;ConnectionType=Direct;Port=1;AuthenticationType=No Authentication",
       "08001", "Host"},
      // No name server is asked for a host name that begins with a hyphen.
      {"DSN=Drill Sample;Host=-nowhere.invalid", "08S01", "-nowhere.invalid"},
      {"DSN=Drill Sample;AdvancedProperties={connectStatus=7;connectError=no such user}", "28000",
       "no such user"},
      {"DSN=Drill Sample;AdvancedProperties={connectStatus=5}", "HYT00", ""},
      {"DSN=Drill Sample;AuthenticationType=Plain", "28000", "UID"},
  };
  for (const Failure& failure : failures) {
    SCOPED_TRACE(failure.settings);
    EXPECT_EQ(SQLDriverConnect(connection, nullptr, ToSql(failure.settings), SQL_NTS, nullptr, 0, nullptr,
                               SQL_DRIVER_NOPROMPT),
              SQL_ERROR);
    EXPECT_THAT(GetError(), StartsWith(failure.state));
    EXPECT_THAT(GetError(), HasSubstr(failure.text));
  }
}

TEST_F(Connect, ReturnsEveryInformationTypeWithinItsBuffer) {
  ASSERT_EQ(SQLConnect(connection, ToSql("Drill Sample"), SQL_NTS, nullptr, 0, nullptr, 0), SQL_SUCCESS)
      << GetError();
  // Counts a type once, at size 300. The minimum at the end keeps the test from passing when
  // nearly every type fails and no buffer is checked.
  int answers = 0;
  for (int type = 0; type < 30000; ++type) {
    // These types take a handle as input.
    if (type == SQL_DRIVER_HSTMT || type == SQL_DRIVER_HDESC) continue;
    // Size 0 is left out, because the driver manager itself overruns such a buffer.
    for (const SQLSMALLINT size : {300, 9, 1}) {
      // The last 10 bytes lie beyond the largest size and must keep their fill. For size 9 the
      // check starts at byte 9, for size 1 at byte 8.
      std::array<char, 310> buffer;
      buffer.fill('#');
      SQLSMALLINT length = -1;
      const SQLRETURN result =
          SQLGetInfo(connection, static_cast<SQLUSMALLINT>(type), buffer.data(), size, &length);
      // A type that fails at the first size, 300, isn't tried with the smaller ones.
      if (!SQL_SUCCEEDED(result)) break;
      if (size == 300) ++answers;
      // Numeric values ignore the buffer length and take up to eight bytes.
      const int limit = std::max<int>(size, 8);
      EXPECT_TRUE(std::all_of(buffer.begin() + limit, buffer.end(), [](char c) { return c == '#'; })) << type;
    }
  }
  EXPECT_GE(answers, 150);
}

// Threads with an even number share one environment, the others allocate their own in each round,
// so 160 connections are made, half of them on the shared environment.
TEST(ConnectInThreads, OnSharedAndOwnEnvironments) {
  SQLHENV shared;
  SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &shared);
  SQLSetEnvAttr(shared, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
  std::vector<std::thread> threads;
  for (int i = 0; i < 16; ++i) {
    // The number is captured by value, because the loop changes it while the thread runs. An
    // ASSERT in here ends only its own thread's work.
    threads.emplace_back([&, i] {
      for (int round = 0; round < 10; ++round) {
        SQLHENV environment = shared;
        if (i % 2) {
          SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment);
          SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
        }
        SQLHDBC connection;
        ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection), SQL_SUCCESS);
        ASSERT_EQ(SQLConnect(connection, ToSql("Drill Sample"), SQL_NTS, nullptr, 0, nullptr, 0), SQL_SUCCESS)
            << GetDiagnostic(SQL_HANDLE_DBC, connection);
        SQLCHAR version[30];
        EXPECT_EQ(SQLGetInfo(connection, SQL_DBMS_VER, version, sizeof version, nullptr), SQL_SUCCESS);
        EXPECT_EQ(SQLEndTran(SQL_HANDLE_DBC, connection, SQL_COMMIT), SQL_SUCCESS);
        EXPECT_EQ(SQLDisconnect(connection), SQL_SUCCESS);
        SQLFreeHandle(SQL_HANDLE_DBC, connection);
        if (i % 2) SQLFreeHandle(SQL_HANDLE_ENV, environment);
      }
    });
  }
  // The threads use the shared environment and refer to local variables, so all must have ended
  // before it is freed.
  for (std::thread& thread : threads) thread.join();
  SQLFreeHandle(SQL_HANDLE_ENV, shared);
}

}  // namespace
}  // namespace Kovra
