#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "DSI/Core/DSIConnSetting.h"
#include "DSI/Core/IPropertySource.h"
#include "DSI/Core/IWarningSource.h"
#include "Support/AttributeData.h"
#include "Support/ILogger.h"

namespace Kovra::Support {
class TypeFactoryProvider;
}

namespace Kovra::DSI {

class IEnvironment;
class IStatement;

// Receives notifications from a data source that begins or ends transactions on its own. The ODBC layer
// implements and owns the listener.
//
// After the end of a transaction, every statement closes its cursor if SQL_CURSOR_COMMIT_BEHAVIOR or
// SQL_CURSOR_ROLLBACK_BEHAVIOR is SQL_CB_CLOSE, and discards its other results too. A data source that ends a
// transaction while it executes a statement passes true for `keepsResults`: SQLRowCount and SQLMoreResults
// then still return the statements' results.
class ITransactionStateListener {
 public:
  virtual ~ITransactionStateListener() = default;
  virtual void NotifyBegin() = 0;
  virtual void NotifyCommit(bool keepsResults) = 0;
  virtual void NotifyRollback(bool keepsResults) = 0;
};

// The data source's part of a connection handle. The handle owns this object, and its IEnvironment outlives
// it. Failures are thrown as ErrorException, and warnings are posted to the warning listener.
//
// The ODBC layer holds the connection lock during each call, with these exceptions: GetProperty,
// GetDriverLog, GetEnvironment, GetTypeFactoryProvider, CreateStatement, GetDataSourceName and ToNativeSQL
// may be called concurrently from other threads, but never during Connect or Disconnect.
class IConnection : public IWarningSource, public IAttributeSource {
 public:
  // Adds the data source's entries in odbc.ini to the settings of the application, which take precedence.
  virtual void AddDataSourceEntries(DSIConnSettingRequestMap& settings,
                                    DSIConnSettingRequestMap& entries) const {
    settings.merge(entries);
  }
  // Adds to `response` the settings that `settings` lacks, and those whose value the data source has chosen
  // itself. Requesting a setting that already has a value is an error. The ODBC layer calls this function
  // before Connect, and again whenever the application or the user has supplied more settings.
  virtual void UpdateConnectionSettings(const DSIConnSettingRequestMap& settings,
                                        DSIConnSettingResponseMap& response) = 0;
  // Shows a dialog in which the user completes `settings`; `response` lists the missing ones. Returns false
  // if the user cancels. Throws IM008 if no dialog can be shown.
  virtual bool PromptDialog(const DSIConnSettingResponseMap& response, DSIConnSettingRequestMap& settings,
                            void* parentWindow, bool onlyRequired) = 0;
  // Specifies, before each connection attempt, whether dialogs are allowed and which window is their parent.
  virtual void SetPromptInformation(bool /*isPromptAllowed*/, void* /*parentWindow*/) {}
  // Opens the connection. If it throws, the ODBC layer may call it again.
  virtual void Connect(const DSIConnSettingRequestMap& settings) = 0;
  // Returns the key of the setting that gives new statements their SQL_ATTR_QUERY_TIMEOUT, or an empty string
  // if there is no such setting.
  virtual Support::kovra_wstring GetQueryTimeoutKey() const { return u""; }
  virtual void Disconnect() = 0;
  // Restores the state that the connection had right after Connect (SQL_ATTR_RESET_CONNECTION).
  virtual void Reset() = 0;
  // Returns whether the setting holds a secret, which must never be logged.
  virtual bool IsSensitiveSettingKey(const Support::kovra_wstring& key) const = 0;
  // Returns whether the absence of the setting is reported as missing credentials.
  virtual bool IsUserCredentialKey(const Support::kovra_wstring& key) const = 0;
  // Lets the data source edit the values of the completed connection string. They are already quoted.
  virtual void AdjustOutputSettings(DSIConnSettingRequestMap&) {}

  // Creates the data source's part of a new statement handle. The connection must outlive it.
  virtual std::unique_ptr<IStatement> CreateStatement() = 0;

  virtual void BeginTransaction() = 0;
  virtual void Commit() = 0;
  virtual void Rollback() = 0;
  // Registers the listener without taking ownership of it.
  virtual void SetTransactionStateListener(ITransactionStateListener* listener) = 0;

  // Returns the factories for the connection's type metadata, value buffers and converters. Connect may
  // replace them.
  virtual const Support::TypeFactoryProvider& GetTypeFactoryProvider() const = 0;

  // Translates a SQL statement into the data source's dialect. `statement` will execute it, and is null if
  // the application only requests the translation. Throws HY008 if a stop is requested while it waits for the
  // server.
  virtual Support::kovra_wstring ToNativeSQL(const Support::kovra_wstring& sql, IStatement* /*statement*/,
                                             std::stop_token /*stop*/) {
    return sql;
  }

  virtual IEnvironment& GetEnvironment() = 0;
  virtual Support::ILogger& GetDriverLog() = 0;
  // Returns the DSN, or an empty string if the connection has none.
  virtual Support::kovra_wstring GetDataSourceName() const = 0;
  // Returns the locale of diagnostic messages.
  virtual std::string GetLocale() const = 0;
};

}  // namespace Kovra::DSI
