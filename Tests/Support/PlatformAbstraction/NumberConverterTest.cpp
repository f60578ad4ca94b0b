#include "Support/NumberConverter.h"

#include <gtest/gtest.h>

#include <bit>
#include <clocale>
#include <cmath>
#include <cstring>
#include <limits>
#include <random>

#include "Support/Exceptions/SupportExceptions.h"
#include "TemporaryFolder.h"

namespace Kovra::Support {
namespace {

using namespace NumberConverter;

// Returns the message key and the parameter of the exception that the call throws, or "" if it succeeds.
template <class Call>
std::string GetError(Call call) {
  try {
    call();
    return "";
  } catch (const NumberConversionException& exception) {
    return exception.GetMessageKey().GetAsUtf8() + " " + exception.GetMessageParams().at(0).GetAsUtf8();
  }
}

std::string ToText(double number, int digits) {
  char text[kDoubleTextSize];
  const std::size_t length = ConvertDoubleToString(number, text, digits);
  EXPECT_EQ(length, std::strlen(text));
  return {text, length};
}

template <class T>
class IntegerTest : public testing::Test {};
using Integers = testing::Types<std::int8_t, std::uint8_t, std::int16_t, std::uint16_t, std::int32_t,
                                std::uint32_t, std::int64_t, std::uint64_t>;
TYPED_TEST_SUITE(IntegerTest, Integers);

TYPED_TEST(IntegerTest, LimitsRoundTripThroughStrings) {
  using T = TypeParam;
  for (T number : {std::numeric_limits<T>::min(), T{0}, T{9}, T{10}, T{99}, std::numeric_limits<T>::max()}) {
    const std::string text = std::to_string(number);
    EXPECT_EQ(ConvertStringToInteger<T>(text, true), number);
    EXPECT_EQ(ConvertWStringToInteger<T>(ConvertIntegerToWString(number), true), number);
    EXPECT_EQ(GetNumberOfDigits(number), static_cast<int>(text.size()) - (number < 0));
  }
}

TYPED_TEST(IntegerTest, RejectsValuesJustOutsideTheLimits) {
  const auto oneMore = [](std::string text) {
    ++text.back();  // No integer limit ends in 9, so there is no carry.
    return text;
  };
  const std::string above = oneMore(std::to_string(std::numeric_limits<TypeParam>::max()));
  EXPECT_EQ(GetError([&] { ConvertStringToInteger<TypeParam>(above, false); }),
            "StrToNumConvFailedOverflow " + above);
  const std::string below =
      std::is_signed_v<TypeParam> ? oneMore(std::to_string(std::numeric_limits<TypeParam>::min())) : "-1";
  EXPECT_EQ(
      GetError([&] { ConvertStringToInteger<TypeParam>(below, false); }),
      (std::is_signed_v<TypeParam> ? "StrToNumConvFailedUnderflow " : "StrToNumConvFailedUnsigned ") + below);
}

TEST(NumberConverterTest, StrictIntegerParsingRejectsOtherCharacters) {
  constexpr struct {
    const char* text;
    std::int32_t number;
    const char* rest;  // The part that the strict parser reports as invalid, or null if the string is valid.
  } kCases[] = {
      {"12", 12, nullptr}, {"+12", 12, nullptr}, {"-0012", -12, nullptr}, {"12a", 12, "a"}, {"", 0, ""},
      {"-", 0, ""},        {"+-5", 0, "-5"},     {"--5", 0, "-5"},        {" 1", 0, " 1"},  {"1 ", 1, " "},
  };
  for (const auto& [text, number, rest] : kCases) {
    SCOPED_TRACE(text);
    EXPECT_EQ(ConvertStringToInteger<std::int32_t>(text, false), number);
    EXPECT_EQ(GetError([&] { ConvertStringToInteger<std::int32_t>(text, true); }),
              rest ? std::string("StrToNumConvFailed ") + rest : "");
  }
}

TEST(NumberConverterTest, TextToFloatingPoint) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  // Marks a string without a number. Strict parsing rejects it, and non-strict parsing returns 0.
  constexpr double kNone = 12345;
  const struct {
    const char* text;
    double number;
    bool passesStrict = true;  // False if characters follow the number, which the strict parser rejects.
  } cases[] = {
      {"12.50", 12.5},
      {"  12.50", 12.5},
      {"+.5", 0.5},
      {"-7.", -7},
      {"-0", -0.0},
      {"1e-310", 1e-310},
      {"2.4703282292062328e-324", 4.9406564584124654e-324},
      {"1e400", kInfinity},
      {"-1e4000", -kInfinity},
      {"1e99999999999999999999", kInfinity},
      {"1e-99999999999999999999", 0},
      {"-1e-4000", -0.0},
      {"INF", kInfinity},
      {"INFINI", kInfinity},
      {"-INFINITY", -kInfinity},
      {"1e", 1, false},
      {"1.5x", 1.5, false},
      {"12 ", 12, false},
      {"", kNone},
      {".", kNone},
      {"-", kNone},
      {"+-1", kNone},
      {"inf", kNone},
      {"nan", kNone},
      {"-nan", kNone},
      {"INFINITYS", kNone},
  };
  for (const auto& [text, number, passesStrict] : cases) {
    SCOPED_TRACE(text);
    const double result = ConvertStringToFloatingPoint(text, false);
    EXPECT_EQ(result, number == kNone ? 0 : number);
    EXPECT_EQ(std::signbit(result), std::signbit(number));
    EXPECT_EQ(GetError([&] { ConvertStringToFloatingPoint(text, true); }),
              passesStrict && number != kNone ? "" : std::string("StrToNumConvFailed ") + text);
  }
  EXPECT_TRUE(std::isnan(ConvertStringToFloatingPoint("NaN", true)));
  // Hundreds of zeros can compensate for an exponent that is out of range by itself.
  EXPECT_EQ(ConvertStringToFloatingPoint("0." + std::string(400, '0') + "1e401", true), 1);
  EXPECT_EQ(ConvertStringToFloatingPoint("1" + std::string(400, '0') + "e-400", true), 1);
  EXPECT_EQ(ConvertStringToFloatingPoint("1" + std::string(400, '0') + "e-20", true), kInfinity);
}

TEST(NumberConverterTest, FloatingPointToText) {
  const struct {
    double number;
    int digits;
    const char* text;
  } cases[] = {
      {1234.5678, 7, "1234.568"},
      {0.5, 7, "0.5"},
      {2.5, 1, "2"},
      {3.5, 1, "4"},
      {-0.0, 7, "0"},
      {99.999999, 7, "100"},
      {123456789, 7, "123456789"},
      {2147483647, 7, "2147483647"},
      {3e9, 7, "3e+009"},
      {3e9, 15, "3000000000"},
      {1e15, 15, "1e+015"},
      {-1e300, 15, "-1e+300"},
      // The leading zeros of a fraction are not significant digits.
      {0.1234567, 7, "0.1234567"},
      {5e-7, 7, "0.0000005"},
      {1.4e-7, 7, "0.00000014"},
      {-0.00001234567, 7, "-0.00001234567"},
      {-0.000001234567, 7, "-1.234567e-006"},
      {0.0001234567, 7, "0.0001234567"},
      {1.5e-15, 15, "0.0000000000000015"},
      {1.23456789012345e-12, 15, "1.23456789012345e-012"},
      {1e-8, 7, "1e-008"},
      {-std::numeric_limits<double>::max(), 15, "-1.79769313486232e+308"},
      {std::numeric_limits<double>::infinity(), 15, "inf"},
      {-std::numeric_limits<double>::quiet_NaN(), 15, "nan"},
  };
  for (const auto& [number, digits, text] : cases) EXPECT_EQ(ToText(number, digits), text);
}

TEST(NumberConverterTest, FloatingPointNumbersKeepTheirDigits) {
  std::mt19937_64 random(1);
  for (int i = 0; i < 200'000; ++i) {
    double number = std::bit_cast<double>(random());
    if (!std::isfinite(number)) continue;
    // Scale half of the numbers to a moderate magnitude, for which fixed-point notation is used.
    int exponent = 0;
    if (i % 2) number = std::ldexp(std::frexp(number, &exponent), static_cast<int>(random() % 80) - 50);
    for (int digits : {7, 15}) {
      // Skip numbers whose integer part is written with more digits than the precision.
      if (std::fabs(number) >= std::pow(10, digits - 1) && std::fabs(number) < 2147483648.0) continue;
      char expected[40];
      std::snprintf(expected, sizeof(expected), "%.*e", digits - 1, number);
      const std::string text = ToText(number, digits);
      ASSERT_EQ(ConvertStringToFloatingPoint(text, true), std::strtod(expected, nullptr)) << text;
    }
  }
}

// The application may set any locale, and fetched values must not depend on it.
TEST(NumberConverterTest, IgnoresTheDecimalSeparatorOfTheLocale) {
  const TemporaryFolder folder;
  const std::string source = folder.Write(
      "source", "LC_NUMERIC\ndecimal_point \",\"\nthousands_sep \".\"\ngrouping 3;3\nEND LC_NUMERIC\n");
  // localedef exits with a nonzero status because of the missing categories, but still writes the locale.
  const std::string command =
      "localedef --no-archive -c -i " + source + ' ' + folder.GetPath("comma") + " 2>/dev/null";
  ASSERT_NE(std::system(command.c_str()), -1);
  setenv("LOCPATH", folder.GetPath("").c_str(), 1);
  ASSERT_TRUE(std::setlocale(LC_NUMERIC, "comma"));
  ASSERT_EQ(std::localeconv()->decimal_point, std::string(","));

  EXPECT_EQ(ToText(1.5, 15), "1.5");
  EXPECT_EQ(ToText(1.5e-20, 15), "1.5e-020");
  EXPECT_EQ(ConvertStringToFloatingPoint("1.5", true), 1.5);
  EXPECT_EQ(std::to_string(1234567), "1234567");
  std::setlocale(LC_NUMERIC, "C");
  unsetenv("LOCPATH");
}

}  // namespace
}  // namespace Kovra::Support
