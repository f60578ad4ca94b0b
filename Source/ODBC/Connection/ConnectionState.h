#pragma once

#include "ODBC/ODBCDiagnostics/DiagCondition.h"

namespace Kovra::ODBC {

// ODBC's states C2 to C6 of a connection, as far as they differ in what they refuse: C4, C5 and C6 don't.
enum class ConnectionState {
  Allocated,  // C2
  Browsing,   // C3: SQLBrowseConnect waits for more settings
  Connected,  // C4 without statements, C5 with some, C6 in a transaction
};

// A function of the connection, and what each state answers.
struct ConnectionFunction {
  const char* name;
  DiagCondition refusals[3];

  const DiagCondition& GetRefusal(ConnectionState state) const { return refusals[static_cast<int>(state)]; }
};

namespace ConnectionFunctions {

inline constexpr DiagCondition kNotConnected = kErrors.notConnected, kInUse = kErrors.connected;

// clang-format off
inline constexpr ConnectionFunction
    //                                   Allocated      Browsing       Connected
    kBrowseConnect{"SQLBrowseConnect",  {kRuns,         kRuns,         kInUse}},
    kConnect{"SQLConnect",              {kRuns,         kInUse,        kInUse}},
    kDriverConnect{"SQLDriverConnect",  {kRuns,         kInUse,        kInUse}},
    kDisconnect{"SQLDisconnect",        {kNotConnected, kRuns,         kRuns}},
    kGetConnectAttr{"SQLGetConnectAttr",{kRuns,         kSequence,     kRuns}},
    kSetConnectAttr{"SQLSetConnectAttr",{kRuns,         kSequence,     kRuns}},
    kGetFunctions{"SQLGetFunctions",    {kSequence,     kSequence,     kRuns}},
    kNativeSql{"SQLNativeSql",          {kNotConnected, kNotConnected, kRuns}};
// clang-format on

}  // namespace ConnectionFunctions

}  // namespace Kovra::ODBC
