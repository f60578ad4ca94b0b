#pragma once

#include <array>
#include <optional>

#include "DSI/Client/DSIConnection.h"

namespace Kovra::DriverSupport {

// The connection that products derive from. It takes care of the settings that every product has: the longest
// names that the application shall expect (MaxCatalogNameLen, ...), and IgnoreTransactions. If the product
// setting "UseDriverWideConfigurations" is 1 they may also stand among the settings of the whole driver.
class DSCommonConnection : public DSI::DSIConnection {
 public:
  using DSIConnection::DSIConnection;

  void Connect(const DSI::DSIConnSettingRequestMap& settings) final;
  void UpdateConnectionSettings(const DSI::DSIConnSettingRequestMap& settings,
                                DSI::DSIConnSettingResponseMap& response) final;
  // For applications that insist on transactions: they may switch auto-commit off, which changes nothing.
  bool IsIgnoringTransactions() const { return m_ignoreTransactions; }

 protected:
  // The product's part of each.
  virtual void HandleConnect(const DSI::DSIConnSettingRequestMap& settings) = 0;
  virtual void HandleUpdateConnectionSettings(const DSI::DSIConnSettingRequestMap& settings,
                                              DSI::DSIConnSettingResponseMap& response) = 0;
  virtual void HandleDoReset() = 0;

 private:
  void DoReset() final;
  std::optional<Support::kovra_wstring> ReadSetting(const char16_t* key,
                                                    const DSI::DSIConnSettingRequestMap& settings);
  void ReadMaxNameLen(std::size_t index, const DSI::DSIConnSettingRequestMap& settings);
  void SetIdentiferMaxNameLenProperies();

  std::array<std::optional<std::uint16_t>, 4> m_maxNameLens;
  bool m_ignoreTransactions = false;
};

}  // namespace Kovra::DriverSupport
