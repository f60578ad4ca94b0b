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

// Converts value by value: the functor does the work, this adds NULL and the holders.
template <class Functor>
class SqlToCConverter final : public ISqlToCConverter {
 public:
  SqlToCConverter(const SqlTypeMetadata& source, const SqlCTypeMetadata& target)
      : m_functor(source, target) {}

  const ConversionResult* Convert(const SqlData& source, SqlCData& target) override {
    target.SetNull(source.IsNull());
    if (source.IsNull()) return nullptr;
    std::int64_t fullLength = 0;
    const Room room(target.GetValue(), static_cast<std::int64_t>(target.GetMetadata().GetBufferLength()));
    const Report report = m_functor(source.GetBuffer(), source.GetLength(), room, fullLength);
    target.SetConvertedLength(static_cast<std::size_t>(fullLength));
    return report.IsGood() ? nullptr : ConversionResult::Get(report);
  }

 private:
  Functor m_functor;
};

// What makes the converters of one pair of types, for single values and for columns.
struct SqlToCCreator {
  template <class Converter>
  using Function = OwningPtr<Converter> (*)(const SqlTypeMetadata&, const SqlCTypeMetadata&);

  Function<ISqlToCConverter> create = nullptr;  // null: the pair isn't supported
  Function<ISqlToCBulkConverter> createBulk = nullptr;
};

// For one SQL type, those of each C type. Each family of types instantiates it in a source file of its own.
using SqlToCCreators = std::array<SqlToCCreator, TDW_C_GUID + 1>;

template <TDWType kSqlType>
const SqlToCCreators& GetSqlToCCreators();

}  // namespace Kovra::Support
