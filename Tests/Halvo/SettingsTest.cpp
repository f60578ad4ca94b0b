#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "DriverSupport/Core/DSCommonConnection.h"
#include "Halvo/Core/HVConnectionSettings.h"
#include "Product.h"

namespace Kovra::Halvo {
namespace {

std::string ToText(const std::string& value) { return value; }
std::string ToText(std::integral auto value) { return std::to_string(value); }
std::string ToText(std::optional<bool> value) { return ToText(value.value_or(false)); }

// Returns the value that a connection really gets when the setting is missing.
std::string GetDefault(const HVSetting& setting) {
  const HVConnectionSettings defaults =
      PreviewConnectionSettings(ParseSettings("AuthenticationType=Kerberos"));
  std::map<std::u16string, std::string> parsedByFunctions = {
      {u"krbSpnConfigurationsRequired", ToText(defaults.isSpnRequired)},
      {u"Catalog", defaults.catalog},
      {u"Min_TLS", DriverSupport::DSSslUtils::TlsVersionToString(defaults.minTls)}};
  return std::visit(
      [&](auto target) {
        if constexpr (std::is_member_pointer_v<decltype(target)>) {
          return ToText(defaults.*target);
        } else {
          return parsedByFunctions[setting.key];
        }
      },
      setting.target);
}

template <class Setting>
void Describe(std::span<const Setting> settings, std::string& table) {
  for (const Setting& setting : settings) {
    if (setting.meaning.empty()) continue;
    table += "| `" + Support::kovra_wstring(setting.key).GetAsUtf8() + "` | ";
    if (!setting.byDefault.empty()) {
      table += std::string(setting.byDefault) + " ";
    } else if constexpr (std::is_same_v<Setting, HVSetting>) {
      if (const std::string value = GetDefault(setting); !value.empty()) table += "`" + value + "` ";
    }
    table += "| " + std::string(setting.meaning) + " |\n";
  }
}

// If this fails, put the text that it expects into SETTINGS.md.
TEST(Settings, AreDescribedForUsers) {
  const Product product;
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
