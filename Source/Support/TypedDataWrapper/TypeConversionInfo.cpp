#include "Support/TypedDataWrapper/TypeConversionInfo.h"

#include <string>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Support {

TDWType TypeConversionInfo::GetCDefaultType(TDWType sqlType) {
  if (const SqlTypeRow* row = FindSqlType(sqlType)) return row->defaultCType;
  if (sqlType == TDW_SQL_CUSTOM) return TDW_C_BINARY;
  KOVRA_THROW(InvalidArgumentException(
      QK_ERR_INVALID_ARG_PARAM, {u"in_srcTDWType", u"TypeConversionInfo.cpp", std::to_string(__LINE__)}));
}

std::int16_t TypeConversionInfo::GetOdbcType(TDWType type) {
  if (const SqlCTypeRow* row = FindCType(type)) return row->code;
  const SqlTypeRow* row = FindSqlType(type);
  return row ? row->code : 0;
}

kovra_wstring TypeConversionInfo::GetTypeName(const TypeMetadata& metadata) const {
  if (metadata.GetTDWType() <= TDW_C_CUSTOM)
    return m_cTypes.GetTypeName(static_cast<const SqlCTypeMetadata&>(metadata).GetCType());
  const auto& sqlType = static_cast<const SqlTypeMetadata&>(metadata);
  return sqlType.GetTDWType() == TDW_SQL_NOTYPE ? u"SQL_NOTYPE"
                                                : m_sqlTypes.GetSqlTypeName(sqlType.GetConciseType());
}

}  // namespace Kovra::Support
