#pragma once

#include <atomic>
#include <memory>
#include <utility>

#include "ODBC/Descriptor/AppDescriptor.h"
#include "ODBC/Driver/HandleMap.h"

namespace Kovra::ODBC {

// Holds the ARD or APD that a statement currently uses: its own implicit descriptor, or an explicit one.
// Statement owns it, and it is used under the statement lock. Only Drop may be called without that lock, so
// that freeing a descriptor doesn't wait for a query.
class UsedDescriptor {
 public:
  explicit UsedDescriptor(std::shared_ptr<AppDescriptor> own)
      : m_own(std::move(own)), m_current(m_own.get()) {}

  // Returns the current descriptor. Even after a concurrent Drop, it stays alive until the next Use or
  // UseOwn.
  AppDescriptor& operator*() const { return *m_current.load(std::memory_order_acquire); }
  AppDescriptor* operator->() const { return &**this; }
  const std::shared_ptr<AppDescriptor>& GetOwn() const { return m_own; }

  void Use(std::shared_ptr<AppDescriptor> descriptor) {
    m_current = descriptor.get();
    m_allocated = std::move(descriptor);
    // SQLFreeHandle unregisters the descriptor before it calls Drop. If the descriptor is being freed right
    // now, then either that Drop sees the assignment above, or this check finds the descriptor unregistered.
    if (!HandleMap::Lookup<AppDescriptor>(m_allocated->GetHandle())) Drop(*m_allocated);
  }
  void UseOwn() {
    m_current = m_own.get();
    m_allocated.reset();
  }

  // Switches back to the implicit descriptor if `descriptor`, which is being freed, is the current one.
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
