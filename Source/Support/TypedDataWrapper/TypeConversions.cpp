#include <string>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::Support {

const TypeConversionInfo& TypeConversionInfo::GetStandard() {
  static NeverDestroyed<TypeConversionInfo> standard(TypeFactoryProvider().GetTypeConversionInfo());
  return *standard;
}

bool TypeConversionInfo::CanConvertCToSql(std::int16_t cType, std::int16_t sqlType) const {
  if (cType == SQL_C_DEFAULT) return true;
  if (sqlType == SQL_C_DEFAULT) KOVRA_THROW(SupportException(QK_ERR_INVALID_PARAM_SQL_DATA_TYPE));
  if (m_sqlTypes.IsCustomType(sqlType)) return true;
  const SqlTypeRow* sqlRow = FindSqlType(sqlType);
  if (!sqlRow)
    KOVRA_THROW(SupportException(QK_ERR_TDW_SQL_TYPE_NOT_FOUND,
                                 {m_sqlTypes.GetSqlTypeName(sqlType), std::to_string(sqlType)}));
  if (m_cTypes.IsCustomType(cType)) return m_converters.CanConvertCustomCToSql(cType, sqlRow->type);
  const SqlCTypeRow* cRow = FindCType(cType);
  if (!cRow)
    KOVRA_THROW(
        SupportException(QK_ERR_TDW_C_TYPE_NOT_FOUND, {m_cTypes.GetTypeName(cType), std::to_string(cType)}));
  return m_converters.CanConvert(cRow->type, sqlRow->type);
}

}  // namespace Kovra::Support
