#include <gmock/gmock.h>

#include "DSI/TestDataSource.h"
#include "DriverSupport/Core/DSCommonConnection.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "TemporaryFolder.h"

namespace Kovra::DriverSupport {
namespace {

// The connection of a product that has two aliases for MaxTableNameLen.
class Connection : public DSCommonConnection {
 public:
  using DSCommonConnection::DSCommonConnection;
  using DSCommonConnection::ReadSetting;

  void Disconnect() override {}
  std::unique_ptr<DSI::IStatement> CreateStatement() override { return nullptr; }

  DSConnectionSettingProperties m_properties{
      .aliases = {{u"MaxTableNameLen", {u"TableLen", u"OldTableLen"}}}};

 protected:
  DSConnectionSettingProperties GetConnectionSettingProperties(
      const DSI::DSIConnSettingRequestMap&) override {
    return m_properties;
  }
  void HandleConnect(const DSI::DSIConnSettingRequestMap&) override {}
  void HandleUpdateConnectionSettings(const DSI::DSIConnSettingRequestMap&,
                                      DSI::DSIConnSettingResponseMap&) override {}
  void HandleDoReset() override {}
};

TEST(CommonConnection, SearchesAliasesAndDriverWideSettingsInOrder) {
  const TemporaryFolder folder;
  const DSI::StartedLibrary library("LogLevel=5\nLogPath=" + folder.GetPath(""));
  DSProductHelper::SetProductInfo({folder.Write("x.did", "<product/>"), "Kovra", "Driver", "1"});
  Support::KovraSettingReader::SetIniFileName(
      folder.Write("x.ini", "[Driver]\nOldTableLen=30\nMaxColumnNameLen=40\n"));
  constexpr bool kConnectionOnly = false, kDriverWideToo = true;
  constexpr bool kConnectionFirst = false, kDriverWideFirst = true;
  const struct {
    bool isDriverWide, isDriverWideFirst;
    DSI::DSIConnSettingRequestMap settings;
    std::uint16_t expected;
  } cases[] = {
      {kConnectionOnly, kConnectionFirst, {}, 0},
      {kConnectionOnly, kDriverWideFirst, {}, 0},
      {kConnectionOnly, kConnectionFirst, {{u"oldtablelen", u"10"}}, 10},
      {kConnectionOnly, kConnectionFirst, {{u"OldTableLen", u"10"}, {u"TableLen", u"11"}}, 11},
      {kConnectionOnly, kConnectionFirst, {{u"TableLen", u"11"}, {u"MaxTableNameLen", u"12"}}, 12},
      {kDriverWideToo, kConnectionFirst, {}, 30},
      {kDriverWideToo, kConnectionFirst, {{u"TableLen", u"11"}}, 11},
      {kDriverWideToo, kDriverWideFirst, {{u"MaxTableNameLen", u"12"}}, 30},
  };
  const auto environment = DSI::GetCurrentDriver()->CreateEnvironment();
  for (const auto& [isDriverWide, isDriverWideFirst, settings, expected] : cases) {
    Connection connection(*environment);
    connection.m_properties.useDriverWideConfigurations = isDriverWide;
    connection.m_properties.driverWideFirst = isDriverWideFirst;
    connection.Connect(settings);
    EXPECT_EQ(connection.Get(DSI::DSI_CONN_MAX_TABLE_NAME_LEN), expected);
  }
  EXPECT_THAT(folder.Read("driver.log"),
              testing::HasSubstr(
                  "Successfully read alias OldTableLen of MaxTableNameLen from driver-wide configurations."));
}

}  // namespace
}  // namespace Kovra::DriverSupport
