#pragma once

#include "DSI/Client/PropertyTable.h"
#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IConnection.h"
#include "DSI/Core/IEnvironment.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::DSI {

// The base class for a data source's connection. IConnection describes its ownership and thread safety. The
// default properties describe a simple read-only data source; a subclass overrides them with SetProperty
// while it connects. A subclass must implement UpdateConnectionSettings, Connect, Disconnect, CreateStatement
// and DoReset.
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

  // Restores the default of every property that has one, then calls DoReset.
  void Reset() override;

  // These three functions throw. A data source that supports transactions overrides them.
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

  // These helpers for UpdateConnectionSettings add an entry to `response` if the setting is missing. If
  // `acceptEmpty` is true, a key with an empty value counts as supplied.
  static void VerifyOptionalSetting(const Support::kovra_wstring& key,
                                    const DSIConnSettingRequestMap& settings,
                                    DSIConnSettingResponseMap& response, bool acceptEmpty);
  static void VerifyRequiredSetting(const Support::kovra_wstring& key,
                                    const DSIConnSettingRequestMap& settings,
                                    DSIConnSettingResponseMap& response, bool acceptEmpty);
  static void VerifySetting(const Support::kovra_wstring& key, const DSIConnSettingRequestMap& settings,
                            std::vector<Support::Variant> values, DSIConnSettingResponseMap& response,
                            DSIConnSetting::Kind kind, bool acceptEmpty);
  // Returns the value of the setting, or null if it is missing.
  static const Support::Variant* GetOptionalSetting(const Support::kovra_wstring& key,
                                                    const DSIConnSettingRequestMap& settings);
  // Returns the value of the setting. Throws 28000 if it is missing.
  static const Support::Variant& GetRequiredSetting(const Support::kovra_wstring& key,
                                                    const DSIConnSettingRequestMap& settings);

 protected:
  // Resets the state of the subclass. Reset calls it.
  virtual void DoReset() = 0;
  // Returns whether the catalog may become the current one. If not, SetProperty throws 3D000.
  virtual bool IsValidCatalog(const Support::kovra_wstring& /*catalog*/) { return true; }
  ITransactionStateListener* GetTransactionStateListener() const { return m_transactionStateListener; }

  // These functions return the values that SetPromptInformation has stored for the current connection
  // attempt.
  bool IsPromptAllowed() const { return m_isPromptAllowed; }
  void* GetParentWindow() const { return m_parentWindow; }

  // Stores the DSN and the locale from the settings. A subclass calls it at the start of Connect.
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

// Returns whether the data source supports schemas, according to SQL_SCHEMA_TERM and SQL_SCHEMA_USAGE.
bool HasSchemaSupport(const IConnection& connection);

}  // namespace Kovra::DSI
