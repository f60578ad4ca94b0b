/*
 * Parses SQL interval strings for any list of fields. ParseInterval takes the sign, ParseFields
 * walks the list and checks separators, and ParseField reads each number. The caller's array
 * receives either the parsed values or an invalid marker in every field.
 */
#include "Support/TypedDataWrapper/TDWInterval.h"

#include <charconv>
#include <string>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/LargeInteger.h"

namespace Kovra::Support {

namespace {

// The separator that precedes each IntervalField when it is not the leading field.
constexpr char kSeparators[] = {0, 0, '-', '-', ' ', ':', ':', '.'};

// Consumes the digits at the start of `text`. A fraction is scaled to nanoseconds.
bool ParseField(std::string_view& text, bool isFraction, std::uint32_t& value) {
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  const std::size_t digits = end - text.data();
  text.remove_prefix(digits);
  // Fails if there are no digits or the number doesn't fit in 32 bits.
  if (!isFraction) return error == std::errc();
  if (digits > 9) return false;
  // Missing digits count as zeros on the right: "25" becomes 25 x 10^7 = 250,000,000 nanoseconds.
  value = digits == 0 ? 0 : value * static_cast<std::uint32_t>(kPowersOfTen[9 - digits]);
  return true;
}

bool ParseFields(std::string_view text, std::span<const IntervalField> fields, std::uint32_t* values) {
  for (std::size_t i = 0; i < fields.size(); ++i) {
    const bool isFraction = fields[i] == IntervalField::Fraction;
    values[i] = 0;
    // The fraction may be missing together with its point, so "10:20:30" is complete.
    if (isFraction && text.empty()) return true;
    if (i > 0) {
      if (text.empty() || text[0] != kSeparators[static_cast<std::size_t>(fields[i])]) return false;
      text.remove_prefix(1);
    }
    if (!ParseField(text, isFraction, values[i])) return false;
  }
  // Leftover characters, including trailing spaces, make the string malformed.
  return text.empty();
}

}  // namespace

bool ParseInterval(std::string_view text, std::uint32_t leadingPrecision, SupportErrorId error,
                   bool throwOnError, std::span<const IntervalField> fields, std::uint32_t* values,
                   bool& isNegative) {
  isNegative = TakeIntervalSign(text);
  const bool isRead = ParseFields(text, fields, values);
  // A leading precision of 2 refuses values from 100 up. The cap of 19 keeps the table index in
  // range.
  const bool isTooLong = isRead && values[0] >= kPowersOfTen[std::min(leadingPrecision, 19u)];
  if (isRead && !isTooLong && (!throwOnError || AreIntervalFieldsValid(fields, values))) {
    // A zero interval loses its minus sign, so "-0" and "0" compare equal and have the same hash
    // code.
    isNegative = isNegative && std::any_of(values, values + fields.size(), [](auto value) { return value; });
    return true;
  }
  // This value exceeds the limit of every field, so IsValid returns false afterwards.
  std::fill_n(values, fields.size(), 0xFFFFFFFF);
  if (throwOnError && isTooLong) {
    KOVRA_THROW(SupportException(QK_ERR_LEADING_PRECISION_EXCEEDED, {std::to_string(leadingPrecision)}));
  }
  if (throwOnError) KOVRA_THROW(SupportException(error, {std::string(text)}));
  return false;
}

bool TakeIntervalSign(std::string_view& text) {
  text = StringUtils::TrimLeft(text, " ");
  const bool isNegative = text.starts_with('-');
  // Removes at most one sign and no spaces after it, so "- 5" fails when its first field is read.
  if (isNegative || text.starts_with('+')) text.remove_prefix(1);
  return isNegative;
}

}  // namespace Kovra::Support
