#pragma once

#include <cstdint>
#include <type_traits>
#include <variant>

#include "Support/kovra_wstring.h"

namespace Kovra::Support {

// The value of an ODBC attribute or of a data source property: a string, a pointer, or an integer of exactly
// the type that was passed to the constructor. The "native" integers are as wide as SQLLEN and SQLULEN. This
// is a value type, and threads may read one object concurrently.
class AttributeData {
 public:
  // GetType derives these values from the order of the alternatives of m_value. The value 1 is unused.
  enum class Type {
    Pointer = 0,
    WString = 2,
    Int32 = 3,
    UInt32 = 4,
    Int16 = 5,
    UInt16 = 6,
    IntNative = 7,
    UIntNative = 8
  };

  // The Type that holds a value of the C++ type T.
  template <class T>
  static constexpr Type kTypeOf = [] {
    if constexpr (std::is_pointer_v<T>) return Type::Pointer;
    if constexpr (std::is_same_v<T, kovra_wstring>) return Type::WString;
    constexpr bool isSigned = std::is_signed_v<T>;
    if constexpr (sizeof(T) == 2) return isSigned ? Type::Int16 : Type::UInt16;
    if constexpr (sizeof(T) == 4) return isSigned ? Type::Int32 : Type::UInt32;
    return isSigned ? Type::IntNative : Type::UIntNative;
  }();

  AttributeData() : AttributeData(std::uint32_t{0}) {}
  explicit AttributeData(void* pointer) : m_value(pointer) {}
  explicit AttributeData(kovra_wstring text) : m_value(std::move(text)) {}
  explicit AttributeData(std::int32_t number) : m_value(number) {}
  explicit AttributeData(std::uint32_t number) : m_value(number) {}
  explicit AttributeData(std::int16_t number) : m_value(number) {}
  explicit AttributeData(std::uint16_t number) : m_value(number) {}
  explicit AttributeData(std::int64_t number) : m_value(number) {}
  explicit AttributeData(std::uint64_t number) : m_value(number) {}

  Type GetType() const { return static_cast<Type>(m_value.index() ? m_value.index() + 1 : 0); }

  // These getters throw InvalidOperationException unless the value has exactly the requested type.
  template <class T>
  const T& GetValue() const {
    return Get<T>("GetValue");
  }
  void* GetPointerValue() const { return Get<void*>("GetPointerValue"); }
  const kovra_wstring& GetWStringValue() const { return Get<kovra_wstring>("GetWStringValue"); }
  std::int32_t GetInt32Value() const { return Get<std::int32_t>("GetInt32Value"); }
  std::uint32_t GetUInt32Value() const { return Get<std::uint32_t>("GetUInt32Value"); }
  std::int16_t GetInt16Value() const { return Get<std::int16_t>("GetInt16Value"); }
  std::uint16_t GetUInt16Value() const { return Get<std::uint16_t>("GetUInt16Value"); }
  std::int64_t GetIntNativeValue() const { return Get<std::int64_t>("GetIntNativeValue"); }
  // Returns a native unsigned integer, a 32-bit unsigned integer or a pointer. Throws for other types.
  std::uint64_t GetUIntNativeValue() const;
  // Returns an integer of any type. Throws for a string or a pointer.
  std::int64_t GetIntegerValue() const;

 private:
  template <class T>
  const T& Get(const char* getter) const {
    if (const T* value = std::get_if<T>(&m_value)) return *value;
    ThrowWrongType(getter);
  }
  [[noreturn]] static void ThrowWrongType(const char* getter);

  std::variant<void*, kovra_wstring, std::int32_t, std::uint32_t, std::int16_t, std::uint16_t, std::int64_t,
               std::uint64_t>
      m_value;
};

}  // namespace Kovra::Support
