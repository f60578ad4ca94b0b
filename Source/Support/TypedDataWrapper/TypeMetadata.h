#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>

#include "Support/AttributeData.h"
#include "Support/EncodingType.h"
#include "Support/TypedDataWrapper/TDWType.h"

namespace Kovra::Support {

// The base class of SqlTypeMetadata, which describes a column or parameter, and SqlCTypeMetadata, which
// describes an application's buffer. The getters are inline because they are called for every fetched value.
// An instance belongs to one column, parameter or descriptor record and is not thread-safe.
class TypeMetadata {
 public:
  using FieldMap = std::map<std::int16_t, AttributeData>;

  virtual ~TypeMetadata() = default;

  TDWType GetTDWType() const { return m_type; }

  bool IsCharacterData() const { return Is(TypeClass::Character | TypeClass::Wide); }  // narrow or wide
  bool IsCharacterType() const { return Is(TypeClass::Character); }                    // narrow
  bool IsWideCharacterType() const { return Is(TypeClass::Wide); }
  bool IsBinaryType() const { return Is(TypeClass::Binary); }
  bool IsCharacterOrBinaryType() const {
    return Is(TypeClass::Character | TypeClass::Wide | TypeClass::Binary);
  }
  bool IsLongDataType() const { return Is(TypeClass::LongData); }
  bool IsIntegerType() const { return Is(TypeClass::Integer); }
  bool IsExactNumericType() const { return Is(TypeClass::Exact); }
  bool IsApproximateType() const { return Is(TypeClass::Approximate); }
  bool IsDatetimeType() const { return Is(TypeClass::DateTime); }
  bool IsTimeOrTimestampType() const { return Is(TypeClass::Time); }
  bool IsIntervalType() const { return Is(TypeClass::Interval); }

  // Returns the encoding of character data.
  EncodingType GetEncoding() const { return m_encoding; }
  void SetEncoding(EncodingType encoding) { m_encoding = encoding; }

  // For a SQL type, returns the size of a value in a buffer of the default C type. For a C type, returns the
  // buffer length that the application specified; see also SqlCTypeMetadata::GetBufferLength.
  std::size_t GetOctetLength() const { return m_octetLength; }
  void SetOctetLength(std::size_t length) { m_octetLength = length; }

  // Returns the length of a character or binary type, or the leading precision of an interval type.
  std::size_t GetLength() const { return m_length; }
  // Returns the precision of a numeric type, or the number of fractional digits of the seconds.
  std::int16_t GetPrecision() const { return m_precision; }
  std::int16_t GetScale() const { return m_scale; }

  // Returns 10 for exact numeric types, 2 for floating-point types and 0 otherwise.
  std::int32_t GetNumPrecRadix() const { return m_radix; }

  // Throws BadTypeMetadataException if the precision or scale is invalid.
  virtual void CheckValidity() const = 0;

  // Defines a driver-specific descriptor field. `field` is the identifier that applications pass to
  // SQLGetDescField and SQLSetDescField. The standard types have no such fields; a data source's metadata
  // factory defines them after it has set the type. The initial value also fixes the field's data type.
  void DefineField(std::int16_t field, AttributeData initialValue);
  const FieldMap& GetFieldMap() const;
  // These throw InvalidOperationException if the field isn't defined or the value has the wrong type. A data
  // source's metadata class may override SetField to validate values.
  const AttributeData& GetField(std::int16_t field) const;
  virtual void SetField(std::int16_t field, AttributeData value);

 protected:
  TypeMetadata() = default;
  TypeMetadata(const TypeMetadata&) = default;
  TypeMetadata& operator=(const TypeMetadata&) = default;

  bool Is(int classes) const { return (m_classes & classes) != 0; }

  TDWType m_type = TDW_SQL_NOTYPE;
  std::uint16_t m_classes = TypeClass::None;
  std::int16_t m_precision = 0;
  std::int16_t m_scale = 0;
  std::int32_t m_radix = 0;
  EncodingType m_encoding = EncodingType::None;
  std::size_t m_octetLength = 0;
  std::size_t m_length = 0;
  // The driver-specific fields, or null if there are none. Copies of the metadata share the map, so it is
  // never modified: a change creates a new map.
  std::shared_ptr<const FieldMap> m_fields;
};

}  // namespace Kovra::Support
