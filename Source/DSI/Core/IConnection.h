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

// Told by a data source that begins or ends transactions by itself.
class ITransactionStateListener {
 public:
  virtual ~ITransactionStateListener() = default;
  virtual void NotifyBegin() = 0;
  virtual void NotifyCommit() = 0;
  virtual void NotifyRollback() = 0;
};

// The data source's side of a connection handle, which owns it. The handle's lock is held during each call;
// only GetProperty, GetDriverLog, GetEnvironment, GetTypeFactoryProvider, CreateStatement, GetDataSourceName
// and ToNativeSQL may come from other threads, but not while it connects or disconnects.
class IConnection : public IWarningSource, public IAttributeSource {
 public:
  // Connecting. The ODBC layer first exchanges settings until nothing required is missing:
  // UpdateConnectionSettings names the settings that `settings` lacks (an entry for a key that is there with
  // a value is refused) and those that it has settled itself.
  virtual void UpdateConnectionSettings(const DSIConnSettingRequestMap& settings,
                                        DSIConnSettingResponseMap& response) = 0;
  // Lets the user fill in `settings`, those of `response` first. False when the user gave up. Where there are
  // no dialogs it throws IM008.
  virtual bool PromptDialog(const DSIConnSettingResponseMap& response, DSIConnSettingRequestMap& settings,
                            void* parentWindow, bool onlyRequired) = 0;
  // Before each attempt to connect: whether PromptDialog may be called, and over which window.
  virtual void SetPromptInformation(bool /*isPromptAllowed*/, void* /*parentWindow*/) {}
  virtual void Connect(const DSIConnSettingRequestMap& settings) = 0;
  // The setting, if there is one, that says with which SQL_ATTR_QUERY_TIMEOUT statements begin.
  virtual Support::kovra_wstring GetQueryTimeoutKey() const { return u""; }
  virtual void Disconnect() = 0;
  // Back to the state right after connecting (SQL_ATTR_RESET_CONNECTION).
  virtual void Reset() = 0;
  // Secrets, which no log may show.
  virtual bool IsSensitiveSettingKey(const Support::kovra_wstring& key) const = 0;
  // Those whose absence is reported as missing credentials.
  virtual bool IsUserCredentialKey(const Support::kovra_wstring& key) const = 0;
  // May change the texts that will form the completed connection string.
  virtual void AdjustOutputSettings(DSIConnSettingRequestMap&) {}

  virtual std::unique_ptr<IStatement> CreateStatement() = 0;

  virtual void BeginTransaction() = 0;
  virtual void Commit() = 0;
  virtual void Rollback() = 0;
  virtual void SetTransactionStateListener(ITransactionStateListener* listener) = 0;

  // What describes, holds and converts the connection's values. It may change with Connect.
  virtual const Support::TypeFactoryProvider& GetTypeFactoryProvider() const = 0;

  // The token ends what this waits for, with HY008.
  virtual Support::kovra_wstring ToNativeSQL(const Support::kovra_wstring& sql, std::stop_token /*stop*/) {
    return sql;
  }

  virtual IEnvironment& GetEnvironment() = 0;
  virtual Support::ILogger& GetDriverLog() = 0;
  virtual Support::kovra_wstring GetDataSourceName() const = 0;  // the DSN, empty without one
  virtual std::string GetLocale() const = 0;                     // of the messages
};

}  // namespace Kovra::DSI
