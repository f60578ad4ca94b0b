/*
 * Builds the table of converter factories for one C type at compile time. GetCToSqlCreators runs
 * through the SQL types from TDW_SQL_CHAR to TDW_SQL_GUID, and MakeCToSqlCreator supplies the
 * entry for each.
 */
#pragma once

#include <utility>

#include "Support/TypedDataWrapper/Conversion/CToSql/CToSqlConverter.h"
#include "Support/TypedDataWrapper/Conversion/CToSql/CToSqlMatrix.h"
#include "Support/TypedDataWrapper/Conversion/Edges/CEdge.h"
#include "Support/TypedDataWrapper/Conversion/ToSqlFunctor.h"

namespace Kovra::Support {

template <class Functor>
OwningPtr<ICToSqlConverter> CreateCToSqlConverter(const SqlCTypeMetadata& source,
                                                  const SqlTypeMetadata& target) {
  return std::make_unique<CToSqlConverter<Functor>>(source, target);
}

// Returns the converter factory function for a pair of types, or null if the conversion is unsupported.
template <TDWType kCType, TDWType kSqlType>
constexpr CToSqlCreator MakeCToSqlCreator() {
  // Bit 0 of the mask stands for TDW_SQL_CHAR, so the type TDW_SQL_CHAR + 3 is tested with bit 3.
  // An unsupported pair never instantiates its functor, which therefore need not compile.
  if constexpr ((GetSqlTypesOf(kCType) >> (kSqlType - TDW_SQL_CHAR) & 1) != 0)
    return &CreateCToSqlConverter<ToSqlFunctorOf<CEdge, PlainValue<kCType>, PlainValue<kSqlType>>>;
  else
    return nullptr;
}

template <TDWType kCType>
const CToSqlCreators& GetCToSqlCreators() {
  // Static, because the function returns a reference to it.
  static constexpr CToSqlCreators kCreators = []<int... kSqlType>(std::integer_sequence<int, kSqlType...>) {
    return CToSqlCreators{MakeCToSqlCreator<kCType, static_cast<TDWType>(TDW_SQL_CHAR + kSqlType)>()...};
  }
  (std::make_integer_sequence<int, TDW_SQL_GUID - TDW_SQL_CHAR + 1>());
  return kCreators;
}

}  // namespace Kovra::Support
