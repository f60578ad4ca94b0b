#include "DriverSupport/GeneralUtils/DSConnectionUtils.h"

#include <utility>

#include "DriverSupport/Product/DSProductHelper.h"

namespace Kovra::DriverSupport::DSConnectionUtils {
namespace {

using Support::kovra_wstring;

// One of the two places where settings stand.
class Source {
 public:
  // Without settings: the driver-wide ones.
  Source(const DSI::DSIConnSettingRequestMap* settings, const DSConnectionSettingProperties& properties,
         Support::ILogger& log)
      : m_settings(settings), m_properties(properties), m_log(log) {}

  const char* GetName() const { return m_settings ? "connection string/DSN" : "driver-wide configurations"; }

  std::optional<kovra_wstring> Read(const kovra_wstring& key) const {
    Log("Reading %s from %s.", key);
    if (std::optional<kovra_wstring> value = Find(key)) return value;
    Log("%s not available from %s.", key);
    const auto aliases = m_properties.aliases.find(key);
    if (aliases == m_properties.aliases.end()) return std::nullopt;
    for (const kovra_wstring& alias : aliases->second) {
      Log("Attempting to read alias %s from %s.", alias);
      if (std::optional<kovra_wstring> value = Find(alias)) return value;
    }
    return std::nullopt;
  }

 private:
  std::optional<kovra_wstring> Find(const kovra_wstring& key) const {
    if (!m_settings) return DSProductHelper::GetDriverWideSetting(key);
    const auto found = m_settings->find(key);
    return found != m_settings->end() ? std::optional(found->second.GetWStringValue()) : std::nullopt;
  }

  void Log(const char* format, const kovra_wstring& key) const {
    if (!m_log.IsOn(Support::LogLevel::Debug)) return;
    m_log.Log(Support::LogLevel::Debug, "Kovra::DriverSupport", "DSConnectionUtils", "ReadSetting", format,
              key.GetAsUtf8().c_str(), GetName());
  }

  const DSI::DSIConnSettingRequestMap* m_settings;
  const DSConnectionSettingProperties& m_properties;
  Support::ILogger& m_log;
};

}  // namespace

std::optional<kovra_wstring> ReadSetting(const kovra_wstring& key,
                                         const DSI::DSIConnSettingRequestMap& settings, Support::ILogger& log,
                                         const DSConnectionSettingProperties& properties) {
  const Source connection(&settings, properties, log);
  const Source driverWide(nullptr, properties, log);
  if (!properties.useDriverWideConfigurations &&
      DSProductHelper::GetProductSetting("UseDriverWideConfigurations") != "1") {
    return connection.Read(key);
  }
  const auto [first, second] =
      properties.driverWideFirst ? std::pair(&driverWide, &connection) : std::pair(&connection, &driverWide);
  std::optional<kovra_wstring> value = first->Read(key);
  return value ? value : second->Read(key);
}

std::optional<bool> ReadBooleanSetting(const kovra_wstring& key,
                                       const DSI::DSIConnSettingRequestMap& settings, Support::ILogger& log,
                                       const DSConnectionSettingProperties& properties) {
  const std::optional<kovra_wstring> value = ReadSetting(key, settings, log, properties);
  if (!value) return std::nullopt;
  return value->IsEqual(u"1", false) || value->IsEqual(u"true", false);
}

}  // namespace Kovra::DriverSupport::DSConnectionUtils
