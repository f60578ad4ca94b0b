/*
 * Connects to TestDriver through the driver manager and runs each test twice, with the ANSI
 * functions and with the wide ones. Ansi and Wide offer the same names for functions and strings,
 * so a test body is written once in terms of TypeParam. Entry holds the handles, but the tests
 * call Allocate and Free themselves, because some go through several environments in a row. A
 * connection that was opened must be disconnected before Free.
 */
#include <gtest/gtest.h>
#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>
#include <unistd.h>

#include <string>

#include "PrivateConfiguration.h"

namespace Kovra {
namespace {

// The caller names only the target type; the source type is deduced. A null pointer stays null,
// which GetState relies on.
template <class Char>
Char* Text(const auto* text) {
  return const_cast<Char*>(reinterpret_cast<const Char*>(text));
}

// The ANSI and the wide variants of the functions and strings that these tests use.
struct Ansi {
  using Char = char;
  // Demand names a setting that the string lacks, so connecting fails with kMessage.
  static constexpr char kWithoutPassword[] = "DRIVER=TestDriver;Demand=PWD";
  static constexpr char kConnect[] = "DRIVER=TestDriver";
  // In UTF-8 this has characters of one, two and four bytes, 12 bytes in all.
  static constexpr char kCatalog[] = "Z\u00FCrich \U0001F600";
  static constexpr char kMessage[] =
      "[Kovra][DSI] (20005) The setting 'PWD' is missing; add it to the connection string or to the DSN.";

  static SQLRETURN Connect(SQLHDBC connection, const char* text) {
    return SQLDriverConnect(connection, nullptr, Text<SQLCHAR>(text), SQL_NTS, nullptr, 0, nullptr,
                            SQL_DRIVER_NOPROMPT);
  }
  static SQLRETURN GetDiagRec(SQLHDBC connection, char* state, char* text, SQLSMALLINT capacity) {
    return SQLGetDiagRec(SQL_HANDLE_DBC, connection, 1, Text<SQLCHAR>(state), nullptr, Text<SQLCHAR>(text),
                         capacity, nullptr);
  }
  static constexpr auto SetAttribute = SQLSetConnectAttr;
  static constexpr auto GetAttribute = SQLGetConnectAttr;
  static constexpr auto GetInfo = SQLGetInfo;
};
struct Wide {
  using Char = char16_t;
  static constexpr char16_t kWithoutPassword[] = u"DRIVER=TestDriver;Demand=PWD";
  static constexpr char16_t kConnect[] = u"DRIVER=TestDriver";
  // This has 9 code units, or 18 bytes, because the last character is a surrogate pair.
  static constexpr char16_t kCatalog[] = u"Z\u00FCrich \U0001F600";
  static constexpr char16_t kMessage[] =
      u"[Kovra][DSI] (20005) The setting 'PWD' is missing; add it to the connection string or to the DSN.";

  static SQLRETURN Connect(SQLHDBC connection, const char16_t* text) {
    return SQLDriverConnectW(connection, nullptr, Text<SQLWCHAR>(text), SQL_NTS, nullptr, 0, nullptr,
                             SQL_DRIVER_NOPROMPT);
  }
  // The capacity counts characters here, whereas GetAttribute takes and returns bytes.
  static SQLRETURN GetDiagRec(SQLHDBC connection, char16_t* state, char16_t* text, SQLSMALLINT capacity) {
    return SQLGetDiagRecW(SQL_HANDLE_DBC, connection, 1, Text<SQLWCHAR>(state), nullptr, Text<SQLWCHAR>(text),
                          capacity, nullptr);
  }
  static constexpr auto SetAttribute = SQLSetConnectAttrW;
  static constexpr auto GetAttribute = SQLGetConnectAttrW;
  static constexpr auto GetInfo = SQLGetInfoW;
};

template <class Variant>
class Entry : public testing::Test {
 protected:
  using Char = typename Variant::Char;

  // An ASSERT in here leaves only this function, so a test that must stop as well has to wrap the
  // call in ASSERT_NO_FATAL_FAILURE.
  void Allocate(SQLINTEGER version) {
    ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &m_environment), SQL_SUCCESS);
    ASSERT_EQ(SQLSetEnvAttr(m_environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQLLEN{version}), 0),
              SQL_SUCCESS);
    ASSERT_EQ(SQLAllocHandle(SQL_HANDLE_DBC, m_environment, &m_connection), SQL_SUCCESS);
  }
  void Free() {
    ASSERT_EQ(SQLFreeHandle(SQL_HANDLE_DBC, m_connection), SQL_SUCCESS);
    ASSERT_EQ(SQLFreeHandle(SQL_HANDLE_ENV, m_environment), SQL_SUCCESS);
  }
  // Must come right after the failed call, since the next function called on the handle replaces
  // its diagnostics. SQLSTATEs are five ASCII characters, so narrowing each one loses nothing.
  std::string GetState() {
    Char state[6] = {};
    Variant::GetDiagRec(m_connection, state, nullptr, 0);
    return std::string(state, state + 5);
  }

  SQLHENV m_environment;
  SQLHDBC m_connection;
};
using Variants = testing::Types<Ansi, Wide>;
TYPED_TEST_SUITE(Entry, Variants);

// Each round initializes the driver and shuts it down. The driver must find its messages from any working
// directory.
TYPED_TEST(Entry, ReportsAReadableErrorAfterEveryRestart) {
  using Char = typename TypeParam::Char;
  for (int round = 0; round < 100; ++round) {
    // Even rounds run in the driver's folder, odd ones in the root folder, so a path relative to
    // the working directory would fail in one of them.
    ASSERT_EQ(chdir(round % 2 ? "/" : DRIVER_FOLDER), 0);
    ASSERT_NO_FATAL_FAILURE(this->Allocate(SQL_OV_ODBC3));
    EXPECT_EQ(TypeParam::Connect(this->m_connection, TypeParam::kWithoutPassword), SQL_ERROR);
    Char state[6], text[500];
    ASSERT_EQ(TypeParam::GetDiagRec(this->m_connection, state, text, std::size(text)), SQL_SUCCESS);
    EXPECT_EQ(std::string(state, state + 5), "28000");
    EXPECT_EQ(std::basic_string<Char>(text), TypeParam::kMessage);
    ASSERT_NO_FATAL_FAILURE(this->Free());
  }
}

TYPED_TEST(Entry, FillsBuffersOfEverySize) {
  using Char = typename TypeParam::Char;
  const std::basic_string<Char> catalog = TypeParam::kCatalog;
  // In bytes without the terminator: 12 for Ansi, 18 for Wide.
  const SQLINTEGER size = catalog.size() * sizeof(Char);
  this->Allocate(SQL_OV_ODBC3);
  ASSERT_TRUE(SQL_SUCCEEDED(TypeParam::Connect(this->m_connection, TypeParam::kConnect)));
  ASSERT_EQ(TypeParam::SetAttribute(this->m_connection, SQL_ATTR_CURRENT_CATALOG, Text<char>(catalog.data()),
                                    SQL_NTS),
            SQL_SUCCESS);

  // Goes from no room at all to more than enough, in single bytes, so the wide variant also gets
  // capacities that end in the middle of a character.
  for (SQLINTEGER capacity = 0; capacity <= size + 4; ++capacity) {
    SCOPED_TRACE(capacity);
    // At least 4 bytes lie beyond the largest capacity, so writing past the end shows up as a
    // changed fill character.
    std::string buffer(size + 8, '#');
    SQLINTEGER length = -1;
    const SQLRETURN result = TypeParam::GetAttribute(this->m_connection, SQL_ATTR_CURRENT_CATALOG,
                                                     buffer.data(), capacity, &length);
    // The full length is reported even if the text is cut off, so that an application can allocate
    // enough.
    EXPECT_EQ(length, size);
    EXPECT_EQ(buffer.substr(capacity), std::string(size + 8 - capacity, '#'));
    // The terminator needs room as well, so the text fits from 13 bytes on for Ansi and from 20
    // for Wide.
    const bool fits = capacity >= SQLINTEGER(size + sizeof(Char));
    EXPECT_EQ(result, fits ? SQL_SUCCESS : SQL_SUCCESS_WITH_INFO);
    if (!fits) {
      EXPECT_EQ(this->GetState(), "01004");
    }
    // With less room than one character, not even a terminator fits, so there is no string to
    // read. A cut text may have at most 8 bytes for Ansi and 14 for Wide: with a capacity of 12,
    // Ansi has room for 11 bytes of text, but these would split the last character.
    if (capacity >= SQLINTEGER(sizeof(Char))) {
      const std::basic_string<Char> text = reinterpret_cast<Char*>(buffer.data());
      EXPECT_TRUE(catalog.starts_with(text));
      // The last character takes 4 bytes in both encodings and must not be split.
      EXPECT_TRUE(text.size() * sizeof(Char) <= std::size_t(size - 4) || fits);
    }
  }
  SQLDisconnect(this->m_connection);
  this->Free();
}

TYPED_TEST(Entry, ReturnsTheSqlStatesOfTheApplicationsOdbcVersion) {
  // The version belongs to the environment and is set before the connection is allocated, so each
  // version needs new handles. The same unknown information type, 12345, must give S1096 to an
  // ODBC 2 application and HY096 to an ODBC 3 one.
  for (const auto& [version, state] : {std::pair(SQL_OV_ODBC2, "S1096"), std::pair(SQL_OV_ODBC3, "HY096")}) {
    this->Allocate(version);
    ASSERT_TRUE(SQL_SUCCEEDED(TypeParam::Connect(this->m_connection, TypeParam::kConnect)));
    SQLSMALLINT length;
    EXPECT_EQ(TypeParam::GetInfo(this->m_connection, 12345, nullptr, 0, &length), SQL_ERROR);
    EXPECT_EQ(this->GetState(), state);
    SQLDisconnect(this->m_connection);
    this->Free();
  }
}

}  // namespace
}  // namespace Kovra
