#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCConverter.h"
#include "Support/TypedDataWrapper/TypeConversionInfo.h"

namespace Kovra::Support {
namespace {

constexpr auto kSqlTypes = []<int... kType>(std::integer_sequence<int, kType...>) {
  return std::array{&GetSqlToCCreators<static_cast<TDWType>(TDW_SQL_CHAR + kType)>...};
}
(std::make_integer_sequence<int, TDW_SQL_GUID - TDW_SQL_CHAR + 1>());

SqlToCCreator FindCreator(TDWType sqlType, TDWType cType) {
  if (sqlType < TDW_SQL_CHAR || sqlType > TDW_SQL_GUID || cType < TDW_C_CHAR || cType > TDW_C_GUID)
    return nullptr;
  return kSqlTypes[sqlType - TDW_SQL_CHAR]()[cType];
}

// The type that SQL_C_DEFAULT stands for, as if the application had named it. An interval keeps the digits
// that the column's fractions have.
SqlCTypeMetadata ResolveDefaultType(const SqlTypeMetadata& source) {
  const TDWType type = TypeConversionInfo::GetCDefaultType(source.GetTDWType());
  SqlCTypeMetadata target =
      SqlCTypeMetadataFactory().CreateNewSqlCTypeMetadata(TypeConversionInfo::GetOdbcType(type));
  if (source.IsIntervalType()) target.SetPrecision(source.GetPrecision());
  return target;
}

}  // namespace

OwningPtr<ISqlToCConverter> SqlConverterFactory::CreateNewSqlToCConverter(
    const SqlTypeMetadata& source, const SqlCTypeMetadata& target) const {
  if (auto converter = CreateNewCustomSqlToCConverter(source, target)) return converter;
  if (target.GetTDWType() == TDW_C_DEFAULT) {
    const SqlCTypeMetadata resolved = ResolveDefaultType(source);
    if (const SqlToCCreator create = FindCreator(source.GetTDWType(), resolved.GetTDWType()))
      return create(source, resolved);
  } else if (const SqlToCCreator create = FindCreator(source.GetTDWType(), target.GetTDWType())) {
    return create(source, target);
  }
  ThrowUnsupportedConversionException(source, target);
}

bool SqlConverterFactory::CanConvert(TDWType source, TDWType target) {
  return FindCreator(source, target) != nullptr;
}

OwningPtr<ISqlToCConverter> SqlConverterFactory::CreateNewCustomSqlToCConverter(
    const SqlTypeMetadata&, const SqlCTypeMetadata&) const {
  return nullptr;
}

void SqlConverterFactory::ThrowUnsupportedConversionException(const TypeMetadata& source,
                                                              const TypeMetadata& target) const {
  const TypeConversionInfo& info =
      m_typeConversionInfo != nullptr ? *m_typeConversionInfo : TypeConversionInfo::GetStandard();
  KOVRA_THROW(InvalidTypeConversionException(QK_ERR_DATA_CONV_ALG_NOT_SUPPORTED,
                                             {info.GetTypeName(source), info.GetTypeName(target)}));
}

}  // namespace Kovra::Support
