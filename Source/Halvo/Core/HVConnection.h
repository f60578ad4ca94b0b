#pragma once

#include <atomic>

#include "DriverSupport/Core/DSCommonConnection.h"
#include "Halvo/API/HalvoClient.h"
#include "Halvo/Core/HVSqlConverterFactory.h"

namespace Kovra::Halvo {

// A connection to a Drill server. It owns the settings and the session that its statements use.
class HVConnection : public DriverSupport::DSCommonConnection {
 public:
  explicit HVConnection(DSI::IEnvironment& environment);

  Support::ILogger& GetDriverLog() override { return *m_log; }
  std::unique_ptr<DSI::IStatement> CreateStatement() override;
  void Disconnect() override;
  // Whether the connection is dead, the client library knows best.
  Support::AttributeData GetProperty(std::int32_t id) const override;
  Support::kovra_wstring ToNativeSQL(const Support::kovra_wstring& sql, std::stop_token stop) override;
  const Support::TypeFactoryProvider& GetTypeFactoryProvider() const override;
  // AdvancedProperties may hold anything that a Drill client understands, secrets included.
  bool IsSensitiveSettingKey(const Support::kovra_wstring& key) const override;

  // Shows the window of the setup, with all settings.
  bool PromptDialog(const DSI::DSIConnSettingResponseMap& response, DSI::DSIConnSettingRequestMap& settings,
                    void* parentWindow, bool onlyRequired) override;

  // Every statement commits itself, so there is never anything to do.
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
  void CheckTls();
  void CheckDisplayTimezone();
  template <class... Arguments>
  void Log(const char* format, const Arguments&... arguments) const;

  const std::unique_ptr<Support::ILogger> m_log;
  const HVTypeFactoryProvider m_customTypes;
  HVConnectionSettings m_settings;
  std::atomic<bool> m_usesCustomTypes = false;  // as the settings say; descriptors ask at any time
  std::unique_ptr<HalvoClient> m_client;        // while connected
};

}  // namespace Kovra::Halvo
