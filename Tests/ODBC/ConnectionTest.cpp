/*
 * Exercises the connection functions of the ODBC driver through its C API, against a test server
 * that records the calls it receives and can be told to fail one by name. The first fixture turns
 * attribute and information calls into strings, holding either the bytes written or the SQLSTATEs,
 * so results and failures are compared alike. The second fixture adds helpers that execute or end
 * a transaction and return the recorded events. Taking events also clears them, so each
 * expectation covers what happened since the previous take. Server settings are static and must be
 * set before the call they should influence.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <thread>
#include <vector>

#include "ConnectionFixture.h"
#include "ODBC/Attributes/InfoTypes.h"
#include "ODBC/Driver/HandleMap.h"
#include "ODBC/Statement/Statement.h"

namespace Kovra::ODBC {
namespace {

class ConnectionTest : public ConnectionFixture {
 protected:
  // The number travels in the pointer argument itself, not behind it, so `uintptr_t` lets 64-bit
  // attribute values through.
  SQLRETURN Set(SQLINTEGER attribute, std::uintptr_t value) {
    return SQLSetConnectAttr(m_connection, attribute, reinterpret_cast<SQLPOINTER>(value), SQL_IS_UINTEGER);
  }
  // Sets an attribute, and returns "OK" or the SQLSTATEs.
  std::string TrySet(SQLINTEGER attribute, std::uintptr_t value) {
    // SQL_SUCCESS_WITH_INFO also takes the second branch, so a warning such as 01S02 is reported
    // instead of "OK".
    return Set(attribute, value) == SQL_SUCCESS ? "OK" : GetStates();
  }

  using Getter = std::function<SQLRETURN(SQLPOINTER value, SQLSMALLINT capacity, SQLINTEGER* length)>;
  // Returns the bytes that `get` writes, or the SQLSTATEs if it fails. It calls `get` with two differently
  // filled buffers, so only the bytes that were written are equal in both.
  std::string Read(const Getter& get) {
    // The value goes to offset 1 with a capacity of 200. Byte 0 serves as a guard in front, and
    // the unused bytes behind stop the comparison below.
    std::array<char, 300> buffers[2];
    buffers[0].fill('\x55');
    buffers[1].fill('\xAA');
    // -1 survives in both entries if `get` doesn't write a length.
    SQLINTEGER lengths[2] = {-1, -1};
    for (int i = 0; i < 2; ++i)
      if (!SQL_SUCCEEDED(get(buffers[i].data() + 1, 200, &lengths[i]))) return GetStates();
    // Counts the bytes that became equal. After a 32-bit value, bytes 1 to 4 match and byte 5 is
    // still 0x55 against 0xAA, giving 4. A string's terminator is counted too.
    std::size_t written = 0;
    while (buffers[0][written + 1] == buffers[1][written + 1]) ++written;
    // Equal guard bytes would mean that something was written before the start of the buffer.
    EXPECT_NE(buffers[0][0], buffers[1][0]);
    EXPECT_EQ(lengths[0], lengths[1]);
    return std::string(buffers[0].data() + 1, written);
  }
  std::string Get(SQLINTEGER attribute) {
    return Read([&](SQLPOINTER value, SQLSMALLINT capacity, SQLINTEGER* length) {
      return SQLGetConnectAttr(m_connection, attribute, value, capacity, length);
    });
  }
  template <class T>
  T GetNumber(SQLINTEGER attribute) {
    // A failed read yields SQLSTATE text such as "HY092", whose 5 bytes match neither a 4-byte nor
    // an 8-byte number, so the size check reports it.
    const std::string bytes = Get(attribute);
    T value{};
    EXPECT_EQ(bytes.size(), sizeof value) << attribute << " " << bytes;
    // The smaller size keeps the copy inside both objects when the size check has failed; the rest
    // of `value` stays zero.
    std::memcpy(&value, bytes.data(), std::min(bytes.size(), sizeof value));
    return value;
  }
};

// Runs one table of calls in the allocated, browsing and connected states. The table's order
// matters: its last entry disconnects, which takes the connection out of the browsing or connected
// state for the next step.
TEST_F(ConnectionTest, RejectsFunctionsInTheWrongState) {
  SQLHANDLE handle;
  SQLUSMALLINT supported[SQL_API_ODBC3_ALL_FUNCTIONS_SIZE];
  // The "get" case writes its 4 bytes at offset 50, well behind the terminator of the connection
  // string, so later calls still read the same text.
  SQLCHAR text[100] = "DSN=Host only", output[100];
  SQLSMALLINT length;
  const auto connect = [&] { return SQLConnect(m_connection, text, SQL_NTS, nullptr, 0, nullptr, 0); };
  const auto browse = [&] { return SQLBrowseConnect(m_connection, text, SQL_NTS, output, 100, &length); };
  const struct {
    const char* name;
    std::function<SQLRETURN()> call;
    // The expected SQLSTATE in each state: "" means success, and nullptr skips the call in that
    // state.
    const char *allocated, *browsing, *connected;
  } cases[] = {
      {"statement", [&] { return SQLAllocHandle(SQL_HANDLE_STMT, m_connection, &handle); }, "08003", "08003",
       ""},
      {"descriptor", [&] { return SQLAllocHandle(SQL_HANDLE_DESC, m_connection, &handle); }, "08003", "08003",
       ""},
      {"functions", [&] { return SQLGetFunctions(m_connection, 0, supported); }, "HY010", "HY010", ""},
      {"native", [&] { return SQLNativeSql(m_connection, text, SQL_NTS, output, 100, nullptr); }, "08003",
       "08003", ""},
      {"get", [&] { return SQLGetConnectAttr(m_connection, SQL_ATTR_ACCESS_MODE, text + 50, 4, nullptr); },
       "", "HY010", ""},
      {"set", [&] { return Set(SQL_ATTR_ACCESS_MODE, 0); }, "", "HY010", ""},
      {"info", [&] { return SQLGetInfo(m_connection, SQL_DBMS_NAME, output, 100, nullptr); }, "", "", ""},
      {"commit", [&] { return SQLEndTran(SQL_HANDLE_DBC, m_connection, SQL_COMMIT); }, "", "", ""},
      {"driver connect", [&] { return DriverConnect(m_connection, "x"); }, "HY000", "08002", "08002"},
      {"connect", connect, "08001", "08002", "08002"},
      {"browse", browse, nullptr, nullptr, "08002"},
      {"disconnect", [&] { return SQLDisconnect(m_connection); }, "08003", "", ""},
  };
  // `expected` is a pointer to one of the three state members, so the same loop can check a
  // different column of the table.
  const auto check = [&](auto expected) {
    for (const auto& entry : cases) {
      // Browsing is skipped where it would start or continue a dialog, because its SQL_NEED_DATA
      // is neither of the two results checked below.
      if (!(entry.*expected)) continue;
      SCOPED_TRACE(entry.name);
      const bool succeeds = !*(entry.*expected);
      EXPECT_EQ(entry.call(), succeeds ? SQL_SUCCESS : SQL_ERROR);
      EXPECT_EQ(GetStates(), entry.*expected);
    }
  };
  using Case = std::remove_cvref_t<decltype(cases[0])>;
  check(&Case::allocated);
  // Enters the browsing state, where the connection is no longer free but not yet connected.
  EXPECT_EQ(browse(), SQL_NEED_DATA);
  check(&Case::browsing);
  Connect();
  check(&Case::connected);
  // The disconnect entry of the previous pass must have restored the initial state completely, so
  // the first column applies again.
  check(&Case::allocated);
}

// The information types that ODBC documents as strings and as 16-bit numbers. All others have 32 bits.
constexpr SQLUSMALLINT kTextTypes[] = {2,  6,  7,  11, 13,  14,  16,  17,    18,    19,    20,   21, 25,
                                       27, 29, 36, 37, 38,  39,  40,  41,    42,    45,    47,   73, 77,
                                       87, 89, 90, 94, 103, 111, 113, 10000, 10002, 10003, 10004};
// Types found in neither list are expected to have 4 bytes.
constexpr SQLUSMALLINT kShortTypes[] = {0,  1,  9,  12,  15,  22,  23,  24,  28,  30,   31,
                                        32, 33, 34, 35,  46,  74,  75,  84,  85,  88,   93,
                                        97, 98, 99, 100, 101, 106, 107, 114, 116, 10005};

// Probes a range of numbers rather than a list of known types, so a type that is answered
// unexpectedly is noticed as well.
TEST_F(ConnectionTest, ReturnsEveryInformationTypeWithItsDocumentedSize) {
  Connect();
  int count = 0;
  for (int type = 0; type < 12000; ++type) {
    SCOPED_TRACE(type);
    const std::string answer = Read([&](SQLPOINTER value, SQLSMALLINT capacity, SQLINTEGER* length) {
      // SQLGetInfo reports a 16-bit length, while `Read` expects a 32-bit one. The initial -1
      // stays -1 when widened, so an unwritten length remains recognizable.
      SQLSMALLINT length16 = -1;
      const SQLRETURN result =
          SQLGetInfo(m_connection, static_cast<SQLUSMALLINT>(type), value, capacity, &length16);
      *length = length16;
      return result;
    });
    // HY096 marks a type that the driver doesn't know. Another SQLSTATE falls through and fails
    // below, as it has 5 characters and no null.
    if (answer == "HY096") continue;
    ++count;
    if (std::ranges::find(kTextTypes, type) != std::end(kTextTypes)) {
      // The first null must be the last byte written. For "Y" with its terminator, both sides are
      // 1; for an empty string, both are 0.
      EXPECT_EQ(answer.find('\0'), answer.size() - 1);
    } else {
      EXPECT_EQ(answer.size(), std::ranges::find(kShortTypes, type) != std::end(kShortTypes) ? 2 : 4)
          << answer;
    }
  }
  // Fails if a table entry is rejected or lies outside the probed range.
  EXPECT_EQ(count, std::ssize(InfoTypes::kTable));
}

TEST_F(ConnectionTest, ReportsTheSupportedFunctions) {
  Connect();
  std::array<SQLUSMALLINT, 102> old;
  // 7 is neither SQL_TRUE nor SQL_FALSE, so untouched elements can be told apart from answers.
  old.fill(7);
  std::array<SQLUSMALLINT, SQL_API_ODBC3_ALL_FUNCTIONS_SIZE + 1> all;
  all.fill(7);
  EXPECT_EQ(SQLGetFunctions(m_connection, SQL_API_ALL_FUNCTIONS, old.data()), SQL_SUCCESS);
  EXPECT_EQ(SQLGetFunctions(m_connection, SQL_API_ODBC3_ALL_FUNCTIONS, all.data()), SQL_SUCCESS);
  // SQL_API_ALL_FUNCTIONS fills 100 elements, so index 100 must be untouched; the extra last
  // element of `all` guards the bitmap in the same way.
  EXPECT_EQ(old[100], 7);
  EXPECT_EQ(all.back(), 7);
  const std::pair<SQLUSMALLINT, bool> cases[] = {
      {SQL_API_SQLTABLES, true},       {SQL_API_SQLSETPOS, false},     {SQL_API_SQLTRANSACT, true},
      {SQL_API_SQLPARAMOPTIONS, true}, {SQL_API_SQLFETCHSCROLL, true}, {SQL_API_SQLBULKOPERATIONS, false}};
  for (const auto& [function, isSupported] : cases) {
    SCOPED_TRACE(function);
    SQLUSMALLINT supported = 7;
    EXPECT_EQ(SQLGetFunctions(m_connection, function, &supported), SQL_SUCCESS);
    EXPECT_EQ(supported, isSupported);
    // The old array has one element per function number below 100. Higher numbers appear in the
    // bitmap, 16 to an element: SQLFetchScroll is 1021, thus bit 13 of element 63.
    if (function < 100) {
      EXPECT_EQ(old[function], isSupported);
    } else {
      EXPECT_EQ(SQL_FUNC_EXISTS(all.data(), function), isSupported);
    }
  }
  // Applications take SQL_GD_BLOCK as a promise that SQLSetPos works.
  SQLUINTEGER extensions = 0;
  EXPECT_EQ(SQLGetInfo(m_connection, SQL_GETDATA_EXTENSIONS, &extensions, 0, nullptr), SQL_SUCCESS);
  EXPECT_EQ(extensions, SQLUINTEGER{SQL_GD_ANY_COLUMN | SQL_GD_ANY_ORDER | SQL_GD_BOUND});
  EXPECT_EQ(SQLGetFunctions(m_connection, SQL_API_SQLTABLES, nullptr), SQL_ERROR);
  EXPECT_EQ(GetStates(), "HY009");
}

TEST_F(ConnectionTest, ReturnsAttributesWithTheirDocumentedSize) {
  Connect();
  EXPECT_EQ(GetNumber<SQLULEN>(SQL_ATTR_ASYNC_ENABLE), 0u);
  // This value needs more than 32 bits, so storing or returning it as a 32-bit number would be
  // noticed.
  EXPECT_EQ(Set(SQL_ATTR_QUIET_MODE, 0x123456789A), SQL_SUCCESS);
  EXPECT_EQ(GetNumber<SQLULEN>(SQL_ATTR_QUIET_MODE), 0x123456789A);
  EXPECT_EQ(Set(SQL_ATTR_METADATA_ID, SQL_TRUE), SQL_SUCCESS);
  EXPECT_EQ(GetNumber<SQLUINTEGER>(SQL_ATTR_METADATA_ID), 1u);
  EXPECT_EQ(GetNumber<SQLUINTEGER>(SQL_ATTR_CONNECTION_DEAD), 0u);
  EXPECT_EQ(GetNumber<SQLUINTEGER>(SQL_ATTR_AUTOCOMMIT), 1u);
  EXPECT_EQ(Get(SQL_ATTR_MAX_ROWS), "HY092");  // a statement attribute that has not been set
  // Also exceeds 32 bits; truncated, it would come back as 705,032,704.
  EXPECT_EQ(Set(SQL_ATTR_MAX_ROWS, 5'000'000'000), SQL_SUCCESS);
  EXPECT_EQ(GetNumber<SQLULEN>(SQL_ATTR_MAX_ROWS), 5'000'000'000);

  SQLWCHAR catalog[] = {'d', 0xFC, 0};
  EXPECT_EQ(SQLSetConnectAttrW(m_connection, SQL_ATTR_CURRENT_CATALOG, catalog, SQL_NTS), SQL_SUCCESS);
  // U+00FC becomes the two bytes C3 BC. The explicit size 4 keeps the terminator, at which a plain
  // C string would end.
  EXPECT_EQ(Get(SQL_ATTR_CURRENT_CATALOG), std::string("d\xC3\xBC\0", 4));
  SQLCHAR nowhere[] = "nowhere";
  // Passes the length 7 instead of SQL_NTS, so explicit lengths are covered too.
  EXPECT_EQ(SQLSetConnectAttr(m_connection, SQL_ATTR_CURRENT_CATALOG, nowhere, 7), SQL_ERROR);
  EXPECT_EQ(GetStates(), "3D000");
  // A rejected catalog must leave the previous one in effect.
  EXPECT_EQ(Get(SQL_ATTR_CURRENT_CATALOG), std::string("d\xC3\xBC\0", 4));

  const SQLHANDLE statement = Allocate(SQL_HANDLE_STMT, m_connection);
  // A reset frees the connection's statements and returns its attributes to their defaults, but
  // keeps it connected.
  EXPECT_EQ(Set(SQL_ATTR_RESET_CONNECTION, 1), SQL_SUCCESS);
  EXPECT_EQ(SQLFreeStmt(statement, SQL_CLOSE), SQL_INVALID_HANDLE);
  EXPECT_EQ(TestServer::TakeEvents(), "Reset");
  EXPECT_EQ(GetNumber<SQLUINTEGER>(SQL_ATTR_METADATA_ID), 0u);
  // The statement attribute counts as not set again, just as before line of calls that stored
  // 5,000,000,000.
  EXPECT_EQ(Get(SQL_ATTR_MAX_ROWS), "HY092");
}

TEST_F(ConnectionTest, RejectsInvalidAttributesAndValues) {
  // The packet size can be chosen until the connection is made; the same call gives HY011 in the
  // table below.
  EXPECT_EQ(TrySet(SQL_ATTR_PACKET_SIZE, 4096), "OK");
  EXPECT_EQ(TrySet(SQL_ATTR_TRANSLATE_OPTION, 1), "08003");
  Connect();
  const struct {
    SQLINTEGER attribute;
    std::uintptr_t value;
    const char* states;
  } cases[] = {{SQL_ATTR_PACKET_SIZE, 4096, "HY011"},
               {SQL_ATTR_TRANSLATE_OPTION, 1, "HY092"},
               {SQL_ATTR_AUTO_IPD, 1, "HY092"},
               {SQL_ATTR_CONNECTION_DEAD, 1, "HY092"},
               {SQL_ATTR_IMP_ROW_DESC, 1, "HY092"},
               {SQL_ATTR_APP_ROW_DESC, 1, "HY092"},
               {4711, 1, "HY092"},
               {SQL_ATTR_ACCESS_MODE, 2, "HY024"},
               {SQL_ATTR_AUTOCOMMIT, 2, "HY024"},
               {SQL_ATTR_METADATA_ID, 2, "HY024"},
               {SQL_ATTR_RESET_CONNECTION, 2, "HY024"},
               {SQL_ATTR_CONCURRENCY, SQL_CONCUR_LOCK, "HY024"},
               {SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC, "01S02"},
               {SQL_ATTR_ASYNC_ENABLE, 2, "HY024"},
               {SQL_ATTR_ASYNC_ENABLE, 1, "OK"},
               {SQL_ATTR_ANSI_APP, 1, "OK"},
               {SQL_ATTR_TXN_ISOLATION, 2, "OK"}};
  // The cases share one connection and run in order, so an accepted value stays in effect for
  // those after it.
  for (const auto& [attribute, value, states] : cases)
    EXPECT_EQ(TrySet(attribute, value), states) << attribute;
  // Accepted when set, yet not readable.
  EXPECT_EQ(Get(SQL_ATTR_ANSI_APP), "HY092");
  EXPECT_EQ(Get(SQL_ATTR_RESET_CONNECTION), "HY092");
  // The static cursor was answered with 01S02, and the requested type wasn't kept as a set
  // attribute.
  EXPECT_EQ(Get(SQL_ATTR_CURSOR_TYPE), "HY092");
}

TEST_F(ConnectionTest, FreesItsStatementsAndDescriptors) {
  Connect();
  const SQLHANDLE statement = Allocate(SQL_HANDLE_STMT, m_connection);
  const SQLHANDLE other = Allocate(SQL_HANDLE_STMT, m_connection);
  const SQLHANDLE descriptor = Allocate(SQL_HANDLE_DESC, m_connection);
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_STMT, statement), SQL_SUCCESS);
  // A freed handle must be recognized as invalid rather than be used again.
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_STMT, statement), SQL_INVALID_HANDLE);
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DESC, descriptor), SQL_SUCCESS);
  const SQLHANDLE last = Allocate(SQL_HANDLE_DESC, m_connection);
  // A failed disconnect leaves the connection open, so the second attempt reaches the data source
  // again. That is why two events are expected.
  TestServer::s_failing = "Disconnect";
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_ERROR);
  TestServer::s_failing = "";
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS);
  EXPECT_EQ(TestServer::TakeEvents(), "Disconnect, Disconnect");
  // Disconnecting has freed the remaining statement and descriptor along with the connection's
  // link.
  EXPECT_EQ(SQLFreeStmt(other, SQL_CLOSE), SQL_INVALID_HANDLE);
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DESC, last), SQL_INVALID_HANDLE);

  Connect();
  Allocate(SQL_HANDLE_STMT, m_connection);
  // Freeing a connected handle disconnects it first, without a separate SQLDisconnect.
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DBC, m_connection), SQL_SUCCESS);
  EXPECT_EQ(TestServer::TakeEvents(), "Disconnect");
}

TEST_F(ConnectionTest, ValidatesCursorNames) {
  Connect();
  const auto connection = HandleMap::Lookup<Connection>(m_connection);
  const auto first = HandleMap::Lookup<Statement>(Allocate(SQL_HANDLE_STMT, m_connection));
  const auto second = HandleMap::Lookup<Statement>(Allocate(SQL_HANDLE_STMT, m_connection));
  // Returns the name in effect after the call, or the SQLSTATE if it was rejected.
  const auto setName = [&](const auto& statement, const char16_t* name) -> std::string {
    try {
      connection->SetCursorNameForStatement(name, *statement);
      return connection->GetCursorName(*statement).GetAsUtf8();
    } catch (const ErrorException& error) {
      return std::string(error.GetSqlState());
    }
  };
  EXPECT_EQ(connection->GetCursorName(*first),
            "SQL_CUR" + std::to_string(std::uintptr_t(first->GetHandle())));
  EXPECT_EQ(setName(first, u"c"), "c");
  // A statement may repeat its own name; just another statement's use of it is a duplicate.
  EXPECT_EQ(setName(first, u"c"), "c");
  EXPECT_EQ(setName(second, u"c"), "3C000");
  // Names are compared with case, so "C" doesn't collide with "c".
  EXPECT_EQ(setName(second, u"C"), "C");
  // Names that start like generated ones are reserved. This check respects case too, as the
  // lowercase name below shows.
  EXPECT_EQ(setName(second, u"SQL_CUR77"), "34000");
  EXPECT_EQ(setName(second, u"SQLCURSOR"), "34000");
  EXPECT_EQ(setName(second, u"sqlcursor"), "sqlcursor");
  // With a limit of 3, the four characters of "long" are too many.
  connection->GetDSIConnection().Set(DSI::DSI_CONN_MAX_CURSOR_NAME_LEN, 3);
  EXPECT_EQ(setName(second, u"long"), "34000");
  // Freeing the statement releases its name for others.
  SQLFreeHandle(SQL_HANDLE_STMT, first->GetHandle());
  EXPECT_EQ(setName(second, u"c"), "c");
}

// Adds helpers for observing when the driver calls Begin, Commit and Rollback. An empty result
// means that the data source received no such call.
class Transactions : public ConnectionTest {
 protected:
  // Executes a new statement, and returns the calls that the data source received.
  std::string Execute() {
    m_statement = Allocate(SQL_HANDLE_STMT, m_connection);
    SQLCHAR text[] = "SELECT 1";
    // The result is ignored on purpose of the helper's callers: a failed execution shows in the
    // events and in the records of `m_statement`.
    SQLExecDirect(m_statement, text, SQL_NTS);
    return TestServer::TakeEvents();
  }
  // Joins events and SQLSTATEs with a space: "Commit 40001" is a failed commit, and " HY012" an
  // error raised before the data source was called.
  std::string End(SQLSMALLINT completionType, SQLSMALLINT handleType = SQL_HANDLE_DBC) {
    const SQLHANDLE handle = handleType == SQL_HANDLE_DBC ? m_connection : m_environment;
    const SQLRETURN result = SQLEndTran(handleType, handle, completionType);
    return TestServer::TakeEvents() + (result == SQL_SUCCESS ? "" : " " + GetStates());
  }

  // The statement of the latest `Execute`, kept so that a test can read its diagnostics.
  SQLHANDLE m_statement = nullptr;
};

TEST_F(Transactions, BeginAtTheFirstExecutionAndEndAtCommitOrRollback) {
  Connect();
  // In autocommit mode, which is the default, the driver begins no transaction.
  EXPECT_EQ(Execute(), "");
  EXPECT_EQ(TrySet(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF), "OK");
  // Without an open transaction, a commit succeeds and isn't passed on.
  EXPECT_EQ(End(SQL_COMMIT), "");
  EXPECT_EQ(Execute(), "Begin");
  // The second statement joins the transaction that is already open.
  EXPECT_EQ(Execute(), "");
  EXPECT_EQ(TrySet(SQL_ATTR_TXN_ISOLATION, 2), "HY011");
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_ERROR);
  EXPECT_EQ(GetStates(), "25000");
  // An invalid completion type leaves the transaction open, as the commit that follows proves.
  EXPECT_EQ(End(7), " HY012");
  EXPECT_EQ(End(SQL_COMMIT), "Commit");
  EXPECT_EQ(Execute(), "Begin");
  EXPECT_EQ(End(SQL_ROLLBACK, SQL_HANDLE_ENV), "Rollback");
  EXPECT_EQ(Execute(), "Begin");
  // Returning to autocommit commits the open transaction.
  EXPECT_EQ(TrySet(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_ON), "OK");
  EXPECT_EQ(TestServer::TakeEvents(), "Commit");
  EXPECT_EQ(Execute(), "");
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS);
}

TEST_F(Transactions, DoNotBeginForARejectedCall) {
  Connect();
  EXPECT_EQ(TrySet(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF), "OK");
  m_statement = Allocate(SQL_HANDLE_STMT, m_connection);
  // Nothing was prepared, so the call is rejected before a transaction begins; otherwise the
  // disconnect below would fail with 25000.
  EXPECT_EQ(SQLExecute(m_statement), SQL_ERROR);
  EXPECT_EQ(TestServer::TakeEvents(), "");
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS);
}

TEST_F(Transactions, EndWhenTheConnectionIsReset) {
  Connect();
  EXPECT_EQ(TrySet(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF), "OK");
  EXPECT_EQ(Execute(), "Begin");
  EXPECT_EQ(TrySet(SQL_ATTR_RESET_CONNECTION, 1), "OK");
  // The rollback must precede the reset.
  EXPECT_EQ(TestServer::TakeEvents(), "Rollback, Reset");
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS);
}

// After each failure, the connection is ready for another attempt.
TEST_F(Transactions, SurviveFailures) {
  Connect();
  EXPECT_EQ(TrySet(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF), "OK");
  // The failing call is still recorded, so "Begin" below shows the attempt, not its success.
  TestServer::s_failing = "Begin";
  EXPECT_EQ(Execute(), "Begin");
  EXPECT_EQ(GetRecords(SQL_HANDLE_STMT, m_statement, false), "40001");
  // The failed begin left no transaction open, so there is nothing to commit.
  EXPECT_EQ(End(SQL_COMMIT), "");
  EXPECT_EQ(Execute(), "Begin");
  TestServer::s_failing = "Commit";
  EXPECT_EQ(Execute(), "Begin");
  EXPECT_EQ(End(SQL_COMMIT), "Commit 40001");
  // After a failed commit the transaction is suspended: no new one begins until a rollback ends
  // it.
  EXPECT_EQ(Execute(), "");
  EXPECT_EQ(End(SQL_ROLLBACK), "Rollback");
  EXPECT_EQ(Execute(), "Begin");
  EXPECT_EQ(End(SQL_COMMIT), "Commit 40001");
  // A suspended transaction doesn't block disconnecting, unlike an open one, which gives 25000.
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS) << "Disconnecting abandons the suspended transaction.";
  Connect();
}

TEST_F(Transactions, CanBeLimitedToOnePerEnvironment) {
  TestServer::s_allowsManyTransactions = false;
  const SQLHANDLE other = Allocate(SQL_HANDLE_DBC, m_environment);
  ASSERT_EQ(DriverConnect(other, "DSN=Sample"), SQL_SUCCESS);
  // The null pointer is the value 0, SQL_AUTOCOMMIT_OFF.
  ASSERT_EQ(SQLSetConnectAttr(other, SQL_ATTR_AUTOCOMMIT, nullptr, 0), SQL_SUCCESS);
  const SQLHANDLE otherStatement = Allocate(SQL_HANDLE_STMT, other);
  const auto executeOther = [&] {
    SQLCHAR text[] = "SELECT 1";
    SQLExecDirect(otherStatement, text, SQL_NTS);
    // Events are taken before the commit, so the caller sees just what the execution caused. The
    // commit then frees the environment's single transaction for the next step.
    const std::string events = TestServer::TakeEvents();
    SQLEndTran(SQL_HANDLE_DBC, other, SQL_COMMIT);
    TestServer::TakeEvents();
    return events;
  };

  Connect();
  EXPECT_EQ(TrySet(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF), "OK");
  EXPECT_EQ(Execute(), "Begin");
  EXPECT_EQ(executeOther(), "");
  EXPECT_THAT(GetRecords(SQL_HANDLE_STMT, otherStatement, true), testing::HasSubstr("one open transaction"));
  // Disconnecting after a failed commit must give up the environment's single transaction, or the
  // next begin would be refused.
  TestServer::s_failing = "Commit";
  End(SQL_COMMIT);
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS);
  TestServer::s_failing = "Begin";
  Connect();
  // Manual commit mode outlasts the reconnect, so a begin is attempted, and its failure must give
  // up the single transaction too.
  EXPECT_EQ(Execute(), "Begin");
  TestServer::s_failing = "";
  // Succeeds because neither failure above still occupies the environment.
  EXPECT_EQ(executeOther(), "Begin");
}

TEST_F(Transactions, MayBeUnsupported) {
  TestServer::s_transactionCapability = SQL_TC_NONE;
  EXPECT_EQ(TrySet(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF), "HYC00");
  Connect();
  EXPECT_EQ(TrySet(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF), "HYC00");
  EXPECT_EQ(Execute(), "");
  SQLDisconnect(m_connection);

  // Transactions are still unsupported here, but a read-only source accepts the request and simply
  // stays in autocommit mode.
  TestServer::s_isReadOnly = true;
  Connect();
  EXPECT_EQ(TrySet(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF), "OK");
  EXPECT_EQ(GetNumber<SQLUINTEGER>(SQL_ATTR_AUTOCOMMIT), 1u);
}

// Transaction support is unknown before connecting, so the request fails but is applied after connecting.
TEST_F(Transactions, CanBeRequestedBeforeConnecting) {
  EXPECT_EQ(TrySet(SQL_ATTR_AUTOCOMMIT, SQL_AUTOCOMMIT_OFF), "HYC00");
  Connect();
  EXPECT_EQ(GetNumber<SQLUINTEGER>(SQL_ATTR_AUTOCOMMIT), 0u);
  EXPECT_EQ(Execute(), "Begin");
}

// SQLNativeSql stands in for any call during which the data source begins or ends a transaction on its own.
TEST_F(Transactions, CanBeControlledByTheDataSource) {
  Connect();
  const auto run = [&](const char* text) {
    return SQLNativeSql(m_connection, reinterpret_cast<SQLCHAR*>(const_cast<char*>(text)), SQL_NTS, nullptr,
                        0, nullptr);
  };
  // There is no transaction to end yet.
  EXPECT_EQ(run("ROLLBACK"), SQL_ERROR);
  EXPECT_EQ(run("BEGIN"), SQL_SUCCESS);
  // The driver notices the transaction that the data source began itself, and refuses to
  // disconnect even in autocommit mode.
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_ERROR);
  EXPECT_EQ(run("ROLLBACK"), SQL_SUCCESS);
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS);
}

// Threads mix calls on their own connections and on a shared one, which is disconnected and connected again
// meanwhile. Every call must return; its result does not matter.
TEST_F(Transactions, SurviveConcurrentCalls) {
  Connect();
  std::vector<std::thread> threads;
  for (int i = 0; i < 16; ++i) {
    // `i` is copied because the loop changes it; the references stay valid since the threads are
    // joined before the test returns.
    threads.emplace_back([&, i] {
      SQLCHAR text[] = "SELECT 1", name[] = "cursor", output[100];
      for (int round = 0; round < 50; ++round) {
        // Odd threads create a connection in each round, while even ones share `m_connection`.
        const SQLHANDLE own = i % 2 ? Allocate(SQL_HANDLE_DBC, m_environment) : nullptr;
        const SQLHANDLE connection = own ? own : m_connection;
        // Thread 0 connects the shared connection in rounds 0, 5, 10 and so on, and disconnects it
        // in rounds 4, 9, 14 and so on, while the other even threads keep using it.
        if (own || (i == 0 && round % 5 == 0)) DriverConnect(connection, "DSN=Sample");
        SQLSetConnectAttr(connection, SQL_ATTR_AUTOCOMMIT, SQLPOINTER(SQLLEN{round % 2}), 0);
        // Stays null if the allocation fails, for instance while the shared connection is
        // disconnected; the calls below then get a null handle.
        SQLHANDLE statement = nullptr;
        SQLAllocHandle(SQL_HANDLE_STMT, connection, &statement);
        SQLSetCursorName(statement, name, SQL_NTS);
        SQLExecDirect(statement, text, SQL_NTS);
        SQLGetInfo(connection, SQL_DBMS_NAME, output, sizeof output, nullptr);
        SQLSetConnectAttr(connection, SQL_ATTR_METADATA_ID, nullptr, 0);
        SQLEndTran(SQL_HANDLE_DBC, connection, SQL_COMMIT);
        // Ending transactions through the environment also reaches connections that other threads
        // are using or freeing.
        if (i == 2) SQLEndTran(SQL_HANDLE_ENV, m_environment, SQL_ROLLBACK);
        SQLFreeHandle(SQL_HANDLE_STMT, statement);
        if (own || (i == 0 && round % 5 == 4)) SQLDisconnect(connection);
        if (own) SQLFreeHandle(SQL_HANDLE_DBC, own);
      }
    });
  }
  // A deadlock between the calls would show up as a join that doesn't return.
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace Kovra::ODBC
