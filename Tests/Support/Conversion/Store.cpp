/*
 * Runs values through the converters and turns each outcome into a string that a test can compare.
 * MakeType builds the target's metadata, from which a target value is allocated and a converter
 * chosen. ShowResult then reduces the converter's result and the target to either an error state
 * or the value's text. Values that aren't character data are rendered by a further conversion to
 * SQL_C_CHAR, so their text depends on that converter as well.
 */
#include "Store.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "Fetch.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/SqlCData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::Support {
namespace {

// Fetches a value as SQL_C_CHAR so that tests can compare it. Returns "invalid" if the conversion fails.
std::string FetchAsText(const SqlData& value) {
  const SqlCTypeMetadataFactory cTypes;
  SqlCData target(cTypes, SQL_C_CHAR);
  char buffer[400];
  target.SetDataPointer(buffer);
  target.GetMetadata().SetOctetLength(sizeof buffer);
  const auto converter =
      SqlConverterFactory().CreateNewSqlToCConverter(value.GetMetadata(), target.GetMetadata());
  const ConversionResult* const result = converter->Convert(value, target);
  if (result != nullptr && result->IsError()) return "invalid";
  // Caps the length at 399, so a longer reported length can't cause a read past the buffer.
  return {buffer, std::min(target.GetConvertedLength(), sizeof buffer - 1)};
}

}  // namespace

std::unique_ptr<SqlTypeMetadata> MakeType(std::int16_t sqlType, const StoreOptions& options) {
  auto to = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(sqlType, options.isUnsigned);
  if (to->IsCharacterData()) to->SetEncoding(options.encoding);
  // This must precede the next line, which replaces the 0 with a requested length.
  if (to->IsCharacterOrBinaryType()) to->SetLengthOrIntervalPrecision(0);  // unlimited
  if (options.length >= 0) to->SetLengthOrIntervalPrecision(static_cast<std::size_t>(options.length));
  if (options.precision >= 0) to->SetPrecision(static_cast<std::int16_t>(options.precision));
  if (options.scale >= 0) to->SetScale(static_cast<std::int16_t>(options.scale));
  return to;
}

std::string ShowResult(const ConversionResult* result, const SqlData& target) {
  StateListener listener;
  // An error returns the state alone, without reading the target.
  if (result != nullptr && result->PostToDiagnostics(listener, 1, 1, false)) return listener.state;
  return Show(target) + (result != nullptr ? " " + listener.state : "");
}

std::string Show(const SqlData& value) {
  const SqlTypeMetadata& type = value.GetMetadata();
  if (value.IsNull()) return "NULL";
  if (type.IsCharacterData())
    return WideStringConverter::ConvertToWString(
               value.GetBuffer(), static_cast<std::int64_t>(value.GetLength()), type.GetEncoding())
        .GetAsUtf8();
  return FetchAsText(value);
}

std::string Store(const SqlData& source, std::int16_t sqlType, const StoreOptions& options) {
  const auto to = MakeType(sqlType, options);
  const auto target = SqlDataFactory().CreateNewSqlData(*to);
  const auto converter = SqlConverterFactory().CreateNewSqlToSqlConverter(source.GetMetadata(), *to);
  return ShowResult(converter->Convert(source, *target), *target);
}

// Each step's target becomes the next step's source. Only the last result is kept, so a warning
// from an earlier step doesn't show. Without steps, the text itself is returned.
std::string ConvertInSequence(std::string_view text, std::initializer_list<ConversionStep> steps) {
  auto type = MakeType(SQL_VARCHAR, {});
  auto value = SqlDataFactory().CreateNewSqlData(*type);
  // The length is set before the copy, which writes text.size() bytes without a bounds check.
  value->SetLength(text.size());
  std::ranges::copy(text, static_cast<char*>(value->GetBuffer()));
  const ConversionResult* result = nullptr;
  for (const auto& [sqlType, options] : steps) {
    auto nextType = MakeType(sqlType, options);
    auto next = SqlDataFactory().CreateNewSqlData(*nextType);
    result = SqlConverterFactory().CreateNewSqlToSqlConverter(*type, *nextType)->Convert(*value, *next);
    // Value and type advance together, so that the next converter is chosen for the type that the
    // value really has.
    value = std::move(next);
    type = std::move(nextType);
    if (result != nullptr && result->IsError()) break;
  }
  return ShowResult(result, *value);
}

}  // namespace Kovra::Support
