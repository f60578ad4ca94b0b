#pragma once

#include <atomic>
#include <memory>
#include <utility>

#include "ODBC/Descriptor/AppDescriptor.h"

namespace Kovra::ODBC {

// The application descriptor that a statement uses for its rows or its parameters: its own, or one that the
// application has allocated. Used under the statement's lock, but for Drop, so that freeing a descriptor
// waits for no query.
class UsedDescriptor {
 public:
  explicit UsedDescriptor(std::shared_ptr<AppDescriptor> own)
      : m_own(std::move(own)), m_current(m_own.get()) {}

  // Even if it is dropped meanwhile, the descriptor lives until another one is used.
  AppDescriptor& operator*() const { return *m_current.load(std::memory_order_acquire); }
  AppDescriptor* operator->() const { return &**this; }
  const std::shared_ptr<AppDescriptor>& GetOwn() const { return m_own; }

  void Use(std::shared_ptr<AppDescriptor> descriptor) {
    m_current = descriptor.get();
    m_allocated = std::move(descriptor);
    // Who frees it makes its handle unknown, then drops it here. One of both sees the other.
    if (!m_allocated->IsRegistered()) Drop(*m_allocated);
  }
  void UseOwn() {
    m_current = m_own.get();
    m_allocated.reset();
  }

  // The descriptor is being freed: the statement's own takes over where it is used.
  void Drop(AppDescriptor& descriptor) {
    AppDescriptor* expected = &descriptor;
    m_current.compare_exchange_strong(expected, m_own.get());
  }

 private:
  const std::shared_ptr<AppDescriptor> m_own;
  std::shared_ptr<AppDescriptor> m_allocated;
  std::atomic<AppDescriptor*> m_current;
};

}  // namespace Kovra::ODBC
