#pragma once

#include <memory>
#include <vector>

#include "DSI/Core/IDriver.h"
#include "DSI/Core/SharedSingletonManager.h"
#include "ODBC/ODBCTypes.h"
#include "Support/ILogger.h"

namespace Kovra::ODBC {

class Environment;

// The state that all handles share. It exists as long as any environment handle does: the first environment
// starts the data source's driver, the last one shuts it down, and a later one starts it again. The
// environments own it jointly, and any thread may call it.
class Driver {
 public:
  Driver();  // only for CreateEnvironment; throws if the data source's driver fails to start
  ~Driver();
  Driver(const Driver&) = delete;
  Driver& operator=(const Driver&) = delete;

  // Returns the driver, or null if no environment exists.
  static std::shared_ptr<Driver> GetInstance();

  // Allocates an environment and returns its handle. Throws on failure, because no handle exists yet that
  // could hold a diagnostic record.
  static SQLHANDLE CreateEnvironment();
  // Frees an environment with all its connections. Returns SQL_INVALID_HANDLE if there is no such
  // environment.
  static SQLRETURN FreeEnvironment(SQLHANDLE handle) noexcept;

  DSI::IDriver& GetDSIDriver() const { return m_driver; }
  ILogger& GetDriverLog() const { return m_log; }
  EventHandler GetEventHandler() const { return m_eventHandler; }  // null if the data source has none
  DSI::ODBCSemantics& GetSemantics() const { return *m_semantics; }
  // Returns true if the data source lets a statement be allocated, prepared, closed and freed without the
  // connection lock.
  bool UsesStatementLevelLocking() const { return m_usesStatementLevelLocking; }

 private:
  // Keeps the data source's driver and the other singletons alive for the lifetime of the Driver.
  struct Startup {
    Startup() { DSI::SharedSingletonManager::Acquire(); }
    ~Startup() { DSI::SharedSingletonManager::Release(); }
  };

  void LogEncodings() const;

  const Startup m_startup;
  DSI::IDriver& m_driver;
  ILogger& m_log;
  const EventHandler m_eventHandler;
  const std::unique_ptr<DSI::ODBCSemantics> m_semantics;
  const bool m_usesStatementLevelLocking;
  std::vector<std::shared_ptr<Environment>> m_environments;  // guarded by the lifecycle lock
};

}  // namespace Kovra::ODBC
