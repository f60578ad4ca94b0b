#pragma once

#include <cstdint>

#include "Support/TypedDataWrapper/TypeUtilities.h"

namespace Kovra::Support {

class SqlConverterFactory;
class TypeMetadata;

// Which types a connection knows and which of them convert into each other. Used from any thread.
class TypeConversionInfo {
 public:
  // All three must outlive the object.
  TypeConversionInfo(const SqlCTypeUtilities& cTypes, const SqlTypeUtilities& sqlTypes,
                     const SqlConverterFactory& converters)
      : m_cTypes(cTypes), m_sqlTypes(sqlTypes), m_converters(converters) {}

  // That of a product without types and converters of its own.
  static const TypeConversionInfo& GetStandard();

  // What SQL_C_DEFAULT means for a SQL type. Throws an InvalidArgumentException if it means nothing.
  static TDWType GetCDefaultType(TDWType sqlType);
  static std::int16_t GetOdbcType(TDWType type);  // ODBC's code, 0 without one

  bool IsCTypeSupported(std::int16_t cType) const { return m_cTypes.IsSupportedType(cType); }
  bool IsSqlTypeSupported(std::int16_t sqlType) const { return m_sqlTypes.IsSupportedType(sqlType); }
  // Whether a parameter bound as this C type can become this SQL type. Throws a SupportException for a code
  // that isn't a type.
  bool CanConvertCToSql(std::int16_t cType, std::int16_t sqlType) const;

  kovra_wstring GetTypeName(const TypeMetadata& metadata) const;  // SQL_C_CHAR, SQL_VARCHAR

 private:
  const SqlCTypeUtilities& m_cTypes;
  const SqlTypeUtilities& m_sqlTypes;
  const SqlConverterFactory& m_converters;
};

}  // namespace Kovra::Support
