#pragma once

#include <memory>

#include "Support/TypedDataWrapper/TypeMetadata.h"
#include "Support/TypedDataWrapper/TypeTables.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {

// The SQL type of one column or parameter, as descriptors show it and as converters and value holders read
// it. Made by a SqlTypeMetadataFactory.
class SqlTypeMetadata : public TypeMetadata {
 public:
  // `row` must outlive the metadata. A product's own type has a row of its own.
  SqlTypeMetadata(const SqlTypeRow& row, EncodingType encoding, bool isAttached = false) {
    SetType(row, encoding, isAttached);
  }
  // Makes it new metadata of another type.
  void SetType(const SqlTypeRow& row, EncodingType encoding, bool isAttached);

  virtual std::unique_ptr<SqlTypeMetadata> Clone() const { return std::make_unique<SqlTypeMetadata>(*this); }

  std::int16_t GetConciseType() const { return m_row->code; }
  std::int16_t GetVerboseType() const { return Support::GetVerboseType(m_row->code); }
  std::int16_t GetDatetimeIntervalCode() const { return Support::GetDatetimeIntervalCode(m_row->code); }
  bool IsUnsigned() const { return m_isUnsigned; }  // true for all that isn't a number
  // For an integer also changes the type and the sizes that depend on it.
  virtual void SetUnsigned(bool isUnsigned);

  // The column size and the characters to show a value, as ODBC defines them for each type. `length` is that
  // of the column and counts for character and binary types only.
  virtual std::size_t GetColumnSize(std::size_t length) const;
  virtual std::size_t GetDisplaySize(std::size_t length) const;

  // These throw a BadPrecisionException for what the type can't have, and then change nothing.
  void SetLengthOrIntervalPrecision(std::size_t length);
  virtual void SetPrecision(std::int16_t precision);
  virtual void SetScale(std::int16_t scale) { m_scale = scale; }
  void CheckValidity() const override;

  // VARCHAR, SMALLINT; the local type name tells signed and unsigned integers apart.
  const kovra_wstring& GetTypeName() const { return m_typeName; }
  void SetTypeName(kovra_wstring name) { m_typeName = std::move(name); }
  const kovra_wstring& GetLocalTypeName() const { return m_localTypeName; }
  void SetLocalTypeName(kovra_wstring name) { m_localTypeName = std::move(name); }
  // NULL for types whose literals stand alone.
  kovra_wstring GetLiteralPrefix() const;
  kovra_wstring GetLiteralSuffix() const;
  kovra_wstring GetCreateParams() const;  // what CREATE TABLE takes in parentheses behind the type
  virtual bool IsFixedPrecisionScale() const { return false; }

  // The value holder points at a buffer of the data source instead of having its own.
  bool IsAttached() const { return m_isAttached; }

  // The data source's own code for the type.
  std::int16_t GetDataSourceType() const { return m_dataSourceType; }
  void SetDataSourceType(std::int16_t type) { m_dataSourceType = type; }
  std::int16_t GetNullable() const { return m_nullable; }
  void SetNullable(std::int16_t nullable) { m_nullable = nullable; }

 private:
  bool HasSeconds() const;
  std::size_t GetLengthBeforeFraction() const;

  const SqlTypeRow* m_row;
  std::int16_t m_dataSourceType = 0;
  std::int16_t m_nullable = 1;  // SQL_NULLABLE
  bool m_isUnsigned = true;
  bool m_isAttached = false;
  kovra_wstring m_typeName;
  kovra_wstring m_localTypeName;
};

}  // namespace Kovra::Support
