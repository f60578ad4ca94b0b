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

constexpr std::uint32_t kAnyPrecision = 10;  // no 32-bit number has more digits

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

// Returns true if fetching one interval type as another checks the leading precision of the target.
bool IsLeadingPrecisionChecked(TDWType source, TDWType target) {
  if (target == TDW_C_INTERVAL_SECOND) return true;
  return source == TDW_SQL_INTERVAL_DAY_TO_HOUR &&
         (target == TDW_C_INTERVAL_DAY_TO_HOUR || target == TDW_C_INTERVAL_DAY_TO_MINUTE ||
          target == TDW_C_INTERVAL_DAY_TO_SECOND);
}

// Returns the format for fetching into a SQL_NUMERIC_STRUCT, which holds at most 38 digits. The application's
// precision and scale apply, unless the source is a BIT or an interval other than SECOND.
NumericFormat GetNumericStructFormat(const TypeMetadata& source, const TypeMetadata& target) {
  if (IsBit(source)) return {.precision = 1};
  const std::int16_t precision = std::clamp<std::int16_t>(target.GetPrecision(), 0, 127);
  const std::int16_t scale = std::clamp<std::int16_t>(target.GetScale(), -128, 127);
  const auto maxWholeDigits = static_cast<std::int16_t>(target.GetPrecision() - target.GetScale());
  if (source.IsIntervalType() && !IsSecond(source))
    return {.precision = static_cast<std::int16_t>(source.GetLength()),
            .maxWholeDigits = maxWholeDigits,
            .isRescaled = false};
  const int maxPrecision = std::min<int>(precision, 38 + std::max<int>(-scale, 0));
  return {precision, scale, static_cast<std::int16_t>(maxPrecision), maxWholeDigits};
}

// Returns the format for converting to NUMERIC or DECIMAL. The source type and the direction determine which
// limits are checked. Integers keep scale 0.
NumericFormat GetNumericFormat(const TypeMetadata& source, const TypeMetadata& target, Direction direction) {
  constexpr std::int16_t kAny = std::numeric_limits<std::int16_t>::max();
  const std::int16_t precision = target.GetPrecision(), scale = target.GetScale();
  const bool isNumeric = target.GetTDWType() == TDW_SQL_NUMERIC;
  const bool isParameter = direction == Direction::CToSql;
  NumericFormat format = {precision, scale, kAny, kAny};
  if (source.IsIntervalType()) {
    format.maxWholeDigits = static_cast<std::int16_t>(std::max(precision - scale, 0));
    format.isRescaled = IsSecond(source);
  } else if (source.IsExactNumericType()) {
    if (isNumeric && precision < source.GetPrecision()) format.maxPrecision = precision;
  } else if (IsBit(source) || (source.IsIntegerType() && !isParameter)) {
    format.isRescaled = false;
  } else if (source.IsCharacterData() && !isParameter) {
    if (isNumeric) format.maxPrecision = format.maxUncheckedDigits = precision;
  } else {
    format.maxPrecision = precision;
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

// Returns the condition to report when a parameter value loses digits or fields.
ResultKind GetParameterLossKind(const TypeMetadata& source, const TypeMetadata& target) {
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
      lossKind(CONV_FRACTIONAL_TRUNCATION),
      noDateTimeError(MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection)),
      isSourceChecked(false) {
  // Numbers, dates and other formatted values contain only ASCII characters.
  if (target.IsCharacterType() && !source.IsCharacterOrBinaryType()) targetEncoding = EncodingType::UsAscii;
  if (direction == Direction::SqlToC)
    InitSqlToC(source, target);
  else if (direction == Direction::CToSql)
    InitCToSql(source, target);
  else
    InitSqlToSql(source, target);
}

void Format::InitSqlToC(const TypeMetadata& source, const TypeMetadata& target) {
  if (source.IsTimeOrTimestampType() && target.IsCharacterData()) lossKind = CONV_STRING_RIGHT_TRUNCATION;
  isSourceChecked = IsTime(source) && IsTime(target);
  if (IsTime(target)) targetPrecision = 0;  // SQL_TIME_STRUCT has no fraction
  if (IsTimestamp(source) && IsTimestamp(target)) targetPrecision = sourcePrecision;
  if (source.IsIntervalType() && !IsLeadingPrecisionChecked(source.GetTDWType(), target.GetTDWType()))
    targetInterval.leadingPrecision = kAnyPrecision;
  if (target.IsExactNumericType()) targetNumeric = GetNumericStructFormat(source, target);
}

void Format::InitCToSql(const TypeMetadata& source, const TypeMetadata& target) {
  lossKind = GetParameterLossKind(source, target);
  noDateTimeError = MAKE_INVALID_CHAR_VALUE_FOR_CAST();
  isSourceChecked = source.IsIntervalType() || source.IsDatetimeType() || source.IsBinaryType();
  if (target.IsCharacterOrBinaryType()) maxLength = target.GetLength();
  // With Latin-1, the length check counts each byte as one character.
  if (target.IsBinaryType()) targetEncoding = EncodingType::Latin1;
  if (IsBit(source)) targetInterval.leadingPrecision = kAnyPrecision;
  // A precision outside 0 to 9 leaves the unit of the fraction unknown. Setting the leading and the
  // fractional precision to 0 rejects every nonzero fraction and every conversion to a string.
  if (source.IsIntervalType() && source.GetPrecision() != sourceInterval.precision)
    sourceInterval = {.type = sourceInterval.type, .leadingPrecision = 0};
  if (target.IsExactNumericType()) {
    targetNumeric = GetNumericFormat(source, target, direction);
    if (source.IsExactNumericType()) sourceScale = GetNumericStructScale(source);
  }
}

void Format::InitSqlToSql(const TypeMetadata& source, const TypeMetadata& target) {
  const bool isToString = target.IsCharacterData();
  if (isToString && IsTime(source)) lossKind = CONV_STRING_RIGHT_TRUNCATION;
  // Losing an interval field is an error. If the target has seconds, only fractional digits can be lost,
  // which is a warning.
  if (target.IsIntervalType() && !targetInterval.HasSeconds() &&
      (source.IsIntervalType() || source.IsCharacterData()))
    lossKind = CONV_INTERVAL_FIELD_OVERFLOW;
  isSourceChecked = isToString && source.IsIntervalType();
  intervalText = IntervalText::Plain;
  if (target.IsExactNumericType()) targetNumeric = GetNumericFormat(source, target, direction);
}

// Replaces a fractional truncation with `lossKind`. If `lossKind` is an overflow, kRoundedDown becomes
// kTooLarge and kRoundedUp becomes kTooSmall.
Report Format::ClassifyLoss(Report report) const {
  if (lossKind == CONV_NONE) return {};
  const bool hasDirection = lossKind == CONV_NUMERIC_OUT_OF_RANGE || lossKind == CONV_INTERVAL_FIELD_OVERFLOW;
  const int info = hasDirection && report.info < kNoDirection ? 1 - report.info : kNoDirection;
  return {lossKind, static_cast<std::uint8_t>(info), report.stored};
}

}  // namespace Kovra::Support
