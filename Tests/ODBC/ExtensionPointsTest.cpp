// Tests the extension points of a data source: custom attributes, custom descriptor fields and notifications.

#include <vector>

#include "ConnectionFixture.h"
#include "DSI/Client/ODBCIniReader.h"

namespace Kovra::ODBC {
namespace {

constexpr SQLINTEGER kColor = 30001, kSpeed = 30002;

std::vector<std::string> s_notifications;
const SQLHWND s_window = &s_notifications;  // a valid address that stands in for a window

std::string Describe(std::int32_t attribute, const AttributeData& value) {
  return std::to_string(attribute) + "=" +
         (value.GetType() == AttributeData::Type::WString ? value.GetWStringValue().GetAsUtf8()
                                                          : std::to_string(value.GetIntegerValue()));
}

class CustomStatement : public ScriptedStatement {
 public:
  using ScriptedStatement::ScriptedStatement;

  std::optional<AttributeData> GetCustomProperty(std::int32_t attribute) const override {
    return attribute == kSpeed ? std::optional(AttributeData(m_speed)) : std::nullopt;
  }
  void SetCustomProperty(std::int32_t, AttributeData value) override { m_speed = value.GetUInt16Value(); }
  void OnAttributeChanged(std::int32_t attribute, const AttributeData& value) override {
    s_notifications.push_back("statement " + Describe(attribute, value));
  }
  void OnCursorNameChanged(const kovra_wstring& name) override {
    s_notifications.push_back("cursor " + name.Substr(0, 7).GetAsUtf8());
  }

 private:
  std::uint16_t m_speed = 7;
};

class CustomConnection : public TestServer {
 public:
  using TestServer::TestServer;

  void Connect(const DSI::DSIConnSettingRequestMap& settings) override {
    const bool mayPrompt = IsPromptAllowed() && GetParentWindow() == s_window;
    s_notifications.push_back(mayPrompt ? "may prompt" : "may not prompt");
    TestServer::Connect(settings);
  }
  kovra_wstring GetQueryTimeoutKey() const override { return u"Timeout"; }
  std::unique_ptr<DSI::IStatement> CreateStatement() override {
    return std::make_unique<CustomStatement>(*this);
  }

  std::optional<AttributeData> GetCustomProperty(std::int32_t attribute) const override {
    return attribute == kColor ? std::optional(AttributeData(m_color)) : std::nullopt;
  }
  void SetCustomProperty(std::int32_t, AttributeData value) override { m_color = value.GetWStringValue(); }
  void OnAttributeChanged(std::int32_t attribute, const AttributeData& value) override {
    s_notifications.push_back("connection " + Describe(attribute, value));
  }

 private:
  kovra_wstring m_color = u"red";
};

class CustomSemantics : public DSI::ODBCSemantics {
 public:
  bool IsAutoIpdOnByDefault(DSI::IConnection&) override { return false; }
  void OnGetData(DSI::IStatement&, std::uint16_t column, std::int16_t cType, std::int64_t capacity) override {
    s_notifications.push_back("get " + std::to_string(column) + " " + std::to_string(cType) + " " +
                              std::to_string(capacity));
  }
};

class ExtensionPoints : public ConnectionFixture {
 protected:
  ExtensionPoints() {
    Stop();
    DSI::TestDriver::s_createSemantics = std::make_unique<CustomSemantics>;
    DSI::TestEnvironment::s_createConnection = [](DSI::IEnvironment& environment) {
      return std::make_unique<CustomConnection>(environment);
    };
    Start("");
  }
  ~ExtensionPoints() override {
    SQLDisconnect(m_connection);
    DSI::TestDriver::s_createSemantics = std::make_unique<DSI::ODBCSemantics>;
  }

  void ConnectAndAllocate(const char* settings, SQLUSMALLINT completion = SQL_DRIVER_NOPROMPT) {
    ASSERT_EQ(DriverConnect(m_connection, settings, completion, s_window), SQL_SUCCESS) << GetRecords();
    m_statement = Allocate(SQL_HANDLE_STMT, m_connection);
  }
  SQLULEN Get(SQLINTEGER attribute) {
    SQLULEN value = 0;
    EXPECT_EQ(SQLGetStmtAttr(m_statement, attribute, &value, 0, nullptr), SQL_SUCCESS) << attribute;
    return value;
  }

  SQLHANDLE m_statement = nullptr;
};

SQLPOINTER Number(std::uintptr_t number) { return reinterpret_cast<SQLPOINTER>(number); }

TEST_F(ExtensionPoints, AttributesReachTheDataSource) {
  ConnectAndAllocate("DSN=Sample");
  char color[10] = "", blue[] = "blue";
  EXPECT_EQ(SQLGetConnectAttr(m_connection, kColor, color, sizeof color, nullptr), SQL_SUCCESS);
  EXPECT_STREQ(color, "red");
  s_notifications.clear();
  EXPECT_EQ(SQLSetConnectAttr(m_connection, kColor, blue, SQL_NTS), SQL_SUCCESS);
  EXPECT_EQ(SQLGetConnectAttr(m_connection, kColor, color, sizeof color, nullptr), SQL_SUCCESS);
  EXPECT_STREQ(color, "blue");
  EXPECT_EQ(Get(kSpeed), 7u);
  EXPECT_EQ(SQLSetStmtAttr(m_statement, kSpeed, Number(9), 0), SQL_SUCCESS);
  EXPECT_EQ(Get(kSpeed), 9u);
  EXPECT_EQ(SQLSetConnectAttr(m_connection, kSpeed, Number(9), 0), SQL_ERROR);
  EXPECT_EQ(GetStates(), "HY092");
  EXPECT_EQ(SQLSetStmtAttr(m_statement, kColor, Number(9), 0), SQL_ERROR);

  // The data source is also notified of standard attributes, whichever layer stores them.
  EXPECT_EQ(SQLSetConnectAttr(m_connection, SQL_ATTR_MAX_ROWS, Number(5), 0), SQL_SUCCESS);
  EXPECT_EQ(SQLSetStmtAttr(m_statement, SQL_ATTR_METADATA_ID, Number(SQL_TRUE), 0), SQL_SUCCESS);
  EXPECT_EQ(s_notifications,
            (std::vector<std::string>{"connection 30001=blue", "statement 30002=9", "statement 1=5",
                                      "connection 1=5", "statement 10014=1"}));
}

TEST_F(ExtensionPoints, SettingsDetermineStatementDefaults) {
  ConnectAndAllocate("DSN=Sample;TIMEOUT=30");
  EXPECT_EQ(Get(SQL_ATTR_QUERY_TIMEOUT), 30u);
  EXPECT_EQ(Get(SQL_ATTR_ENABLE_AUTO_IPD), SQLULEN{SQL_FALSE});
  EXPECT_EQ(SQLSetConnectAttr(m_connection, SQL_ATTR_QUERY_TIMEOUT, Number(5), 0), SQL_SUCCESS);
  m_statement = Allocate(SQL_HANDLE_STMT, m_connection);
  EXPECT_EQ(Get(SQL_ATTR_QUERY_TIMEOUT), 5u);
  EXPECT_EQ(SQLDisconnect(m_connection), SQL_SUCCESS);
  EXPECT_EQ(DriverConnect(m_connection, "DSN=Sample;TIMEOUT=long"), SQL_ERROR);
}

TEST_F(ExtensionPoints, TheDataSourceIsNotifiedOfCalls) {
  s_notifications.clear();
  ConnectAndAllocate("DSN=Sample", SQL_DRIVER_COMPLETE);
  SQLCHAR name[] = "mine", query[] = "1 rows";
  EXPECT_EQ(SQLSetCursorName(m_statement, name, SQL_NTS), SQL_SUCCESS);
  EXPECT_EQ(SQLExecDirect(m_statement, query, sizeof query), SQL_SUCCESS);
  EXPECT_EQ(SQLFetch(m_statement), SQL_SUCCESS);
  SQLINTEGER value = 0;
  EXPECT_EQ(SQLGetData(m_statement, 1, SQL_C_SLONG, &value, 4, nullptr), SQL_SUCCESS);
  EXPECT_EQ(s_notifications,
            (std::vector<std::string>{"may prompt", "cursor SQL_CUR", "cursor mine", "get 1 -16 4"}));
}

TEST_F(ExtensionPoints, ColumnsHaveCustomDescriptorFields) {
  ConnectAndAllocate("DSN=Sample");
  SQLCHAR query[] = "1 rows typed";
  ASSERT_EQ(SQLExecDirect(m_statement, query, SQL_NTS), SQL_SUCCESS);
  SQLHANDLE ird = nullptr, ard = nullptr;
  EXPECT_EQ(SQLGetStmtAttr(m_statement, SQL_ATTR_IMP_ROW_DESC, &ird, 0, nullptr), SQL_SUCCESS);
  EXPECT_EQ(SQLGetStmtAttr(m_statement, SQL_ATTR_APP_ROW_DESC, &ard, 0, nullptr), SQL_SUCCESS);
  char origin[10] = "";
  SQLINTEGER number = 0;
  SQLLEN attribute = 0;
  EXPECT_EQ(SQLGetDescField(ird, 2, kColumnOrigin, origin, sizeof origin, nullptr), SQL_SUCCESS);
  EXPECT_STREQ(origin, "script");
  EXPECT_EQ(SQLGetDescField(ird, 2, kColumnNumber, &number, 0, nullptr), SQL_SUCCESS);
  EXPECT_EQ(number, 1);
  EXPECT_EQ(SQLColAttribute(m_statement, 4, kColumnNumber, nullptr, 0, nullptr, &attribute), SQL_SUCCESS);
  EXPECT_EQ(attribute, 3);
  EXPECT_EQ(SQLGetDescField(ird, 2, 20003, &number, 0, nullptr), SQL_ERROR);
  EXPECT_EQ(SQLGetDescField(ard, 0, kColumnNumber, &number, 0, nullptr), SQL_ERROR);
  EXPECT_EQ(GetRecords(SQL_HANDLE_DESC, ird, false), "HY091");
  EXPECT_EQ(GetRecords(SQL_HANDLE_DESC, ard, false), "HY091");
}

TEST_F(ExtensionPoints, IniFilesAndServerSemanticsAreAvailable) {
  DSI::DSIConnSettingRequestMap entries;
  DSI::ODBCIniReader::ReadSection(u"ODBC", entries);
  EXPECT_EQ(entries[u"Trace"], Variant(u"No"));
  DSI::ODBCIniReader::ReadDriverSection(u"x", entries);
  EXPECT_EQ(entries[u"Description"], Variant(u"a driver"));

  const auto server = DSI::GetCurrentDriver()->CreateServerSemantics();
  EXPECT_EQ(server->GetServerVersion(), u"10.01.1120");
  EXPECT_EQ(server->GetServerId(), (std::array<std::uint8_t, 16>{0x4B, 0x6F, 0x76}));
  const SqlTypeMetadata integer(*FindSqlType(TDW_SQL_SINTEGER), EncodingType::Utf8);
  EXPECT_EQ(server->DescribeType(integer).GetTypeSize(), 4u);
}

}  // namespace
}  // namespace Kovra::ODBC
