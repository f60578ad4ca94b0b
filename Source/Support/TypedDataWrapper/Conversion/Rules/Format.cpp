#include "Support/TypedDataWrapper/Conversion/Rules/Format.h"

#include <algorithm>
#include <limits>
#include <string>
#include <utility>

#include "Support/Exceptions/ErrorException.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/TypeMetadata.h"
#include "Support/TypedDataWrapper/TypeTables.h"

namespace Kovra::Support {
namespace {

constexpr std::uint32_t kAnyPrecision = 10;  // all 32-bit numbers have fewer digits or as many

bool IsBit(const TypeMetadata& type) {
  return type.GetTDWType() == TDW_SQL_BIT || type.GetTDWType() == TDW_C_BIT;
}
bool IsTime(const TypeMetadata& type) {
  return type.GetTDWType() == TDW_SQL_TYPE_TIME || type.GetTDWType() == TDW_C_TYPE_TIME;
}
bool IsSecond(const TypeMetadata& type) {
  return type.GetTDWType() == TDW_SQL_INTERVAL_SECOND || type.GetTDWType() == TDW_C_INTERVAL_SECOND;
}
bool IsTimestamp(const TypeMetadata& type) { return type.IsTimeOrTimestampType() && !IsTime(type); }

std::int16_t GetFractionDigits(const TypeMetadata& type) {
  return std::clamp<std::int16_t>(type.GetPrecision(), 0, 9);
}

IntervalFormat GetIntervalFormat(const TypeMetadata& type) {
  if (!type.IsIntervalType()) return {};
  const TDWType id = type.GetTDWType();
  const std::int16_t code = id <= TDW_C_GUID ? FindCType(id)->code : FindSqlType(id)->code;
  const auto precision = static_cast<std::uint32_t>(std::min<std::size_t>(type.GetLength(), kAnyPrecision));
  return {static_cast<SQLINTERVAL>(GetDatetimeIntervalCode(code)), precision, GetFractionDigits(type)};
}

// When values are fetched as other intervals, only these have their leading field checked.
bool IsLeadingPrecisionChecked(TDWType source, TDWType target) {
  if (target == TDW_C_INTERVAL_SECOND) return true;
  return source == TDW_SQL_INTERVAL_DAY_TO_HOUR &&
         (target == TDW_C_INTERVAL_DAY_TO_HOUR || target == TDW_C_INTERVAL_DAY_TO_MINUTE ||
          target == TDW_C_INTERVAL_DAY_TO_SECOND);
}

// A SQL_NUMERIC_STRUCT has the precision and scale that the application wants, but for two sources. It has
// room for 38 digits.
NumericFormat GetNumericStructFormat(const TypeMetadata& source, const TypeMetadata& target) {
  if (IsBit(source)) return {.precision = 1};
  const std::int16_t precision = std::clamp<std::int16_t>(target.GetPrecision(), 0, 127);
  const std::int16_t scale = std::clamp<std::int16_t>(target.GetScale(), -128, 127);
  const auto mostWholeDigits = static_cast<std::int16_t>(target.GetPrecision() - target.GetScale());
  if (source.IsIntervalType() && !IsSecond(source))
    return {.precision = static_cast<std::int16_t>(source.GetLength()),
            .mostWholeDigits = mostWholeDigits,
            .isRescaled = false};
  const int mostPrecision = std::min<int>(precision, 38 + std::max<int>(-scale, 0));
  return {precision, scale, static_cast<std::int16_t>(mostPrecision), mostWholeDigits};
}

// What a NUMERIC or DECIMAL tests depends on where its value comes from. Whole numbers keep the scale 0.
NumericFormat GetNumericFormat(const TypeMetadata& source, const TypeMetadata& target, Direction direction) {
  constexpr std::int16_t kAny = std::numeric_limits<std::int16_t>::max();
  const std::int16_t precision = target.GetPrecision(), scale = target.GetScale();
  const bool isNumeric = target.GetTDWType() == TDW_SQL_NUMERIC;
  const bool isParameter = direction == Direction::CToSql;
  NumericFormat format = {precision, scale, kAny, kAny};
  if (source.IsIntervalType()) {
    format.mostWholeDigits = static_cast<std::int16_t>(std::max(precision - scale, 0));
    format.isRescaled = IsSecond(source);
  } else if (source.IsExactNumericType()) {
    if (isNumeric && precision < source.GetPrecision()) format.mostPrecision = precision;
  } else if (IsBit(source) || (source.IsIntegerType() && !isParameter)) {
    format.isRescaled = false;
  } else if (source.IsCharacterData() && !isParameter) {
    if (isNumeric) format.mostPrecision = format.mostUntestedDigits = precision;
  } else {
    format.mostPrecision = precision;
    format.isRescaled = !source.IsIntegerType();
  }
  return format;
}

// The scale field of the APD is wider than that of SQL_NUMERIC_STRUCT.
std::int8_t GetNumericStructScale(const TypeMetadata& type) {
  if (!std::in_range<std::int8_t>(type.GetScale()))
    KOVRA_THROW(ErrorException(DIAG_INVALID_PRECISION_OR_SCALE, COMPONENT_SUPPORT, u"NumericScaleOutOfRange",
                               {std::to_string(type.GetScale())}));
  return static_cast<std::int8_t>(type.GetScale());
}

ResultKind GetLossOfParameter(const TypeMetadata& source, const TypeMetadata& target) {
  if (target.IsDatetimeType() || (source.IsDatetimeType() && target.IsCharacterData()))
    return CONV_DATETIME_FIELD_OVERFLOW;
  if (target.IsIntegerType())
    return source.IsCharacterData() ? CONV_STRING_RIGHT_TRUNCATION_ERROR : CONV_NONE;
  if (target.IsExactNumericType() && !source.IsApproximateType()) return CONV_NUMERIC_OUT_OF_RANGE;
  if (target.IsIntervalType() && (source.IsIntervalType() || source.IsCharacterData()))
    return CONV_INTERVAL_FIELD_OVERFLOW;
  return CONV_FRACTIONAL_TRUNCATION;
}

}  // namespace

Format::Format(const TypeMetadata& source, const TypeMetadata& target, Direction direction)
    : direction(direction),
      sourceEncoding(source.GetEncoding()),
      targetEncoding(target.GetEncoding()),
      sourcePrecision(GetFractionDigits(source)),
      targetPrecision(GetFractionDigits(target)),
      sourceInterval(GetIntervalFormat(source)),
      targetInterval(GetIntervalFormat(target)),
      loss(CONV_FRACTIONAL_TRUNCATION),
      noDateTime(MAKE_NUMERIC_OUT_OF_RANGE(2)),
      isSourceChecked(false) {
  // What isn't text itself is written in ASCII.
  if (target.IsCharacterType() && !source.IsCharacterOrBinaryType()) targetEncoding = EncodingType::UsAscii;
  if (direction == Direction::SqlToC)
    SetFetching(source, target);
  else if (direction == Direction::CToSql)
    SetParameter(source, target);
  else
    SetValueToValue(source, target);
}

void Format::SetFetching(const TypeMetadata& source, const TypeMetadata& target) {
  if (source.IsTimeOrTimestampType() && target.IsCharacterData()) loss = CONV_STRING_RIGHT_TRUNCATION;
  isSourceChecked = IsTime(source) && IsTime(target);
  if (IsTime(target)) targetPrecision = 0;  // the structure has no fraction
  if (IsTimestamp(source) && IsTimestamp(target)) targetPrecision = sourcePrecision;
  if (source.IsIntervalType() && !IsLeadingPrecisionChecked(source.GetTDWType(), target.GetTDWType()))
    targetInterval.leadingPrecision = kAnyPrecision;
  if (target.IsExactNumericType()) targetNumeric = GetNumericStructFormat(source, target);
}

void Format::SetParameter(const TypeMetadata& source, const TypeMetadata& target) {
  loss = GetLossOfParameter(source, target);
  noDateTime = MAKE_INVALID_CHAR_VALUE_FOR_CAST();
  isSourceChecked = source.IsIntervalType() || source.IsDatetimeType() || source.IsBinaryType();
  if (target.IsCharacterOrBinaryType()) mostLength = target.GetLength();
  if (target.IsBinaryType()) targetEncoding = EncodingType::Latin1;  // a byte is a character
  if (IsBit(source)) targetInterval.leadingPrecision = kAnyPrecision;
  // With more digits than there are, nobody knows what the fraction says: this lets none pass, and no text.
  if (source.IsIntervalType() && source.GetPrecision() != sourceInterval.precision)
    sourceInterval = {.type = sourceInterval.type, .leadingPrecision = 0};
  if (target.IsExactNumericType()) {
    targetNumeric = GetNumericFormat(source, target, direction);
    if (source.IsExactNumericType()) sourceScale = GetNumericStructScale(source);
  }
}

void Format::SetValueToValue(const TypeMetadata& source, const TypeMetadata& target) {
  const bool isAsText = target.IsCharacterData();
  if (isAsText && IsTime(source)) loss = CONV_STRING_RIGHT_TRUNCATION;
  // What the target has no field for; digits cut from a fraction are a smaller loss.
  if (target.IsIntervalType() && !targetInterval.HasSeconds() &&
      (source.IsIntervalType() || source.IsCharacterData()))
    loss = CONV_INTERVAL_FIELD_OVERFLOW;
  isSourceChecked = isAsText && source.IsIntervalType();
  intervalText = IntervalText::Plain;
  if (target.IsExactNumericType()) targetNumeric = GetNumericFormat(source, target, direction);
}

// A truncation tells on which side of the exact value the kept one lies, an overflow whether it is too large.
Report Format::JudgeLoss(Report report) const {
  if (loss == CONV_NONE) return {};
  const bool hasDirection = loss == CONV_NUMERIC_OUT_OF_RANGE || loss == CONV_INTERVAL_FIELD_OVERFLOW;
  const int info = hasDirection && report.info < 2 ? 1 - report.info : 2;
  return {loss, static_cast<std::uint8_t>(info), report.stored};
}

}  // namespace Kovra::Support
