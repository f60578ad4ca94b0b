#pragma once

#include <memory>
#include <vector>

#include "DSI/Core/IDriver.h"
#include "DSI/Core/SharedSingletonManager.h"
#include "ODBC/ODBCTypes.h"
#include "Support/ILogger.h"

namespace Kovra::ODBC {

class Environment;

// What all handles share. It exists while an environment handle does: the first one starts the data source's
// driver, the last one shuts it down, and a later one starts everything anew. Every environment holds it.
class Driver {
 public:
  Driver();  // for CreateEnvironment; throws when the start-up fails
  ~Driver();
  Driver(const Driver&) = delete;
  Driver& operator=(const Driver&) = delete;

  // Null when there is no environment.
  static std::shared_ptr<Driver> GetInstance();

  // Throws what went wrong; there is no handle yet that could hold a diagnostic.
  static SQLHANDLE CreateEnvironment();
  // SQL_INVALID_HANDLE when there is no such environment.
  static SQLRETURN FreeEnvironment(SQLHANDLE handle) noexcept;

  DSI::IDriver& GetDSIDriver() const { return m_driver; }
  ILogger& GetDriverLog() const { return m_log; }
  EventHandler GetEventHandler() const { return m_eventHandler; }  // null if the data source has none
  DSI::ODBCSemantics& GetSemantics() const { return *m_semantics; }
  // Returns true if the data source lets a statement be allocated, prepared, closed and freed without the
  // connection lock.
  bool UsesStatementLevelLocking() const { return m_usesStatementLevelLocking; }

 private:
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
  std::vector<std::shared_ptr<Environment>> m_environments;  // they hold the driver until they are freed
};

}  // namespace Kovra::ODBC
