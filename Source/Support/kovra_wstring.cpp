/*
 * Builds a nullable UTF-16 string from std::u16string and a null flag, and leaves case mapping,
 * locale-aware comparison and regular expressions to ICU. Other encodings pass through
 * WideStringConverter on the way in and out. NULL goes with empty text, which methods that look
 * only at the text rely on; the moves and Clear use Swap to keep the two in step. Case-insensitive
 * comparison tries plain ASCII first and falls back to case folding.
 */
#include "Support/kovra_wstring.h"

#include <unicode/locid.h>
#include <unicode/regex.h>
#include <unicode/uchar.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <limits>
#include <optional>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::Support {
namespace {

// ICU takes lengths as int32_t and reads -1 as "null-terminated", so larger sizes are rejected
// instead of cast: 4,294,967,295 would turn into -1.
std::int32_t ToIcuLength(std::size_t length) {
  if (length > std::numeric_limits<std::int32_t>::max()) KOVRA_THROW(SupportException(QK_ERR_OUT_OF_MEMORY));
  return static_cast<std::int32_t>(length);
}

// Returns a read-only ICU string that refers to `text` without copying it.
icu::UnicodeString Alias(std::u16string_view text) { return {false, text.data(), ToIcuLength(text.size())}; }

// In Turkish and Azerbaijani, "I" and "i" are different letters even in a case-insensitive comparison.
std::uint32_t GetCaseFoldOptions() {
  // The language is looked up once, on the first call; a later change of ICU's default locale has
  // no effect here.
  static const bool isTurkic = [] {
    const std::string_view language = icu::Locale::getDefault().getLanguage();
    return language == "tr" || language == "az";
  }();
  return isTurkic ? U_FOLD_CASE_EXCLUDE_SPECIAL_I : U_FOLD_CASE_DEFAULT;
}

int Sign(int n) { return (n > 0) - (n < 0); }

// Compares two ASCII strings, ignoring case. Returns nullopt if either has other characters, which need ICU.
std::optional<int> CompareAscii(std::u16string_view a, std::u16string_view b) {
  const auto isAscii = [](char16_t c) { return c < 0x80; };
  // Both strings are checked to the end, because a non-ASCII character can fold to an ASCII one:
  // the Kelvin sign U+212A folds to "k".
  if (!std::ranges::all_of(a, isAscii) || !std::ranges::all_of(b, isAscii)) return std::nullopt;
  const auto order = std::lexicographical_compare_three_way(
      a.begin(), a.end(), b.begin(), b.end(),
      [](char16_t x, char16_t y) { return StringUtils::ToLower(x) <=> StringUtils::ToLower(y); });
  return (order > 0) - (order < 0);
}

// Applies one of ICU's case-mapping functions, whose `option` is a locale name or a set of flags. If the
// result is longer than the input, the first call only returns the required length, and a second call writes
// the result.
template <class Function, class Option>
void MapCase(std::u16string& text, Function map, Option option) {
  std::u16string mapped(text.size(), u'\0');
  // The initial status only starts the loop. It is reset before each call because ICU does nothing
  // when given a failed status. Upper-casing "ß" starts with one unit, gets 2 and an overflow,
  // grows the buffer and then writes "SS". The same resize cuts off the rest if the result is
  // shorter.
  for (UErrorCode status = U_BUFFER_OVERFLOW_ERROR; status == U_BUFFER_OVERFLOW_ERROR;) {
    status = U_ZERO_ERROR;
    mapped.resize(map(mapped.data(), ToIcuLength(mapped.size()), text.data(), ToIcuLength(text.size()),
                      option, &status));
  }
  text = std::move(mapped);
}

// A null name selects ICU's default locale.
const char* GetLocaleName(LocaleMode mode) { return mode == LocaleMode::Default ? nullptr : "en_US"; }

}  // namespace

kovra_wstring::kovra_wstring(const char* text) : kovra_wstring(text, kNullTerminated, EncodingType::Utf8) {}

kovra_wstring::kovra_wstring(const std::string& text) : kovra_wstring(Utf8ToWString(text)) {}

kovra_wstring::kovra_wstring(const char16_t* text) : m_isNull(!text) {
  if (text) m_text = text;
}

kovra_wstring::kovra_wstring(const void* bytes, std::int64_t length, EncodingType encoding)
    : kovra_wstring(WideStringConverter::ConvertToWString(bytes, length, encoding)) {}

kovra_wstring::kovra_wstring(const SqlData& value) {
  if (!value.IsNull())
    *this = {value.GetBuffer(), static_cast<std::int64_t>(value.GetLength()),
             value.GetMetadata().GetEncoding()};
}

// Starts as NULL and swaps, so `other` ends up NULL with empty text; a default move would leave
// its flag unchanged.
kovra_wstring::kovra_wstring(kovra_wstring&& other) noexcept { Swap(other); }

kovra_wstring& kovra_wstring::operator=(kovra_wstring&& other) noexcept {
  // The temporary takes the content before the swap, so a self-move keeps the text.
  kovra_wstring(std::move(other)).Swap(*this);
  return *this;
}

std::string kovra_wstring::GetAsString(EncodingType encoding) const {
  return WideStringConverter::ConvertFromWString(m_text, encoding);
}

void kovra_wstring::Clear() { kovra_wstring().Swap(*this); }

void kovra_wstring::Swap(kovra_wstring& other) noexcept {
  m_text.swap(other.m_text);
  std::swap(m_isNull, other.m_isNull);
}

kovra_wstring& kovra_wstring::operator+=(const kovra_wstring& other) {
  m_text += other.m_text;
  m_isNull = m_isNull && other.m_isNull;
  return *this;
}

std::strong_ordering operator<=>(const kovra_wstring& a, const kovra_wstring& b) {
  // The operands are reversed because false sorts before true: if only `a` is NULL, false <=> true
  // gives less.
  if (a.m_isNull || b.m_isNull) return b.m_isNull <=> a.m_isNull;
  return a.m_text <=> b.m_text;
}

std::int32_t kovra_wstring::Compare(const kovra_wstring& other, ComparisonMode mode) const {
  // The branches below see only the text and would call NULL and "" equal.
  if (m_isNull || other.m_isNull) return Compare(other, true);
  switch (mode) {
    case ComparisonMode::CaseInsensitive:
      if (const auto order = CompareAscii(m_text, other.m_text)) return *order;
      return GetCaseFolded().Compare(other.GetCaseFolded(), true);
    case ComparisonMode::CaseInsensitiveInLocale: {
      UErrorCode status = U_ZERO_ERROR;
      return Sign(u_strCaseCompare(m_text.data(), ToIcuLength(m_text.size()), other.m_text.data(),
                                   ToIcuLength(other.m_text.size()), GetCaseFoldOptions(), &status));
    }
  }
  KOVRA_ABORT("Invalid enum value %d", static_cast<int>(mode));
}

std::int32_t kovra_wstring::Compare(const kovra_wstring& other, bool caseSensitive) const {
  if (!caseSensitive) return Compare(other, ComparisonMode::CaseInsensitive);
  const auto order = *this <=> other;
  return (order > 0) - (order < 0);
}

std::int64_t kovra_wstring::Find(const kovra_wstring& other, std::int64_t start) const {
  // std::u16string::find would report an empty string right at `start`, and GetNextToken would
  // then not advance.
  if (other.m_text.empty()) return -1;
  const std::size_t at = m_text.find(other.m_text, std::max<std::int64_t>(start, 0));
  return at == m_text.npos ? -1 : static_cast<std::int64_t>(at);
}

bool kovra_wstring::StartsWith(const kovra_wstring& other) const {
  return !m_isNull && !other.m_isNull && m_text.starts_with(other.m_text);
}

kovra_wstring kovra_wstring::Substr(std::int64_t start) const { return Substr(start, GetLength()); }

kovra_wstring kovra_wstring::Substr(std::int64_t start, std::int64_t length) const {
  if (m_isNull) return {};
  // substr throws if it starts past the end, so `start` is clamped. A negative one moves to 0
  // without shortening `length`: Substr(-2, 3) of "abcd" is "abc".
  const std::int64_t from = std::clamp<std::int64_t>(start, 0, GetLength());
  return GetView().substr(from, std::max<std::int64_t>(length, 0));
}

kovra_wstring& kovra_wstring::Replace(const kovra_wstring& from, const kovra_wstring& to) {
  if (!to.m_isNull) StringUtils::ReplaceAll(m_text, from.m_text, to.m_text);
  return *this;
}

kovra_wstring& kovra_wstring::RegexReplace(const kovra_wstring& pattern, const kovra_wstring& replacement,
                                           std::uint32_t flags) {
  constexpr std::uint32_t kIcuFlags =
      UREGEX_CASE_INSENSITIVE | UREGEX_COMMENTS | UREGEX_MULTILINE | UREGEX_DOTALL;
  // The matcher keeps a reference to its input, so `text` must be a variable that outlives it. The
  // aliases point into m_text, which must not change before `result` is complete.
  const icu::UnicodeString text = Alias(m_text);
  const icu::UnicodeString substitute = Alias(replacement.m_text);
  UErrorCode status = U_ZERO_ERROR;
  icu::RegexMatcher matcher(Alias(pattern.m_text), text, flags & kIcuFlags, status);
  const icu::UnicodeString result = flags & kReplaceFirst ? matcher.replaceFirst(substitute, status)
                                                          : matcher.replaceAll(substitute, status);
  // One check is enough, since ICU's calls do nothing after an earlier failure has set the status.
  if (U_FAILURE(status)) KOVRA_THROW(ProductException(u"ICURegexError", {pattern}));
  // A pattern such as "x*" matches even empty text, so without this guard a NULL string could
  // receive text.
  if (!m_isNull) m_text.assign(result.getBuffer(), result.length());
  return *this;
}

// Start with `position` 0 and stop once it is -1. For "a,b" the calls give "a" with position 2,
// then "b" with -1. For "a," the first call leaves position 2, which is the end, so one more call
// gives NULL and -1.
void kovra_wstring::GetNextToken(kovra_wstring& token, std::int64_t& position,
                                 const kovra_wstring& separator) const {
  if (m_isNull || position < 0 || position >= GetLength()) {
    position = -1;
    token.Clear();
    return;
  }
  std::u16string text;
  for (;;) {
    const std::int64_t end = Find(separator, position);
    if (end < 0) {
      text += GetView().substr(position);
      position = -1;
      break;
    }
    const std::u16string_view piece = GetView().substr(position, end - position);
    // The backslash stays in the token: "a\,b,c" gives the piece "a\", then "b", joined to "a\,b",
    // and leaves `position` at 5.
    text += piece;
    // A backslash escapes the separator only if no other backslash occurs since the previous separator. In
    // x\y\,z the comma is therefore still a separator.
    const bool isEscaped = !piece.empty() && piece.find(u'\\') == piece.size() - 1;
    position = end + separator.GetLength();
    if (!isEscaped) break;
    text += separator[0];
    if (position >= GetLength()) {
      position = -1;
      break;
    }
  }
  token = std::move(text);
}

kovra_wstring& kovra_wstring::Trim() {
  const auto isNotWhitespace = [](char16_t c) { return c != u' ' && !u_isWhitespace(c); };
  m_text.erase(std::find_if(m_text.rbegin(), m_text.rend(), isNotWhitespace).base(), m_text.end());
  m_text.erase(m_text.begin(), std::find_if(m_text.begin(), m_text.end(), isNotWhitespace));
  return *this;
}

kovra_wstring& kovra_wstring::TrimTrailingBlanks() {
  // If there are only blanks, find_last_not_of returns npos; npos + 1 wraps to 0 and the whole
  // text is erased.
  m_text.erase(m_text.find_last_not_of(u" \t") + 1);
  return *this;
}

kovra_wstring& kovra_wstring::TruncateAtNul(std::int64_t start) {
  const std::size_t at = m_text.find(u'\0', std::max<std::int64_t>(start, 0));
  if (at != m_text.npos) m_text.resize(at);
  return *this;
}

kovra_wstring& kovra_wstring::ToLower(LocaleMode mode) {
  MapCase(m_text, u_strToLower, GetLocaleName(mode));
  return *this;
}

kovra_wstring& kovra_wstring::ToUpper(LocaleMode mode) {
  MapCase(m_text, u_strToUpper, GetLocaleName(mode));
  return *this;
}

kovra_wstring kovra_wstring::GetCaseFolded() const {
  kovra_wstring folded = *this;
  MapCase(folded.m_text, u_strFoldCase, U_FOLD_CASE_DEFAULT);
  // Default folding turns "İ" into "i" plus the combining dot U+0307, and dropping the dot makes
  // it match "i".
  return folded.Replace(u"i\u0307", u"i");
}

kovra_wstring Utf8ToWString(std::string_view text) {
  return kovra_wstring(text.data(), static_cast<std::int64_t>(text.size()), EncodingType::Utf8);
}

}  // namespace Kovra::Support
