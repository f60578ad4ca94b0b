#include <gtest/gtest.h>
#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>
#include <unistd.h>

#include <string>

#include "PrivateConfiguration.h"

namespace Kovra {
namespace {

const PrivateConfiguration kConfiguration;

struct Record {
  std::string state;
  std::u16string text;
};

// What an application does first, in both of its forms.
struct Ansi {
  static SQLRETURN Connect(SQLHDBC connection) {
    SQLCHAR text[] = "DRIVER=TestDriver;Demand=PWD";
    return SQLDriverConnect(connection, nullptr, text, SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
  }
  static Record GetRecord(SQLHDBC connection) {
    SQLCHAR state[6] = "", text[500] = "";
    SQLSMALLINT length = 0;
    SQLGetDiagRec(SQL_HANDLE_DBC, connection, 1, state, nullptr, text, sizeof text, &length);
    return {reinterpret_cast<char*>(state), std::u16string(text, text + length)};
  }
};
struct Wide {
  static SQLRETURN Connect(SQLHDBC connection) {
    char16_t text[] = u"DRIVER=TestDriver;Demand=PWD";
    return SQLDriverConnectW(connection, nullptr, reinterpret_cast<SQLWCHAR*>(text), SQL_NTS, nullptr, 0,
                             nullptr, SQL_DRIVER_NOPROMPT);
  }
  static Record GetRecord(SQLHDBC connection) {
    SQLWCHAR state[6] = {}, text[500] = {};
    SQLSMALLINT length = 0;
    SQLGetDiagRecW(SQL_HANDLE_DBC, connection, 1, state, nullptr, text, std::size(text), &length);
    return {std::string(state, state + 5), std::u16string(text, text + length)};
  }
};

template <class Form>
class Entry : public testing::Test {};
using Forms = testing::Types<Ansi, Wide>;
TYPED_TEST_SUITE(Entry, Forms);

// The driver manager loads the driver, starts it, has it refuse, and frees everything.
TYPED_TEST(Entry, RefusesToConnectAgainAndAgainWithAReadableReason) {
  for (int round = 0; round < 100; ++round) {
    ASSERT_EQ(chdir(round % 2 ? "/" : DRIVER_FOLDER), 0);
    SQLHENV environment;
    SQLHDBC connection;
    ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment), SQL_SUCCESS);
    ASSERT_EQ(SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0), SQL_SUCCESS);
    ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection), SQL_SUCCESS);
    ASSERT_EQ(TypeParam::Connect(connection), SQL_ERROR);
    const Record record = TypeParam::GetRecord(connection);
    EXPECT_EQ(record.state, "28000");
    EXPECT_EQ(
        record.text,
        u"[Kovra][DSI] (20005) The setting 'PWD' is missing; add it to the connection string or to the DSN.");
    ASSERT_EQ(SQLFreeHandle(SQL_HANDLE_DBC, connection), SQL_SUCCESS);
    ASSERT_EQ(SQLFreeHandle(SQL_HANDLE_ENV, environment), SQL_SUCCESS);
  }
}

}  // namespace
}  // namespace Kovra
