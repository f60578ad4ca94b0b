#pragma once

#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <tuple>
#include <utility>

#include "Support/OwningPtr.h"
#include "Support/TypedDataWrapper/Conversion/ISqlToSqlConverter.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Format.h"
#include "Support/TypedDataWrapper/Conversion/Rules/PlainValues.h"
#include "Support/TypedDataWrapper/Conversion/SqlToSql/SqlToSqlMatrix.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::Support {

// Converts value by value: the functor does the work, this adds NULL.
template <class Functor>
class SqlToSqlConverter final : public ISqlToSqlConverter {
 public:
  SqlToSqlConverter(const SqlTypeMetadata& source, const SqlTypeMetadata& target)
      : m_functor(source, target, Direction::SqlToSql) {}

  const ConversionResult* Convert(const SqlData& source, SqlData& target) override {
    target.SetNull(source.IsNull());
    if (source.IsNull()) return nullptr;
    const Report report = m_functor(source.GetBuffer(), source.GetLength(), target);
    return report.IsGood() ? nullptr : ConversionResult::Get(report);
  }

 private:
  Functor m_functor;
};

// What SQL values can be. Types with the same plain value share their converters.
using SqlValueKinds =
    std::tuple<Text, Bytes, Bit, std::int8_t, std::uint8_t, std::int16_t, std::uint16_t, std::int32_t,
               std::uint32_t, std::int64_t, std::uint64_t, TDWExactNumericType, float, double, TDWDate,
               TDWTime, TDWTimestamp, IntervalFields, TDWGuid>;
inline constexpr std::size_t kSqlValueKindCount = std::tuple_size_v<SqlValueKinds>;

template <class Value>
inline constexpr std::size_t kSqlValueKind = []<std::size_t... I>(std::index_sequence<I...>) {
  static_assert((std::same_as<Value, std::tuple_element_t<I, SqlValueKinds>> + ...) == 1);
  return ((std::same_as<Value, std::tuple_element_t<I, SqlValueKinds>> ? I : 0) + ...);
}
(std::make_index_sequence<kSqlValueKindCount>());

// That of each type from TDW_SQL_CHAR on.
inline constexpr auto kSqlValueKindOfType = []<int... kType>(std::integer_sequence<int, kType...>) {
  return std::array{kSqlValueKind<PlainValue<static_cast<TDWType>(TDW_SQL_CHAR + kType)>>...};
}
(std::make_integer_sequence<int, TDW_SQL_GUID - TDW_SQL_CHAR + 1>());

// For one kind of source, what makes the converter to each kind of target; null where no types need it. Each
// family of kinds instantiates it in a source file of its own.
using SqlToSqlCreator = OwningPtr<ISqlToSqlConverter> (*)(const SqlTypeMetadata&, const SqlTypeMetadata&);
using SqlToSqlCreators = std::array<SqlToSqlCreator, kSqlValueKindCount>;

template <class Source>
const SqlToSqlCreators& GetSqlToSqlCreators();

}  // namespace Kovra::Support
