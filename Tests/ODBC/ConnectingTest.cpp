/*
 * Checks how settings from a connection string, a data source, SQLConnect arguments, a dialog or
 * repeated SQLBrowseConnect calls end up at the fake server. A typical test connects, compares the
 * SQLSTATEs, and then compares the events that TestServer recorded, which show the exact settings
 * it received. Events are static and pile up, so tests take them before disconnecting and discard
 * the "Disconnect" that follows. One handle serves a whole test, so it must be disconnected before
 * it can connect again. The Browsing class adds a helper that folds a browse step into one string.
 */
#include <gmock/gmock.h>

#include "ConnectionFixture.h"

namespace Kovra::ODBC {
namespace {

using testing::HasSubstr;

using Connecting = ConnectionFixture;

// Keys from the connection string appear in upper case in the events, and those from the data
// source keep their spelling, so an event also shows where a setting came from: Uid=<scott> is
// from odbc.ini, UID=<tiger> from the string. With DRIVER first, the data source's settings are
// not merged in, so HOST, UID and PWD must be in the string.
TEST_F(Connecting, TakesTheSettingsFromStringAndDSN) {
  const struct {
    const char* text;
    const char* states;
    const char* events;   // the calls that the data source receives
    const char* message;  // a part of the expected diagnostic message
  } cases[] = {
      {"DSN=Sample", "", "Connect Driver=<x> DSN=<Sample> Host=<zürich> PORT=<4711> Pwd=<s;{e}c> Uid=<scott>",
       ""},
      {"dsn=Sample;uid=tiger;Port= 1;Unknown={ a }", "",
       "Connect Driver=<x> DSN=<Sample> Host=<zürich> PORT=<1> Pwd=<s;{e}c> UID=<tiger> UNKNOWN=< a >", ""},
      {"DRIVER={x};DSN=Sample;HOST=h;UID=u;PWD={s;{e}}c}", "",
       "Connect DRIVER=<x> DSN=<Sample> HOST=<h> PORT=<4711> PWD=<s;{e}c> UID=<u>", ""},
      {"DSN=Sample;HOST=", "", "Connect Driver=<x> DSN=<Sample> HOST=<> PORT=<4711> Pwd=<s;{e}c> Uid=<scott>",
       ""},
      {"DSN=Sample;HOST=old", "01000",
       "Connect Driver=<x> DSN=<Sample> HOST=<old> PORT=<4711> Pwd=<s;{e}c> Uid=<scott>", ""},
      {"DSN=Sample;PWD=wrong", "28000",
       "Connect Driver=<x> DSN=<Sample> Host=<zürich> PORT=<4711> PWD=<wrong> Uid=<scott>", ""},
      {"DSN=Sample;HOST=nowhere", "08S01",
       "Connect Driver=<x> DSN=<Sample> HOST=<nowhere> PORT=<4711> Pwd=<s;{e}c> Uid=<scott>", ""},
      {"DSN=Sample;HOST=picky", "08004",
       "Connect Driver=<x> DSN=<Sample> HOST=<picky> PORT=<4711> Pwd=<s;{e}c> Uid=<scott>, Disconnect", ""},
      {"DRIVER=x;DSN=Sample;UID=u;PWD=p", "08001", "", "{[HOST]}"},
      {"DSN=Sample;HOST=again", "08001", "", "{[HOST]}"},
      {"DSN=Host only", "28000 08001", "", "credentials {[PWD] [UID]}"},
      {"DSN=Sample;UID=", "28000 08001", "", "{[UID]}"},
      {"DSN=None", "28000 08001", "", "{[HOST] [PWD] [UID]}"},
      {"UID=u;PWD=p", "HY000", "", "include DSN or DRIVER"},
      {"DSN={Sample", "HY000", "", "connection string"},
      {"", "HY000", "", "include DSN or DRIVER"},
  };
  for (const auto& [text, states, events, message] : cases) {
    SCOPED_TRACE(text);
    const SQLRETURN result = DriverConnect(m_connection, text);
    const bool isError = *states && std::string(states) != "01000";
    EXPECT_EQ(result, isError ? SQL_ERROR : *states ? SQL_SUCCESS_WITH_INFO : SQL_SUCCESS);
    EXPECT_EQ(GetStates(), states);
    EXPECT_THAT(GetRecords(), HasSubstr(message));
    // Taken before the explicit disconnect below, so a Disconnect in `events` is the driver's own.
    // If Connect throws, as for "nowhere", none follows. For "picky" it returns normally with an
    // error posted, and the driver disconnects again.
    EXPECT_EQ(TestServer::TakeEvents(), events);
    EXPECT_EQ(SQLDisconnect(m_connection), isError ? SQL_ERROR : SQL_SUCCESS);
    TestServer::TakeEvents();
  }
}

TEST_F(Connecting, AcceptsADSNWithUserAndPassword) {
  const auto connect = [&](const char* dataSource, const char* user, const char* password) {
    const auto toText = [](const char* text) { return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text)); };
    const SQLRETURN result = SQLConnect(m_connection, toText(dataSource), SQL_NTS, toText(user), SQL_NTS,
                                        toText(password), SQL_NTS);
    // The return code and the SQLSTATEs run together: "-128000" is SQL_ERROR (-1) followed by
    // 28000.
    return std::to_string(result) + GetStates();
  };
  EXPECT_EQ(connect("", "u", "p"), "-1IM002");
  EXPECT_EQ(connect("Host only", nullptr, "p"), "-108001");
  EXPECT_EQ(connect("Sample", "u", "p"), "-128000");
  TestServer::TakeEvents();
  // The arguments are not parsed as a connection string, so the semicolon stays part of the user
  // name. The null password is taken from the data source.
  EXPECT_EQ(connect("Sample", "u;v", nullptr), "0");
  EXPECT_EQ(TestServer::TakeEvents(),
            "Connect Driver=<x> DSN=<Sample> Host=<zürich> PORT=<4711> Pwd=<s;{e}c> UID=<u;v>");
  SQLDisconnect(m_connection);
  TestServer::TakeEvents();
  EXPECT_EQ(connect("Sample", "", ""), "0");  // Empty arguments count as missing.
  EXPECT_EQ(TestServer::TakeEvents(),
            "Connect Driver=<x> DSN=<Sample> Host=<zürich> PORT=<4711> Pwd=<s;{e}c> Uid=<scott>");
  char name[20];
  EXPECT_EQ(SQLGetInfo(m_connection, SQL_DATA_SOURCE_NAME, name, sizeof name, nullptr), SQL_SUCCESS);
  EXPECT_STREQ(name, "Sample");
}

TEST_F(Connecting, ReturnsTheCompletedString) {
  // The string repeats what the application passed plus PORT, which the server fills in. Host and
  // Pwd from the data source stay out.
  const std::string_view whole = "DSN=Sample;PORT=4711;UID={ u};";
  SQLCHAR text[] = "uid={ u};DSN=Sample", output[100];
  SQLSMALLINT length = 0;
  const auto connect = [&](SQLSMALLINT capacity) {
    return SQLDriverConnect(m_connection, nullptr, text, SQL_NTS, output, capacity, &length,
                            SQL_DRIVER_NOPROMPT);
  };
  EXPECT_EQ(connect(sizeof output), SQL_SUCCESS);
  EXPECT_EQ(reinterpret_cast<char*>(output), whole);
  EXPECT_EQ(length, SQLSMALLINT(whole.size()));
  SQLDisconnect(m_connection);
  // A capacity of 5 leaves room for 4 characters and the terminator. The reported length is still
  // that of the whole string, 30.
  EXPECT_EQ(connect(5), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(GetStates(), "01004");
  EXPECT_STREQ(reinterpret_cast<char*>(output), "DSN=");
  EXPECT_EQ(length, SQLSMALLINT(whole.size()));
}

TEST_F(Connecting, LetsTheUserCompleteTheSettings) {
  int window = 0;
  SQLCHAR text[] = "DSN=Sample;PWD=", output[100];
  for (const SQLUSMALLINT completion :
       {SQL_DRIVER_PROMPT, SQL_DRIVER_COMPLETE, SQL_DRIVER_COMPLETE_REQUIRED}) {
    SCOPED_TRACE(completion);
    EXPECT_EQ(DriverConnect(m_connection, "DSN=Sample;PWD=", completion), SQL_ERROR);
    EXPECT_EQ(GetStates(), "IM008");
    const SQLRETURN result =
        SQLDriverConnect(m_connection, &window, text, SQL_NTS, output, sizeof output, nullptr, completion);
    if (completion == SQL_DRIVER_PROMPT) {  // the dialog opens before the missing settings are known
      EXPECT_EQ(result, SQL_NO_DATA);
      EXPECT_EQ(GetStates(), "");
      EXPECT_EQ(TestServer::TakeEvents(), "Prompt");
      continue;
    }
    EXPECT_EQ(result, SQL_SUCCESS);
    // The password s;{e}c contains a semicolon, so it is put in braces and its closing brace is
    // doubled, giving {s;{e}}c}.
    EXPECT_STREQ(reinterpret_cast<char*>(output), "DSN=Sample;PORT=4711;PWD={s;{e}}c};");
    EXPECT_THAT(TestServer::TakeEvents(), HasSubstr("PWD=<s;{e}c>"));
    EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS);
    TestServer::TakeEvents();
  }
  EXPECT_EQ(DriverConnect(m_connection, "DSN=Sample", SQL_DRIVER_COMPLETE), SQL_SUCCESS);
}

TEST_F(Connecting, LogsSettingsWithoutSecrets) {
  Stop();
  // The log settings go into the ini file that Start writes, so the driver has to be restarted to
  // use them.
  Start("LogLevel=6\nLogPath=" + m_folder.GetPath("") + "\n");
  // The third string leaves the password without braces, so the semicolon ends PWD and the rest
  // reads as a key named {e}c. That remainder must not be logged either.
  for (const char* text : {"DSN=Sample", "DSN=Sample;HOST=h;PWD={s;{e}}c}",
                           "DSN=Sample;UID=scott;PWD=s;{e}c=1", "DSN=Sample;HOST=again"}) {
    DriverConnect(m_connection, text);
    SQLDisconnect(m_connection);
  }
  SQLCHAR dataSource[] = "Sample", user[] = "scott", password[] = "s;{e}c", prompted[] = "DSN=Sample;PWD=";
  EXPECT_EQ(SQLConnect(m_connection, dataSource, SQL_NTS, user, SQL_NTS, password, SQL_NTS), SQL_SUCCESS);
  SQLDisconnect(m_connection);
  EXPECT_EQ(SQLDriverConnect(m_connection, this, prompted, SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_COMPLETE),
            SQL_SUCCESS);
  SQLDisconnect(m_connection);
  // The first step gives only the DSN, the next lacks UID, and the third offers a MODE that is not
  // allowed. They only feed the log; the last step must connect.
  SQLCHAR first[] = "DSN=Host only", second[] = "UID=scott;PWD={s;{e}}c}";
  SQLBrowseConnect(m_connection, first, SQL_NTS, nullptr, 0, nullptr);
  SQLCHAR incomplete[] = "PWD={s;{e}}c}", wrong[] = "UID=scott;PWD={s;{e}}c};MODE=Slow";
  SQLBrowseConnect(m_connection, incomplete, SQL_NTS, nullptr, 0, nullptr);
  SQLBrowseConnect(m_connection, wrong, SQL_NTS, nullptr, 0, nullptr);
  EXPECT_EQ(SQLBrowseConnect(m_connection, second, SQL_NTS, nullptr, 0, nullptr), SQL_SUCCESS);
  const std::string log = m_folder.Read("driver.log");
  EXPECT_THAT(log, HasSubstr("\"Host\" = \"zürich\""));
  EXPECT_THAT(log, HasSubstr("\"PWD\" = \"***\""));
  EXPECT_THAT(log, HasSubstr("PostUpdatedDialogSettingsInMasterMaps: masterSettingsMap setting: \"PWD\""));
  EXPECT_THAT(log, HasSubstr("Missing setting: \"HOST\""));
  EXPECT_THAT(log, HasSubstr("Setting ODBC version to: 380"));
  EXPECT_THAT(log, HasSubstr("Missing required setting \"UID\""));
  EXPECT_THAT(log, HasSubstr("match for \"Slow\" in allowed values for optional setting: \"MODE\""));
  // Both the plain password and its escaped form contain {e}, so this one check covers the two.
  EXPECT_THAT(log, testing::Not(HasSubstr("{e}")));
  EXPECT_THAT(log, testing::Not(HasSubstr("scott")));
}

class Browsing : public ConnectionFixture {
 protected:
  // Calls SQLBrowseConnect, and returns its return code, SQLSTATEs and output string.
  std::string Browse(std::string text, SQLSMALLINT capacity = 100) {
    // The "-" survives if the driver writes no output, so an expected result ending in "-" means
    // that the buffer was left alone.
    char output[100] = "-";
    const SQLRETURN result = SQLBrowseConnect(m_connection, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS,
                                              reinterpret_cast<SQLCHAR*>(output), capacity, nullptr);
    return std::to_string(result) + " " + GetStates() + " " + output;
  }
};

TEST_F(Browsing, RequestsSettingsUntilNoneIsMissing) {
  EXPECT_EQ(Browse("DSN=Host only"), "99  PWD:PWD=?;UID:UID=?;*MODE:MODE={Fast,Safe};");
  // An incomplete step keeps nothing: UID is requested again although this call gave it.
  EXPECT_EQ(Browse("UID=u"), "99  PWD:PWD=?;UID:UID=?;*MODE:MODE={Fast,Safe};");  // PWD is missing
  EXPECT_EQ(Browse("UID=u;PWD=p;MODE=fast"),
            "99  PWD:PWD=?;UID:UID=?;*MODE:MODE={Fast,Safe};");  // "fast" is not an offered value
  EXPECT_EQ(Browse("UID=u;PWD=p;DSN=x"), "-1 HY000 -");
  EXPECT_THAT(GetRecords(), HasSubstr("'DSN' was already given"));
  EXPECT_EQ(Browse("UID=u;PWD=p;X=x"), "-1 HY000 -");
  EXPECT_THAT(GetRecords(), HasSubstr("'X'"));
  EXPECT_EQ(DriverConnect(m_connection, "DSN=Sample"), SQL_ERROR);
  EXPECT_EQ(GetStates(), "08002");
  EXPECT_EQ(TestServer::TakeEvents(), "");
  // This is the first step that reaches the server's Connect, since no events were recorded
  // before. The wrong password does not end the browse; the settings are requested again.
  EXPECT_EQ(Browse("UID=u;PWD=p;MODE=Safe"), "99 28000 PWD:PWD=?;UID:UID=?;*MODE:MODE={Fast,Safe};");
  EXPECT_EQ(Browse("UID=u;PWD={s;{e}}c}"), "0  DSN=Host only;PORT=4711;PWD={s;{e}}c};UID=u;");
  EXPECT_EQ(Browse("UID=u"), "-1 08002 -");
}

TEST_F(Browsing, RequestsEmptyOrWrongSettingsAgain) {
  // An empty UID counts as missing. PWD comes from the data source and is not requested.
  EXPECT_EQ(Browse("DSN=Sample;UID="), "99  UID:UID=?;*MODE:MODE={Fast,Safe};");
  EXPECT_EQ(Browse("UID=u"), "0  DSN=Sample;PORT=4711;UID=u;");
  SQLDisconnect(m_connection);
  EXPECT_EQ(Browse("DSN=Sample;PWD=wrong"), "99 28000 PWD:PWD=?;UID:UID=?;*MODE:MODE={Fast,Safe};");
  SQLDisconnect(m_connection);
  EXPECT_EQ(Browse("DSN=Host only;UID=u;BAD=1"), "99 01S00 PWD:PWD=?;UID:UID=?;*MODE:MODE={Fast,Safe};");
  // Disconnecting also abandons a browse that is still waiting for settings, and a second call
  // finds nothing to close.
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS);
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_ERROR);
  EXPECT_EQ(GetStates(), "08003");
}

// If the output string of the first call is truncated, the driver does not connect, so that the application
// can still get the whole string. If the output string of a later call is truncated, the driver connects. An
// error from connecting then takes precedence over the truncation warning.
TEST_F(Browsing, ReportsATruncatedOutputString) {
  // The data source has all that is needed, so the 99 (SQL_NEED_DATA) results from the truncation
  // alone.
  EXPECT_EQ(Browse("DSN=Sample", 5), "99 01004 DSN=");
  SQLDisconnect(m_connection);
  EXPECT_EQ(Browse("DSN=Host only", 5), "99 01004 PWD:");
  EXPECT_EQ(Browse("UID=u;PWD={s;{e}}c}", 5), "1 01004 DSN=");
  SQLDisconnect(m_connection);
  EXPECT_EQ(Browse("DSN=Sample;HOST=picky;UID=", 5), "99 01004 UID:");
  EXPECT_EQ(Browse("UID=u", 5), "-1 08004 01004 DSN=");
}

}  // namespace
}  // namespace Kovra::ODBC
