#include "DriverSupport/Product/DSProductHelper.h"

#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>

#include "DSI/Client/DSIFileLogger.h"
#include "DSI/Client/EtwLogger.h"
#include "Support/PlatformAbstraction/ConfigurationReader.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/StringUtils.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/Tools/Trace.h"
#include "Support/Tools/XmlReader.h"

namespace Kovra::DriverSupport {
namespace {

namespace StringUtils = Support::StringUtils;
using Settings = std::map<std::string, std::string>;

// Collects the settings of a product definition.
class DefinitionReader : public Support::XmlReader {
 public:
  // Returns the document's settings. If the XML is malformed, returns those that precede the error.
  static Settings Read(const std::string& document) {
    DefinitionReader reader;
    try {
      reader.XmlReader::Read(document);
    } catch (const std::exception& exception) {
      KOVRA_TRACE(1, "The product definition is malformed: %s", exception.what());
    }
    return std::move(reader.m_settings);
  }

 private:
  void StartElement(const std::string& name, const char**) override {
    m_key = name;
    m_value.clear();
  }
  void AddText(std::string_view text) override { m_value += text; }
  void EndElement() override {
    if (m_key.empty()) return;  // An element with children is not a setting.
    m_settings[std::exchange(m_key, {})] = StringUtils::Trim(m_value);
  }

  Settings m_settings;
  std::string m_key, m_value;
};

// The process-wide state of DSProductHelper.
struct Product {
  std::mutex lock;  // Guards the members below.
  ProductInfo info;
  // Both maps are loaded on first use and then cached.
  std::optional<Settings> settings;
  std::optional<Support::SettingMap> driverWideSettings;

  static Product& Get() {
    static Support::NeverDestroyed<Product> product;
    return *product;
  }
};

ProductInfo GetProductInfo() {
  Product& product = Product::Get();
  const std::lock_guard lock(product.lock);
  return product.info;
}

// Returns the driver name in lowercase, without the characters that are unsuitable for a file name.
std::string GetSanitizedDriverName() {
  std::string name = StringUtils::ToLower(DSProductHelper::GetDriverName());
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
}

std::string GetProductSetting(const std::string& key) {
  Product& product = Product::Get();
  const std::lock_guard lock(product.lock);
  if (!product.settings) {
    const std::string& name = product.info.definitionFile;
    std::ifstream file(
        Support::Platform::IsRelativePath(name) ? Support::Platform::GetModuleFolder() + name : name,
        std::ios::binary);
    product.settings = DefinitionReader::Read(std::string(std::istreambuf_iterator(file), {}));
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

std::string GetDriverLogFileName() {
  return GetProductSetting("driver-log-file-name-prefix", GetSanitizedDriverName()) + ".log";
}

std::string GetConnectionLogFileName(std::uint64_t number) {
  return GetProductSetting("connection-log-file-name-prefix", GetSanitizedDriverName() + "_connection_") +
         std::to_string(number) + ".log";
}

std::unique_ptr<Support::ILogger> CreateLogger(const std::string& fileName) {
  if (Support::KovraSettingReader::GetLogType() == "ETW") return std::make_unique<DSI::EtwLogger>();
  return std::make_unique<DSI::DSIFileLogger>(DSI::GetLogFileNamePrefix() + fileName);
}

void SetLoggerActivityId(const std::string& activityId, Support::ILogger& log) {
  if (auto* events = dynamic_cast<DSI::EtwLogger*>(&log)) events->SetActivityId(activityId);
}

void LogProductInfo(Support::ILogger& log) {
  const auto record = [&](const std::string& line) {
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
