#include "ODBC/Attributes/Attributes.h"

#include <algorithm>

namespace Kovra::ODBC {

void Attributes::RegisterListener(Attributes& listener) {
  const std::lock_guard lock(m_lock);
  if (std::ranges::find(m_listeners, &listener) == m_listeners.end()) m_listeners.push_back(&listener);
}

void Attributes::UnregisterListener(Attributes& listener) {
  const std::lock_guard lock(m_lock);
  std::erase(m_listeners, &listener);
}

void Attributes::NotifyListeners(SQLINTEGER attribute, const ValueIn& value) {
  const std::lock_guard lock(m_lock);
  for (Attributes* listener : m_listeners) listener->OnAttributeChanged(attribute, value);
}

}  // namespace Kovra::ODBC
