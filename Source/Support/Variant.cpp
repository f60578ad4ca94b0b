/*
 * Reads a setting as a boolean; NULL equals no listed word, hence its own check.
 */
#include "Support/Variant.h"

namespace Kovra::Support {

bool Variant::GetBoolValue() const {
  for (const char16_t* no : {u"", u"0", u"f", u"n", u"false", u"no"})
    if (kovra_wstring(no).IsEqual(m_text, false)) return false;
  return !m_text.IsNull();
}

}  // namespace Kovra::Support
