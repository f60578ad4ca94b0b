#pragma once

#include <cstdint>
#include <string>

#include "Support/NumberConverter.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {

// The value of a setting. It is always stored as a string, and each typed getter parses that string, so
// Variant("5") and Variant(5u) give the same results. GetType returns the type that was passed to the
// constructor.
class Variant {
 public:
  enum class Type {
    WString = 0,
    String = 1,
    UInt16 = 2,
    UInt32 = 3,
    UInt64 = 4,
    Int16 = 5,
    Null = 8,
    Boolean = 9
  };

  Variant() = default;
  Variant(kovra_wstring text) : m_text(std::move(text)), m_type(Type::WString) {}
  Variant(const char16_t* text) : Variant(kovra_wstring(text)) {}
  Variant(const std::string& text) : m_text(text), m_type(Type::String) {}
  Variant(const char* text) : m_text(text), m_type(Type::String) {}
  Variant(std::uint16_t number) : Variant(number, Type::UInt16) {}
  Variant(std::uint32_t number) : Variant(number, Type::UInt32) {}
  Variant(std::uint64_t number) : Variant(number, Type::UInt64) {}
  Variant(std::int16_t number) : Variant(number, Type::Int16) {}
  Variant(bool value) : m_text(value ? u"1" : u"0"), m_type(Type::Boolean) {}

  Type GetType() const { return m_type; }
  const kovra_wstring& GetWStringValue() const { return m_text; }
  std::string GetStringValue() const { return m_text.GetAsUtf8(); }

  // These getters throw NumberConversionException if the string is not a number of the requested type.
  std::int16_t GetInt16Value() const { return Parse<std::int16_t>(); }
  std::int32_t GetInt32Value() const { return Parse<std::int32_t>(); }
  std::uint16_t GetUInt16Value() const { return Parse<std::uint16_t>(); }
  std::uint32_t GetUInt32Value() const { return Parse<std::uint32_t>(); }
  std::uint64_t GetUInt64Value() const { return Parse<std::uint64_t>(); }

  // Returns false for NULL, "", "0", "f", "n", "false" and "no", ignoring case, and true for any other value.
  bool GetBoolValue() const;

  // Compares the strings and ignores the types.
  friend bool operator==(const Variant& a, const Variant& b) { return a.m_text == b.m_text; }

 private:
  template <class T>
  Variant(T number, Type type) : m_text(NumberConverter::ConvertIntegerToWString(number)), m_type(type) {}
  template <class T>
  T Parse() const {
    return NumberConverter::ConvertWStringToInteger<T>(m_text, true);
  }

  kovra_wstring m_text;
  Type m_type = Type::Null;
};

}  // namespace Kovra::Support
