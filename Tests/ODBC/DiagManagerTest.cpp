#include "ODBC/ODBCDiagnostics/DiagManager.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "TestMessages.h"

namespace Kovra::ODBC {
namespace {

class DiagManagerTest : public testing::Test {
 protected:
  DiagManagerTest() { m_diagnostics.SetLocale("xx"); }

  void Post(DiagState state, std::int32_t row, std::int32_t column = -1, const char16_t* key = u"Key") {
    const ErrorException exception(state, COMPONENT_ODBC, key, {}, row, column);
    if (kSqlStates[state].text.starts_with("01")) {
      m_diagnostics.PostWarning(exception);
    } else {
      m_diagnostics.PostError(exception);
    }
  }

  template <class T>
  T GetNumber(SQLSMALLINT record, SQLSMALLINT field) {
    T value = -99;
    SQLSMALLINT length = 0;
    EXPECT_EQ(m_diagnostics.SQLGetDiagFieldW(record, field, ValueOut(TextForm::Ansi, &value, 0, &length)),
              SQL_SUCCESS);
    EXPECT_EQ(length, SQLSMALLINT{sizeof value});
    return value;
  }

  std::string GetText(SQLSMALLINT record, SQLSMALLINT field) {
    char text[100] = "?";
    SQLSMALLINT length = 0;
    const SQLRETURN result =
        m_diagnostics.SQLGetDiagFieldW(record, field, ValueOut(TextForm::Ansi, text, sizeof text, &length));
    return result == SQL_SUCCESS ? text : "result " + std::to_string(result);
  }

  std::string GetStates() {
    std::string states;
    for (std::size_t i = 1; i <= m_diagnostics.GetNumRecords(); ++i)
      states += (i == 1 ? "" : " ") + GetText(static_cast<SQLSMALLINT>(i), SQL_DIAG_SQLSTATE);
    return states;
  }

  TestMessages m_messages;
  DiagManager m_diagnostics{m_messages, u"server", u"connection"};
};

TEST_F(DiagManagerTest, OrdersRecordsByRowAndSeverity) {
  Post(DIAG_01004, 2);
  Post(DIAG_01S02, 1);
  Post(DIAG_01004, 1);
  Post(DIAG_HYT00, 1);
  Post(DIAG_22003, 1);
  Post(DIAG_25S01, 1);
  Post(DIAG_40001, 1);
  Post(DIAG_01000, -1);
  EXPECT_EQ(GetStates(), "01000 40001 25S01 22003 HYT00 01004 01S02 01004");
  EXPECT_EQ(GetNumber<SQLLEN>(8, SQL_DIAG_ROW_NUMBER), 2);
}

TEST_F(DiagManagerTest, MapsSqlStatesForOdbc2Applications) {
  m_diagnostics.SetODBCVersion(SQL_OV_ODBC2);
  Post(DIAG_GENERAL_ERROR, 1);
  Post(DIAG_INVALID_ATTR_VAL, 2);
  Post(DIAG_40002, 3);
  Post(DIAG_01004, 4);
  Post(DIAG_FUNC_SQNCE_ERR, 5);
  Post(DIAG_42S02, 6);
  m_diagnostics.PostError(ErrorException(SqlState("HY000"), COMPONENT_PRODUCT, u"Own", {}, 7));
  EXPECT_EQ(GetStates(), "S1000 S1000 S1000 01004 S1010 S0002 HY000");
  EXPECT_TRUE(m_diagnostics.HasSqlState(DIAG_42S02));
  EXPECT_THROW(m_diagnostics.SetODBCVersion(4), ErrorException);
  EXPECT_TRUE(m_diagnostics.IsODBCVersion(SQL_OV_ODBC2));
}

TEST_F(DiagManagerTest, ReturnsEveryField) {
  Post(DIAG_HYT01, 3, 4);
  EXPECT_EQ(GetNumber<SQLINTEGER>(0, SQL_DIAG_NUMBER), 1);
  EXPECT_EQ(GetText(1, SQL_DIAG_SQLSTATE), "HYT01");
  EXPECT_EQ(GetNumber<SQLINTEGER>(1, SQL_DIAG_NATIVE), 7);
  EXPECT_EQ(GetText(1, SQL_DIAG_MESSAGE_TEXT), "xx:Key");
  EXPECT_EQ(GetText(1, SQL_DIAG_CLASS_ORIGIN), "ISO 9075");
  EXPECT_EQ(GetText(1, SQL_DIAG_SUBCLASS_ORIGIN), "ODBC 3.0");
  EXPECT_EQ(GetText(1, SQL_DIAG_CONNECTION_NAME), "connection");
  EXPECT_EQ(GetText(1, SQL_DIAG_SERVER_NAME), "server");
  EXPECT_EQ(GetNumber<SQLLEN>(1, SQL_DIAG_ROW_NUMBER), 3);
  EXPECT_EQ(GetNumber<SQLINTEGER>(1, SQL_DIAG_COLUMN_NUMBER), 4);
  EXPECT_EQ(GetText(0, SQL_DIAG_SQLSTATE), "result -1");
  EXPECT_EQ(GetText(2, SQL_DIAG_SQLSTATE), "result 100");
  EXPECT_EQ(GetText(1, SQL_DIAG_RETURNCODE), "result -1");
  EXPECT_EQ(GetText(1, 12345), "result -1");
}

TEST_F(DiagManagerTest, ClearKeepsTheHeaderIfNothingWasPosted) {
  struct Result : DSI::IResult {
    Type GetResultType() const override { return Type::RowCount; }
    std::optional<std::uint64_t> GetRowCount() const override { return 3'000'000'000; }
    const DSI::TaggedName& GetStatementTypeTag() const override { return m_tag; }
    std::shared_ptr<const DSI::DSIResultSetColumns> GetSelectColumns() const override { return nullptr; }
    bool Move() override { return false; }
    void RetrieveData(std::uint16_t, SqlData&) override {}
    void CloseCursor() override {}
    DSI::TaggedName m_tag{SQL_DIAG_INSERT, u"INSERT"};
  } result;

  m_diagnostics.OnNewResult(result);
  m_diagnostics.Clear();
  EXPECT_EQ(GetNumber<SQLLEN>(0, SQL_DIAG_ROW_COUNT), 3'000'000'000);
  EXPECT_EQ(GetNumber<SQLLEN>(0, SQL_DIAG_CURSOR_ROW_COUNT), -1);
  EXPECT_EQ(GetText(0, SQL_DIAG_DYNAMIC_FUNCTION), "INSERT");
  EXPECT_EQ(GetNumber<SQLINTEGER>(0, SQL_DIAG_DYNAMIC_FUNCTION_CODE), SQL_DIAG_INSERT);

  Post(DIAG_01004, 1);
  m_diagnostics.Clear();
  EXPECT_EQ(GetNumber<SQLLEN>(0, SQL_DIAG_ROW_COUNT), 0);
  EXPECT_EQ(GetNumber<SQLINTEGER>(0, SQL_DIAG_NUMBER), 0);
  EXPECT_FALSE(m_diagnostics.HasWarning());
}

TEST_F(DiagManagerTest, LoadsTheTruncationMessagesOnce) {
  constexpr std::size_t kCount = 40'000;  // more than an SQLSMALLINT can hold
  std::vector<DiagManager::Truncation> truncations(kCount, {DIAG_01004, 1, 2});
  truncations.push_back({DIAG_01S07, 1, 1});
  m_diagnostics.PostTruncations(truncations);
  m_diagnostics.PostTruncation({DIAG_01S07, 0, 1});
  EXPECT_EQ(m_messages.m_loadCount, 2);
  EXPECT_EQ(m_diagnostics.GetNumRecords(), kCount + 2);
  EXPECT_EQ(GetText(1, SQL_DIAG_SQLSTATE), "01S07");
  EXPECT_EQ(GetText(1, SQL_DIAG_MESSAGE_TEXT), "xx:FractionalTrunc");
  EXPECT_EQ(GetText(SHRT_MAX, SQL_DIAG_MESSAGE_TEXT), "xx:StrRightTruncWarn");
  m_diagnostics.SetLocale("yy");
  m_diagnostics.PostTruncation({DIAG_01004});
  EXPECT_EQ(m_messages.m_loadCount, 3);
}

TEST_F(DiagManagerTest, MapsTheParameterSetsOfTheDataSource) {
  struct EverySecond : ParameterSetMapper {
    void MapToRowNumber(ErrorException& error) const override {
      error.SetRowNumber(2 * error.GetRowNumber(), true);
    }
  } mapper;
  const ErrorException error(DIAG_22003, COMPONENT_DSI, u"Key", {}, 3);
  m_diagnostics.RegisterParameterSetMapper(mapper);
  m_diagnostics.GetDataSourceListener().PostError(error);
  m_diagnostics.PostError(error);
  m_diagnostics.UnregisterParameterSetMapper(mapper);
  m_diagnostics.GetDataSourceListener().PostWarning(error);
  EXPECT_EQ(GetNumber<SQLLEN>(1, SQL_DIAG_ROW_NUMBER), 3);
  EXPECT_EQ(GetNumber<SQLLEN>(2, SQL_DIAG_ROW_NUMBER), 3);
  EXPECT_EQ(GetNumber<SQLLEN>(3, SQL_DIAG_ROW_NUMBER), 6);
}

TEST_F(DiagManagerTest, LetsOneThreadPostWhileAnotherReads) {
  std::thread poster([&] {
    for (int i = 0; i < 2000; ++i) {
      Post(i % 2 ? DIAG_01004 : DIAG_22003, i % 7);
      if (i % 50 == 0) m_diagnostics.Clear();
    }
  });
  for (int i = 0; i < 2000; ++i) {
    SQLCHAR state[6], message[20];
    SQLSMALLINT length;
    const SQLRETURN result = m_diagnostics.SQLGetDiagRecW(1, TextOut(state, SQLSMALLINT{6}, &length), nullptr,
                                                          TextOut(message, SQLSMALLINT{20}, &length));
    EXPECT_TRUE(result == SQL_NO_DATA || SQL_SUCCEEDED(result)) << result;
  }
  poster.join();
}

}  // namespace
}  // namespace Kovra::ODBC
