#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/TypedDataWrapper/TypeMetadata.h"
#include "Support/TypedDataWrapper/TypeTables.h"

namespace Kovra::Support {

// Describes the C type of an application's buffer: the properties of the type, and the descriptor fields that
// the application has set. It is a copyable value, created by SqlCTypeMetadataFactory.
class SqlCTypeMetadata final : public TypeMetadata {
 public:
  explicit SqlCTypeMetadata(std::int16_t cType) : m_cType(cType) {}  // call SetType before use
  // Applies the defaults of a type. The octet length is unchanged.
  void SetType(const SqlCTypeRow& row, EncodingType encoding);

  std::int16_t GetCType() const { return m_cType; }

  // Returns true if all values of the type have the same size, which GetFixedSize returns in bytes.
  bool IsFixedSize() const { return m_fixedSize != 0; }
  std::size_t GetFixedSize() const { return m_fixedSize; }
  // Returns the buffer size for one value. For a fixed-size type, ODBC ignores the application's buffer
  // length.
  std::size_t GetBufferLength() const { return IsFixedSize() ? m_fixedSize : m_octetLength; }

  void SetLength(std::size_t length) { m_length = length; }  // the leading precision of an interval
  void SetPrecision(std::int16_t precision) { m_precision = precision; }
  void SetScale(std::int16_t scale) { m_scale = scale; }
  void CheckValidity() const override;

 private:
  std::int16_t m_cType;
  std::size_t m_fixedSize = 0;
};

// Creates the metadata of C types. It is cheap to construct and immutable, so any thread may call it.
class SqlCTypeMetadataFactory {
 public:
  // `charEncoding` is the encoding of SQL_C_CHAR buffers; None selects the ANSI encoding of the process.
  explicit SqlCTypeMetadataFactory(EncodingType charEncoding = EncodingType::None)
      : m_charEncoding(charEncoding) {}
  virtual ~SqlCTypeMetadataFactory() = default;

  // Returns the default metadata of a C type. Throws InvalidArgumentException if `cType` isn't a C type.
  SqlCTypeMetadata CreateNewSqlCTypeMetadata(std::int16_t cType) const;
  // Restores the defaults of the metadata's C type, except for the octet length.
  void ResetTypeDefaults(SqlCTypeMetadata& metadata) const;

 protected:
  // Lets a data source define custom C types. It is called before the standard types are looked up, and
  // returns true if it has set the defaults.
  virtual bool SetCustomTypeDefaults(SqlCTypeMetadata&) const { return false; }

 private:
  EncodingType m_charEncoding;
};

}  // namespace Kovra::Support
