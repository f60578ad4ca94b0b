#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "DSI/Core/IEnvironment.h"
#include "ODBC/Arguments.h"
#include "ODBC/ODBCDiagnostics/DiagManager.h"

namespace Kovra::ODBC {

// What SQLSetEnvAttr and SQLGetEnvAttr work on. The application must say first which version of ODBC it
// speaks: until then it can neither set nor read anything else. Any thread may use it.
class EnvironmentAttributes {
 public:
  EnvironmentAttributes(DSI::IEnvironment& environment, DiagManager& diagnostics);

  AttributeData GetAttribute(SQLINTEGER attribute) const;
  void SetAttribute(SQLINTEGER attribute, const ValueIn& value);

 private:
  void CheckFunctionSequenceError(SQLINTEGER attribute) const;

  DSI::IEnvironment& m_environment;
  DiagManager& m_diagnostics;  // speaks the application's version
  std::atomic<bool> m_isVersionSet = false;
  mutable std::mutex m_lock;
  std::map<SQLINTEGER, AttributeData> m_values;  // of those that are kept here; guarded by m_lock
};

}  // namespace Kovra::ODBC
