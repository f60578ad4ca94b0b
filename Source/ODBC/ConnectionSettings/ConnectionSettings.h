#pragma once

#include <string>

#include "DSI/Core/DSIConnSetting.h"
#include "DSI/Core/IConnection.h"
#include "DSI/Core/ODBCSemantics.h"
#include "ODBC/ODBCTypes.h"
#include "Support/ILogger.h"

namespace Kovra::ODBC {

// The settings of one connection attempt: those that the application passed, those of its DSN, and those that
// the data source still requests. This is a value type: copies share no settings, and one thread at a time
// uses each copy.
class ConnectionSettings {
 public:
  // Takes the arguments of SQLConnect. If `user` or `password` is empty, the DSN's value applies.
  ConnectionSettings(DSI::IConnection& connection, DSI::ODBCSemantics& semantics,
                     const kovra_wstring& dataSource, const kovra_wstring& user,
                     const kovra_wstring& password);
  // Parses a connection string. Throws HY000 if it is malformed or names neither a DSN nor a driver.
  ConnectionSettings(DSI::IConnection& connection, DSI::ODBCSemantics& semantics,
                     const kovra_wstring& connectionString);

  // Lets the data source check the settings, and records which ones are missing. Throws 08001 if the data
  // source requests a setting that it has already received.
  void UpdateSettings();
  // Shows the connection dialog until no required setting is missing. Returns false if the user cancels.
  bool UpdateSettingsWithDialog(void* parentWindow, bool onlyRequired);
  // Adds the settings from a later call of SQLBrowseConnect. Returns false and adds nothing if a required
  // setting is missing or a value is not among those offered. Throws for a setting that was not requested.
  bool AddAdditionalSettings(const kovra_wstring& connectionString);

  void RestartFromDataSource();  // discards the application's settings, except DSN or DRIVER
  void RemoveCredentials();      // removes UID and PWD

  bool AreRequiredSettingsSatisfied() const { return m_requiredSettings.empty(); }
  // Returns the keys of the missing required settings, in the form "{[KEY] [KEY]}".
  kovra_wstring GetRequiredSettingsText() const;
  // Like GetRequiredSettingsText, but lists only credentials. Returns an empty string if none is missing.
  kovra_wstring GetMissingCredentialsText() const;

  const DSI::DSIConnSettingRequestMap& GetSettings() const { return m_settings; }
  // Returns the completed connection string. It has the settings that the application passed and those that
  // were added since, but not the DSN's entries.
  kovra_wstring GetResultConnectionString() const;
  // Returns the output of SQLBrowseConnect: the requested settings, or the completed connection string if no
  // required setting is missing.
  kovra_wstring GetBrowseResult() const;

 private:
  ConnectionSettings(DSI::IConnection& connection, DSI::ODBCSemantics& semantics);

  // Returns the entries of the DSN's section, after ODBCSemantics::RestoreCredential has processed the
  // sensitive ones.
  DSI::DSIConnSettingRequestMap LoadFromOdbcIni(const kovra_wstring& dataSource) const;
  void SetSetting(const kovra_wstring& key, const Variant& value);
  void MergeMapContents(const DSI::DSIConnSettingResponseMap& response);
  // Returns "{[KEY] [KEY]}" for the settings that the data source requests although it has already received
  // them.
  kovra_wstring CompareRequestResponseMaps(const DSI::DSIConnSettingRequestMap& settings,
                                           const DSI::DSIConnSettingResponseMap& response) const;

  // These functions write to the connection's log, and name `function` as the origin of each log entry. The
  // value of a secret setting is replaced by `mask`.
  void Log(const char* function, const std::string& message, LogLevel level = LogLevel::Info) const;
  void LogSettings(const char* function, const std::string& origin,
                   const DSI::DSIConnSettingRequestMap& settings, const char* mask = "***") const;
  std::string GetLoggedValue(const kovra_wstring& key, const Variant& value, const char* mask = "***") const;

  DSI::IConnection* m_connection;
  DSI::ODBCSemantics* m_semantics;
  DSI::DSIConnSettingRequestMap m_settings;        // the settings that the data source receives
  DSI::DSIConnSettingRequestMap m_outputSettings;  // the quoted values for the completed connection string
  DSI::DSIConnSettingResponseMap m_requiredSettings;
  DSI::DSIConnSettingResponseMap m_optionalSettings;
  bool m_isDriverConnection = false;  // DRIVER precedes any DSN in the string, so no DSN is read
};

}  // namespace Kovra::ODBC
