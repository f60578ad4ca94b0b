#include "DriverSupport/Product/DSProductHelper.h"

#include <expat.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "Support/PlatformAbstraction/ConfigurationReader.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/StringUtils.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DriverSupport {
namespace {

namespace StringUtils = Support::StringUtils;
using Settings = std::map<std::string, std::string>;

// The settings before the first fault, if the document has one.
class DefinitionParser {
 public:
  static Settings Parse(const std::string& document) {
    DefinitionParser self;
    const std::unique_ptr<std::remove_pointer_t<XML_Parser>, void (*)(XML_Parser)> parser(
        XML_ParserCreate(nullptr), XML_ParserFree);
    if (!parser) throw std::bad_alloc();
    XML_SetUserData(parser.get(), &self);
    XML_SetElementHandler(parser.get(), StartElement, EndElement);
    XML_SetCharacterDataHandler(parser.get(), AddText);
    XML_Parse(parser.get(), document.data(), static_cast<int>(document.size()), true);
    return std::move(self.m_settings);
  }

 private:
  static void StartElement(void* self, const char* name, const char**) {
    static_cast<DefinitionParser*>(self)->m_key = name;
    static_cast<DefinitionParser*>(self)->m_value.clear();
  }
  static void AddText(void* self, const char* text, int length) {
    static_cast<DefinitionParser*>(self)->m_value.append(text, static_cast<std::size_t>(length));
  }
  static void EndElement(void* self, const char*) {
    auto& [settings, key, value] = *static_cast<DefinitionParser*>(self);
    if (key.empty()) return;  // the end of an element with children
    StringUtils::TrimLeft(value);
    StringUtils::TrimRight(value);
    settings[std::exchange(key, {})] = value;
  }

  Settings m_settings;
  std::string m_key, m_value;
};

struct Product {
  std::mutex lock;  // guards everything below
  ProductInfo info;
  // Read when the first is needed, then kept.
  std::optional<Settings> settings;
  std::optional<Support::SettingMap> driverWideSettings;

  static Product& Get() {
    static Support::NeverDestroyed<Product> product;
    return *product;
  }
};

std::string Lower(std::string text) {
  std::ranges::transform(text, text.begin(),
                         [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; });
  return text;
}

// "Kovra" with "Kovra Halvo ODBC Driver" gives "kovra.halvoodbc.ini".
std::string GetIniFileName(const std::string& vendor, const std::string& driver) {
  std::string name = '.' + Lower(driver) + ".ini";
  for (const std::string& word : {Lower(vendor), std::string("driver")})
    StringUtils::ReplaceAll(name, word, "");
  name = Lower(vendor) + name;
  std::erase(name, ' ');
  return name;
}

ProductInfo GetProductInfo() {
  Product& product = Product::Get();
  const std::lock_guard lock(product.lock);
  return product.info;
}

std::string GetSanitizedDriverName() {
  std::string name = Lower(DSProductHelper::GetDriverName());
  std::erase_if(name, [](char c) { return std::strchr("#%&{}\\<>*?/$!'\":@+`|= \v\n\t\r\f", c) != nullptr; });
  return name;
}

}  // namespace

namespace DSProductHelper {

void SetProductInfo(ProductInfo info) {
  {
    Product& product = Product::Get();
    const std::lock_guard lock(product.lock);
    if (info.definitionFile != product.info.definitionFile) product.settings.reset();
    product.driverWideSettings.reset();
    product.info = std::move(info);
  }
  Support::KovraSettingReader::SetRegistryKeyPath(GetVendorDriverPath());
  Support::KovraSettingReader::SetIniFileName(GetIniFileName(GetVendorName(), GetDriverName()));
}

std::string GetProductSetting(const std::string& key) {
  Product& product = Product::Get();
  const std::lock_guard lock(product.lock);
  if (!product.settings) {
    const std::string& name = product.info.definitionFile;
    std::ifstream file(
        Support::Platform::IsRelativePath(name) ? Support::Platform::GetModuleFolder() + name : name,
        std::ios::binary);
    product.settings = DefinitionParser::Parse({std::istreambuf_iterator(file), {}});
  }
  const auto found = product.settings->find(key);
  return found != product.settings->end() ? found->second : std::string();
}

std::string GetProductSetting(const std::string& key, const std::string& otherwise) {
  const std::string value = GetProductSetting(key);
  return value.empty() ? otherwise : value;
}

std::string GetVendorName() { return GetProductSetting("vendor-name", GetProductInfo().vendorName); }
std::string GetDriverName() { return GetProductSetting("driver-name", GetProductInfo().driverName); }
std::string GetDriverVersion() { return GetProductSetting("version-number", GetProductInfo().version); }
std::string GetVendorDriverPath() { return GetVendorName() + '\\' + GetDriverName(); }
std::string GetDriverRegistryKey() { return "SOFTWARE\\" + GetVendorDriverPath() + "\\Driver"; }

std::optional<Support::kovra_wstring> GetDriverWideSetting(const Support::kovra_wstring& key) {
  const std::string registryKey = GetDriverRegistryKey();
  Product& product = Product::Get();
  const std::lock_guard lock(product.lock);
  if (!product.driverWideSettings) {
    Support::SettingMap settings;
    Support::RegistryConfigurationReader::LoadConfiguration(settings, Support::RegistryRoot::LocalMachine,
                                                            registryKey);
    Support::IniFileConfigurationReader::LoadConfiguration(
        settings, Support::KovraSettingReader::GetIniFileName(), "Driver");
    product.driverWideSettings = std::move(settings);
  }
  const auto found = product.driverWideSettings->find(key);
  return found != product.driverWideSettings->end() ? std::optional(found->second.GetWStringValue())
                                                    : std::nullopt;
}

bool IsReadOnly() { return GetProductSetting("access-mode") != "rw"; }

bool IsTurkicLocale() {
  const std::string language = Support::Platform::GetDefaultLocaleLanguage();
  return language == "tr" || language == "az";
}

std::string GetDriverLogFileName() {
  return GetProductSetting("driver-log-file-name-prefix", GetSanitizedDriverName()) + ".log";
}

std::string GetConnectionLogFileName(std::uint64_t number) {
  return GetProductSetting("connection-log-file-name-prefix", GetSanitizedDriverName() + "_connection_") +
         std::to_string(number) + ".log";
}

void LogProductInfo(Support::ILogger& log) {
  const auto record = [&](const std::string& line) {
    KOVRA_TRACE(3, "%s", line.c_str());
    log.Log(Support::LogLevel::Debug, "Kovra::DriverSupport", "DSProductHelper", "LogProductInfo", "%s",
            line.c_str());
  };
  record("Vendor name: " + GetVendorName());
  record("Driver name: " + GetDriverName());
  record("Driver version: " + GetDriverVersion());
  record(std::string("Driver is ") + (IsReadOnly() ? "read-only" : "read-write"));
  record(Support::Platform::GetApplicationPath() + " loaded this 64-bit driver");
}

}  // namespace DSProductHelper
}  // namespace Kovra::DriverSupport
