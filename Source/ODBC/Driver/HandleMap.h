#pragma once

#include <memory>
#include <utility>

#include "ODBC/Driver/HandleObject.h"

// Finds the object behind a handle. A handle is a small number, never an address, so any value that an
// application passes can be tested. Freed numbers are used again, the oldest first. Any thread may call this.
namespace Kovra::ODBC::HandleMap {

SQLHANDLE TakeHandle();  // throws HY014 when all are in use
void ReturnHandle(SQLHANDLE handle);

void Register(const std::shared_ptr<HandleObject>& object);
// Nobody finds the object any more, even if a call still holds it.
void Unregister(SQLHANDLE handle);

// Null unless the handle is of that type and its object alive.
std::shared_ptr<HandleObject> Lookup(SQLSMALLINT type, SQLHANDLE handle);
template <class T>
std::shared_ptr<T> Lookup(SQLHANDLE handle) {
  return std::static_pointer_cast<T>(Lookup(T::kHandleType, handle));
}

template <class T, class... Arguments>
std::shared_ptr<T> Create(Arguments&&... arguments) {
  auto object = std::make_shared<T>(std::forward<Arguments>(arguments)...);
  Register(object);
  return object;
}

}  // namespace Kovra::ODBC::HandleMap
