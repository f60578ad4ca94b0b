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

// Converts SQL values one at a time. It handles NULL and passes all other values to the functor.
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

// The distinct plain values of the SQL types, called "kinds" here. Types of the same kind share their
// converters.
using SqlValueKinds =
    std::tuple<Text, Bytes, Bit, std::int8_t, std::uint8_t, std::int16_t, std::uint16_t, std::int32_t,
               std::uint32_t, std::int64_t, std::uint64_t, TDWExactNumericType, float, double, TDWDate,
               TDWTime, TDWTimestamp, IntervalFields, TDWGuid>;
inline constexpr std::size_t kSqlValueKindCount = std::tuple_size_v<SqlValueKinds>;

// The index of a plain value in SqlValueKinds.
template <class Value>
inline constexpr std::size_t kSqlValueKind = []<std::size_t... I>(std::index_sequence<I...>) {
  static_assert((std::same_as<Value, std::tuple_element_t<I, SqlValueKinds>> + ...) == 1);
  return ((std::same_as<Value, std::tuple_element_t<I, SqlValueKinds>> ? I : 0) + ...);
}
(std::make_index_sequence<kSqlValueKindCount>());

// The kind of each SQL type; index 0 is TDW_SQL_CHAR.
inline constexpr auto kSqlValueKindOfType = []<int... kType>(std::integer_sequence<int, kType...>) {
  return std::array{kSqlValueKind<PlainValue<static_cast<TDWType>(TDW_SQL_CHAR + kType)>>...};
}
(std::make_integer_sequence<int, TDW_SQL_GUID - TDW_SQL_CHAR + 1>());

// SqlToSqlCreators holds the converter factory functions for one source kind, indexed by target kind. An
// entry is null if no supported conversion needs it. The From*.cpp files instantiate GetSqlToSqlCreators, so
// that the converters compile in parallel.
using SqlToSqlCreator = OwningPtr<ISqlToSqlConverter> (*)(const SqlTypeMetadata&, const SqlTypeMetadata&);
using SqlToSqlCreators = std::array<SqlToSqlCreator, kSqlValueKindCount>;

template <class Source>
const SqlToSqlCreators& GetSqlToSqlCreators();

}  // namespace Kovra::Support
