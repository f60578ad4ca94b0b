#pragma once

#include <array>
#include <map>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "DSI/Client/DSIConnection.h"

namespace Kovra::DriverSupport {

// Describes a connection setting that every product supports.
struct DSCommonSetting {
  const char16_t* key;
  // These two members are set only for settings that limit the length of an identifier.
  const char* name = nullptr;      // The kind of identifier, such as "table", for the log.
  DSI::UInt16Property property{};  // The connection property that reports the limit.
};

// Controls where DSCommonConnection::ReadSetting looks for a setting.
struct DSConnectionSettingProperties {
  // The alternative keys of each setting. They are tried in order if the setting's own key is missing.
  std::map<Support::kovra_wstring, std::vector<Support::kovra_wstring>, DSI::SettingKeyLess> aliases;
  // If true, the driver-wide settings are searched too. The product setting UseDriverWideConfigurations=1 has
  // the same effect.
  bool useDriverWideConfigurations = false;
  // If true and the driver-wide settings are searched, they take precedence over the connection's settings.
  bool driverWideFirst = false;
};

// The base class of a product's connection. It handles the settings that all products share:
// IgnoreTransactions, and the maximum identifier lengths that SQLGetInfo reports (MaxCatalogNameLen and
// others). DSI::IConnection describes its ownership and thread safety.
class DSCommonConnection : public DSI::DSIConnection {
 public:
  using DSIConnection::DSIConnection;

  static std::span<const DSCommonSetting> GetCommonSettings();

  void Connect(const DSI::DSIConnSettingRequestMap& settings) final;
  void UpdateConnectionSettings(const DSI::DSIConnSettingRequestMap& settings,
                                DSI::DSIConnSettingResponseMap& response) final;
  // Returns whether IgnoreTransactions is set. An application may then turn off autocommit, which has no
  // effect.
  bool IsIgnoringTransactions() const { return m_ignoreTransactions; }

 protected:
  virtual DSConnectionSettingProperties GetConnectionSettingProperties(
      const DSI::DSIConnSettingRequestMap& /*settings*/) {
    return {};
  }
  // Returns the value of a setting from the sources that `properties` selects, or nullopt if it isn't set. An
  // empty value counts as set.
  std::optional<Support::kovra_wstring> ReadSetting(const Support::kovra_wstring& key,
                                                    const DSI::DSIConnSettingRequestMap& settings,
                                                    const DSConnectionSettingProperties& properties);

  // The product implements these functions. Connect, UpdateConnectionSettings and DoReset call them.
  virtual void HandleConnect(const DSI::DSIConnSettingRequestMap& settings) = 0;
  virtual void HandleUpdateConnectionSettings(const DSI::DSIConnSettingRequestMap& settings,
                                              DSI::DSIConnSettingResponseMap& response) = 0;
  virtual void HandleDoReset() = 0;

 private:
  void DoReset() final;
  std::optional<std::uint16_t> ParseMaxNameLen(const DSCommonSetting& setting,
                                               const Support::kovra_wstring& text);
  void SetIdentiferMaxNameLenProperies();

  std::map<DSI::UInt16Property, std::uint16_t> m_maxNameLens;
  bool m_ignoreTransactions = false;
};

}  // namespace Kovra::DriverSupport
