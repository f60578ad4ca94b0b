#pragma once

#include <atomic>

#include "DSI/IEnvironment.h"
#include "ODBC/Attributes/Attributes.h"
#include "ODBC/ODBCDiagnostics/DiagManager.h"

namespace Kovra::ODBC {

// What SQLSetEnvAttr and SQLGetEnvAttr work on. The application must say first which version of ODBC it
// speaks: until then it can neither set nor read anything else.
class EnvironmentAttributes : public Attributes {
 public:
  EnvironmentAttributes(DSI::IEnvironment& environment, DiagManager& diagnostics);

  AttributeData GetAttribute(SQLINTEGER attribute) const override;
  void SetAttribute(SQLINTEGER attribute, const ValueIn& value) override;

 private:
  void CheckFunctionSequenceError(SQLINTEGER attribute) const;

  DSI::IEnvironment& m_environment;
  DiagManager& m_diagnostics;  // speaks the application's version
  std::atomic<bool> m_isVersionSet = false;
};

}  // namespace Kovra::ODBC
