#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/TypedDataWrapper/TypeMetadata.h"
#include "Support/TypedDataWrapper/TypeTables.h"

namespace Kovra::Support {

// The C type of an application's buffer: what the application said of it, and what follows from the type. A
// value that is copied freely. Made by a SqlCTypeMetadataFactory.
class SqlCTypeMetadata final : public TypeMetadata {
 public:
  explicit SqlCTypeMetadata(std::int16_t cType) : m_cType(cType) {}  // of no type yet
  // Gives it what holds for all buffers of a type. The octet length stays.
  void SetType(const SqlCTypeRow& row, EncodingType encoding);

  std::int16_t GetCType() const { return m_cType; }

  // Whether all values of the type take the same room, and how much.
  bool IsFixedSize() const { return m_fixedSize != 0; }
  std::size_t GetFixedSize() const { return m_fixedSize; }
  // The room for one value: what a fixed-size type takes, whatever the application said, else what it said.
  std::size_t GetBufferLength() const { return IsFixedSize() ? m_fixedSize : m_octetLength; }

  void SetLength(std::size_t length) { m_length = length; }  // the leading precision of an interval
  void SetPrecision(std::int16_t precision) { m_precision = precision; }
  void SetScale(std::int16_t scale) { m_scale = scale; }
  void CheckValidity() const override;

 private:
  std::int16_t m_cType;
  std::size_t m_fixedSize = 0;
};

// Makes the metadata of C types. Cheap to construct, without state after that and usable from any thread.
class SqlCTypeMetadataFactory {
 public:
  // `charEncoding` is that of SQL_C_CHAR buffers, None standing for the process's ANSI encoding.
  explicit SqlCTypeMetadataFactory(EncodingType charEncoding = EncodingType::None)
      : m_charEncoding(charEncoding) {}
  virtual ~SqlCTypeMetadataFactory() = default;

  // Throws an InvalidArgumentException for a code that isn't a C type.
  SqlCTypeMetadata CreateNewSqlCTypeMetadata(std::int16_t cType) const;
  // Back to what the C type starts with; only the octet length stays.
  void ResetTypeDefaults(SqlCTypeMetadata& metadata) const;

 protected:
  // For a product's own types, which have rows of their own; asked first. False leaves the type to the
  // standard.
  virtual bool SetCustomTypeDefaults(SqlCTypeMetadata&) const { return false; }

 private:
  EncodingType m_charEncoding;
};

}  // namespace Kovra::Support
