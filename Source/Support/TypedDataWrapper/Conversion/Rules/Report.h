#pragma once

#include <cstdint>

namespace Kovra::Support {

// The warnings and errors that a conversion can report. CONV_FRACTIONAL_TRUNCATION and
// CONV_STRING_RIGHT_TRUNCATION are warnings, and all later kinds are errors. ConversionResult.cpp maps each
// to its SQLSTATE and message.
enum ResultKind : std::uint16_t {
  CONV_NONE,
  CONV_FRACTIONAL_TRUNCATION,
  CONV_STRING_RIGHT_TRUNCATION,
  CONV_STRING_RIGHT_TRUNCATION_ERROR,
  CONV_NUMERIC_OUT_OF_RANGE,
  CONV_INTERVAL_FIELD_OVERFLOW,
  CONV_INVALID_LEADING_PRECISION,
  CONV_INVALID_FRACTIONAL_PRECISION,
  CONV_DATETIME_FIELD_OVERFLOW,
  CONV_INVALID_CHAR_VALUE_FOR_CAST,
  CONV_INVALID_MULTI_FIELD_INTERVAL_CONVERSION,
  CONV_INVALID_MULTI_FIELD_INTERVAL_CONVERSION_BULK,
  CONV_NULL_INDICATOR_NOT_SUPPLIED,
  CONV_CUSTOM_STATE,  // a data source's ConversionResult subclass, which overrides PostToDiagnostics
};

// The values of Report::info.
inline constexpr std::uint8_t kTooLarge = 0;     // overflow above the maximum
inline constexpr std::uint8_t kTooSmall = 1;     // overflow below the minimum
inline constexpr std::uint8_t kRoundedUp = 0;    // a negative value was truncated toward zero
inline constexpr std::uint8_t kRoundedDown = 1;  // a positive value was truncated toward zero
inline constexpr std::uint8_t kNoDirection = 2;

// The status that a conversion rule returns. It fits in a register, so the successful case is cheap.
struct Report {
  ResultKind kind = CONV_NONE;
  std::uint8_t info = kNoDirection;  // the direction of an overflow or truncation
  bool stored = true;  // whether the target holds a value, which is possible even after an error

  constexpr bool IsGood() const { return kind == CONV_NONE; }
  constexpr bool IsError() const { return kind > CONV_STRING_RIGHT_TRUNCATION; }
  constexpr bool operator==(const Report&) const = default;
};

constexpr Report MAKE_NUMERIC_OUT_OF_RANGE(std::uint8_t info) {
  return {CONV_NUMERIC_OUT_OF_RANGE, info, false};
}
constexpr Report MAKE_INTERVAL_FIELD_OVERFLOW(std::uint8_t info) {
  return {CONV_INTERVAL_FIELD_OVERFLOW, info, false};
}
constexpr Report MAKE_FRACTIONAL_TRUNCATION(std::uint8_t info) { return {CONV_FRACTIONAL_TRUNCATION, info}; }
constexpr Report MAKE_STRING_RIGHT_TRUNCATION() { return {CONV_STRING_RIGHT_TRUNCATION}; }
constexpr Report MAKE_STRING_RIGHT_TRUNCATION_ERROR() {
  return {CONV_STRING_RIGHT_TRUNCATION_ERROR, kNoDirection, false};
}
constexpr Report MAKE_INVALID_LEADING_PRECISION() {
  return {CONV_INVALID_LEADING_PRECISION, kNoDirection, false};
}
constexpr Report MAKE_DATETIME_FIELD_OVERFLOW() {
  return {CONV_DATETIME_FIELD_OVERFLOW, kNoDirection, false};
}
constexpr Report MAKE_INVALID_CHAR_VALUE_FOR_CAST() {
  return {CONV_INVALID_CHAR_VALUE_FOR_CAST, kNoDirection, false};
}

// These functions derive the direction from the sign of the source value.
constexpr Report NumericOutOfRange(bool isNegative) {
  return MAKE_NUMERIC_OUT_OF_RANGE(isNegative ? kTooSmall : kTooLarge);
}
constexpr Report IntervalFieldOverflow(bool isNegative) {
  return MAKE_INTERVAL_FIELD_OVERFLOW(isNegative ? kTooSmall : kTooLarge);
}
constexpr Report FractionalTruncation(bool isNegative) {
  return MAKE_FRACTIONAL_TRUNCATION(isNegative ? kRoundedUp : kRoundedDown);
}

}  // namespace Kovra::Support
