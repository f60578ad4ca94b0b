/*
 * Answers type lookups from two maps under one mutex. The last reported type wins over the current
 * columns, and the first answer for a binding generation is then frozen.
 */
#include "ODBC/Descriptor/ExpectedTypes.h"

namespace Kovra::ODBC {
namespace {

// The returned pointer refers to the metadata but shares ownership of the columns, so a remembered
// type outlives their replacement.
ExpectedTypes::Type GetType(SQLUSMALLINT number, const ExpectedTypes::Columns& columns) {
  return {columns, &columns->GetColumn(number - 1).GetMetadata()};
}

}  // namespace

void ExpectedTypes::SetReported(SQLUSMALLINT number, const Columns& columns) {
  const std::lock_guard lock(m_lock);
  m_reported[number] = GetType(number, columns);
}

ExpectedTypes::Type ExpectedTypes::Get(SQLUSMALLINT number, const Columns& columns) const {
  const std::lock_guard lock(m_lock);
  const auto reported = m_reported.find(number);
  return reported == m_reported.end() ? GetType(number, columns) : reported->second;
}

ExpectedTypes::Type ExpectedTypes::GetForBinding(SQLUSMALLINT number, const Binding& binding,
                                                 const Columns& columns) {
  // Get locks the non-recursive mutex itself, so it must run before the lock below.
  Type type = Get(number, columns);
  const std::lock_guard lock(m_lock);
  BoundType& bound = m_bound[number];
  if (bound.generation != binding.generation) bound = {binding.generation, std::move(type)};
  return bound.type;
}

void ExpectedTypes::Clear() {
  const std::lock_guard lock(m_lock);
  m_reported.clear();
  m_bound.clear();
}

}  // namespace Kovra::ODBC
