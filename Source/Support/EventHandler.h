#pragma once

#include <cstdint>

namespace Kovra::Support {

// What a data source can learn of the driver's threads and calls.
enum class Event : std::int32_t {
  ThreadBegin = 0,
  ThreadEnd = 1,
  EnvironmentUsed = 2,  // a call works with this IEnvironment,
  ConnectionUsed = 3,   // this IConnection
  StatementUsed = 4,    // or this IStatement
  CallEnd = 5           // of the function with this SQL_API number
};

// Called on the thread that it is about. `value` is 0, the address of the object or the number.
using EventHandler = void (*)(Event event, std::uintptr_t value);

}  // namespace Kovra::Support
