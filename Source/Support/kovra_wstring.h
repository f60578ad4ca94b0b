#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "Support/EncodingType.h"

namespace Kovra::Support {

class SqlData;

// CaseInsensitive gives the same result in every locale, so it suits identifiers and keywords.
// CaseInsensitiveInLocale treats "I" and "i" as different letters if the user's language is Turkish or
// Azerbaijani.
enum class ComparisonMode { CaseInsensitive, CaseInsensitiveInLocale };

// Selects the rules of case mapping: those of ICU's default locale, or those of en_US, which suit keywords.
enum class LocaleMode { Default, UnitedStates };

// The driver's string type. It holds UTF-16 text or NULL. NULL differs from the empty string: for example, a
// NULL catalog argument doesn't filter the result, but an empty one does. Lengths and indices count UTF-16
// code units. Like std::string, it is not synchronized.
class kovra_wstring {
 public:
  kovra_wstring() = default;  // NULL
  // Narrow strings are read as UTF-8. A null pointer gives NULL.
  kovra_wstring(const char* text);
  kovra_wstring(const std::string& text);
  kovra_wstring(const char16_t* text);
  kovra_wstring(std::u16string text) : m_text(std::move(text)), m_isNull(false) {}
  kovra_wstring(std::u16string_view text) : m_text(text), m_isNull(false) {}
  // Decodes a string in the given encoding. `length` is a number of bytes or kNullTerminated.
  kovra_wstring(const void* bytes, std::int64_t length, EncodingType encoding);
  // Decodes a SQL character value. A SQL NULL gives NULL.
  explicit kovra_wstring(const SqlData& value);

  kovra_wstring(const kovra_wstring&) = default;
  kovra_wstring& operator=(const kovra_wstring&) = default;
  kovra_wstring(kovra_wstring&& other) noexcept;  // Leaves `other` NULL.
  kovra_wstring& operator=(kovra_wstring&& other) noexcept;

  bool IsNull() const { return m_isNull; }
  bool IsEmpty() const { return m_text.empty(); }  // Also true for NULL.
  std::int64_t GetLength() const { return static_cast<std::int64_t>(m_text.size()); }
  std::int64_t GetLengthInBytes() const { return GetLength() * 2; }
  std::u16string_view GetView() const { return m_text; }

  // Returns the string in the given encoding, without a terminator. NULL gives an empty string.
  std::string GetAsString(EncodingType encoding) const;
  std::string GetAsUtf8() const { return GetAsString(EncodingType::Utf8); }

  void Clear();  // Sets the string to NULL.
  void Swap(kovra_wstring& other) noexcept;

  // Appending NULL changes nothing; NULL + NULL is NULL.
  kovra_wstring& operator+=(const kovra_wstring& other);
  friend kovra_wstring operator+(kovra_wstring left, const kovra_wstring& right) { return left += right; }

  // Strings are ordered by their code units. NULL sorts before all other strings.
  friend bool operator==(const kovra_wstring& a, const kovra_wstring& b) {
    return a.m_isNull == b.m_isNull && a.m_text == b.m_text;
  }
  friend std::strong_ordering operator<=>(const kovra_wstring& a, const kovra_wstring& b);
  // Returns -1, 0 or 1. Passing false for `caseSensitive` selects ComparisonMode::CaseInsensitive.
  std::int32_t Compare(const kovra_wstring& other, ComparisonMode mode) const;
  std::int32_t Compare(const kovra_wstring& other, bool caseSensitive) const;
  bool IsEqual(const kovra_wstring& other, ComparisonMode mode) const { return Compare(other, mode) == 0; }
  bool IsEqual(const kovra_wstring& other, bool caseSensitive) const {
    return Compare(other, caseSensitive) == 0;
  }

  // Returns the index of the first occurrence at or after `start`, or -1 if there is none or `other` is
  // empty.
  std::int64_t Find(const kovra_wstring& other, std::int64_t start = 0) const;
  bool StartsWith(const kovra_wstring& other) const;
  kovra_wstring Substr(std::int64_t start) const;
  kovra_wstring Substr(std::int64_t start, std::int64_t length) const;
  // Returns U+FFFF if the index is out of range.
  char16_t operator[](std::size_t index) const { return index < m_text.size() ? m_text[index] : u'\xFFFF'; }

  kovra_wstring& Replace(const kovra_wstring& from, const kovra_wstring& to);
  // Makes RegexReplace replace only the first match.
  static constexpr std::uint32_t kReplaceFirst = 0x80000000u;
  // Replaces the matches of an ICU regular expression. `flags` combines ICU's UREGEX_* flags and
  // kReplaceFirst. Throws ProductException if the pattern or the replacement is invalid.
  kovra_wstring& RegexReplace(const kovra_wstring& pattern, const kovra_wstring& replacement,
                              std::uint32_t flags);
  // Reads the token from `position` to the next `separator`, and moves `position` past the separator. A
  // separator that follows a backslash is part of the token. After the last token, `position` is -1.
  void GetNextToken(kovra_wstring& token, std::int64_t& position, const kovra_wstring& separator) const;
  kovra_wstring& Trim();                // Removes white space from both ends.
  kovra_wstring& TrimTrailingBlanks();  // Removes trailing spaces and tabs.
  kovra_wstring& TruncateAtNul(std::int64_t start = 0);
  // ToLower and ToUpper apply full Unicode case mapping, which can change the length.
  kovra_wstring& ToLower(LocaleMode mode = LocaleMode::UnitedStates);
  kovra_wstring& ToUpper(LocaleMode mode = LocaleMode::UnitedStates);
  // Returns a copy for case-insensitive comparison. "I", "i" and the dotted "İ" all become "i", in every
  // locale.
  kovra_wstring GetCaseFolded() const;

  // The process-wide encodings. They are UTF-8 until the driver sets them at startup, before other threads
  // run.
  static EncodingType GetAnsiEncoding() { return s_ansiEncoding; }
  static EncodingType GetDriverManagerEncoding() { return s_driverManagerEncoding; }
  static EncodingType GetSqlCharDataEncoding() { return s_sqlCharDataEncoding; }
  static EncodingType GetSqlWCharDataEncoding() { return s_sqlWCharDataEncoding; }
  static void SetAnsiEncoding(EncodingType encoding) { s_ansiEncoding = encoding; }
  static void SetDriverManagerEncoding(EncodingType encoding) { s_driverManagerEncoding = encoding; }
  static void SetSqlCharDataEncoding(EncodingType encoding) { s_sqlCharDataEncoding = encoding; }
  static void SetSqlWCharDataEncoding(EncodingType encoding) { s_sqlWCharDataEncoding = encoding; }

 private:
  std::u16string m_text;
  bool m_isNull = true;

  inline static EncodingType s_ansiEncoding = EncodingType::Utf8;
  inline static EncodingType s_driverManagerEncoding = EncodingType::Utf8;
  inline static EncodingType s_sqlCharDataEncoding = EncodingType::Utf8;
  inline static EncodingType s_sqlWCharDataEncoding = EncodingType::Utf8;
};

kovra_wstring Utf8ToWString(std::string_view text);

}  // namespace Kovra::Support
