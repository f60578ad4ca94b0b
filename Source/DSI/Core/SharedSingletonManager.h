#pragma once

#include <memory>

namespace Kovra::Support {
class ThreadPool;
}

namespace Kovra::DSI {

class IDriver;

// Creates the driver of the data source that this library is built for. The data source's layer defines this
// function; a test program may define its own.
std::unique_ptr<IDriver> CreateDriver();

// Owns the objects that all handles share: the settings, the IDriver and the thread pool. They are
// reference-counted: the first Acquire creates them and the last Release destroys them. An application may go
// through this cycle at every connect, so startup is cheap and shutdown leaves nothing behind. The ODBC layer
// holds a reference while an environment handle exists, and the DSN setup holds one during a request. Any
// thread may call these functions.
class SharedSingletonManager {
 public:
  // Adds a reference. If startup fails, it throws and changes nothing, and the next call tries again.
  static void Acquire();
  static void Release() noexcept;

  // Returns the pool that runs asynchronous ODBC calls. The caller must hold a reference.
  static Support::ThreadPool& GetThreadPool();
};

// Returns the driver, or null if SharedSingletonManager has no references. The pointer stays valid as long as
// any ODBC handle exists.
IDriver* GetCurrentDriver();

}  // namespace Kovra::DSI
