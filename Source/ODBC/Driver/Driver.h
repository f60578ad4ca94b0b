#pragma once

#include <memory>

#include "DSI/IDriver.h"
#include "ODBC/ODBCTypes.h"
#include "Support/ILogger.h"

namespace Kovra::ODBC {

// What all handles share. It exists while an environment handle does: the first one starts the data source's
// driver, the last one shuts it down, and a later one starts everything anew. Every environment holds it.
class Driver {
 public:
  Driver();  // for CreateEnvironment
  ~Driver();
  Driver(const Driver&) = delete;
  Driver& operator=(const Driver&) = delete;

  // Null when there is no environment.
  static std::shared_ptr<Driver> GetInstance();

  static SQLRETURN CreateEnvironment(SQLHANDLE* output);
  static SQLRETURN FreeEnvironment(SQLHANDLE handle);

  DSI::IDriver& GetDSIDriver() const { return *m_driver; }
  ILogger& GetDriverLog() const { return m_driver->GetDriverLog(); }
  DSI::ODBCSemantics& GetSemantics() const { return *m_semantics; }

 private:
  DSI::IDriver* m_driver;
  std::unique_ptr<DSI::ODBCSemantics> m_semantics;
};

}  // namespace Kovra::ODBC
