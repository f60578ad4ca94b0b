#pragma once

#include <cstddef>
#include <vector>

namespace Kovra::Support {
class SqlTypeMetadata;
}

namespace Kovra::DSI {

// Describes the memory layout of a SQL type's values in a SqlData buffer, for callers that read the bytes
// without knowing the C++ types. It is an immutable value, so threads may share it.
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
    VarBytes = 11  // variable length; the field's `size` is the maximum
  };
  struct Field {
    Kind kind;
    std::size_t offset, size;  // in bytes
    bool operator==(const Field&) const = default;
  };
  using Check = bool (*)(const void* value);

  // A `typeSize` of 0 means that values vary in size. Throws std::runtime_error if there are no fields, if
  // fields overlap, if a field follows a VarBytes field, or if the fields don't fit into `typeSize`.
  TypeDescriptor(std::vector<Field> fields, std::size_t typeSize, Check check = nullptr);

  // Returns the layout of a standard SQL type. Throws std::runtime_error for a driver-specific type.
  static TypeDescriptor GetDescriptorForStandardType(const Support::SqlTypeMetadata& type);

  const std::vector<Field>& GetFields() const { return m_fields; }
  std::size_t GetTypeSize() const { return m_typeSize; }
  // Returns whether the bytes form a valid value. Without a Check function, every value is valid.
  bool IsValid(const void* value) const { return !m_check || m_check(value); }

 private:
  std::vector<Field> m_fields;
  std::size_t m_typeSize;
  Check m_check;
};

}  // namespace Kovra::DSI
