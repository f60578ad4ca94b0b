#pragma once

#include <map>
#include <optional>
#include <vector>

#include "DSI/DSIConnSetting.h"
#include "Support/ILogger.h"

namespace Kovra::DriverSupport {

// Where a connection looks for a setting besides its connection string and DSN.
struct DSConnectionSettingProperties {
  // Other keys to try, in order, where a key isn't found.
  std::map<Support::kovra_wstring, std::vector<Support::kovra_wstring>> aliases;
  // Settings that hold for every connection, from the driver's ini file and registry key. The product setting
  // "UseDriverWideConfigurations" switches them on, too.
  bool useDriverWideConfigurations = false;
  bool driverWideFirst = false;
};

namespace DSConnectionUtils {

// An empty text counts as found.
std::optional<Support::kovra_wstring> ReadSetting(const Support::kovra_wstring& key,
                                                  const DSI::DSIConnSettingRequestMap& settings,
                                                  Support::ILogger& log,
                                                  const DSConnectionSettingProperties& properties);
// Only "1" and "true" mean yes.
std::optional<bool> ReadBooleanSetting(const Support::kovra_wstring& key,
                                       const DSI::DSIConnSettingRequestMap& settings, Support::ILogger& log,
                                       const DSConnectionSettingProperties& properties);

}  // namespace DSConnectionUtils

}  // namespace Kovra::DriverSupport
