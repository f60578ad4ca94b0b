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

// Names and keywords are compared in the first way, which is the same in every locale. In the second "I" and
// "i" are two letters for users whose language has a dotless i.
enum class ComparisonMode { CaseInsensitive, CaseInsensitiveInLocale };

// Selects the rules of case mapping: those of ICU's default locale, or those of en_US, which suit keywords.
enum class LocaleMode { Default, UnitedStates };

// The string type of the whole driver: UTF-16 text, or NULL, which is not the empty string (a catalog
// argument that is NULL doesn't restrict anything, an empty one does). Lengths and indices count UTF-16
// code units; -1 stands for "not found". Not synchronised.
class kovra_wstring {
 public:
  kovra_wstring() = default;  // NULL
  // Without an encoding, narrow text is the driver's or the system's own: UTF-8. A null pointer gives NULL.
  kovra_wstring(const char* text);
  kovra_wstring(const std::string& text);
  kovra_wstring(const char16_t* text);
  kovra_wstring(std::u16string text) : m_text(std::move(text)), m_isNull(false) {}
  kovra_wstring(std::u16string_view text) : m_text(text), m_isNull(false) {}
  // `length` in bytes, or kNullTerminated.
  kovra_wstring(const void* bytes, std::int64_t length, EncodingType encoding);
  // The text of a character value; NULL for NULL.
  explicit kovra_wstring(const SqlData& value);

  kovra_wstring(const kovra_wstring&) = default;
  kovra_wstring& operator=(const kovra_wstring&) = default;
  kovra_wstring(kovra_wstring&& other) noexcept;  // leaves `other` NULL
  kovra_wstring& operator=(kovra_wstring&& other) noexcept;

  bool IsNull() const { return m_isNull; }
  bool IsEmpty() const { return m_text.empty(); }  // true for NULL too
  std::int64_t GetLength() const { return static_cast<std::int64_t>(m_text.size()); }
  std::int64_t GetLengthInBytes() const { return GetLength() * 2; }
  std::u16string_view GetView() const { return m_text; }

  // Text in another encoding, without a terminator; NULL gives an empty text.
  std::string GetAsString(EncodingType encoding) const;
  std::string GetAsUtf8() const { return GetAsString(EncodingType::Utf8); }

  void Clear();  // makes it NULL
  void Swap(kovra_wstring& other) noexcept;

  // Appending NULL changes nothing; NULL + NULL is NULL.
  kovra_wstring& operator+=(const kovra_wstring& other);
  friend kovra_wstring operator+(kovra_wstring left, const kovra_wstring& right) { return left += right; }

  // Code-unit order, NULL before everything else.
  friend bool operator==(const kovra_wstring& a, const kovra_wstring& b) {
    return a.m_isNull == b.m_isNull && a.m_text == b.m_text;
  }
  friend std::strong_ordering operator<=>(const kovra_wstring& a, const kovra_wstring& b);
  std::int32_t Compare(const kovra_wstring& other, ComparisonMode mode) const;
  std::int32_t Compare(const kovra_wstring& other, bool caseSensitive) const;  // without: CaseInsensitive
  bool IsEqual(const kovra_wstring& other, ComparisonMode mode) const { return Compare(other, mode) == 0; }
  bool IsEqual(const kovra_wstring& other, bool caseSensitive) const {
    return Compare(other, caseSensitive) == 0;
  }

  std::int64_t Find(const kovra_wstring& other, std::int64_t start = 0) const;
  bool StartsWith(const kovra_wstring& other) const;
  kovra_wstring Substr(std::int64_t start) const;
  kovra_wstring Substr(std::int64_t start, std::int64_t length) const;
  char16_t operator[](std::size_t index) const { return index < m_text.size() ? m_text[index] : u'\xFFFF'; }

  kovra_wstring& Replace(const kovra_wstring& from, const kovra_wstring& to);
  // `flags` are ICU's, and kReplaceFirst.
  static constexpr std::uint32_t kReplaceFirst = 0x80000000u;
  kovra_wstring& RegexReplace(const kovra_wstring& pattern, const kovra_wstring& replacement,
                              std::uint32_t flags);
  // Cuts the text at `separator`, which a backslash before it makes part of the token. `position` is -1
  // after the last token.
  void GetNextToken(kovra_wstring& token, std::int64_t& position, const kovra_wstring& separator) const;
  kovra_wstring& Trim();                // white space at both ends
  kovra_wstring& TrimTrailingBlanks();  // spaces and tabs at the end
  kovra_wstring& TruncateAtNul(std::int64_t start = 0);
  // Full Unicode case mapping, which can change the length.
  kovra_wstring& ToLower(LocaleMode mode = LocaleMode::UnitedStates);
  kovra_wstring& ToUpper(LocaleMode mode = LocaleMode::UnitedStates);
  // Folded so that the capital I with a dot, "I" and "i" are one letter in every locale.
  kovra_wstring GetCaseFolded() const;

  // The process-wide encodings. Start-up sets them before any other thread runs; until then all are UTF-8.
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
