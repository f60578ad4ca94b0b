#pragma once

#include <string>

#include "Halvo/Core/HVConnectionSettings.h"
#include "Support/ILogger.h"

namespace Kovra::Halvo {

// The settings that the setup windows edit: those of one data source, or of a connection for which the user
// is being prompted. It also holds the driver-wide settings that the windows show. It is a copyable value for
// use by one thread, and the logger must outlive it.
class DSNConfiguration {
 public:
  enum class Mode { NewDSN, ExistingDSN, ConnectionPrompt };

  // `driverName` is the name of the driver's section in odbcinst.ini.
  DSNConfiguration(Support::kovra_wstring driverName, Support::ILogger& log)
      : m_driverName(std::move(driverName)), m_log(&log) {}

  // Loads the defaults of a new data source.
  void LoadDefaults();
  // Loads the data source that the installer's attributes name, as in "DSN=Sales". Throws HVSetupException if
  // the name is missing or invalid.
  void Load(const Support::kovra_wstring& attributes);
  // Loads the settings of a connection for which the user is prompted.
  void LoadConnectionSettings(const DSI::DSIConnSettingRequestMap& settings);

  Mode GetMode() const { return m_mode; }
  Support::ILogger& GetLog() const { return *m_log; }
  Support::kovra_wstring GetDSN() const { return Find(u"DSN"); }
  // Sets the name of the data source. Throws HVSetupException if the name is invalid.
  void SetDSN(const std::string& name);
  // Returns the value as UTF-8, or an empty string if the setting is missing.
  std::string Get(const char16_t* key) const { return Find(key).GetAsUtf8(); }
  void Set(const char16_t* key, const std::string& value);
  void SetFlag(const char16_t* key, bool value) { Set(key, value ? "1" : "0"); }
  // Returns the settings as a connection would interpret them.
  HVConnectionSettings Preview() const { return PreviewConnectionSettings(m_settings); }
  // Sets the password that the user has typed. It is used for connecting but never saved. If it is empty, the
  // data source's own password applies.
  void SetPassword(const std::string& password) { m_password = password; }

  // Copies the settings that a connection needs into `settings`.
  void UpdateConnectionSettings(DSI::DSIConnSettingRequestMap& settings) const;

  // Returns the reason why the value can't be saved, or an empty string if it can. The reason completes a
  // sentence that starts with the name of the field.
  static std::string ValidateValue(const Support::kovra_wstring& key, const Support::kovra_wstring& value);
  // Returns whether this is a new data source whose name is already in use.
  bool IsNameInUse() const;
  // Save and Remove throw HVSetupException on failure, and then leave odbc.ini and the driver-wide settings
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
