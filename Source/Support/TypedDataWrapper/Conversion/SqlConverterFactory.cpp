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
    return {};
  return kSqlTypes[sqlType - TDW_SQL_CHAR]()[cType];
}

// SQL_C_DEFAULT becomes the type that it stands for, as if the application had named it. An interval keeps the
// digits that the column's fractions have.
SqlCTypeMetadata ResolveDefaultType(const SqlTypeMetadata& source, const SqlCTypeMetadata& given) {
  if (given.GetTDWType() != TDW_C_DEFAULT) return given;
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
  const SqlCTypeMetadata resolved = ResolveDefaultType(source, target);
  if (const auto create = FindCreator(source.GetTDWType(), resolved.GetTDWType()).create)
    return create(source, resolved);
  ThrowUnsupportedConversionException(source, target);
}

OwningPtr<ISqlToCBulkConverter> SqlConverterFactory::CreateNewSqlToCBulkConverter(
    const SqlTypeMetadata& source, const SqlCTypeMetadata& target) const {
  if (CreateNewCustomSqlToCConverter(source, target)) return nullptr;
  const SqlCTypeMetadata resolved = ResolveDefaultType(source, target);
  const auto create = FindCreator(source.GetTDWType(), resolved.GetTDWType()).createBulk;
  return create ? create(source, resolved) : nullptr;
}

bool SqlConverterFactory::CanConvert(TDWType source, TDWType target) {
  return FindCreator(source, target).create != nullptr;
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
