#pragma once

#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"
#include "Support/Tools/Trace.h"

namespace Kovra::ODBC {

// ODBC's states C2 to C6 of a connection, as far as they differ in what they refuse: C4, C5 and C6 don't.
enum class ConnectionState {
  Allocated,  // C2
  Browsing,   // C3: SQLBrowseConnect waits for more settings
  Connected,  // C4 without statements, C5 with some, C6 in a transaction
};

// A function of the connection, and the error that each state refuses it with. No key: it runs.
struct ConnectionFunction {
  struct Refusal {
    DiagState state{};
    const char16_t* key = nullptr;
  };

  const char* name;
  Refusal refusals[3];

  void CheckAllowed(ConnectionState state) const {
    const Refusal& refusal = refusals[static_cast<int>(state)];
    if (refusal.key) KOVRA_THROW(ErrorException(refusal.state, COMPONENT_ODBC, refusal.key));
  }
};

namespace ConnectionFunctions {

inline constexpr ConnectionFunction::Refusal kRuns, kNoEstConn{DIAG_08003, u"NoEstConn"},
    kConnAlreadyEst{DIAG_08002, u"ConnAlreadyEst"}, kFuncSeqErr{DIAG_FUNC_SQNCE_ERR, u"FuncSeqErr"};

inline constexpr ConnectionFunction
    //                      name                  Allocated   Browsing         Connected
    kBrowseConnect{"SQLBrowseConnect", {kRuns, kRuns, kConnAlreadyEst}},
    kConnect{"SQLConnect", {kRuns, kConnAlreadyEst, kConnAlreadyEst}},
    kDriverConnect{"SQLDriverConnect", {kRuns, kConnAlreadyEst, kConnAlreadyEst}},
    kDisconnect{"SQLDisconnect", {kNoEstConn, kRuns, kRuns}},
    kGetConnectAttr{"SQLGetConnectAttr", {kRuns, kFuncSeqErr, kRuns}},
    kSetConnectAttr{"SQLSetConnectAttr", {kRuns, kFuncSeqErr, kRuns}},
    kGetFunctions{"SQLGetFunctions", {kFuncSeqErr, kFuncSeqErr, kRuns}},
    kNativeSql{"SQLNativeSql", {kNoEstConn, kNoEstConn, kRuns}};

}  // namespace ConnectionFunctions

}  // namespace Kovra::ODBC
