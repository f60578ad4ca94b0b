#pragma once

#include <array>
#include <cstddef>

#include "Support/OwningPtr.h"
#include "Support/TypedDataWrapper/Conversion/ISqlToCBulkConverter.h"
#include "Support/TypedDataWrapper/Conversion/ISqlToCConverter.h"
#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCFunctor.h"
#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCMatrix.h"
#include "Support/TypedDataWrapper/SqlCData.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::Support {

// Converts fetched values one at a time. It handles NULL and passes all other values to the functor.
template <class Functor>
class SqlToCConverter final : public ISqlToCConverter {
 public:
  SqlToCConverter(const SqlTypeMetadata& source, const SqlCTypeMetadata& target)
      : m_functor(source, target) {}

  const ConversionResult* Convert(const SqlData& source, SqlCData& target) override {
    target.SetNull(source.IsNull());
    if (source.IsNull()) return nullptr;
    std::int64_t fullLength = 0;
    const TargetBuffer buffer(target.GetValue(),
                              static_cast<std::int64_t>(target.GetMetadata().GetBufferLength()));
    const Report report = m_functor(source.GetBuffer(), source.GetLength(), buffer, fullLength);
    target.SetConvertedLength(static_cast<std::size_t>(fullLength));
    return report.IsGood() ? nullptr : ConversionResult::Get(report);
  }

 private:
  Functor m_functor;
};

// The factory functions for the single-value and bulk converters of one pair of types.
struct SqlToCCreator {
  template <class Converter>
  using Function = OwningPtr<Converter> (*)(const SqlTypeMetadata&, const SqlCTypeMetadata&);

  Function<ISqlToCConverter> create = nullptr;  // null if the conversion is unsupported
  Function<ISqlToCBulkConverter> createBulk = nullptr;
};

// SqlToCCreators holds the factory functions for one SQL type, indexed by C type. The From*.cpp files
// instantiate GetSqlToCCreators, so that the converters compile in parallel.
using SqlToCCreators = std::array<SqlToCCreator, TDW_C_GUID + 1>;

template <TDWType kSqlType>
const SqlToCCreators& GetSqlToCCreators();

}  // namespace Kovra::Support
