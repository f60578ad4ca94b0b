#pragma once

#include <cstdint>

namespace Kovra::Support {

// The events that the driver reports to a data source's EventHandler. The functions that ODBC allows to be
// asynchronous, such as SQLExecute and SQLFetch, report only those calls that do run asynchronously.
enum class Event : std::int32_t {
  ThreadBegin = 0,      // A thread of the pool has started.
  ThreadEnd = 1,        // A thread of the pool is about to end.
  EnvironmentUsed = 2,  // An ODBC call uses an environment. The value is the address of the IEnvironment.
  ConnectionUsed = 3,   // An ODBC call uses a connection. The value is the address of the IConnection.
  StatementUsed = 4,    // An ODBC call uses a statement. The value is the address of the IStatement.
  CallEnd = 5           // An ODBC call ends. The value is the function's SQL_API_* number.
};

// Receives an event on the thread where it happens. `value` is 0 for the two thread events.
using EventHandler = void (*)(Event event, std::uintptr_t value);

}  // namespace Kovra::Support
