/*
 * Checks the text that DOUBLE values become in narrow and UTF-16 buffers. A helper column ties one
 * source value to one character buffer and converts again on each Read, so a test can change the
 * value and keep the converter. One test compares a million values with printf's %.16g, the other
 * compares the driver's converters with the standard ones in buffers of 0 to 11 characters.
 */
#include <gtest/gtest.h>
#include <sqlext.h>

#include <bit>
#include <cmath>
#include <random>

#include "Halvo/Core/HVSqlConverterFactory.h"
#include "Product.h"
#include "Support/TypedDataWrapper/SqlCData.h"
#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::Halvo {
namespace {

using namespace Support;

// Converts DOUBLE values into a character buffer of a given capacity.
template <class Char>
class ConvertedColumn {
 public:
  ConvertedColumn(const SqlConverterFactory& converters, std::size_t capacity)
      : m_buffer(capacity, Char('#')) {
    m_target.GetMetadata().SetOctetLength(capacity * sizeof(Char));
    m_target.SetDataPointer(m_buffer.data());
    // The octet length is set before this call so that the metadata given to the factory already
    // holds the capacity.
    m_converter = converters.CreateNewSqlToCConverter(*m_type, m_target.GetMetadata());
  }

  // Returns the converted string, the conversion's warning or error, and the untruncated length in bytes.
  std::tuple<std::basic_string<Char>, const ConversionResult*, std::size_t> Read(double value) {
    // Old text must go first: find stops at the first null, and without a null substr returns the
    // whole buffer, '#' included. A capacity of 0 gives an empty string.
    std::ranges::fill(m_buffer, Char('#'));
    m_source->GetValue<double>() = value;
    const ConversionResult* result = m_converter->Convert(*m_source, m_target);
    return {m_buffer.substr(0, m_buffer.find(Char(0))), result, m_target.GetConvertedLength()};
  }

 private:
  const std::unique_ptr<SqlTypeMetadata> m_type =
      SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(SQL_DOUBLE);
  const std::unique_ptr<SqlData> m_source = SqlDataFactory().CreateNewSqlData(*m_type);
  const SqlCTypeMetadataFactory m_factory;
  SqlCData m_target{m_factory, sizeof(Char) == 1 ? SQL_C_CHAR : SQL_C_WCHAR};
  std::basic_string<Char> m_buffer;
  std::unique_ptr<ISqlToCConverter> m_converter;
};

class CustomConverter : public testing::Test {
 protected:
  CustomConverter() { kovra_wstring::SetDriverManagerEncoding(EncodingType::Utf16LE); }

  // Comes before m_converters because it starts the driver whose log that member reads.
  Product m_product;
  const HVSqlConverterFactory m_converters{DSI::GetCurrentDriver()->GetDriverLog()};
};

TEST_F(CustomConverter, MatchesPrintfWith16Digits) {
  ConvertedColumn<char> narrow(m_converters, 30);
  ConvertedColumn<char16_t> wide(m_converters, 30);
  std::mt19937_64 random(1);
  for (int i = 0; i < 1'000'000; ++i) {
    // After four fixed cases, raw bit patterns can also reach NaN and subnormal values. 0.1 + 0.2
    // shows the digit limit: 16 digits print 0.3, 17 would print 0.30000000000000004.
    const double value =
        i < 4 ? std::array{0.1 + 0.2, -0.0, HUGE_VAL, -HUGE_VAL}[i] : std::bit_cast<double>(random());
    char text[30];
    std::snprintf(text, sizeof text, "%.16g", value);
    const std::string expected = std::isnan(value)   ? "NaN"
                                 : std::isinf(value) ? value < 0 ? "-INFINITY" : "INFINITY"
                                                     : text;
    const auto [chars, result, length] = narrow.Read(value);
    ASSERT_EQ(chars, expected);
    ASSERT_EQ(result, nullptr);
    ASSERT_EQ(length, expected.size());
    const auto [wideChars, wideResult, wideLength] = wide.Read(value);
    ASSERT_EQ(std::string(wideChars.begin(), wideChars.end()), expected);
    ASSERT_EQ(wideLength, expected.size() * 2);
  }
}

// The values are short enough that both converters produce the same digits.
TEST_F(CustomConverter, TruncatesLikeTheStandardConverter) {
  for (const double value : {0.0, 1234.5, -0.25, 12345678.0}) {
    for (std::size_t capacity = 0; capacity < 12; ++capacity) {
      // Tuple equality compares the result pointers, so both converters must return the same
      // ConversionResult object.
      EXPECT_EQ(ConvertedColumn<char>(m_converters, capacity).Read(value),
                ConvertedColumn<char>(SqlConverterFactory(), capacity).Read(value));
      EXPECT_EQ(ConvertedColumn<char16_t>(m_converters, capacity).Read(value),
                ConvertedColumn<char16_t>(SqlConverterFactory(), capacity).Read(value));
    }
  }
}

}  // namespace
}  // namespace Kovra::Halvo
