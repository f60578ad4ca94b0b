#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "DSI/Core/IEnvironment.h"
#include "ODBC/Arguments.h"
#include "ODBC/ODBCDiagnostics/DiagManager.h"

namespace Kovra::ODBC {

// Implements SQLGetEnvAttr and SQLSetEnvAttr. The application must set SQL_ATTR_ODBC_VERSION before it can
// set or read any other attribute. The Environment owns this object, and any thread may call it.
class EnvironmentAttributes {
 public:
  EnvironmentAttributes(DSI::IEnvironment& environment, DiagManager& diagnostics);

  AttributeData GetAttribute(SQLINTEGER attribute) const;
  void SetAttribute(SQLINTEGER attribute, const ValueIn& value);

 private:
  void CheckFunctionSequenceError(SQLINTEGER attribute) const;

  DSI::IEnvironment& m_environment;
  DiagManager& m_diagnostics;  // needs the ODBC version to choose SQLSTATEs
  std::atomic<bool> m_isVersionSet = false;
  mutable std::mutex m_lock;
  std::map<SQLINTEGER, AttributeData> m_values;  // the attributes that are stored here; guarded by m_lock
};

}  // namespace Kovra::ODBC
