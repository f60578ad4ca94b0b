#pragma once

#include <utility>

#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCBulkConverter.h"
#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCConverter.h"

namespace Kovra::Support {

template <class Interface, class Converter>
OwningPtr<Interface> CreateConverter(const SqlTypeMetadata& source, const SqlCTypeMetadata& target) {
  return std::make_unique<Converter>(source, target);
}

// Returns the converter factory functions for a pair of types; they are null if the conversion is
// unsupported.
template <TDWType kSqlType, TDWType kCType>
constexpr SqlToCCreator MakeSqlToCCreator() {
  if constexpr ((GetCTypesOf(kSqlType) >> kCType & 1) != 0) {
    using Functor = SqlToCFunctor<kSqlType, kCType>;
    return {&CreateConverter<ISqlToCConverter, SqlToCConverter<Functor>>,
            &CreateConverter<ISqlToCBulkConverter, SqlToCBulkConverter<Functor>>};
  } else {
    return {};
  }
}

template <TDWType kSqlType>
const SqlToCCreators& GetSqlToCCreators() {
  static constexpr SqlToCCreators kCreators = []<int... kCType>(std::integer_sequence<int, kCType...>) {
    return SqlToCCreators{MakeSqlToCCreator<kSqlType, static_cast<TDWType>(kCType)>()...};
  }
  (std::make_integer_sequence<int, TDW_C_GUID + 1>());
  return kCreators;
}

}  // namespace Kovra::Support
