#pragma once

#include <string>

#include "Halvo/Core/HVConnectionSettings.h"
#include "Support/ILogger.h"

namespace Kovra::Halvo {

// The settings of one data source while somebody sets it up, or of a connection that is being completed. Some
// belong to the whole driver; they are read and written with the others. Used by one thread.
class DSNConfiguration {
 public:
  enum class Mode { NewDSN, ExistingDSN, ConnectionPrompt };

  // The name is that under which the ODBC installer knows the driver.
  DSNConfiguration(Support::kovra_wstring driverName, Support::ILogger& log)
      : m_driverName(std::move(driverName)), m_log(&log) {}

  void LoadDefaults();  // of a new data source
  // Of the data source that the installer's attributes name: "DSN=Sales". Throws if that can't be a name.
  void Load(const Support::kovra_wstring& attributes);
  void LoadConnectionSettings(const DSI::DSIConnSettingRequestMap& settings);

  Mode GetMode() const { return m_mode; }
  Support::ILogger& GetLog() const { return *m_log; }
  Support::kovra_wstring GetDSN() const { return Find(u"DSN"); }
  void SetDSN(const std::string& name);  // throws if it can't be a name
  // Texts are UTF-8; of a setting that is missing it is empty.
  std::string Get(const char16_t* key) const { return Find(key).GetAsUtf8(); }
  void Set(const char16_t* key, const std::string& value);
  void SetFlag(const char16_t* key, bool value) { Set(key, value ? "1" : "0"); }
  // As a connection would understand them.
  HVConnectionSettings Preview() const { return PreviewConnectionSettings(m_settings); }
  // A password that is typed is used, but never stored. Without one, that of the data source stays.
  void SetPassword(const std::string& password) { m_password = password; }

  // Puts what a connection needs among its settings.
  void UpdateConnectionSettings(DSI::DSIConnSettingRequestMap& settings) const;

  // Why such a value can't be stored, as the end of a sentence about it. Empty if it can.
  static std::string FindFault(const Support::kovra_wstring& key, const Support::kovra_wstring& value);
  bool IsTaken() const;  // another data source has that name
  // These throw HVSetupException if they fail, and then leave odbc.ini and the driver-wide settings
  // unchanged.
  void Save() const;
  void Remove() const;

 private:
  void ResolveServer();
  Support::kovra_wstring Find(const Support::kovra_wstring& key) const;

  Support::kovra_wstring m_driverName;
  Support::ILogger* m_log;
  DSI::DSIConnSettingRequestMap m_settings;
  std::string m_password;
  Mode m_mode = Mode::NewDSN;
};

}  // namespace Kovra::Halvo
