#pragma once

#include "DSI/Client/PropertyTable.h"
#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IConnection.h"
#include "DSI/Core/IEnvironment.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::DSI {

// The connection that products derive from. Its properties answer SQLGetInfo as a plain, read-only data
// source would; products correct them with SetProperty while they connect. They add UpdateConnectionSettings,
// Connect, Disconnect, CreateStatement and DoReset.
class DSIConnection : public IConnection {
 public:
  explicit DSIConnection(IEnvironment& environment);

  Support::IMessageSource& GetMessageSource() override { return m_environment.GetMessageSource(); }
  IEnvironment& GetEnvironment() override { return m_environment; }
  Support::ILogger& GetDriverLog() override { return m_environment.GetLog(); }

  bool PromptDialog(const DSIConnSettingResponseMap& response, DSIConnSettingRequestMap& settings,
                    void* parentWindow, bool onlyRequired) override;
  void SetPromptInformation(bool isPromptAllowed, void* parentWindow) override {
    m_isPromptAllowed = isPromptAllowed;
    m_parentWindow = parentWindow;
  }
  bool IsSensitiveSettingKey(const Support::kovra_wstring& key) const override;
  bool IsUserCredentialKey(const Support::kovra_wstring& key) const override;
  Support::kovra_wstring GetDataSourceName() const override { return m_dataSourceName; }
  std::string GetLocale() const override { return m_locale; }

  const Support::TypeFactoryProvider& GetTypeFactoryProvider() const override { return m_types; }

  // Puts every property back to its default, then calls DoReset.
  void Reset() override;

  // Without transactions, all three are errors.
  void BeginTransaction() override;
  void Commit() override;
  void Rollback() override;
  void SetTransactionStateListener(ITransactionStateListener* listener) override {
    m_transactionStateListener = listener;
  }

  Support::AttributeData GetProperty(std::int32_t id) const override { return m_properties.Get(id); }
  void SetProperty(std::int32_t id, Support::AttributeData value) override;
  void RestoreDefault(std::int32_t id) { m_properties.RestoreDefault(id); }
  bool IsValueSupported(std::int32_t id, const Support::AttributeData& value) const override;

  // For UpdateConnectionSettings: each adds an entry to the response if the setting is missing. With
  // `acceptEmpty` a key without a value counts as supplied.
  static void VerifyOptionalSetting(const Support::kovra_wstring& key,
                                    const DSIConnSettingRequestMap& settings,
                                    DSIConnSettingResponseMap& response, bool acceptEmpty);
  static void VerifyRequiredSetting(const Support::kovra_wstring& key,
                                    const DSIConnSettingRequestMap& settings,
                                    DSIConnSettingResponseMap& response, bool acceptEmpty);
  static void VerifySetting(const Support::kovra_wstring& key, const DSIConnSettingRequestMap& settings,
                            std::vector<Support::Variant> values, DSIConnSettingResponseMap& response,
                            DSIConnSetting::Kind kind, bool acceptEmpty);
  // For Connect: the value, or null if the setting is missing; the required one throws 28000 instead.
  static const Support::Variant* GetOptionalSetting(const Support::kovra_wstring& key,
                                                    const DSIConnSettingRequestMap& settings);
  static const Support::Variant& GetRequiredSetting(const Support::kovra_wstring& key,
                                                    const DSIConnSettingRequestMap& settings);

 protected:
  // The product's part of Reset.
  virtual void DoReset() = 0;
  // Asked before the application changes the current catalog.
  virtual bool IsValidCatalog(const Support::kovra_wstring& /*catalog*/) { return true; }
  ITransactionStateListener* GetTransactionStateListener() const { return m_transactionStateListener; }

  // For the attempt to connect that runs.
  bool IsPromptAllowed() const { return m_isPromptAllowed; }
  void* GetParentWindow() const { return m_parentWindow; }

  // For Connect to begin with: keeps the DSN and the locale that the settings name.
  void RememberSettings(const DSIConnSettingRequestMap& settings);

 private:
  void CopyDriverProperties();

  IEnvironment& m_environment;
  PropertyTable m_properties;
  Support::TypeFactoryProvider m_types;
  ITransactionStateListener* m_transactionStateListener = nullptr;
  Support::kovra_wstring m_dataSourceName = u"";
  bool m_isPromptAllowed = false;
  void* m_parentWindow = nullptr;
  std::string m_locale;
};

// By its properties.
bool HasSchemaSupport(const IConnection& connection);

}  // namespace Kovra::DSI
