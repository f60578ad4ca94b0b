/*
 * Builds, for one source kind, the table of functions that create SQL-to-SQL converters. A
 * compile-time search of the conversion matrix decides for each target kind whether its entry is a
 * function or null.
 */
#pragma once

#include "Support/TypedDataWrapper/Conversion/SqlToSql/SqlToSqlConverter.h"
#include "Support/TypedDataWrapper/Conversion/ToSqlFunctor.h"

namespace Kovra::Support {

template <class Functor>
OwningPtr<ISqlToSqlConverter> CreateSqlToSqlConverter(const SqlTypeMetadata& source,
                                                      const SqlTypeMetadata& target) {
  return std::make_unique<SqlToSqlConverter<Functor>>(source, target);
}

// Returns true if at least one type of the source kind can be converted to a type of the target kind.
// Conversions that always report an error don't count.
constexpr bool AreKindsConvertible(std::size_t source, std::size_t target) {
  for (std::size_t from = 0; from < kSqlValueKindOfType.size(); ++from) {
    if (kSqlValueKindOfType[from] != source) continue;
    const auto type = static_cast<TDWType>(TDW_SQL_CHAR + from);
    // Refused pairs get a separate converter that only reports the error, so they must not cause a
    // functor to be compiled.
    const std::uint64_t targets = GetSqlTargetsOf(type) & ~GetRefusedTargetsOf(type);
    // Bit `to` of the mask and element `to` of the array stand for the same type, because both
    // count from TDW_SQL_CHAR.
    for (std::size_t to = 0; to < kSqlValueKindOfType.size(); ++to)
      if (kSqlValueKindOfType[to] == target && (targets >> to & 1) != 0) return true;
  }
  return false;
}

template <class Source, class Target>
constexpr SqlToSqlCreator MakeSqlToSqlCreator() {
  // The discarded branch isn't instantiated, so the functor doesn't have to compile for
  // unsupported pairs.
  if constexpr (AreKindsConvertible(kSqlValueKind<Source>, kSqlValueKind<Target>))
    return &CreateSqlToSqlConverter<ToSqlFunctorOf<SqlEdge, Source, Target>>;
  else
    return nullptr;
}

template <class Source>
const SqlToSqlCreators& GetSqlToSqlCreators() {
  static constexpr SqlToSqlCreators kCreators = []<std::size_t... I>(std::index_sequence<I...>) {
    return SqlToSqlCreators{MakeSqlToSqlCreator<Source, std::tuple_element_t<I, SqlValueKinds>>()...};
  }
  (std::make_index_sequence<kSqlValueKindCount>());
  return kCreators;
}

}  // namespace Kovra::Support
