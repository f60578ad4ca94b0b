#pragma once

#include <utility>

#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCConverter.h"

namespace Kovra::Support {

template <class Functor>
OwningPtr<ISqlToCConverter> CreateSqlToCConverter(const SqlTypeMetadata& source,
                                                  const SqlCTypeMetadata& target) {
  return std::make_unique<SqlToCConverter<Functor>>(source, target);
}

template <TDWType kSqlType, TDWType kCType>
constexpr SqlToCCreator FindSqlToCCreator() {
  if constexpr ((GetCTypesOf(kSqlType) >> kCType & 1) != 0)
    return &CreateSqlToCConverter<SqlToCFunctor<kSqlType, kCType>>;
  else
    return nullptr;
}

template <TDWType kSqlType>
const SqlToCCreators& GetSqlToCCreators() {
  static constexpr SqlToCCreators kCreators = []<int... kCType>(std::integer_sequence<int, kCType...>) {
    return SqlToCCreators{FindSqlToCCreator<kSqlType, static_cast<TDWType>(kCType)>()...};
  }
  (std::make_integer_sequence<int, TDW_C_GUID + 1>());
  return kCreators;
}

}  // namespace Kovra::Support
