#pragma once

#include <memory>
#include <utility>

#include "ODBC/Driver/HandleObject.h"

// Maps handles to their objects. A handle is a small number, never an address, so any value that an
// application passes can be validated. Freed numbers are reused, oldest first. Any thread may call these
// functions.
namespace Kovra::ODBC::HandleMap {

// Reserves a handle value. Throws HY014 if all values are in use.
SQLHANDLE TakeHandle();
// Unregisters a handle value and releases it for reuse.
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
