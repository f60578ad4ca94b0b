#include "Support/TypedDataWrapper/TypeConversionInfo.h"

#include <sql.h>
#include <sqlext.h>

#include <string>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::Support {

const TypeConversionInfo& TypeConversionInfo::GetStandard() {
  static const TypeConversionInfo standard = TypeFactoryProvider().GetTypeConversionInfo();
  return standard;
}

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

kovra_wstring TypeConversionInfo::GetTypeName(const TypeMetadata& metadata) const {
  if (metadata.GetTDWType() <= TDW_C_CUSTOM)
    return m_cTypes.GetTypeName(static_cast<const SqlCTypeMetadata&>(metadata).GetCType());
  const auto& sqlType = static_cast<const SqlTypeMetadata&>(metadata);
  if (sqlType.GetTDWType() != TDW_SQL_NOTYPE) return m_sqlTypes.GetSqlTypeName(sqlType.GetConciseType());
  return sqlType.GetCustomType() == 0 ? u"SQL_NOTYPE" : sqlType.GetTypeName();
}

}  // namespace Kovra::Support
