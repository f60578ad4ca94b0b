// Implements Store by calling the parameter converters directly. EndToEnd/Values/StoreThroughOdbc.cpp is the
// other implementation.
#include <memory>

#include "Store.h"
#include "Support/Exceptions/ErrorException.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/SqlCData.h"

namespace Kovra::Support {

// The c-prefixed options describe the source buffer, and MakeType applies the others to the
// target. Both descriptions must be complete before the factory picks a converter from them.
std::string Store(std::int16_t cType, std::string_view bytes, std::int16_t sqlType,
                  const StoreOptions& options) {
  const SqlCTypeMetadataFactory cTypes;
  SqlCData source(cTypes, cType);
  SqlCTypeMetadata& from = source.GetMetadata();
  if (options.cPrecision >= 0) from.SetPrecision(static_cast<std::int16_t>(options.cPrecision));
  if (options.cScale >= 0) from.SetScale(static_cast<std::int16_t>(options.cScale));
  if (options.cLeadingPrecision >= 0) from.SetLength(static_cast<std::size_t>(options.cLeadingPrecision));
  std::string value(bytes);
  if (cType == SQL_C_WCHAR) {
    from.SetEncoding(options.wide);
    value = WideStringConverter::ConvertFromWString(kovra_wstring(value).GetView(), options.wide);
  }
  value.insert(0, " ");  // misaligns the value
  // Skips the padding byte, which the length below leaves out too. The source points into the
  // string's storage, so the string must stay unchanged until Convert returns.
  source.SetDataPointer(value.data() + 1);
  source.SetLength(value.size() - 1);

  const auto to = MakeType(sqlType, options);
  const auto target = SqlDataFactory().CreateNewSqlData(*to);
  std::unique_ptr<ICToSqlConverter> converter;
  // An unacceptable precision or scale is an outcome that tests compare, so its state is returned
  // like a conversion error. Other exceptions propagate and fail the test.
  try {
    converter = SqlConverterFactory().CreateNewCToSqlConverter(from, *to);
  } catch (const ErrorException& error) {
    if (error.GetDiagState() != DIAG_INVALID_PRECISION_OR_SCALE) throw;
    return std::string(error.GetSqlState());
  }
  return ShowResult(converter->Convert(source, *target), *target);
}

}  // namespace Kovra::Support
