/*
 * Looks up properties in two layers: values that were set, in a map under a mutex, and behind them
 * a constant sorted table of defaults that is read without the lock. Restoring a default therefore
 * just erases the set value, and the next lookup falls through to the table.
 */
#include "DSI/Client/PropertyTable.h"

#include <algorithm>

#include "DSI/Core/DSIException.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"

using Kovra::Support::AttributeData;

namespace Kovra::DSI {

AttributeData PropertyDefault::GetValue() const {
  return std::visit([](auto plain) { return AttributeData(plain); }, value);
}

AttributeData::Type PropertyDefault::GetType() const {
  return std::visit(
      []<class T>(T) {
        // The text alternative is a character pointer but counts as kovra_wstring, so that Set can
        // compare it with the type of a string value.
        return AttributeData::kTypeOf<std::conditional_t<std::is_pointer_v<T>, Support::kovra_wstring, T>>;
      },
      value);
}

const PropertyDefault* PropertyTable::FindDefault(std::int32_t id) const {
  // lower_bound gives the first id that isn't smaller, so the match must be checked: with ids 2, 5
  // and 9, a search for 6 stops at 9 and returns null.
  const auto found = std::ranges::lower_bound(m_defaults, id, {}, &PropertyDefault::id);
  return found != m_defaults.end() && found->id == id ? &*found : nullptr;
}

std::optional<AttributeData> PropertyTable::Find(std::int32_t id) const {
  {
    const std::lock_guard lock(m_lock);
    if (const auto found = m_values.find(id); found != m_values.end()) return found->second;
  }
  if (const PropertyDefault* row = FindDefault(id)) return row->GetValue();
  return std::nullopt;
}

AttributeData PropertyTable::Get(std::int32_t id) const {
  if (std::optional<AttributeData> value = Find(id)) return *std::move(value);
  KOVRA_THROW(DSIException(m_notFoundKey, {std::to_string(id)}));
}

void PropertyTable::Set(std::int32_t id, AttributeData value) {
  const PropertyDefault* row = FindDefault(id);
  if (row && row->GetType() != value.GetType())
    KOVRA_THROW(Support::InvalidOperationException(Support::QK_ERR_INVALID_OPR,
                                                   {u"SetProperty", u"PropertyTable", std::to_string(id)}));
  const std::lock_guard lock(m_lock);
  m_values.insert_or_assign(id, std::move(value));
}

void PropertyTable::RestoreDefault(std::int32_t id) {
  const std::lock_guard lock(m_lock);
  m_values.erase(id);
}

void PropertyTable::RestoreDefaults() {
  const std::lock_guard lock(m_lock);
  // FindDefault takes no lock, so it can be called while the mutex is held.
  std::erase_if(m_values, [this](const auto& entry) { return FindDefault(entry.first) != nullptr; });
}

}  // namespace Kovra::DSI
