#include "Halvo/Core/HVConnection.h"

#include <atomic>

#include "DSI/Client/DSIFileLogger.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Halvo/Core/HVStatement.h"

namespace Kovra::Halvo {
namespace {

std::atomic<std::uint64_t> g_connectionCount = 0;

}  // namespace

HVConnection::HVConnection(DSI::IEnvironment& environment)
    : DSCommonConnection(environment),
      m_log(std::make_unique<DSI::DSIFileLogger>(
          DSI::GetLogFileNamePrefix() +
          DriverSupport::DSProductHelper::GetConnectionLogFileName(g_connectionCount++))) {}

std::unique_ptr<DSI::IStatement> HVConnection::CreateStatement() {
  return std::make_unique<HVStatement>(*this, m_settings, *m_client);
}

void HVConnection::Disconnect() { m_client.reset(); }

bool HVConnection::IsSensitiveSettingKey(const Support::kovra_wstring& key) const {
  return DSCommonConnection::IsSensitiveSettingKey(key) || key.IsEqual(u"AdvancedProperties", false);
}

void HVConnection::HandleConnect(const DSI::DSIConnSettingRequestMap& settings) {
  m_settings.host = GetRequiredSetting(u"Host", settings).GetStringValue();
  m_settings.port = GetRequiredSetting(u"Port", settings).GetStringValue();
  m_client = std::make_unique<HalvoClient>(*m_log, m_settings);
}

void HVConnection::HandleUpdateConnectionSettings(const DSI::DSIConnSettingRequestMap& settings,
                                                  DSI::DSIConnSettingResponseMap& response) {
  VerifyRequiredSetting(u"Host", settings, response, true);
  VerifyRequiredSetting(u"Port", settings, response, true);
}

void HVConnection::HandleDoReset() {}

}  // namespace Kovra::Halvo
