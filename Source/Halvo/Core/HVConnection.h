#pragma once

#include <atomic>

#include "DriverSupport/Core/DSCommonConnection.h"
#include "Halvo/API/HalvoClient.h"
#include "Halvo/Core/HVSqlConverterFactory.h"

namespace Kovra::Halvo {

// A connection to a Drill server. It owns the settings and the HalvoClient that its statements use. The ODBC
// connection handle owns it and serializes connecting and disconnecting.
class HVConnection : public DriverSupport::DSCommonConnection {
 public:
  explicit HVConnection(DSI::IEnvironment& environment);

  Support::ILogger& GetDriverLog() override { return *m_log; }
  std::unique_ptr<DSI::IStatement> CreateStatement() override;
  void Disconnect() override;
  // Returns a property. DSI_CONN_CONNECTION_DEAD reflects the current state of the client library's
  // connection.
  Support::AttributeData GetProperty(std::int32_t id) const override;
  // Applies the ConvertToCast and RemoveQryCatalog settings to a statement.
  Support::kovra_wstring ToNativeSQL(const Support::kovra_wstring& sql, DSI::IStatement* statement,
                                     std::stop_token stop) override;
  const Support::TypeFactoryProvider& GetTypeFactoryProvider() const override;
  // Returns whether a setting's value must be hidden in logs.
  bool IsSensitiveSettingKey(const Support::kovra_wstring& key) const override;

  void AddDataSourceEntries(DSI::DSIConnSettingRequestMap& settings,
                            DSI::DSIConnSettingRequestMap& entries) const override;
  // Shows the setup window with all settings. Returns false if the user cancels, and throws IM008 if no
  // window can be shown.
  bool PromptDialog(const DSI::DSIConnSettingResponseMap& response, DSI::DSIConnSettingRequestMap& settings,
                    void* parentWindow, bool onlyRequired) override;

  // Drill has no transactions, so these functions do nothing.
  void BeginTransaction() override {}
  void Commit() override {}
  void Rollback() override {}

  const HVConnectionSettings& GetSettings() const { return m_settings; }

 protected:
  void HandleConnect(const DSI::DSIConnSettingRequestMap& request) override;
  void HandleUpdateConnectionSettings(const DSI::DSIConnSettingRequestMap& request,
                                      DSI::DSIConnSettingResponseMap& response) override;
  void HandleDoReset() override;

 private:
  void CheckEncryption() const;
  void CheckDisplayTimezone();
  template <class... Arguments>
  void Log(const char* function, const char* format, const Arguments&... arguments) const;

  const std::unique_ptr<Support::ILogger> m_log;
  const HVTypeFactoryProvider m_customTypes;
  HVConnectionSettings m_settings;
  // A copy of UseCustomSqlToCConverter. It is atomic because descriptors may read it during a connect.
  std::atomic<bool> m_usesCustomTypes = false;
  std::unique_ptr<HalvoClient> m_client;  // null while disconnected
};

}  // namespace Kovra::Halvo
