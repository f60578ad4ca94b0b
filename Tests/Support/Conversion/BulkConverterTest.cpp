/*
 * Runs bulk converters over small columns and checks what they leave behind: target values,
 * lengths, the return value, the row counter and the posted results. The fixture is itself the
 * listener, and the converter advances its m_row through the address it gets. Sources come either
 * as pairs of pointer and length or as separate value and length columns with strides. The buffers
 * start with filler, so a test can also tell which entries weren't written.
 */
#include <gtest/gtest.h>
#include <sqlext.h>

#include <limits>
#include <string>
#include <string_view>
#include <vector>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCBulkConverter.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

// Tests how a bulk converter iterates over the rows of a column. SweepTest checks that it converts each value
// as the single-value converter does.
namespace Kovra::Support {
namespace {

constexpr std::int32_t kPartialLength = -3;  // the first three bytes of a longer value

// Provides target buffers for five rows and logs the results that a converter posts.
class BulkConverterTest : public testing::Test, protected IBulkConversionListener {
 protected:
  void Post(const ConversionResult& result) override {
    // Logs the row counter as it is at this moment, so the log also proves that the converter had
    // set it to the right row before posting.
    m_log += std::to_string(m_row) + ":" + std::to_string(result.GetKind()) + " ";
  }
  std::uint32_t* GetRowNumberAddress() override { return &m_row; }

  static std::unique_ptr<ISqlToCBulkConverter> Make(std::int16_t sqlType, std::int16_t cType) {
    return SqlConverterFactory().CreateNewSqlToCBulkConverter(
        *SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(sqlType),
        SqlCTypeMetadataFactory().CreateNewSqlCTypeMetadata(cType));
  }
  static std::string Log(std::uint32_t row, ResultKind kind) {
    return std::to_string(row) + ":" + std::to_string(kind) + " ";
  }

  std::uint32_t m_row = 1;
  std::string m_log;
  // -7 is neither a length nor SQL_NULL_DATA, so an entry that still has it wasn't written.
  SQLLEN m_lengths[5] = {-7, -7, -7, -7, -7};
  char m_text[5][8] = {"-------", "-------", "-------", "-------", "-------"};
  const BulkTarget m_target = {reinterpret_cast<std::byte*>(m_text), 8, 8, m_lengths, sizeof(SQLLEN)};
};

TEST_F(BulkConverterTest, HandlesNullErrorMarkersAndPartialValues) {
  // In order: a complete value, a NULL, the first and the last error marker after kBulkNull, and a
  // partial value.
  const PairedBulkSource::Pair pairs[] = {{"last", 4},
                                          {nullptr, kBulkNull},
                                          {nullptr, kBulkNull + 1},
                                          {nullptr, kLastBulkMarker},
                                          {"first and more", kPartialLength}};
  const auto converter = Make(SQL_VARCHAR, SQL_C_CHAR);
  // With no rows, nothing is converted and the row counter stays where it was.
  EXPECT_EQ(converter->Convert(PairedBulkSource{{BULK_LAYOUT_PAIRS, 0}, pairs}, m_target, *this), 0U);
  EXPECT_EQ(m_row, 1U);
  EXPECT_EQ(converter->Convert(PairedBulkSource{{BULK_LAYOUT_PAIRS, 5}, pairs}, m_target, *this), 5U);

  // NULL sets only the length and posts nothing. The error markers post a result but leave both
  // text and length alone. The partial value reports the three bytes that were delivered and posts
  // a truncation.
  const SQLLEN lengths[] = {4, SQL_NULL_DATA, -7, -7, 3};
  EXPECT_TRUE(std::equal(std::begin(lengths), std::end(lengths), m_lengths));
  EXPECT_EQ(std::string_view(m_text[0]), "last");
  for (const int i : {1, 2, 3}) EXPECT_EQ(std::string_view(m_text[i]), "-------");
  EXPECT_EQ(std::string_view(m_text[4]), "fir");
  EXPECT_EQ(m_log, Log(3, CONV_INVALID_MULTI_FIELD_INTERVAL_CONVERSION_BULK) +
                       Log(4, CONV_INVALID_MULTI_FIELD_INTERVAL_CONVERSION_BULK) +
                       Log(5, CONV_STRING_RIGHT_TRUNCATION));
}

TEST_F(BulkConverterTest, HonorsStridesAndAdvancesTheRowCounter) {
  const struct {
    double value;
    std::int32_t length;
  } rows[] = {{1, 8}, {2.5, kPartialLength}, {3e9, 0}};  // the length of a number is ignored
  // Value and length lie in the same struct, so both columns advance by its full size.
  const StridedBulkSource source = {
      {BULK_LAYOUT_STRIDED, 3}, &rows[0].value, sizeof rows[0], &rows[0].length, sizeof rows[0]};
  const auto converter = Make(SQL_DOUBLE, SQL_C_SLONG);

  std::int32_t numbers[5] = {};
  // The target strides are twice the element sizes, 8 bytes for a 4-byte number and 16 for a
  // length, so only every second entry may change.
  converter->Convert(source, {reinterpret_cast<std::byte*>(numbers), 0, 8, m_lengths, 16}, *this);
  EXPECT_EQ(std::vector(numbers, numbers + 5), (std::vector{1, 0, 2, 0, 0}));
  // 3e9 exceeds the largest 32-bit integer, 2,147,483,647. Its number isn't written, but its
  // length is.
  EXPECT_EQ(std::vector(m_lengths, m_lengths + 5), (std::vector<SQLLEN>{4, -7, 4, -7, 4}));

  // A stride of 0 repeats one value three times, and a null target requests only the lengths.
  const StridedBulkSource same = {{BULK_LAYOUT_STRIDED, 3}, &rows[2].value, 0, &rows[0].length, 0};
  converter->Convert(same, {nullptr, 0, 8, m_lengths, 0}, *this);
  // The counter isn't reset between calls: it starts at 1 and advances by three rows twice. The
  // errors are therefore logged for row 3 by the first call and for rows 4 to 6 by the second,
  // even though that one has no target.
  EXPECT_EQ(m_row, 7U);
  std::string expected = Log(2, CONV_FRACTIONAL_TRUNCATION);
  for (const std::uint32_t row : {3, 4, 5, 6}) expected += Log(row, CONV_NUMERIC_OUT_OF_RANGE);
  EXPECT_EQ(m_log, expected);
}

// Fails on a null pointer, which lets a test choose the row that throws. Otherwise it copies two
// bytes, a letter and its terminator, and the assignment within the call reports that length.
struct FailingFunctor {
  static constexpr bool kHasSize = true;
  FailingFunctor(const SqlTypeMetadata&, const SqlCTypeMetadata&) {}
  Report operator()(const void* source, std::size_t, TargetBuffer target, std::int64_t& fullLength) {
    if (!source) throw std::runtime_error("no value");
    std::memcpy(target.data, source, fullLength = 2);
    return {};
  }
};

// Returns the layout instead of converting, which shows that Convert passed the source on to
// ConvertCustom.
class CustomLayoutConverter : public SqlToCBulkConverter<FailingFunctor> {
 public:
  using SqlToCBulkConverter::SqlToCBulkConverter;

 private:
  std::uint32_t ConvertCustom(const SqlToCBulkSource& source, const BulkTarget&,
                              IBulkConversionListener&) override {
    return source.layout;
  }
};

TEST_F(BulkConverterTest, StopsAtTheRowThatThrows) {
  const auto type = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(SQL_VARCHAR);
  const SqlCTypeMetadata cType = SqlCTypeMetadataFactory().CreateNewSqlCTypeMetadata(SQL_C_CHAR);
  // The third pair has a null pointer but an ordinary length, so it doesn't count as NULL and
  // reaches the functor.
  const PairedBulkSource::Pair pairs[] = {{"a", 1}, {"b", 1}, {nullptr, 1}, {"d", 1}, {"e", 1}};
  SqlToCBulkConverter<FailingFunctor> converter(*type, cType);
  EXPECT_THROW(converter.Convert(PairedBulkSource{{BULK_LAYOUT_PAIRS, 5}, pairs}, m_target, *this),
               std::runtime_error);
  // The counter still names the failed row, so a caller can tell where it happened. The rows
  // before it keep their results, and those after it are untouched.
  EXPECT_EQ(m_row, 3U);
  EXPECT_EQ(std::vector(m_lengths, m_lengths + 5), (std::vector<SQLLEN>{2, 2, -7, -7, -7}));

  // Layouts from 0x8000 up are left to ConvertCustom. A converter that doesn't override it throws
  // InvalidOperationException.
  for (const std::uint32_t layout : {0x8000U, 0xFFFFFFFFU}) {
    EXPECT_EQ(CustomLayoutConverter(*type, cType).Convert({layout, 5}, m_target, *this), layout);
    EXPECT_THROW(converter.Convert({layout, 5}, m_target, *this), InvalidOperationException);
  }
  // Unknown layouts below 0x8000 are invalid arguments, even if there are no rows to convert.
  for (const std::uint32_t layout : {0U, 3U, 0x7FFFU})
    EXPECT_THROW(converter.Convert({layout, 0}, m_target, *this), InvalidArgumentException);
  EXPECT_EQ(m_row, 3U);
}

}  // namespace
}  // namespace Kovra::Support
