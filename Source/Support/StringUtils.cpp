/*
 * Edits strings in place, without regard to the locale.
 */
#include "Support/StringUtils.h"

#include <algorithm>

namespace Kovra::Support::StringUtils {
namespace {

constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";

}  // namespace

void TrimLeft(std::string& text) { text.erase(0, text.find_first_not_of(kWhiteSpace)); }

// For text that is all white space, the search returns npos, and npos + 1 wraps to 0, so
// everything is erased.
void TrimRight(std::string& text) { text.erase(text.find_last_not_of(kWhiteSpace) + 1); }

void ToUpper(std::string& text) {
  std::ranges::transform(text, text.begin(),
                         [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; });
}

}  // namespace Kovra::Support::StringUtils
