#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "Support/TypedDataWrapper/TypeMetadata.h"
#include "Support/TypedDataWrapper/TypeTables.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {

// Describes the SQL type of one column or parameter, for descriptors, converters and SqlData. It is created
// by SqlTypeMetadataFactory and owned by the column, parameter or descriptor record. Not thread-safe.
class SqlTypeMetadata : public TypeMetadata {
 public:
  // `row` must be static, because SQLCopyDesc lets the metadata outlive its connection. For a custom type,
  // the data source supplies its own row.
  SqlTypeMetadata(const SqlTypeRow& row, EncodingType encoding, bool isAttached = false) {
    SetType(row, encoding, isAttached);
  }
  // Changes the type and applies the defaults of the new type.
  void SetType(const SqlTypeRow& row, EncodingType encoding, bool isAttached);

  virtual std::unique_ptr<SqlTypeMetadata> Clone() const { return std::make_unique<SqlTypeMetadata>(*this); }

  std::int16_t GetConciseType() const { return m_row->code; }
  std::int16_t GetVerboseType() const { return Support::GetVerboseType(m_row->code); }
  std::int16_t GetDatetimeIntervalCode() const { return Support::GetDatetimeIntervalCode(m_row->code); }
  bool IsUnsigned() const { return m_isUnsigned; }  // also true for every non-numeric type
  // Sets the signedness. For an integer type, this also changes the TDWType, precision and sizes.
  virtual void SetUnsigned(bool isUnsigned);

  // These return the column size and the display size, as ODBC defines them for each type. `length` is the
  // column's length; only character and binary types use it.
  virtual std::size_t GetColumnSize(std::size_t length) const;
  virtual std::size_t GetDisplaySize(std::size_t length) const;

  // The length and precision setters throw BadPrecisionException, and change nothing, if the value is out of
  // range for the type.
  void SetLengthOrIntervalPrecision(std::size_t length);
  virtual void SetPrecision(std::int16_t precision);
  virtual void SetScale(std::int16_t scale) { m_scale = scale; }
  void CheckValidity() const override;

  // Returns the type name, such as SMALLINT. The local type name also shows the signedness: USMALLINT.
  const kovra_wstring& GetTypeName() const { return m_typeName; }
  void SetTypeName(kovra_wstring name) { m_typeName = std::move(name); }
  const kovra_wstring& GetLocalTypeName() const { return m_localTypeName; }
  void SetLocalTypeName(kovra_wstring name) { m_localTypeName = std::move(name); }
  // These return the delimiters of the type's literals, or a null string if there are none. A data source can
  // replace the defaults of the type.
  kovra_wstring GetLiteralPrefix() const;
  void SetLiteralPrefix(kovra_wstring prefix) { m_literalPrefix = std::move(prefix); }
  kovra_wstring GetLiteralSuffix() const;
  void SetLiteralSuffix(kovra_wstring suffix) { m_literalSuffix = std::move(suffix); }
  // Returns the CREATE_PARAMS value, such as "precision,scale".
  kovra_wstring GetCreateParams() const;
  void SetCreateParams(kovra_wstring names) { m_createParams = std::move(names); }
  virtual bool IsFixedPrecisionScale() const { return false; }

  // Returns true if a SqlData of this type points at a buffer of the data source instead of owning one.
  bool IsAttached() const { return m_isAttached; }

  // Returns the data source's own code for the type.
  std::int16_t GetDataSourceType() const { return m_dataSourceType; }
  void SetDataSourceType(std::int16_t type) { m_dataSourceType = type; }
  std::int16_t GetNullable() const { return m_nullable; }
  void SetNullable(std::int16_t nullable) { m_nullable = nullable; }

 private:
  bool HasSeconds() const;
  std::size_t GetLengthBeforeFraction() const;

  const SqlTypeRow* m_row;
  std::int16_t m_dataSourceType = 0;
  std::int16_t m_nullable = SQL_NULLABLE;
  bool m_isUnsigned = true;
  bool m_isAttached = false;
  kovra_wstring m_typeName;
  kovra_wstring m_localTypeName;
  // These are set only if the data source has replaced the defaults of the type.
  std::optional<kovra_wstring> m_literalPrefix, m_literalSuffix, m_createParams;
};

}  // namespace Kovra::Support
