#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <string>

#include "DSI/Client/DSIConnection.h"
#include "DSI/Client/DSIDataEngine.h"
#include "DSI/Client/DSIDriver.h"
#include "DSI/Client/DSIEnvironment.h"
#include "DSI/Client/DSIStatement.h"
#include "DSI/Core/DSIException.h"
#include "DSI/Core/ServerSemantics.h"
#include "DSI/Core/SharedSingletonManager.h"
#include "DSI/ParameterExecutor.h"

namespace Kovra::DSI {

// A minimal data source for tests. It implements only what the interfaces require, and its queries echo their
// parameters (see ParameterExecutor). Tests customize it through the static members.

class TestDataEngine : public DSIDataEngine {
 public:
  using DSIDataEngine::DSIDataEngine;
  explicit TestDataEngine(IStatement& statement) : DSIDataEngine(statement), m_warnings(statement) {}

  std::unique_ptr<IQueryExecutor> Prepare(const Support::kovra_wstring& sql, Purpose,
                                          std::stop_token) override {
    return std::make_unique<ParameterExecutor>(sql.GetAsUtf8(), m_warnings);
  }

  // Supplies the rows of catalog functions. If it isn't set, their results are empty.
  inline static std::function<std::unique_ptr<DSIMetadataSource>(const MetadataRequest&)> s_makeSource;

 protected:
  std::unique_ptr<DSIMetadataSource> MakeNewMetadataTable(const MetadataRequest& request) override {
    return s_makeSource ? s_makeSource(request) : nullptr;
  }

 private:
  IWarningSource& m_warnings;
};

class TestStatement : public DSIStatement {
 public:
  using DSIStatement::DSIStatement;
  std::unique_ptr<IDataEngine> CreateDataEngine() override { return std::make_unique<TestDataEngine>(*this); }
};

class TestConnection : public DSIConnection {
 public:
  using DSIConnection::DSIConnection;

  void UpdateConnectionSettings(const DSIConnSettingRequestMap&, DSIConnSettingResponseMap&) override {}
  // If the setting "Demand" is present, its value is the key of a required setting.
  void Connect(const DSIConnSettingRequestMap& settings) override {
    const auto demand = settings.find(u"Demand");
    if (demand != settings.end()) GetRequiredSetting(demand->second.GetWStringValue(), settings);
    RememberSettings(settings);
  }
  void Disconnect() override {}
  std::unique_ptr<IStatement> CreateStatement() override { return std::make_unique<TestStatement>(*this); }

 protected:
  void DoReset() override {}
  bool IsValidCatalog(const Support::kovra_wstring& catalog) override { return catalog != u"nowhere"; }
};

class TestEnvironment : public DSIEnvironment {
 public:
  using DSIEnvironment::DSIEnvironment;
  std::unique_ptr<IConnection> CreateConnection() override { return s_createConnection(*this); }
  std::unique_ptr<IConnection> CreateConnection(std::unique_ptr<Support::ICredentials> credentials) override {
    s_hasCredentials = credentials != nullptr;
    return CreateConnection();
  }

  inline static bool s_hasCredentials = false;  // whether the last connection received credentials
  // Tests replace this function to use a connection class of their own.
  inline static std::function<std::unique_ptr<IConnection>(IEnvironment&)> s_createConnection =
      [](IEnvironment& environment) { return std::make_unique<TestConnection>(environment); };
};

class TestServerSemantics : public ServerSemantics {
 public:
  using ServerSemantics::ServerSemantics;
  std::array<std::uint8_t, 16> GetServerId() const override { return {0x4B, 0x6F, 0x76}; }
};

class TestDriver : public DSIDriver {
 public:
  TestDriver() { ++s_count; }
  ~TestDriver() override { --s_count; }
  std::unique_ptr<IEnvironment> CreateEnvironment() override {
    return std::make_unique<TestEnvironment>(*this);
  }
  std::unique_ptr<ODBCSemantics> CreateODBCSemantics() override { return s_createSemantics(); }
  std::unique_ptr<ServerSemantics> CreateServerSemantics() const override {
    return std::make_unique<TestServerSemantics>(*this);
  }
  Support::EventHandler GetEventHandler() override { return s_eventHandler; }

  inline static std::atomic<int> s_count = 0;  // the number of live drivers
  inline static bool s_failsToStart = false;
  inline static Support::EventHandler s_eventHandler = nullptr;
  inline static std::function<std::unique_ptr<ODBCSemantics>()> s_createSemantics =
      std::make_unique<ODBCSemantics>;
  // The settings file that CreateDriver selects.
  inline static std::string s_iniFileName = "none.ini";
};

// Keeps the driver initialized for the lifetime of this object. `settings` holds the lines of the [Driver]
// section of its settings file.
class StartedLibrary {
 public:
  explicit StartedLibrary(const std::string& settings = {});
  ~StartedLibrary() { SharedSingletonManager::Release(); }
  StartedLibrary(const StartedLibrary&) = delete;
  StartedLibrary& operator=(const StartedLibrary&) = delete;
};

}  // namespace Kovra::DSI
