#pragma once

#include <string>

#include "DSI/Core/DSIConnSetting.h"
#include "DSI/Core/IConnection.h"
#include "DSI/Core/ODBCSemantics.h"
#include "ODBC/ODBCTypes.h"
#include "Support/ILogger.h"

namespace Kovra::ODBC {

// The settings of one attempt to connect: what the application passed, completed by its DSN, and what the
// data source still asks for. A plain value; nothing is shared between copies.
class ConnectionSettings {
 public:
  // A user or password that is NULL leaves that of the DSN.
  ConnectionSettings(DSI::IConnection& connection, DSI::ODBCSemantics& semantics,
                     const kovra_wstring& dataSource, const kovra_wstring& user,
                     const kovra_wstring& password);
  // Throws HY000 for a string that isn't valid or names neither a DSN nor a driver.
  ConnectionSettings(DSI::IConnection& connection, DSI::ODBCSemantics& semantics,
                     const kovra_wstring& connectionString);

  // Asks the data source what is missing. Throws 08001 when it contradicts itself.
  void UpdateSettings();
  // Lets the user complete the settings. False if he gave up.
  bool UpdateSettingsWithDialog(void* parentWindow, bool onlyRequired);
  // Adds the answer to what SQLBrowseConnect asked for. False, and nothing is added, if a required setting is
  // missing or a value isn't one of those offered; throws for a setting that wasn't asked for.
  bool AddAdditionalSettings(const kovra_wstring& connectionString);

  void RestartFromDataSource();  // drops everything but the DSN or driver
  void RemoveCredentials();      // user and password

  bool AreRequiredSettingsSatisfied() const { return m_requiredSettings.empty(); }
  kovra_wstring GetRequiredSettingsText() const;    // "{[KEY] [KEY]}"
  kovra_wstring GetMissingCredentialsText() const;  // the same for those that are credentials, or empty

  const DSI::DSIConnSettingRequestMap& GetSettings() const { return m_settings; }
  // The completed connection string: what the application passed and what was settled since, without the
  // DSN's entries.
  kovra_wstring GetResultConnectionString() const;
  // What SQLBrowseConnect answers: the settings that are asked for, or the completed connection string.
  kovra_wstring GetBrowseResult() const;

 private:
  ConnectionSettings(DSI::IConnection& connection, DSI::ODBCSemantics& semantics);

  // Returns the entries of the DSN's section, with their credentials restored.
  DSI::DSIConnSettingRequestMap LoadFromOdbcIni(const kovra_wstring& dataSource) const;
  void SetSetting(const kovra_wstring& key, const Variant& value);
  void MergeMapContents(const DSI::DSIConnSettingResponseMap& response);
  // Returns "{[KEY] [KEY]}" for the settings that the data source requests although it was given them.
  kovra_wstring CompareRequestResponseMaps(const DSI::DSIConnSettingRequestMap& settings,
                                           const DSI::DSIConnSettingResponseMap& response) const;

  // `function` is the function name of the log record. The value of a secret is replaced by `mask`.
  void Log(const char* function, const std::string& message, LogLevel level = LogLevel::Info) const;
  void LogSettings(const char* function, const std::string& origin,
                   const DSI::DSIConnSettingRequestMap& settings, const char* mask = "***") const;
  std::string GetLoggedValue(const kovra_wstring& key, const Variant& value, const char* mask = "***") const;

  DSI::IConnection* m_connection;
  DSI::ODBCSemantics* m_semantics;
  DSI::DSIConnSettingRequestMap m_settings;     // what the data source gets
  DSI::DSIConnSettingRequestMap m_outputTexts;  // how those of the completed connection string are written
  DSI::DSIConnSettingResponseMap m_requiredSettings;
  DSI::DSIConnSettingResponseMap m_optionalSettings;
  bool m_isDriverConnection = false;  // DRIVER comes before DSN: no DSN is read
};

}  // namespace Kovra::ODBC
