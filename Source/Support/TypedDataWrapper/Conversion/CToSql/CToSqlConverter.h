#pragma once

#include <array>

#include "Support/OwningPtr.h"
#include "Support/TypedDataWrapper/Conversion/ICToSqlConverter.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Format.h"
#include "Support/TypedDataWrapper/SqlCData.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::Support {

// Converts parameter values one at a time. It handles NULL and passes all other values to the functor.
template <class Functor>
class CToSqlConverter final : public ICToSqlConverter {
 public:
  CToSqlConverter(const SqlCTypeMetadata& source, const SqlTypeMetadata& target)
      : m_functor(source, target, Direction::CToSql) {}

  const ConversionResult* Convert(const SqlCData& source, SqlData& target) override {
    target.SetNull(source.IsNull());
    if (source.IsNull()) return nullptr;
    const Report report = m_functor(source.GetValue(), source.GetLength(), target);
    return report.IsGood() ? nullptr : ConversionResult::Get(report);
  }

 private:
  Functor m_functor;
};

// CToSqlCreators holds the converter factory functions for one C type, indexed by SQL type; index 0 is
// TDW_SQL_CHAR. An entry is null if the conversion is unsupported. The From*.cpp files instantiate
// GetCToSqlCreators, so that the converters compile in parallel.
using CToSqlCreator = OwningPtr<ICToSqlConverter> (*)(const SqlCTypeMetadata&, const SqlTypeMetadata&);
using CToSqlCreators = std::array<CToSqlCreator, TDW_SQL_GUID - TDW_SQL_CHAR + 1>;

template <TDWType kCType>
const CToSqlCreators& GetCToSqlCreators();

}  // namespace Kovra::Support
