#pragma once

#include <cstdlib>
#include <string>
#include <vector>

#include "DSI/Core/IDriver.h"
#include "DSI/Core/SharedSingletonManager.h"
#include "DriverSupport/Product/DSProductHelper.h"
#include "Halvo/Core/HVConnection.h"
#include "TemporaryFolder.h"

namespace Kovra::Halvo {

// Initializes the driver with a temporary home folder. `definition` is the XML content of the product
// definition, and `settings` holds driver-wide settings in INI syntax.
class Product {
 public:
  explicit Product(const std::string& definition = {}, const std::string& settings = {}) {
    std::filesystem::create_directories(m_folder.GetPath(".config/kovra"));
    m_folder.Write(".config/kovra/registry.ini",
                   "[SOFTWARE\\Kovra\\Kovra Halvo ODBC Driver\\Driver]\n"
                   "ErrorMessagesPath=" PROJECT_FOLDER "/Resources/ErrorMessages\n" +
                       settings);
    setenv("HOME", m_folder.GetPath("").c_str(), 1);
    DSI::SharedSingletonManager::Acquire();
    DriverSupport::DSProductHelper::SetProductInfo(
        {m_folder.Write("test.did", "<product>" + definition + "</product>"), "Kovra",
         "Kovra Halvo ODBC Driver", "1"});
  }
  ~Product() { DSI::SharedSingletonManager::Release(); }
  Product(const Product&) = delete;
  Product& operator=(const Product&) = delete;

  std::unique_ptr<DSI::IEnvironment> CreateEnvironment() {
    return DSI::GetCurrentDriver()->CreateEnvironment();
  }

 private:
  TemporaryFolder m_folder;
};

// Parses "Key=value|Key=value".
inline DSI::DSIConnSettingRequestMap ParseSettings(const std::string& text) {
  DSI::DSIConnSettingRequestMap settings;
  std::istringstream rest(text);
  for (std::string setting; std::getline(rest, setting, '|');) {
    const std::size_t equals = setting.find('=');
    settings[setting.substr(0, equals)] = setting.substr(equals + 1);
  }
  return settings;
}

// Connection settings for the embedded databases. kSample is complete; kDirect lacks the authentication type.
inline constexpr char kDirect[] = "ConnectionType=Direct|Host=embedded|Port=1|";
inline constexpr char kSample[] =
    "ConnectionType=Direct|Host=embedded|Port=1|AuthenticationType=No Authentication|";

// A connection that returns its errors and collects its warnings as strings.
class TestConnection : public HVConnection, private DSI::IWarningListener {
 public:
  explicit TestConnection(DSI::IEnvironment& environment) : HVConnection(environment) {
    RegisterWarningListener(this);
  }

  // Connects. Returns an empty string, or the error as "SQLSTATE message".
  std::string TryToConnect(const std::string& settings) {
    m_warnings.clear();
    try {
      Connect(ParseSettings(settings));
      return {};
    } catch (Support::ErrorException& error) {
      return Describe(error);
    }
  }
  const std::string& GetWarnings() const { return m_warnings; }

 private:
  std::string Describe(Support::ErrorException error) {
    return std::string(error.GetSqlState()) + ' ' +
           error.GetMessageText(&GetMessageSource(), "en-US").GetAsUtf8();
  }
  void PostError(const Support::ErrorException& error) override { m_warnings += Describe(error); }
  void PostWarning(const Support::ErrorException& warning) override { m_warnings += Describe(warning); }

  std::string m_warnings;
};

}  // namespace Kovra::Halvo
