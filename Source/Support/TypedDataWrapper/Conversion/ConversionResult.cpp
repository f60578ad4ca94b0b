/*
 * Turns the small Report of a conversion into a constant ConversionResult and, on request, into a
 * diagnostic record. Get computes an index into a table built at compile time. PostToDiagnostics
 * uses the kind as an index into a second table, which supplies the SQLSTATE, message key and
 * component. Both lookups depend on the numeric values of ResultKind.
 */
#include "Support/TypedDataWrapper/Conversion/ConversionResult.h"

#include <array>
#include <string>

#include "Support/Exceptions/SupportError.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {
namespace {

// The SQLSTATE and message of one ResultKind.
struct Condition {
  ResultKind kind;
  SupportError error;
  // Applies to each row that names no component of its own; the bulk interval and null indicator
  // rows override it.
  std::int32_t componentId = COMPONENT_SUPPORT;
};

constexpr Condition kConditions[] = {
    {CONV_NONE, SupportError(DIAG_GENERAL_ERROR, "")},
    {CONV_FRACTIONAL_TRUNCATION, QK_ERR_FRACTIONAL_TRUNC},
    {CONV_STRING_RIGHT_TRUNCATION, QK_ERR_STR_RIGHT_TRUNC},
    {CONV_STRING_RIGHT_TRUNCATION_ERROR, QK_ERR_STR_RIGHT_TRUNC_ERR},
    {CONV_NUMERIC_OUT_OF_RANGE, QK_ERR_NUMERIC_VAL_OUT_OF_RANGE},
    {CONV_INTERVAL_FIELD_OVERFLOW, QK_ERR_INTERVAL_FIELD_OVERFLOW},
    {CONV_INVALID_LEADING_PRECISION, SupportError(DIAG_22015, "InvalidLeadingPrecision")},
    {CONV_INVALID_FRACTIONAL_PRECISION, SupportError(DIAG_22015, "InvalidFractionalPrecision")},
    {CONV_DATETIME_FIELD_OVERFLOW, QK_ERR_DATETIME_FIELD_OVERFLOW},
    {CONV_INVALID_CHAR_VALUE_FOR_CAST, QK_ERR_INVALID_CHAR_VAL_FOR_CAST},
    {CONV_INVALID_MULTI_FIELD_INTERVAL_CONVERSION, QK_ERR_INVALID_MULTI_FIELD_INTERVAL_CONVERSION},
    {CONV_INVALID_MULTI_FIELD_INTERVAL_CONVERSION_BULK, QK_ERR_INVALID_MULTI_FIELD_INTERVAL_CONVERSION,
     COMPONENT_DSI},
    {CONV_NULL_INDICATOR_NOT_SUPPLIED, SupportError(DIAG_22002, "NullIndPtrNotSupplied"), COMPONENT_ODBC},
    {CONV_CUSTOM_STATE, QK_ERR_CONV_INVALID_DATA},
};
constexpr std::size_t kConditionCount = std::size(kConditions);
// CONV_CUSTOM_STATE must stay the last kind, and a new kind needs a row of its own.
static_assert(kConditionCount == CONV_CUSTOM_STATE + 1);
// Row i must describe kind i, because PostToDiagnostics picks the row by index and doesn't compare
// the kind.
static_assert([] {
  for (std::size_t i = 0; i < kConditionCount; ++i)
    if (kConditions[i].kind != i) return false;
  return true;
}());

// There is one shared ConversionResult for each combination of kind and direction.
constexpr std::size_t kDirections = 3;
template <std::size_t... I>
constexpr std::array<ConversionResult, sizeof...(I)> MakeSharedResults(std::index_sequence<I...>) {
  // Index 7, for example, becomes kind 7 / 3 = 2 with info 7 % 3 = 1. The elements are constructed
  // in place, since ConversionResult can't be copied.
  return {ConversionResult(ResultKind(I / kDirections), I % kDirections)...};
}
constexpr auto kSharedResults = MakeSharedResults(std::make_index_sequence<kConditionCount * kDirections>());

kovra_wstring NumberOrUnknown(std::int32_t number) {
  return number == 0 ? "Unknown" : std::to_string(number);
}

}  // namespace

const ConversionResult* ConversionResult::Get(Report report) {
  // Reverses the split in MakeSharedResults: kind 2 with info 1 gives 2 * 3 + 1 = 7. An info of 3
  // or more would select a result of a later kind.
  return report.IsGood() ? nullptr : &kSharedResults[report.kind * kDirections + report.info];
}

bool ConversionResult::PostToDiagnostics(IWarningListener& diagnostics, std::int32_t column, std::int32_t row,
                                         bool throwErrors) const {
  const Condition& condition = kConditions[m_kind];
  MessageParameters parameters;
  // The message parameters are column, then row, whereas the exception takes the row first.
  if (m_kind == CONV_NUMERIC_OUT_OF_RANGE) parameters = {NumberOrUnknown(column), NumberOrUnknown(row)};
  const ErrorException exception(condition.error.diagState, condition.componentId, condition.error.messageKey,
                                 std::move(parameters), row, column);
  if (!IsError()) {
    diagnostics.PostWarning(exception);
    return false;
  }
  if (throwErrors) KOVRA_THROW(exception);
  diagnostics.PostError(exception);
  return true;
}

}  // namespace Kovra::Support
