#include <gtest/gtest.h>

#include <fstream>
#include <regex>
#include <sstream>

#include "DriverSupport/Core/DSCommonConnection.h"
#include "Halvo/Core/HVConnectionSettings.h"
#include "Product.h"

namespace Kovra::Halvo {
namespace {

std::string ToText(const std::string& value) { return value; }
std::string ToText(std::integral auto value) { return std::to_string(value); }
std::string ToText(std::optional<bool> value) { return ToText(value.value_or(false)); }

// Returns the value that the driver uses if the setting is missing.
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

// Returns the part of SETTINGS.md from a heading to the next heading of the same level.
std::string ReadSection(const std::string& heading) {
  std::ostringstream file;
  file << std::ifstream(PROJECT_FOLDER "/SETTINGS.md").rdbuf();
  const std::string document = file.str();
  const std::size_t begin = document.find("\n## " + heading);
  return document.substr(begin, document.find("\n## ", begin + 1) - begin);
}

std::string Quote(const Support::kovra_wstring& key) { return '`' + key.GetAsUtf8() + '`'; }

// Returns the column "Default" of a setting's row. A missing row fails the test.
std::string FindDocumentedDefault(const std::string& section, const char16_t* key) {
  std::smatch row;
  EXPECT_TRUE(std::regex_search(section, row, std::regex("\n\\| " + Quote(key) + " \\| ([^|]*?) ?\\|")))
      << "SETTINGS.md has no row for " << Quote(key) << " in the right section.";
  return row[1];
}

TEST(Settings, AreDescribedForUsers) {
  const Product product;
  const std::string connection = ReadSection("Connection settings");
  const std::pair<std::span<const HVSetting>, std::string> tables[] = {
      {GetConnectionSettings(), connection}, {GetAdvancedProperties(), ReadSection("Advanced properties")}};
  for (const auto& [settings, section] : tables) {
    for (const HVSetting& setting : settings) {
      SCOPED_TRACE(Quote(setting.key));
      // A default that isn't a fixed value is described in words, such as "from the server".
      const std::string documented = FindDocumentedDefault(section, setting.key),
                        actual = GetDefault(setting);
      if (documented.empty() || documented.starts_with('`')) {
        EXPECT_EQ(documented, actual.empty() ? "" : '`' + actual + '`');
      }
      for (const char16_t* alias : {setting.overridingKey, setting.legacyKey})
        EXPECT_TRUE(!alias || section.find(Quote(alias)) != std::string::npos) << "An alias is missing.";
    }
  }
  for (const auto& setting : DriverSupport::DSCommonConnection::GetCommonSettings())
    FindDocumentedDefault(connection, setting.key);
}

}  // namespace
}  // namespace Kovra::Halvo
