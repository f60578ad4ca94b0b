#include <gtest/gtest.h>

#include "DSI/Client/EtwLogger.h"
#include "DriverSupport/GeneralUtils/DSSslUtils.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Support/Exceptions/ErrorException.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "TemporaryFolder.h"

namespace Kovra::DriverSupport {
namespace {

using namespace DSProductHelper;

class ProductTest : public testing::Test {
 protected:
  // Registers a product with this definition. Each call uses a new file name, because definitions are cached.
  void Define(const std::string& document) {
    const std::string file = "product" + std::to_string(++m_count) + ".did";
    SetProductInfo({m_folder.Write(file, document), "Kovra", "Kovra Halvo ODBC Driver", "1.2"});
  }
  ~ProductTest() override { Support::KovraSettingReader::Reset(); }

  const TemporaryFolder m_folder;

 private:
  int m_count = 0;
};

TEST_F(ProductTest, DefinitionOverridesTheProductInfo) {
  Define("");
  EXPECT_EQ(GetVendorName() + '|' + GetDriverName() + '|' + GetDriverVersion(),
            "Kovra|Kovra Halvo ODBC Driver|1.2");
  EXPECT_EQ(GetDriverRegistryKey(), "SOFTWARE\\Kovra\\Kovra Halvo ODBC Driver\\Driver");
  EXPECT_EQ(GetDriverLogFileName(), "kovrahalvoodbcdriver.log");
  EXPECT_EQ(GetConnectionLogFileName(3), "kovrahalvoodbcdriver_connection_3.log");
  EXPECT_TRUE(IsReadOnly());

  Define(R"(<?xml version="1.0"?>
    <product>
      <vendor-name>  Zoë &amp; Co  </vendor-name>
      <access-mode>RW</access-mode>
      <access-mode kind="x">rw</access-mode>
      <driver-name>   </driver-name>
      <connection-log-file-name-prefix>p</connection-log-file-name-prefix>
      <broken)");
  EXPECT_EQ(GetVendorName(), "Zoë & Co");
  EXPECT_EQ(GetDriverName(), "Kovra Halvo ODBC Driver");
  EXPECT_EQ(GetProductSetting("product"), "");
  EXPECT_FALSE(IsReadOnly());
  EXPECT_EQ(GetConnectionLogFileName(3), "p3.log");
}

TEST_F(ProductTest, ParsesTheMinimumTlsVersion) {
  struct Case {
    std::string text;
    std::optional<TlsVersion> expected;
  };
  for (const Case& row : {Case{" 1.0 ", TlsVersion::Tls10},
                          {"1", TlsVersion::Tls11},
                          {"1.2", TlsVersion::Tls12},
                          {"Unrestricted", TlsVersion::Unrestricted},
                          {"TLS1.2", std::nullopt},
                          {"", std::nullopt}}) {
    EXPECT_EQ(DSSslUtils::ParseTlsVersion(row.text), row.expected) << row.text;
  }

  Define("<allow-ssl2-and-ssl3>1</allow-ssl2-and-ssl3>");
  try {
    DSSslUtils::ThrowTlsVersionError(TlsVersion::Unrestricted, Support::COMPONENT_DRIVER_SUPPORT);
  } catch (const Support::ErrorException& error) {
    EXPECT_EQ(error.GetMessageKey(), u"DSSslConnectionToNonSslServerError");
  }
}

TEST_F(ProductTest, LogTypeEtwIsCaseSensitive) {
  const auto logsEvents = [&](const std::string& type) {
    Support::KovraSettingReader::Reset();
    Define("");
    Support::KovraSettingReader::SetConfigurationSources(
        m_folder.Write("driver.ini", "[Driver]\nLogType=" + type + "\n"), "", "Driver");
    return dynamic_cast<DSI::EtwLogger*>(CreateLogger("x.log").get()) != nullptr;
  };
  EXPECT_TRUE(logsEvents("ETW"));
  EXPECT_FALSE(logsEvents("etw"));
}

TEST_F(ProductTest, LoadsDialogStrings) {
  EXPECT_EQ(LoadStringResource(StringId::ErrorTitle), u"DSN Configuration Error");
  try {
    LoadStringResource(StringId{});
    FAIL();
  } catch (const Support::ErrorException& error) {
    EXPECT_EQ(error.GetMessageKey(), u"DSStringResourceError");
  }
}

}  // namespace
}  // namespace Kovra::DriverSupport
