/*
 * Checks the properties of the driver, environment, connection and statement: unknown ids,
 * defaults, limits, rejected values and connection settings. The fixture starts the library with a
 * German locale and builds the other objects on top of it, while the driver's settings need a
 * fresh library for each case. Errors are compared as text through GetThrownKey.
 */
#include <gtest/gtest.h>

#include "DSI/Core/DSIException.h"
#include "TestDataSource.h"

namespace Kovra::DSI {
namespace {

using Support::AttributeData;
using Support::kovra_wstring;

// Returns the message key and the SQLSTATE of the exception that `action` throws.
std::string GetThrownKey(auto action) {
  // Returns "nothing" if no exception comes, so a missing error shows up as an ordinary mismatch.
  // Exceptions of unrelated types pass through to the test framework.
  try {
    action();
    return "nothing";
  } catch (const Support::ErrorException& exception) {
    return exception.GetMessageKey().GetAsUtf8() + " " + std::string(exception.GetSqlState());
  }
}

class Properties : public testing::Test {
 protected:
  kovra_wstring GetText(std::int32_t id) { return m_connection.GetProperty(id).GetWStringValue(); }
  static AttributeData Number(std::uint64_t number) { return AttributeData(number); }

  // The order of these members matters. The library must come first, because m_environment
  // dereferences the current driver, which is null until the library has started. Destruction runs
  // in reverse, so the library goes last.
  StartedLibrary m_library{"DriverLocale=de-DE\n"};
  TestEnvironment m_environment{*GetCurrentDriver()};
  TestConnection m_connection{m_environment};
  TestStatement m_statement{m_connection};
};

TEST_F(Properties, UnknownIdsAreErrors) {
  EXPECT_EQ(GetThrownKey([&] { GetCurrentDriver()->GetProperty(-1); }), "DSIDriverPropNotFound HY000");
  EXPECT_EQ(GetThrownKey([&] { m_environment.GetProperty(-1); }), "DSIEnvPropNotFound HY000");
  EXPECT_EQ(GetThrownKey([&] { m_connection.GetProperty(-1); }), "DSIConnPropNotFound HY000");
  EXPECT_EQ(GetThrownKey([&] { m_statement.GetProperty(-1); }), "DSIStmtPropNotFound HY000");
}

TEST(DriverProperties, AcceptOnlyValidMemoryManagerSettings) {
  // An unusable value is replaced, not reported: strategy 7 reads as 2 and a threshold of 101 as
  // 80. Zero is valid as a threshold, but as a memory limit it reads as 1024. "5GB" gives 0, so a
  // number with a suffix isn't cut down to 5.
  const std::tuple<const char*, std::int32_t, std::int64_t> cases[] = {
      {"MemoryManagerStrategy=3", DSI_DRIVER_MEMORY_STRATEGY, 3},
      {"MemoryManagerStrategy=7", DSI_DRIVER_MEMORY_STRATEGY, 2},
      {"MemoryManagerMemoryLimit=0", DSI_DRIVER_MEMORY_LIMIT, 1024},
      {"MemoryManagerMemoryLimit=70000", DSI_DRIVER_MEMORY_LIMIT, 70000},
      {"MemoryManagerThresholdPercent=0", DSI_DRIVER_MEMORY_THRESHOLD_PERCENT, 0},
      {"MemoryManagerThresholdPercent=101", DSI_DRIVER_MEMORY_THRESHOLD_PERCENT, 80},
      {"MemoryManagerSwapDiskLimit=5", DSI_DRIVER_SWAP_DISK_LIMIT, 5},
      {"MemoryManagerSwapDiskLimit=5GB", DSI_DRIVER_SWAP_DISK_LIMIT, 0},
      {"EncryptSwapFile=1", DSI_DRIVER_SWAP_FILE_ENCRYPTION, 1},
      {"EncryptSwapFile=true", DSI_DRIVER_SWAP_FILE_ENCRYPTION, 0},
  };
  for (const auto& [setting, property, expected] : cases) {
    // The settings are passed in when the library starts, so it must start anew for each case.
    const StartedLibrary library(setting);
    EXPECT_EQ(GetCurrentDriver()->GetProperty(property).GetIntegerValue(), expected) << setting;
  }
}

TEST_F(Properties, ResetRestoresConnectionDefaults) {
  EXPECT_EQ(GetText(DSI_CONN_DBMS_NAME), u"TEXT");
  EXPECT_EQ(GetText(DSI_CONN_COLLATION_SEQ), u"UTF-16LE_BINARY");
  EXPECT_EQ(GetText(DSI_CONN_DRIVER_VER), u"10.01.1120");
  EXPECT_EQ(m_connection.Get(DSI_CONN_MAX_SCHEMA_NAME_LEN), 256);
  m_connection.Set(DSI_CONN_DBMS_NAME, u"Drill");
  // An id of the product's own keeps its value through Reset, unlike the name set above.
  m_connection.SetProperty(1000, AttributeData(kovra_wstring(u"the product's own")));
  EXPECT_TRUE(HasSchemaSupport(m_connection));
  m_connection.Set(DSI_CONN_SCHEMA_USAGE, 0);
  // Set has just accepted the same id and value, but SetProperty refuses this property.
  EXPECT_EQ(GetThrownKey([&] { m_connection.SetProperty(DSI_CONN_SCHEMA_USAGE, Number(0)); }),
            "InvalidOperation HY000");
  EXPECT_FALSE(HasSchemaSupport(m_connection));
  m_connection.Reset();
  EXPECT_EQ(GetText(DSI_CONN_DBMS_NAME), u"TEXT");
  EXPECT_EQ(GetText(DSI_CONN_DRIVER_VER), u"10.01.1120");
  EXPECT_EQ(GetText(1000), u"the product's own");
  EXPECT_TRUE(HasSchemaSupport(m_connection));
}

TEST_F(Properties, RejectedValuesChangeNothing) {
  // The value must be checked before it is stored, as the catalog still reads as empty after the
  // exception.
  EXPECT_EQ(GetThrownKey([&] { m_connection.Set(DSI_CONN_CURRENT_CATALOG, u"nowhere"); }),
            "InvalidCurrentCatalog 3D000");
  EXPECT_EQ(GetText(DSI_CONN_CURRENT_CATALOG), u"");
  EXPECT_EQ(GetThrownKey([&] { m_environment.Set(DSI_ENV_OUTPUT_NTS, 0); }),
            "EnvAttrOutputNtsNotSupported HYC00");
  EXPECT_EQ(m_environment.Get(DSI_ENV_OUTPUT_NTS), 1);
  EXPECT_FALSE(m_connection.IsValueSupported(DSI_CONN_AUTOCOMMIT, AttributeData(2u)));
  EXPECT_TRUE(m_connection.IsValueSupported(DSI_CONN_LOGIN_TIMEOUT, AttributeData(2u)));
}

TEST_F(Properties, StatementValuesAreLimited) {
  // Returns -1 if there is no substitute, which is also the answer for a value that is already
  // supported.
  const auto getClosest = [&](std::uint64_t value) {
    const auto closest = m_statement.GetClosestSupportedValue(DSI_STMT_QUERY_TIMEOUT, Number(value));
    return closest ? static_cast<std::int64_t>(closest->GetUIntNativeValue()) : -1;
  };
  EXPECT_TRUE(m_statement.IsValueSupported(DSI_STMT_QUERY_TIMEOUT, Number(100)));
  // The limits are properties themselves. With 5 to 60, the value 100 is moved to 60 and 0 to 5,
  // while 30 needs no substitute.
  m_statement.SetProperty(DSI_STMT_QUERY_TIMEOUT_MAXIMUM, Number(60));
  m_statement.SetProperty(DSI_STMT_QUERY_TIMEOUT_MINIMUM, Number(5));
  EXPECT_FALSE(m_statement.IsValueSupported(DSI_STMT_QUERY_TIMEOUT, Number(100)));
  EXPECT_TRUE(m_statement.IsValueSupported(DSI_STMT_QUERY_TIMEOUT, Number(30)));
  EXPECT_EQ(getClosest(100), 60);
  EXPECT_EQ(getClosest(30), -1);
  EXPECT_EQ(getClosest(0), 5);
  // With both limits at 60 there is no range left, so 61 is refused without a substitute.
  m_statement.SetProperty(DSI_STMT_QUERY_TIMEOUT_MINIMUM, Number(60));
  EXPECT_FALSE(m_statement.IsValueSupported(DSI_STMT_QUERY_TIMEOUT, Number(61)));
  EXPECT_EQ(getClosest(61), -1);

  EXPECT_FALSE(m_statement.IsValueSupported(DSI_STMT_NOSCAN, Number(2)));
  EXPECT_EQ(m_statement.GetClosestSupportedValue(DSI_STMT_NOSCAN, Number(2)), std::nullopt);
  // An id without limits makes the check itself throw instead of returning false.
  constexpr std::int32_t kUnusedId = 4;
  EXPECT_EQ(GetThrownKey([&] { m_statement.IsValueSupported(kUnusedId, Number(0)); }),
            "DSIStmtPropLimitNotFound HY000");
}

TEST_F(Properties, DataSourceNameAndLocaleFollowTheSettings) {
  EXPECT_EQ(m_connection.GetLocale(), "de-DE");
  m_connection.Connect({{u"dsn", u"Sample"}, {u"Locale", u"fr"}});
  EXPECT_EQ(m_connection.GetDataSourceName(), u"Sample");
  EXPECT_EQ(m_connection.GetLocale(), "fr");
  // Connecting without settings drops the earlier name and locale, and the locale falls back to
  // the library's.
  m_connection.Connect({});
  EXPECT_EQ(m_connection.GetDataSourceName(), u"");
  EXPECT_EQ(m_connection.GetLocale(), "de-DE");
}

TEST_F(Properties, MissingSettingsAreRequested) {
  const DSIConnSettingRequestMap settings = {{u"Empty", u""}, {u"Full", u"x"}};
  DSIConnSettingResponseMap response;
  // The keys differ in case from those in the settings, so this also checks that lookup ignores
  // case. "Full" has a value and must not be requested.
  for (const char16_t* key : {u"EMPTY", u"FULL", u"ABSENT"}) {
    TestConnection::VerifyRequiredSetting(key, settings, response, false);
    // Must not replace the request made by the line above: both entries are still Required, with
    // acceptEmpty false, at the end.
    TestConnection::VerifyOptionalSetting(key, settings, response, true);
  }
  ASSERT_EQ(response.size(), 2u);
  for (const char16_t* key : {u"Empty", u"Absent"}) {
    const DSIConnSetting& setting = response.at(key);
    EXPECT_EQ(setting.kind, DSIConnSetting::Kind::Required);
    EXPECT_EQ(setting.values, std::vector<Support::Variant>{u"?"});
    EXPECT_FALSE(setting.acceptEmpty);
  }
  EXPECT_EQ(TestConnection::GetRequiredSetting(u"full", settings).GetWStringValue(), u"x");
  EXPECT_EQ(GetThrownKey([&] { TestConnection::GetRequiredSetting(u"UID", settings); }),
            "DSIReqSettingNotFound 28000");
}

}  // namespace
}  // namespace Kovra::DSI
