/*
 * Runs the ODBC connect calls in one pattern: collect the settings in a ConnectionSettings,
 * exchange them with the data source, and hand the result to ConnectToDataSource. Problems leave
 * as exceptions thrown from kErrors, or as entries in m_diagnostics together with a return code.
 * Browsing spans several calls: BrowseConnect works on a copy of m_browseSettings, and
 * RequestMoreSettings stores the settings that the next call continues from.
 */
#include "ODBC/Connection/Connector.h"

#include "DSI/Core/DSIProperties.h"
#include "Support/Tools/Trace.h"

namespace Kovra::ODBC {

namespace {

[[noreturn]] void ThrowMissingSettings(const ConnectionSettings& settings) {
  kErrors.settingsRefused.Throw({settings.GetRequiredSettingsText()});
}

}  // namespace

bool Connector::ShouldCheckSettings() const {
  return m_driver.GetDSIDriver().Get(DSI::DSI_DRIVER_EXCHANGE_SETTINGS) != 0;
}

SQLRETURN Connector::Connect(const kovra_wstring& dataSource, const kovra_wstring& user,
                             const kovra_wstring& password) {
  DSI::ODBCSemantics& semantics = m_driver.GetSemantics();
  semantics.OnConnect(m_connection, DSI::ConnectFunction::Connect);
  m_connection.SetPromptInformation(false, nullptr);
  if (dataSource.IsEmpty()) kErrors.dataSourceNotFound.Throw();
  ConnectionSettings settings(m_connection, semantics, dataSource, user, password);
  // Without this exchange no setting is recorded as required, so the next check passes.
  if (ShouldCheckSettings()) settings.UpdateSettings();
  if (!settings.AreRequiredSettingsSatisfied()) ThrowMissingSettings(settings);
  return ConnectToDataSource(settings);
}

SQLRETURN Connector::DriverConnect(SQLHWND window, const kovra_wstring& connectionString,
                                   const TextOut& output, SQLUSMALLINT completion) {
  DSI::ODBCSemantics& semantics = m_driver.GetSemantics();
  const bool mayPrompt = completion != SQL_DRIVER_NOPROMPT;
  semantics.OnConnect(m_connection, DSI::ConnectFunction::DriverConnect);
  m_connection.SetPromptInformation(mayPrompt, window);
  ConnectionSettings settings(m_connection, semantics, connectionString);
  bool prompts = completion == SQL_DRIVER_PROMPT;
  // SQL_DRIVER_PROMPT opens the dialog without asking first. The completing modes must ask even if
  // the driver property is off, as the answer decides whether a dialog is needed;
  // SQL_DRIVER_NOPROMPT asks only if the property is on.
  if (!prompts && (mayPrompt || ShouldCheckSettings())) {
    settings.UpdateSettings();
    prompts = !settings.AreRequiredSettingsSatisfied();
  }
  if (prompts && !mayPrompt) {
    const kovra_wstring credentials = settings.GetMissingCredentialsText();
    if (!credentials.IsEmpty())
      m_diagnostics.PostError(ODBCException(kErrors.credentialsMissing, {credentials}));
    ThrowMissingSettings(settings);
  }
  if (prompts && !settings.UpdateSettingsWithDialog(window, completion == SQL_DRIVER_COMPLETE_REQUIRED))
    return SQL_NO_DATA;

  // Written before connecting, so the application gets the string even if the connection then
  // fails.
  output.Write(settings.GetResultConnectionString(), m_diagnostics);
  return ConnectToDataSource(settings);
}

SQLRETURN Connector::BrowseConnect(const kovra_wstring& connectionString, const TextOut& output) {
  const bool isFirst = !m_browseSettings;
  m_connection.SetPromptInformation(false, nullptr);
  std::optional<ConnectionSettings> settings = m_browseSettings;  // a copy, so a failed call changes nothing
  if (isFirst) {
    DSI::ODBCSemantics& semantics = m_driver.GetSemantics();
    semantics.OnConnect(m_connection, DSI::ConnectFunction::BrowseConnect);
    settings.emplace(m_connection, semantics, connectionString);
  } else if (!settings->AddAdditionalSettings(connectionString)) {
    return RequestMoreSettings(*settings, output);
  }

  settings->UpdateSettings();
  // SQLSTATE 01S00 marks an invalid connection string attribute. The first call then starts again
  // from DSN or DRIVER alone, and needs a second UpdateSettings because the restart empties the
  // lists of requested settings.
  if (isFirst && m_diagnostics.HasSqlState(DIAG_01S00)) {
    settings->RestartFromDataSource();
    settings->UpdateSettings();
    return RequestMoreSettings(*settings, output);
  }
  if (!settings->AreRequiredSettingsSatisfied()) return RequestMoreSettings(*settings, output);

  if (!output.Write(settings->GetResultConnectionString())) {
    // The first call can still ask again when the output was not written in full. A later call
    // connects anyway and reports 01004.
    if (isFirst) return RequestMoreSettings(*settings, output);
    m_diagnostics.PostTruncation({DIAG_01004});
  }
  try {
    const SQLRETURN result = ConnectToDataSource(*settings);
    if (result == SQL_SUCCESS) EndBrowsing();
    return result;
  } catch (const ErrorException& error) {
    // SQLSTATE 28000 means that the login was rejected. Any other error leaves here, with
    // m_browseSettings as it was before the call.
    if (error.GetSqlState() != kSqlStates[DIAG_28000].text) throw;
    m_diagnostics.PostError(error);
  }

  // Authentication failed, so let the application try another user name or password.
  if (!isFirst) return RequestMoreSettings(*m_browseSettings, output);
  // The first call has no earlier request to repeat, so it drops the credentials and asks the data
  // source what it needs without them.
  settings->RemoveCredentials();
  settings->UpdateSettings();
  return RequestMoreSettings(*settings, output);
}

SQLRETURN Connector::RequestMoreSettings(const ConnectionSettings& settings, const TextOut& output) {
  output.Write(settings.GetBrowseResult(), m_diagnostics);
  // When a later login fails, `settings` is the value inside m_browseSettings, and this assigns it
  // to itself.
  m_browseSettings = settings;
  return SQL_NEED_DATA;
}

void Connector::ReadQueryTimeout(const DSI::DSIConnSettingRequestMap& settings) {
  const auto setting = settings.find(m_connection.GetQueryTimeoutKey());
  m_queryTimeout = setting == settings.end() ? 0 : setting->second.GetUInt32Value();
}

SQLRETURN Connector::ConnectToDataSource(const ConnectionSettings& settings) {
  m_connection.Set(DSI::DSI_CONN_CONNECTION_STRING, settings.GetResultConnectionString());
  ReadQueryTimeout(settings.GetSettings());
  m_connection.Connect(settings.GetSettings());
  if (!m_diagnostics.HasError()) return SQL_SUCCESS;
  m_connection.Disconnect();  // the data source connected, but it also posted an error
  return SQL_ERROR;
}

}  // namespace Kovra::ODBC
