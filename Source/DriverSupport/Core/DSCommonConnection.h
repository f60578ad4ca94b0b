#pragma once

#include <array>
#include <map>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "DSI/Client/DSIConnection.h"

namespace Kovra::DriverSupport {

// A setting that every product has.
struct DSCommonSetting {
  const char16_t* key;
  std::string_view byDefault, meaning;  // for SETTINGS.md
  const char* name = nullptr;           // of what it limits the length, if it does
  DSI::UInt16Property property{};       // that limit
};

// Where such settings are looked for.
struct DSConnectionSettingProperties {
  // Other names, which are tried in this order where the setting itself is missing.
  std::map<Support::kovra_wstring, std::vector<Support::kovra_wstring>, DSI::SettingKeyLess> aliases;
  // Also among the settings of the whole driver, as if the product setting of that name were 1.
  bool useDriverWideConfigurations = false;
  bool driverWideFirst = false;  // these count before those of the connection
};

// The connection that products derive from. It takes care of the settings that every product has: the longest
// names that the application shall expect (MaxCatalogNameLen, ...), and IgnoreTransactions.
class DSCommonConnection : public DSI::DSIConnection {
 public:
  using DSIConnection::DSIConnection;

  static std::span<const DSCommonSetting> GetCommonSettings();

  void Connect(const DSI::DSIConnSettingRequestMap& settings) final;
  void UpdateConnectionSettings(const DSI::DSIConnSettingRequestMap& settings,
                                DSI::DSIConnSettingResponseMap& response) final;
  // For applications that insist on transactions: they may switch auto-commit off, which changes nothing.
  bool IsIgnoringTransactions() const { return m_ignoreTransactions; }

 protected:
  virtual DSConnectionSettingProperties GetConnectionSettingProperties(
      const DSI::DSIConnSettingRequestMap& /*settings*/) {
    return {};
  }
  // Looks there. Nothing if it isn't set; a value that is empty is set.
  std::optional<Support::kovra_wstring> ReadSetting(const Support::kovra_wstring& key,
                                                    const DSI::DSIConnSettingRequestMap& settings,
                                                    const DSConnectionSettingProperties& properties);

  // The product's part of each.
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
