#pragma once

#include <array>
#include <atomic>
#include <bit>
#include <cstdint>
#include <limits>
#include <memory>
#include <utility>

#include "ODBC/Driver/HandleObject.h"
#include "Support/PlatformAbstraction/Threading/LightMutex.h"

namespace Kovra::ODBC {
class Statement;
}

// Maps handles to their objects. A handle is a small number, never an address, so any value that an
// application passes can be validated. Freed numbers are reused, oldest first. Any thread may call these
// functions.
namespace Kovra::ODBC::HandleMap {

// The place of one handle number in the map. Slots are never moved or freed, so a thread can lock one before
// it knows whether the handle is valid.
struct alignas(64) Slot {
  LightMutex lock;  // held only to read or replace `object`
  std::weak_ptr<HandleObject> object;

  // The lock of the statement that the handle stands for, if any. Statement::Close resets `statement` and
  // then waits for the lock. A thread that holds the lock and finds `statement` set may therefore use the
  // statement until it releases the lock.
  LightMutex statementLock;
  std::atomic<Statement*> statement = nullptr;

  std::uint32_t nextFree = 0;  // used only by the generator of handle numbers
};

// The slots, in blocks of doubling size: the first block holds the slot of handle 1, the second those of 2
// and 3, and so on. A block is allocated when its first number is handed out.
extern std::array<std::atomic<Slot*>, std::numeric_limits<std::uint32_t>::digits> g_slotBlocks;

// Returns the slot of a handle, or null if that number has never been handed out.
inline Slot* FindSlot(SQLHANDLE handle) {
  const auto number = reinterpret_cast<std::uintptr_t>(handle);
  if (number - 1 >= std::numeric_limits<std::uint32_t>::max()) return nullptr;
  const int block = std::bit_width(number) - 1;
  Slot* const slots = g_slotBlocks[block].load(std::memory_order_acquire);
  return slots ? slots + (number - (std::uintptr_t{1} << block)) : nullptr;
}

// Takes the statement lock of a statement handle and returns the statement. Returns null, without the lock,
// if the handle is not a registered statement or another thread holds its lock.
[[gnu::always_inline]] inline Statement* TryLockStatement(SQLHANDLE handle) {
  Slot* const slot = FindSlot(handle);
  if (!slot || !slot->statementLock.try_lock()) return nullptr;
  Statement* const statement = slot->statement;
  if (!statement) slot->statementLock.unlock();
  return statement;
}

// Reserves a handle number and its slot. Throws HY014 if all numbers are in use.
SQLHANDLE TakeHandle();
// Unregisters a handle and releases its number for reuse.
void ReturnHandle(SQLHANDLE handle);

void Register(const std::shared_ptr<HandleObject>& object);
// Makes later lookups of the handle fail, even if a call in progress still holds the object.
void Unregister(SQLHANDLE handle);

// Returns the object of a handle, or null if the handle is not registered or has another type.
std::shared_ptr<HandleObject> Lookup(SQLSMALLINT type, SQLHANDLE handle);
template <class T>
std::shared_ptr<T> Lookup(SQLHANDLE handle) {
  return std::static_pointer_cast<T>(Lookup(T::kHandleType, handle));
}

// Creates an object and registers its handle.
template <class T, class... Arguments>
std::shared_ptr<T> Create(Arguments&&... arguments) {
  auto object = std::make_shared<T>(std::forward<Arguments>(arguments)...);
  Register(object);
  return object;
}

}  // namespace Kovra::ODBC::HandleMap
