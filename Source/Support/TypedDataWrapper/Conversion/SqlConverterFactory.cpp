/*
 * Picks the converter for a pair of types from constant tables of creator functions, indexed by
 * type. To create a converter for single values, the factory first asks its virtual custom hook,
 * then replaces a default C type with a concrete one, and then looks up the creator; if there is
 * none, it throws. Bulk creation follows the same path but answers with null instead of an
 * exception.
 */
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/Conversion/CToSql/CToSqlConverter.h"
#include "Support/TypedDataWrapper/Conversion/CToSql/CToSqlMatrix.h"
#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCConverter.h"
#include "Support/TypedDataWrapper/Conversion/SqlToSql/SqlToSqlMatrix.h"
#include "Support/TypedDataWrapper/TypeConversionInfo.h"

namespace Kovra::Support {
namespace {

// The lookups below use a type as an array index, so a type outside these ranges has to be turned
// away first.
bool IsCType(TDWType type) { return type >= TDW_C_CHAR && type <= TDW_C_GUID; }
bool IsSqlType(TDWType type) { return type >= TDW_SQL_CHAR && type <= TDW_SQL_GUID; }

// Each row is the address of a function that returns the creators of one SQL type, so a lookup
// calls just the function of the row it needs. Rows count from TDW_SQL_CHAR, while cType is the
// column index as it stands. A type out of range gives an empty SqlToCCreator, so callers test its
// members for null.
SqlToCCreator FindSqlToCCreator(TDWType sqlType, TDWType cType) {
  static constexpr auto kSqlTypes = []<int... kType>(std::integer_sequence<int, kType...>) {
    return std::array{&GetSqlToCCreators<static_cast<TDWType>(TDW_SQL_CHAR + kType)>...};
  }
  (std::make_integer_sequence<int, TDW_SQL_GUID - TDW_SQL_CHAR + 1>());
  return IsSqlType(sqlType) && IsCType(cType) ? kSqlTypes[sqlType - TDW_SQL_CHAR]()[cType] : SqlToCCreator();
}

// Returns null for the aliases TDW_C_TINYINT, TDW_C_SHORT and TDW_C_LONG, which have no converters.
template <TDWType kCType>
constexpr auto FindCToSqlCreators() -> const CToSqlCreators& (*)() {
  // The constexpr condition keeps GetCToSqlCreators from being instantiated for a C type without
  // SQL targets.
  if constexpr (GetSqlTypesOf(kCType) != 0) return &GetCToSqlCreators<kCType>;
  return nullptr;
}

// The mirror image of FindSqlToCCreator: the C type selects the row, counted from 0, and the SQL
// type selects the column.
CToSqlCreator FindCToSqlCreator(TDWType cType, TDWType sqlType) {
  static constexpr auto kCTypes = []<int... kType>(std::integer_sequence<int, kType...>) {
    return std::array{FindCToSqlCreators<static_cast<TDWType>(kType)>()...};
  }
  (std::make_integer_sequence<int, TDW_C_GUID + 1>());
  // A row can be null even for a type in range, so it is tested before it is called.
  if (!IsCType(cType) || !IsSqlType(sqlType) || kCTypes[cType] == nullptr) return nullptr;
  return kCTypes[cType]()[sqlType - TDW_SQL_CHAR];
}

// Replaces SQL_C_DEFAULT with the default C type of the SQL type. An interval keeps the fractional precision
// of the SQL type.
SqlCTypeMetadata ResolveDefaultType(const SqlTypeMetadata& sqlType, const SqlCTypeMetadata& given) {
  if (given.GetTDWType() != TDW_C_DEFAULT) return given;
  const TDWType type = TypeConversionInfo::GetCDefaultType(sqlType.GetTDWType());
  // The metadata is built from the type alone, so settings made on `given` are not carried over.
  SqlCTypeMetadata cType =
      SqlCTypeMetadataFactory().CreateNewSqlCTypeMetadata(TypeConversionInfo::GetOdbcType(type));
  if (sqlType.IsIntervalType()) cType.SetPrecision(sqlType.GetPrecision());
  return cType;
}

}  // namespace

OwningPtr<ISqlToCConverter> SqlConverterFactory::CreateNewSqlToCConverter(
    const SqlTypeMetadata& source, const SqlCTypeMetadata& target) const {
  // A custom C type has to be accepted here before the custom hook is asked. A data source that
  // overrides just the hook still gets the exception, because CanConvertSqlToCustomC returns false
  // by default.
  if (target.GetTDWType() == TDW_C_CUSTOM && !CanConvertSqlToCustomC(source.GetTDWType(), target.GetCType()))
    ThrowUnsupportedConversionException(source, target);
  // The hook sees the target as the caller gave it, so it may receive TDW_C_DEFAULT.
  if (auto converter = CreateNewCustomSqlToCConverter(source, target)) return converter;
  const SqlCTypeMetadata type = ResolveDefaultType(source, target);
  if (const auto create = FindSqlToCCreator(source.GetTDWType(), type.GetTDWType()).create)
    return create(source, type);
  // The message names the requested target, not the default type it was resolved to.
  ThrowUnsupportedConversionException(source, target);
}

OwningPtr<ICToSqlConverter> SqlConverterFactory::CreateNewCToSqlConverter(
    const SqlCTypeMetadata& source, const SqlTypeMetadata& target) const {
  if (auto converter = CreateNewCustomCToSqlConverter(source, target)) return converter;
  // The SQL type goes first whatever the direction, so the arguments are swapped here.
  const SqlCTypeMetadata type = ResolveDefaultType(target, source);
  if (const auto create = FindCToSqlCreator(type.GetTDWType(), target.GetTDWType()))
    return create(type, target);
  ThrowUnsupportedConversionException(source, target);
}

OwningPtr<ISqlToCBulkConverter> SqlConverterFactory::CreateNewSqlToCBulkConverter(
    const SqlTypeMetadata& source, const SqlCTypeMetadata& target) const {
  // The converter is created merely to learn whether one exists and is destroyed at once, so an
  // override of the hook must tolerate such extra calls.
  if (CreateNewCustomSqlToCConverter(source, target)) return nullptr;
  const SqlCTypeMetadata resolved = ResolveDefaultType(source, target);
  const auto create = FindSqlToCCreator(source.GetTDWType(), resolved.GetTDWType()).createBulk;
  return create ? create(source, resolved) : nullptr;
}

bool SqlConverterFactory::CanConvert(TDWType source, TDWType target) {
  if (IsSqlType(source) && IsSqlType(target)) return IsSqlTargetOf(source, target);
  // Each lookup rejects types of the wrong kind, so both directions can be tried in turn. The
  // custom hooks are not consulted.
  return FindSqlToCCreator(source, target).create != nullptr || FindCToSqlCreator(source, target) != nullptr;
}

OwningPtr<ISqlToCConverter> SqlConverterFactory::CreateNewCustomSqlToCConverter(
    const SqlTypeMetadata&, const SqlCTypeMetadata&) const {
  return nullptr;
}

OwningPtr<ICToSqlConverter> SqlConverterFactory::CreateNewCustomCToSqlConverter(
    const SqlCTypeMetadata&, const SqlTypeMetadata&) const {
  return nullptr;
}

OwningPtr<ISqlToSqlConverter> SqlConverterFactory::CreateNewCustomSqlToSqlConverter(
    const SqlTypeMetadata&, const SqlTypeMetadata&) const {
  return nullptr;
}

// The callers have no return statement after this call, so it must not return.
void SqlConverterFactory::ThrowUnsupportedConversionException(const TypeMetadata& source,
                                                              const TypeMetadata& target) const {
  const TypeConversionInfo& info =
      m_typeConversionInfo != nullptr ? *m_typeConversionInfo : TypeConversionInfo::GetStandard();
  KOVRA_THROW(InvalidTypeConversionException(QK_ERR_DATA_CONV_ALG_NOT_SUPPORTED,
                                             {info.GetTypeName(source), info.GetTypeName(target)}));
}

}  // namespace Kovra::Support
