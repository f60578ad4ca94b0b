/*
 * Looks up user properties and turns invalid values into a ConnectionFailure that names the
 * property and its value.
 */
#include "DrillClient/Properties.h"

#include "DrillClient/Ascii.h"

namespace Drill {

std::optional<std::string> Properties::find(std::string_view name) const {
  const auto found = m_all.find(std::string(name));
  return found == m_all.end() ? std::nullopt : std::optional(found->second);
}

bool Properties::readFlag(std::string_view name, bool defaultValue) const {
  // The default takes the same path as a given value, so a missing property passes the check
  // below. An empty value is refused.
  const std::string value = find(name).value_or(defaultValue ? "true" : "false");
  const bool isTrue = EqualsIgnoreCase(value, "true");
  if (!isTrue && !EqualsIgnoreCase(value, "false"))
    throw ConnectionFailure{ConnectionStatus::Failure, "The user property " + std::string(name) +
                                                           " must be true or false, not \"" + value + "\"."};
  return isTrue;
}

// The end of read() for values such as "1.x", whatever the types of its numbers.
void Properties::throwInvalidValue(std::string_view name, const std::string& value) {
  throw ConnectionFailure{ConnectionStatus::Failure,
                          "The user property " + std::string(name) + " can't be \"" + value + "\"."};
}

}  // namespace Drill
