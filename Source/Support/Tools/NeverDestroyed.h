#pragma once

#include <new>
#include <utility>

namespace Kovra::Support {

// A static object without a destructor. An application may exit while threads of the driver still run: what
// they use must not be torn down under them. Give back memory when the last user leaves, not at exit.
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
