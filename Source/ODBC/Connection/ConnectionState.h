#pragma once

#include "ODBC/ODBCDiagnostics/DiagCondition.h"

namespace Kovra::ODBC {

// The states of a connection. ODBC's states C4 to C6 allow the same functions, so they are one state here.
enum class ConnectionState {
  Allocated,  // C2
  Browsing,   // C3: SQLBrowseConnect is waiting for more settings
  Connected,  // C4 (no statements), C5 (statements allocated) or C6 (in a transaction)
};

// One row of the state table: an ODBC function of a connection, and the error that it returns in each state.
struct ConnectionFunction {
  const char* name;
  DiagCondition refusals[3];

  const DiagCondition& GetRefusal(ConnectionState state) const { return refusals[static_cast<int>(state)]; }
};

namespace ConnectionFunctions {

// The cells of the table: kRuns allows the call. kSequence fails it with HY010, kNotConnected with 08003 and
// kInUse with 08002.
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
