#pragma once

#include <new>
#include <utility>

namespace Kovra::Support {

// Holds a static object whose destructor never runs. An application may exit while the driver's threads are
// still running, and the objects that they use must stay valid. To avoid a leak, the object should free its
// memory when it is no longer in use.
template <class T>
class NeverDestroyed {
 public:
  template <class... Arguments>
  explicit NeverDestroyed(Arguments&&... arguments) {
    new (m_storage) T(std::forward<Arguments>(arguments)...);
  }
  NeverDestroyed(const NeverDestroyed&) = delete;
  NeverDestroyed& operator=(const NeverDestroyed&) = delete;

  T& operator*() { return *std::launder(reinterpret_cast<T*>(m_storage)); }
  T* operator->() { return &**this; }

 private:
  alignas(T) std::byte m_storage[sizeof(T)];
};

}  // namespace Kovra::Support
