#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/Conversion/SqlToSql/SqlToSqlConverter.h"

// This part of SqlConverterFactory is in its own file, so that the SQL-to-SQL converters are linked only into
// the programs that use them.
namespace Kovra::Support {
namespace {

// Returns the same error for every value, including NULL, and leaves the target unchanged.
class RefusingSqlToSqlConverter final : public ISqlToSqlConverter {
 public:
  explicit RefusingSqlToSqlConverter(Report report) : m_result(ConversionResult::Get(report)) {}
  const ConversionResult* Convert(const SqlData&, SqlData&) override { return m_result; }

 private:
  const ConversionResult* m_result;
};

OwningPtr<ISqlToSqlConverter> CreateRefusingConverter(const SqlTypeMetadata& source, const SqlTypeMetadata&) {
  return std::make_unique<RefusingSqlToSqlConverter>(
      source.IsIntervalType() ? Report{CONV_INVALID_MULTI_FIELD_INTERVAL_CONVERSION, kNoDirection, false}
                              : MAKE_INTERVAL_FIELD_OVERFLOW(kNoDirection));
}

SqlToSqlCreator FindSqlToSqlCreator(TDWType source, TDWType target) {
  static constexpr auto kSources = []<std::size_t... I>(std::index_sequence<I...>) {
    return std::array{&GetSqlToSqlCreators<std::tuple_element_t<I, SqlValueKinds>>...};
  }
  (std::make_index_sequence<kSqlValueKindCount>());
  if (!SqlConverterFactory::CanConvert(source, target)) return nullptr;
  if ((GetRefusedTargetsOf(source) & SqlTypeSets::MakeSet(target)) != 0) return &CreateRefusingConverter;
  return kSources[kSqlValueKindOfType[source - TDW_SQL_CHAR]]()[kSqlValueKindOfType[target - TDW_SQL_CHAR]];
}

}  // namespace

OwningPtr<ISqlToSqlConverter> SqlConverterFactory::CreateNewSqlToSqlConverter(
    const SqlTypeMetadata& source, const SqlTypeMetadata& target) const {
  if (auto converter = CreateNewCustomSqlToSqlConverter(source, target)) return converter;
  if (const auto create = FindSqlToSqlCreator(source.GetTDWType(), target.GetTDWType()))
    return create(source, target);
  ThrowUnsupportedConversionException(source, target);
}

}  // namespace Kovra::Support
