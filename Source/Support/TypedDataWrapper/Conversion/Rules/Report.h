#pragma once

#include <cstdint>

namespace Kovra::Support {

// What can be said about a converted value. ConversionResult knows the message and the SQLSTATE of each.
enum ResultKind : std::uint16_t {
  CONV_NONE,
  CONV_FRACTIONAL_TRUNCATION,  // a warning, like the next one; the others are errors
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
  CONV_CUSTOM_STATE,  // a product's own result, which posts itself
};

// What a conversion rule answers besides the value. It fits a register, so that a good value costs nothing.
struct Report {
  ResultKind kind = CONV_NONE;
  // The direction. After an overflow: 0 too large, 1 too small. After a truncation: 0 the kept value lies
  // above the exact one (which is negative), 1 below. 2 is not known.
  std::uint8_t info = 2;
  bool stored = true;  // the target holds a value, whatever else is to be said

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
  return {CONV_STRING_RIGHT_TRUNCATION_ERROR, 2, false};
}
constexpr Report MAKE_INVALID_LEADING_PRECISION() { return {CONV_INVALID_LEADING_PRECISION, 2, false}; }
constexpr Report MAKE_DATETIME_FIELD_OVERFLOW() { return {CONV_DATETIME_FIELD_OVERFLOW, 2, false}; }
constexpr Report MAKE_INVALID_CHAR_VALUE_FOR_CAST() { return {CONV_INVALID_CHAR_VALUE_FOR_CAST, 2, false}; }

// The same with the direction that follows from the sign of the source.
constexpr Report NumericOutOfRange(bool isNegative) { return MAKE_NUMERIC_OUT_OF_RANGE(isNegative ? 1 : 0); }
constexpr Report IntervalFieldOverflow(bool isNegative) {
  return MAKE_INTERVAL_FIELD_OVERFLOW(isNegative ? 1 : 0);
}
constexpr Report FractionalTruncation(bool isNegative) {
  return MAKE_FRACTIONAL_TRUNCATION(isNegative ? 0 : 1);
}

}  // namespace Kovra::Support
