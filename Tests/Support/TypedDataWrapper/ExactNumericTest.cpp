/*
 * Checks TDWExactNumericType against a table of precomputed results and against hand-written edge
 * cases. The table drives one loop that picks the check by the name of the operation; Compute
 * turns an exception into the text "overflow", so failures and numbers compare alike. The
 * remaining tests cover parsing, floating-point input, the ODBC and binary forms, precision and
 * hashing. A value can be invalid, in which case it also counts as zero.
 */
#include <gtest/gtest.h>

#include <charconv>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <string>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"

namespace Kovra::Support {
namespace {

// All columns are text. `b` is a second operand or, for rounding and rescaling, the new scale;
// `expected` is a number, "overflow" or, for "compare", an integer whose sign gives the order.
struct Vector {
  std::string operation, a, b, expected;
};
const Vector kVectors[] = {
#include "DecimalVectors.inc"
};

// Returns the result of `compute` as a string, or "overflow" if it throws.
std::string Compute(auto compute) {
  try {
    return compute().ToString();
  } catch (const SupportException&) {
    return "overflow";
  }
}

// Compares value.Get<T>() with the expected integer part.
template <class T>
void ExpectInteger(const TDWExactNumericType& value, const std::string& expected) {
  const bool isNegative = expected[0] == '-';
  T whole{};
  // from_chars leaves `whole` at zero if the digits don't fit, as with "300" for int8_t, and it
  // takes no minus sign for unsigned types. Get must likewise return zero when it reports an
  // overflow.
  const auto [end, error] = std::from_chars(expected.data(), expected.data() + expected.size(), whole);
  const bool fits = error == std::errc() && (std::is_signed_v<T> || !isNegative);
  bool overflow = false;
  const T actual = value.Get<T>(overflow);
  EXPECT_EQ(overflow, !fits) << sizeof(T) << std::is_signed_v<T>;
  EXPECT_EQ(actual, fits ? whole : T{});
}

template <class T>
void ExpectFloating(const TDWExactNumericType& value, T expected) {
  // Underflow counts as overflow too: for "1e-400" strtod gives 0 although the value isn't zero,
  // so Get<double> must set the flag and return 0.
  const bool fits = std::isfinite(expected) && (expected != 0 || value.IsZero());
  bool overflow = false;
  const T actual = value.Get<T>(overflow);
  EXPECT_EQ(overflow, !fits);
  EXPECT_EQ(actual, fits ? expected : 0);
}

TEST(ExactNumericTest, MatchesPythonDecimal) {
  for (const auto& [operation, a, b, expected] : kVectors) {
    SCOPED_TRACE(operation + " " + a + " " + b);
    const TDWExactNumericType value(a);
    if (operation == "text") {
      EXPECT_EQ(value.ToString(), expected);
      ExpectFloating<double>(value, std::strtod(a.c_str(), nullptr));
      ExpectFloating<float>(value, std::strtof(a.c_str(), nullptr));
      EXPECT_EQ(TDWExactNumericType::FromBinary(value.ToBinary()).ToString(), value.ToString());
    } else if (operation == "whole") {
      ExpectInteger<std::int8_t>(value, expected);
      ExpectInteger<std::uint8_t>(value, expected);
      ExpectInteger<std::int16_t>(value, expected);
      ExpectInteger<std::uint16_t>(value, expected);
      ExpectInteger<std::int32_t>(value, expected);
      ExpectInteger<std::uint32_t>(value, expected);
      ExpectInteger<std::int64_t>(value, expected);
      ExpectInteger<std::uint64_t>(value, expected);
      EXPECT_EQ(value.HasFraction(), value != TDWExactNumericType(expected));
    } else if (operation == "compare") {
      EXPECT_EQ(value <=> TDWExactNumericType(b), std::stoi(expected) <=> 0);
    } else if (operation == "add") {
      EXPECT_EQ(Compute([&] { return value + TDWExactNumericType(b); }), expected);
    } else if (operation == "subtract") {
      EXPECT_EQ(Compute([&] { return value - TDWExactNumericType(b); }), expected);
    } else if (operation == "multiply") {
      EXPECT_EQ(Compute([&] { return value * TDWExactNumericType(b); }), expected);
    } else {
      const auto rescale = [&] {
        TDWExactNumericType rescaled = value;
        const auto scale = static_cast<std::int16_t>(std::stoi(b));
        if (operation == "round") {
          rescaled.Round(scale);
        } else {
          // The flag means that non-zero digits were lost: from 1.29 to scale 1 it is true, from
          // 1.20 it is false because 1.2 is the same value. If SetScale throws, the check is
          // skipped and Compute returns "overflow".
          const bool truncated = rescaled.SetScale(scale);
          EXPECT_EQ(truncated, rescaled != value);
        }
        return rescaled;
      };
      EXPECT_EQ(Compute(rescale), expected);
    }
  }
}

TEST(ExactNumericTest, ParsesStrings) {
  // 134 digits is the limit: a leading zero doesn't count, but one more nine or a trailing ".0"
  // makes the text fail.
  const std::string nines(134, '9');
  // Trailing zeros of a number without a decimal point go into a negative scale, so "1000" is 1
  // with scale -3, while "1000.0" keeps scale 1. An exponent is subtracted from the scale: "1.5E3"
  // has 1 - 3 = -2.
  const struct {
    std::string text, plain;
    int scale;
  } kValid[] = {
      {"000", "0", 0},     {"0.000", "0.000", 3},   {"1000", "1000", -3},  {"1000.0", "1000.0", 1},
      {"+5.", "5", 0},     {"-0.050", "-0.050", 3}, {"1.5E3", "1500", -2}, {"15e-3", "0.015", 3},
      {"1e+2", "100", -2}, {"0" + nines, nines, 0}, {"0e5", "0", -5},
  };
  for (const auto& [text, plain, scale] : kValid) {
    const TDWExactNumericType value(text);
    EXPECT_EQ(value.ToString(), plain) << text;
    EXPECT_EQ(value.GetScale(), scale) << text;
  }
  for (const std::string& text :
       {std::string(), std::string("-"), std::string("+"), std::string("."), std::string("-."),
        std::string("e5"), std::string("-e5"), std::string("1.2.3"), std::string("1 "), std::string(" 1"),
        std::string("--1"), std::string("1e"), std::string("1e+-2"), std::string("1e2x"),
        std::string("1E40000"), std::string("0.01e-32767"), nines + "9", nines + ".0",
        "0." + std::string(32768, '0')}) {
    // Starts from 7 to show that a failed Set doesn't keep the old value.
    TDWExactNumericType value(7);
    EXPECT_FALSE(value.Set(text, false)) << text;
    EXPECT_FALSE(value.IsValid());
    EXPECT_TRUE(value.IsZero());
    EXPECT_THROW(value.Set(text, true), SupportException) << text;
  }
}

TEST(ExactNumericTest, TakesTheShortestDigitsOfAFloatingPointValue) {
  EXPECT_EQ(TDWExactNumericType(0.29).ToString(), "0.29");
  // The float must not be widened first, as the digits of the double would be 0.10000000149011612.
  EXPECT_EQ(TDWExactNumericType(0.1f).ToString(), "0.1");
  EXPECT_EQ(TDWExactNumericType(-1e22).ToString(), "-10000000000000000000000");
  // 2^60 comes out exactly; its shortest digits padded with zeros would give 1152921504606847000.
  EXPECT_EQ(TDWExactNumericType(0x1p60).ToString(), "1152921504606846976");
  EXPECT_TRUE(TDWExactNumericType(-0.0).IsNonNegative());
  for (double value : {std::nan(""), HUGE_VAL, -HUGE_VAL}) EXPECT_FALSE(TDWExactNumericType(value).IsValid());
}

TEST(ExactNumericTest, TruncatesFractions) {
  // The fraction is cut, not rounded, and expressed in units of the last requested digit: 7.05
  // with 3 digits is 050, hence 50. The sign is ignored.
  const struct {
    const char* text;
    int digits;
    std::uint32_t fraction;
    bool truncated;
  } kCases[] = {
      {"0.123456789", 6, 123456, true},        {"7.05", 3, 50, false}, {"1200", 9, 0, false},
      {"-3.999999999999", 9, 999999999, true}, {"0.5", 0, 0, true},    {"2.5", 9, 500000000, false}};
  for (const auto& [text, digits, fraction, truncated] : kCases) {
    // Starts with the wrong value, so the check fails if GetFraction doesn't set the flag.
    bool isTruncated = !truncated;
    EXPECT_EQ(TDWExactNumericType(text).GetFraction(digits, isTruncated), fraction) << text;
    EXPECT_EQ(isTruncated, truncated) << text;
  }
}

TEST(ExactNumericTest, ConvertsToAndFromNumericStruct) {
  SQL_NUMERIC_STRUCT out = TDWExactNumericType("-123.45").GetNumericStruct(5);
  EXPECT_EQ(out.precision, 5);
  EXPECT_EQ(out.scale, 2);
  EXPECT_EQ(out.sign, 0);
  // The magnitude is stored without the decimal point and with the lowest byte first: 57 + 256 *
  // 48 = 12345. A sign of 0 means negative.
  EXPECT_EQ(out.val[0] + 256 * out.val[1], 12345);
  out.precision = 0;  // applications often leave the precision at 0
  EXPECT_EQ(TDWExactNumericType(out).ToString(), "-123.45");

  const std::string nines(38, '9');
  EXPECT_EQ(TDWExactNumericType(TDWExactNumericType(nines).GetNumericStruct(38)).ToString(), nines);
}

TEST(ExactNumericTest, RejectsInconsistentBinaryForms) {
  const auto good = TDWExactNumericType("-12.5").ToBinary();
  EXPECT_EQ(good[60], std::byte(1));
  for (std::size_t at : {2, 50, 60, 64, 65}) {
    auto bad = good;
    // Flips one bit in a fresh copy, so a single wrong byte must be enough for rejection.
    bad[at] ^= std::byte(0x40);
    EXPECT_FALSE(TDWExactNumericType::FromBinary(bad).IsValid()) << at;
  }
}

TEST(ExactNumericTest, FailedAdjustmentLeavesTheValueUnchanged) {
  TDWExactNumericType value("123.456");
  EXPECT_EQ(value.TrySetScale(-1), Rescaled::Overflow);
  // Precision 4 with scale 2 leaves two digits before the point, but 123 needs three. Precision 5
  // fits, and the extra 6 is cut, not rounded up.
  EXPECT_THROW(value.Adjust(4, 2), SupportException);
  EXPECT_THROW(value.Adjust(1, 2), SupportException);
  EXPECT_EQ(value.ToString(), "123.456");
  EXPECT_TRUE(value.Adjust(5, 2));
  EXPECT_EQ(value.ToString(), "123.45");
  EXPECT_EQ(value.GetPrecision(), 5);
  // Zeros right after the decimal point count towards the precision, as do those that a negative
  // scale implies: 1e32767 has 1 + 32767 digits.
  EXPECT_EQ(TDWExactNumericType("0.001").GetPrecision(), 3);
  EXPECT_EQ(TDWExactNumericType("1e32767").GetPrecision(), 32768);
}

TEST(ExactNumericTest, EqualValuesHaveEqualHashCodes) {
  // The hash must not depend on the scale or on the sign of a zero, since such values compare
  // equal.
  const auto hash = [](const std::string& text) { return TDWExactNumericType(text).GetHashCode(7); };
  EXPECT_EQ(hash("1.50"), hash("1.5"));
  EXPECT_EQ(hash("150."), hash("15e1"));
  EXPECT_EQ(hash("-0.00"), hash("0"));
  EXPECT_EQ(hash("1e-131"), hash("0." + std::string(130, '0') + "10"));
  EXPECT_NE(hash("1.5"), hash("-1.5"));
}

}  // namespace
}  // namespace Kovra::Support
