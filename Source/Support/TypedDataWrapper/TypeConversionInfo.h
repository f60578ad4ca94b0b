#pragma once

#include <cstdint>

#include "Support/TypedDataWrapper/TypeUtilities.h"

namespace Kovra::Support {

class SqlConverterFactory;
class TypeMetadata;

// Reports which types a connection supports and which conversions exist between them. It is immutable, so any
// thread may call it.
class TypeConversionInfo {
 public:
  // The three arguments must outlive the object.
  TypeConversionInfo(const SqlCTypeUtilities& cTypes, const SqlTypeUtilities& sqlTypes,
                     const SqlConverterFactory& converters)
      : m_cTypes(cTypes), m_sqlTypes(sqlTypes), m_converters(converters) {}

  // Returns the instance for a data source that has no custom types or converters.
  static const TypeConversionInfo& GetStandard();

  // Returns the C type that SQL_C_DEFAULT selects for a SQL type. Throws InvalidArgumentException if there is
  // none.
  static TDWType GetCDefaultType(TDWType sqlType);
  static std::int16_t GetOdbcType(TDWType type);  // ODBC's type code, or 0 if there is none

  bool IsCTypeSupported(std::int16_t cType) const { return m_cTypes.IsSupportedType(cType); }
  bool IsSqlTypeSupported(std::int16_t sqlType) const { return m_sqlTypes.IsSupportedType(sqlType); }
  // Returns true if a parameter bound as `cType` can be converted to `sqlType`. Throws SupportException for
  // an unknown type code.
  bool CanConvertCToSql(std::int16_t cType, std::int16_t sqlType) const;

  kovra_wstring GetTypeName(const TypeMetadata& metadata) const;  // such as SQL_C_CHAR or SQL_VARCHAR

 private:
  const SqlCTypeUtilities& m_cTypes;
  const SqlTypeUtilities& m_sqlTypes;
  const SqlConverterFactory& m_converters;
};

}  // namespace Kovra::Support
