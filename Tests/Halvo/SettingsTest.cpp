#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "DriverSupport/Core/DSCommonConnection.h"
#include "Halvo/Core/HVConnectionSettings.h"

namespace Kovra::Halvo {
namespace {

template <class Settings>
void Describe(const Settings& settings, std::string& table) {
  for (const auto& setting : settings) {
    if (setting.meaning.empty()) continue;
    table += "| `" + Support::kovra_wstring(setting.key).GetAsUtf8() + "` | ";
    if (!setting.byDefault.empty()) table += std::string(setting.byDefault) + " ";
    table += "| " + std::string(setting.meaning) + " |\n";
  }
}

// If this fails, put the text that it expects into SETTINGS.md.
TEST(Settings, AreDescribedForUsers) {
  std::ostringstream document;
  document << std::ifstream(PROJECT_FOLDER "/SETTINGS.md").rdbuf();
  std::string connection, advanced;
  Describe(GetConnectionSettings(), connection);
  Describe(DriverSupport::DSCommonConnection::GetCommonSettings(), connection);
  Describe(GetAdvancedProperties(), advanced);
  EXPECT_NE(document.str().find(connection), std::string::npos) << connection;
  EXPECT_NE(document.str().find(advanced), std::string::npos) << advanced;
}

}  // namespace
}  // namespace Kovra::Halvo
