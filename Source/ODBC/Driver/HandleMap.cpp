#include "ODBC/Driver/HandleMap.h"

#include <mutex>

#include "ODBC/Statement/Statement.h"
#include "Support/Tools/NeverDestroyed.h"

namespace Kovra::ODBC::HandleMap {

constinit std::array<std::atomic<Slot*>, std::numeric_limits<std::uint32_t>::digits> g_slotBlocks{};

namespace {

Slot& GetSlot(std::uint32_t number) { return *FindSlot(reinterpret_cast<SQLHANDLE>(std::uintptr_t{number})); }

// Hands out the handle numbers 1, 2, 3 and so on. Returned numbers are reused, oldest first, and the
// numbering restarts when no number is in use.
class HandleGenerator {
 public:
  std::uint32_t GetNextHandle() {
    const std::lock_guard lock(m_lock);
    std::uint32_t number = m_firstFree;
    if (number != 0) {
      m_firstFree = GetSlot(number).nextFree;
    } else {
      number = m_highest + 1;
      if (number == 0) kErrors.tooManyHandles.Throw();
      std::atomic<Slot*>& block = g_slotBlocks[std::bit_width(number) - 1];
      if (!block) block = new Slot[number];  // `number` is the block's first number, which equals its size
      m_highest = number;
    }
    ++m_usedCount;
    return number;
  }

  void ReturnHandle(std::uint32_t number) noexcept {
    const std::lock_guard lock(m_lock);
    if (--m_usedCount == 0) {
      m_firstFree = m_highest = 0;
      return;
    }
    (m_firstFree == 0 ? m_firstFree : GetSlot(m_lastFree).nextFree) = number;
    GetSlot(number).nextFree = 0;
    m_lastFree = number;
  }

 private:
  std::mutex m_lock;
  // The returned numbers form a list through Slot::nextFree, because returning one must not need memory.
  std::uint32_t m_firstFree = 0, m_lastFree = 0;
  std::uint32_t m_highest = 0;
  std::uint32_t m_usedCount = 0;
};

NeverDestroyed<HandleGenerator> s_generator;

}  // namespace

SQLHANDLE TakeHandle() { return reinterpret_cast<SQLHANDLE>(std::uintptr_t{s_generator->GetNextHandle()}); }

void ReturnHandle(SQLHANDLE handle) {
  Unregister(handle);
  s_generator->ReturnHandle(static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(handle)));
}

void Register(const std::shared_ptr<HandleObject>& object) {
  Slot& slot = *FindSlot(object->GetHandle());
  const std::lock_guard lock(slot.lock);
  slot.object = object;
  if (object->GetHandleType() == SQL_HANDLE_STMT) slot.statement = static_cast<Statement*>(object.get());
}

void Unregister(SQLHANDLE handle) {
  Slot& slot = *FindSlot(handle);
  const std::lock_guard lock(slot.lock);
  slot.object.reset();
  slot.statement = nullptr;
}

std::shared_ptr<HandleObject> Lookup(SQLSMALLINT type, SQLHANDLE handle) {
  Slot* const slot = FindSlot(handle);
  if (!slot) return nullptr;
  // Declared before the lock, so that the object is never destroyed under the lock.
  std::shared_ptr<HandleObject> object;
  {
    const std::lock_guard lock(slot->lock);
    object = slot->object.lock();
  }
  return object && object->GetHandleType() == type ? object : nullptr;
}

}  // namespace Kovra::ODBC::HandleMap
