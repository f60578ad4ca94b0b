#pragma once

#include <condition_variable>
#include <mutex>

namespace Kovra::Support {

// A lock that its owner may enter again.
using CriticalSection = std::recursive_mutex;
using CriticalSectionLock = std::unique_lock<CriticalSection>;

// Waits with a CriticalSectionLock. The thread must have entered the critical section only once, else it
// keeps others out while it sleeps. Always wait for a condition: wait(lock, [&] { return ...; }).
using ConditionVariable = std::condition_variable_any;

}  // namespace Kovra::Support
