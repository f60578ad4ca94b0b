#pragma once

#include <memory>

namespace Kovra::Support {
class ThreadPool;
}

namespace Kovra::DSI {

class IDriver;

// The product that this library is built for. Defined by the product's layer, and by tests that bring their
// own.
std::unique_ptr<IDriver> CreateDriver();

// Starts what all handles share when the first user comes, the product's driver above all, and ends it when
// the last one leaves. That may happen at every connect of an application, so nothing is done before it is
// needed and nothing stays behind. Users are the ODBC layer, for its first environment, and the DSN setup.
class SharedSingletonManager {
 public:
  // A failed start leaves everything as it was and throws; the next call tries again.
  static void Acquire();
  static void Release() noexcept;

  // For asynchronous calls. Only for users.
  static Support::ThreadPool& GetThreadPool();
};

// The driver, or null while the library has no user. It stays as long as there is a handle.
IDriver* GetCurrentDriver();

}  // namespace Kovra::DSI
