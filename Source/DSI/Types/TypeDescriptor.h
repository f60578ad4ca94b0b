#pragma once

#include <cstddef>
#include <vector>

namespace Kovra::Support {
class SqlTypeMetadata;
}

namespace Kovra::DSI {

// How a SqlData holds the values of a SQL type: for those who read the bytes in its buffer without knowing
// the C++ types.
class TypeDescriptor {
 public:
  enum class Kind {
    Int8 = 0,
    UInt8 = 1,
    Int16 = 2,
    UInt16 = 3,
    Int32 = 4,
    UInt32 = 5,
    Int64 = 6,
    UInt64 = 7,
    Double = 8,
    Float = 9,
    Bytes = 10,
    VarBytes = 11  // `size` is the most that there can be
  };
  struct Field {
    Kind kind;
    std::size_t offset, size;  // in bytes
    bool operator==(const Field&) const = default;
  };
  using Check = bool (*)(const void* value);

  // Throws a std::runtime_error when there are no fields, when they overlap, when another one follows
  // VarBytes, and when a type size is given that they don't fit into. 0 means that values differ in size.
  TypeDescriptor(std::vector<Field> fields, std::size_t typeSize, Check check = nullptr);

  // Throws a std::runtime_error for a type of the product's own.
  static TypeDescriptor GetDescriptorForStandardType(const Support::SqlTypeMetadata& type);

  const std::vector<Field>& GetFields() const { return m_fields; }
  std::size_t GetTypeSize() const { return m_typeSize; }
  // True for types all of whose values are valid.
  bool IsValid(const void* value) const { return !m_check || m_check(value); }

 private:
  std::vector<Field> m_fields;
  std::size_t m_typeSize;
  Check m_check;
};

}  // namespace Kovra::DSI
