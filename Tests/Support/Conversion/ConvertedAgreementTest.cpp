/*
 * Checks SQL-to-SQL converters mainly against a second route to the same result instead of fixed
 * values. ForEachPair hands each convertible column and target type to a check, which builds a
 * Target and converts into it. The other tests create metadata, value and converter themselves, to
 * control the encoding, the buffer size or the sharing between threads. In each case the metadata
 * gets its attributes first, because the value and the converter are created from it. A null
 * ConversionResult means success without a warning.
 */
#include <gtest/gtest.h>
#include <unicode/ucnv.h>

#include <algorithm>
#include <cstring>
#include <future>
#include <set>
#include <vector>

#include "AllocationCounter.h"
#include "Fetch.h"
#include "Store.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWGuid.h"

// Converts between all pairs of SQL types. The results are compared with fetching the source directly, and
// re-encoded strings are compared with ICU's output.
namespace Kovra::Support {
namespace {

// A converter to one SQL type, and the SqlData that receives its output.
class Target {
 public:
  // Sets the attributes of the target type wide enough for the values of MakeColumns, and only
  // then creates the value and the converter from it.
  Target(const SqlData& source, const SqlTypeRow& row)
      : m_type(SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(row.code, row.IsUnsigned())) {
    const SqlTypeMetadata& from = source.GetMetadata();
    // The longest valid leading field in MakeColumns is 999'999'999, which needs all nine digits.
    if (m_type->IsIntervalType()) m_type->SetLengthOrIntervalPrecision(9);
    if (m_type->IsWideCharacterType()) m_type->SetEncoding(EncodingType::Utf16LE);
    // A column of the same type passes on its own precision, while other sources get all nine
    // digits. TIME with precision 3 thus becomes TIME with 3, but TIMESTAMP with 9.
    if (m_type->IsTimeOrTimestampType())
      m_type->SetPrecision(from.GetTDWType() == row.type ? from.GetPrecision() : 9);
    if (m_type->IsExactNumericType()) m_type->SetPrecision(38);
    value = SqlDataFactory().CreateNewSqlData(*m_type);
    m_converter = SqlConverterFactory().CreateNewSqlToSqlConverter(from, *m_type);
  }

  // Converts `source` and returns the SQLSTATE, or an empty string on success.
  std::string Convert(const SqlData& source) {
    // A new listener for each call keeps the SQLSTATE of an earlier conversion out of the answer.
    // Warnings set a SQLSTATE too, so callers need IsError() to tell them from errors.
    StateListener listener;
    result = m_converter->Convert(source, *value);
    if (result != nullptr) result->PostToDiagnostics(listener, 1, 1, false);
    return listener.state;
  }

  std::unique_ptr<SqlData> value;
  // Not owned or deleted here. Each call to Convert replaces it.
  const ConversionResult* result = nullptr;

 private:
  std::unique_ptr<SqlTypeMetadata> m_type;
  std::unique_ptr<ISqlToSqlConverter> m_converter;
};

// Calls `check` for every column and every type that the column can be converted to.
void ForEachPair(auto check) {
  // Many columns share a pair of types, so the set counts each pair once, whatever the number of
  // sample values.
  std::set<std::pair<TDWType, TDWType>> pairs;
  std::deque<Column> columns = MakeColumns();
  for (Column& column : columns) {
    SqlData& source = column.GetValue();
    const TDWType from = source.GetMetadata().GetTDWType();
    for (int type = TDW_SQL_CHAR; type <= TDW_SQL_GUID; ++type) {
      // The row is dereferenced without a check, so each enumerator from TDW_SQL_CHAR to
      // TDW_SQL_GUID must have one.
      const SqlTypeRow& row = *FindSqlType(static_cast<TDWType>(type));
      if (!SqlConverterFactory::CanConvert(from, row.type)) continue;
      SCOPED_TRACE(testing::Message() << "SQL type " << from << " to " << type << ": " << Show(source));
      pairs.emplace(from, row.type);
      check(source, row);
      // EXPECT macros don't stop a test, so this ends the loop after the first failing pair. The
      // count below is then skipped as well.
      if (testing::Test::HasFailure()) return;
    }
  }
  // Guards against pairs that silently drop out. The number must be updated when CanConvert
  // accepts other pairs or MakeColumns covers other types.
  EXPECT_EQ(pairs.size(), 1168U);
}

// Returns the value's binary image in hexadecimal.
std::string GetImage(const SqlData& value) { return Fetch(value, SQL_C_BINARY, {.capacity = 100'000}); }

// Converts twice into the same target and spoils its contents in between, then converts NULL. Any
// byte, length or NULL flag that the second conversion leaves alone makes the results differ.
TEST(ConvertedAgreementTest, ResultIsIndependentOfPreviousTargetValue) {
  ForEachPair([](SqlData& source, const SqlTypeRow& row) {
    Target target(source, row);
    const std::string state = target.Convert(source);
    const bool isData = target.value->GetMetadata().IsCharacterOrBinaryType();
    EXPECT_FALSE(target.value->IsNull());
    if (target.result != nullptr && target.result->IsError()) {
      // After an error, a character or binary target must be empty. For other types the contents
      // are not checked.
      EXPECT_TRUE(!isData || target.value->GetLength() == 0);
    } else {
      const std::string image = GetImage(*target.value);
      EXPECT_EQ(target.value->GetConvertedLength(), target.value->GetLength());
      // The image has to be taken before this. Only the bytes in use are overwritten, so the write
      // stays inside the buffer.
      std::memset(target.value->GetBuffer(), 0x55, target.value->GetLength());
      target.value->SetNull(true);
      // By now the first conversion has sized the target's buffer, and converting the same source
      // again should need no more memory.
      const std::size_t allocations = CountAllocations();
      const ConversionResult* const result = target.result;
      target.Convert(source);
      // With a result, the count would also include PostToDiagnostics and the SQLSTATE string, so
      // only conversions without one are held to it.
      EXPECT_TRUE(result != nullptr || CountAllocations() == allocations);
      // Compares addresses: the same outcome must yield the same result object.
      EXPECT_EQ(target.result, result);
      EXPECT_EQ(GetImage(*target.value), image);
    }

    // The column is used again for the remaining target types, so the flag must be reset before
    // the check returns.
    source.SetNull(true);
    const bool isRefused = target.Convert(source) != "";
    source.SetNull(false);
    EXPECT_EQ(target.value->IsNull(), !isRefused);
    // Only conversions between numbers and multi-field intervals reject NULL.
    EXPECT_TRUE(!isRefused || target.result->GetKind() == CONV_INVALID_MULTI_FIELD_INTERVAL_CONVERSION ||
                target.result->GetKind() == CONV_INTERVAL_FIELD_OVERFLOW);
  });
}

// Returns false for an invalid time or interval, which one conversion may reject while another copies it.
bool IsValid(const SqlData& value) {
  // Reads only the first field. That is enough for MakeColumns, whose invalid intervals have
  // 0xFFFFFFFF in all fields.
  if (value.GetMetadata().IsIntervalType()) return value.GetValue<std::uint32_t>() != 0xFFFFFFFF;
  const TDWType type = value.GetMetadata().GetTDWType();
  // Dates are not examined, so February 29, 2023 still takes part in the comparison.
  return (type != TDW_SQL_TYPE_TIME || value.GetValue<TDWTime>().IsValid()) &&
         (type != TDW_SQL_TYPE_TIMESTAMP || value.GetValue<TDWTimestamp>().IsValid());
}

// Compares two routes to one C type: from the source through the target SQL type, and straight
// from the source. Pairs skipped by the early returns still count in ForEachPair, which records
// them before the check.
TEST(ConvertedAgreementTest, ConvertingThenFetchingMatchesFetchingDirectly) {
  ForEachPair([](SqlData& source, const SqlTypeRow& row) {
    const SqlTypeMetadata& from = source.GetMetadata();
    const bool isExact = (row.classes & TypeClass::Exact) != 0;
    const TDWType cType = isExact ? TDW_C_NUMERIC : row.defaultCType;
    if (!SqlConverterFactory::CanConvert(from.GetTDWType(), cType) || !IsValid(source)) return;
    const std::string text = from.IsCharacterData() ? Show(source) : "";
    const bool isToInterval = (row.classes & TypeClass::Interval) != 0;
    // Unlike fetching, SQL-to-SQL conversion parses a string as hexadecimal digits for a binary target, and
    // doesn't accept interval literals.
    if (from.IsCharacterData() && (row.classes & TypeClass::Binary)) return;
    if (isToInterval && text.starts_with("INTERVAL")) return;

    // The precisions repeat those that Target sets, so that both routes cut digits at the same
    // place. The capacity is far above the longest sample, which rules out truncation by the
    // buffer.
    const FetchOptions options = {
        .capacity = 100'000, .precision = isToInterval ? 6 : 38, .scale = 0, .leadingPrecision = 9};
    const auto fetch = [&](const SqlData& value) {
      const std::string shown = Fetch(value, FindCType(cType)->code, options);
      // Cutting at the parenthesis also removes a SQLSTATE behind it. 01S07 is put back, so that
      // lost digits still show up in the comparison.
      return isExact ? shown.substr(0, shown.find(" (")) + (shown.ends_with(" 01S07") ? " 01S07" : "")
                     : shown;
    };
    Target target(source, row);
    const std::string state = target.Convert(source);
    const bool isError = target.result != nullptr && target.result->IsError();
    std::string converted = isError ? state : fetch(*target.value);
    // Adds the warning of the first step, which fetching the converted value can't know. An error
    // already consists of the SQLSTATE alone, and every string ends with an empty state, so
    // neither gets a suffix.
    if (!converted.ends_with(state)) converted += " " + state;

    std::string expected = fetch(source);
    // For lost interval fields and lost digits of a timestamp, SQL-to-SQL conversion and fetching report
    // different SQLSTATEs.
    const bool hasNoSeconds = isToInterval && target.value->GetMetadata().GetPrecision() == 0;
    // Fetching 7 days 7 hours as days drops the hours with a warning, while the conversion fails.
    // The whole expected string is replaced, because an error leaves no value to show.
    if (hasNoSeconds && (from.IsIntervalType() || from.IsCharacterData()) && expected.ends_with(" 01S07"))
      expected = "22015";
    // Both are warnings here, so only the five characters of the SQLSTATE change and the value
    // before them is still compared.
    if (from.GetTDWType() == TDW_SQL_TYPE_TIMESTAMP && expected.ends_with(" 01004"))
      expected.replace(expected.size() - 5, 5, "01S07");
    EXPECT_EQ(converted, expected);
  });
}

// Sizes are in bytes. The longest result is ten digits in UTF-32, 40 bytes, and the string is
// built from the length because UTF-16 and UTF-32 contain zero bytes.
std::string ConvertWithIcu(std::string_view text, EncodingType encoding) {
  char buffer[100];
  UErrorCode error = U_ZERO_ERROR;
  const int length = ucnv_convert(EncodingTraits::GetEncodingName(encoding), "UTF-8", buffer, sizeof buffer,
                                  text.data(), static_cast<int>(text.size()), &error);
  EXPECT_TRUE(U_SUCCESS(error));
  return {buffer, static_cast<std::size_t>(length)};
}

TEST(ConvertedAgreementTest, ReencodingMatchesIcu) {
  constexpr EncodingType kEncodings[] = {EncodingType::Utf8, EncodingType::Utf16LE, EncodingType::Utf16BE,
                                         EncodingType::Utf32LE, EncodingType::Utf32BE};
  // The texts have UTF-8 sequences of one to four bytes. Those of four bytes need surrogate pairs
  // in UTF-16, and U+10FFFF is the highest code point.
  for (const std::string_view text : {"", "a", "\u00e4\u20ac", "\U0001F600 \U0010FFFF\uFFFD", "0123456789"}) {
    for (const EncodingType from : kEncodings) {
      const Column column(SQL_WVARCHAR, ConvertWithIcu(text, from), {.encoding = from});
      for (const EncodingType to : kEncodings) {
        SCOPED_TRACE(std::string(text) + " from " + EncodingTraits::GetEncodingName(from) + " to " +
                     EncodingTraits::GetEncodingName(to));
        const auto type = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(SQL_WVARCHAR);
        type->SetEncoding(to);
        const auto value = SqlDataFactory().CreateNewSqlData(*type);
        const auto converter =
            SqlConverterFactory().CreateNewSqlToSqlConverter(column.GetValue().GetMetadata(), *type);
        // The second pass finds the value already filled, so leftovers or appended output would
        // show in the comparison below.
        for (int i = 0; i < 2; ++i) EXPECT_EQ(converter->Convert(column.GetValue(), *value), nullptr);
        EXPECT_EQ(std::string(static_cast<char*>(value->GetBuffer()), value->GetLength()),
                  ConvertWithIcu(text, to));
      }
    }
  }
}

TEST(ConvertedAgreementTest, InvalidEncodingLeavesTheTargetEmpty) {
  // FF can't occur in UTF-8, and E9 starts a three-byte sequence that the string doesn't finish.
  // The valid letters before them must not remain in the target.
  for (const char* const text : {"abc\xFF", "caf\xE9"}) {
    const Column column(SQL_VARCHAR, text, {});
    Target target(column.GetValue(), *FindSqlType(TDW_SQL_WVARCHAR));
    EXPECT_THROW(target.Convert(column.GetValue()), ErrorException);
    EXPECT_EQ(target.value->GetLength(), 0U);
  }
}

// A SqlData that provides less space than requested, as a data source's custom subclass may.
class LimitedSqlData : public SqlData {
 public:
  // The eight extra '#' bytes lie behind the usable space and reveal a write past it. The string
  // is not resized afterwards, so m_buffer stays valid.
  LimitedSqlData(const SqlTypeMetadata& type, std::size_t capacity)
      : SqlData(type), m_capacity(capacity), m_bytes(capacity + 8, '#') {
    m_buffer = m_bytes.data();
  }
  // Cuts the request silently. With a capacity of 2, a request for 6 bytes gives a length of 2,
  // and a converter must read the length back to notice.
  void SetLength(std::size_t length) override { m_length = std::min(length, m_capacity); }
  // Returns the contents, followed by the full length if they were truncated.
  std::string Show() const {
    EXPECT_EQ(m_bytes.substr(m_capacity), "########");
    const std::string whole =
        GetConvertedLength() == m_length ? "" : " of " + std::to_string(GetConvertedLength());
    return m_bytes.substr(0, m_length) + whole;
  }

 private:
  std::size_t m_capacity;
  std::string m_bytes;
};

TEST(ConvertedAgreementTest, TruncatesOrRejectsWhenTheTargetIsTooSmall) {
  TDWGuid guid;
  guid.Set("00112233-4455-6677-8899-AABBCCDDEEFF", false);
  const Column text(SQL_VARCHAR, "abc\u20ac", {}),
      wide(SQL_WVARCHAR, std::string("a\0b\0c\0", 6), {.encoding = EncodingType::Utf16LE});
  const Column bytes(SQL_BINARY, "\1\2\3\4\5", {}), digits(SQL_VARCHAR, "616263", {});
  // On a little-endian machine the integer's bytes are 64 63 62 61, the text "dcba".
  const Column number(SQL_DOUBLE, -123.456, {}), integer(SQL_INTEGER, 0x61626364, {}), id(SQL_GUID, guid, {});
  const Column time(SQL_TYPE_TIME, TDWTime{10, 20, 30, 123'000'000}, {.columnPrecision = 3});
  // Strings and bytes are cut with 01004. A number may lose only its fraction: "-123.456" fits
  // into 4 bytes as "-123", but 3 bytes would cut a whole digit, so it fails. Likewise a time may
  // lose fractional digits but not seconds, and a GUID or a binary integer must fit completely.
  const struct {
    const Column& column;
    std::int16_t type;
    std::size_t capacity;
    const char* expected;
  } cases[] = {
      {text, SQL_VARCHAR, 6, "abc\u20ac"},         {text, SQL_VARCHAR, 2, "ab of 6 01004"},
      {wide, SQL_VARCHAR, 2, "ab of 3 01004"},     {bytes, SQL_VARCHAR, 6, "010203 of 10 01004"},
      {bytes, SQL_VARCHAR, 10, "0102030405"},      {digits, SQL_VARBINARY, 2, "ab of 3 01004"},
      {number, SQL_VARCHAR, 4, "-123 of 8 01S07"}, {number, SQL_VARCHAR, 3, " of 8 22003"},
      {id, SQL_VARCHAR, 20, " of 36 22003"},       {integer, SQL_VARBINARY, 4, "dcba"},
      {integer, SQL_VARBINARY, 3, " of 4 22003"},  {time, SQL_VARCHAR, 10, "10:20:30.1 of 12 01004"},
      {time, SQL_VARCHAR, 7, " of 12 22003"},      {text, SQL_VARCHAR, 0, " of 6 01004"},
  };
  for (const auto& [column, code, capacity, expected] : cases) {
    SCOPED_TRACE(expected);
    const auto type = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(code);
    LimitedSqlData holder(*type, capacity);
    const auto converter =
        SqlConverterFactory().CreateNewSqlToSqlConverter(column.GetValue().GetMetadata(), *type);
    StateListener listener;
    if (const ConversionResult* result = converter->Convert(column.GetValue(), holder))
      result->PostToDiagnostics(listener, 1, 1, false);
    EXPECT_EQ(holder.Show() + (listener.state.empty() ? "" : " " + listener.state), expected);
  }
}

TEST(ConvertedAgreementTest, EightThreadsShareConverters) {
  struct Shared {
    const SqlData& source;
    std::unique_ptr<SqlTypeMetadata> type;
    std::unique_ptr<ISqlToSqlConverter> converter;
  };
  std::vector<Shared> all;
  // Shared keeps references to these values, so the columns must outlive all conversions.
  const std::deque<Column> columns = MakeColumns();
  for (const Column& column : columns) {
    const SqlTypeMetadata& from = column.GetValue().GetMetadata();
    for (const TDWType type : {TDW_SQL_VARCHAR, TDW_SQL_VARBINARY, TDW_SQL_SBIGINT, TDW_SQL_INTERVAL_DAY}) {
      if (!SqlConverterFactory::CanConvert(from.GetTDWType(), type)) continue;
      auto to = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(FindSqlType(type)->code);
      // With equal encodings on both sides, these pairs need no re-encoding.
      if (from.IsCharacterData() && to->IsCharacterData()) to->SetEncoding(from.GetEncoding());
      auto converter = SqlConverterFactory().CreateNewSqlToSqlConverter(from, *to);
      // Moving the pointer leaves the metadata object at its address, so the converter created
      // from it is unaffected.
      all.push_back({column.GetValue(), std::move(to), std::move(converter)});
    }
  }
  // Each call creates its own target values and only shares sources, types and converters. The
  // images keep the order of `all`, which lets whole vectors be compared.
  const auto convertAll = [&] {
    std::vector<std::string> images;
    for (const auto& [source, type, converter] : all) {
      const auto value = SqlDataFactory().CreateNewSqlData(*type);
      const ConversionResult* const result = converter->Convert(source, *value);
      images.push_back(result != nullptr && result->IsError() ? "" : GetImage(*value));
    }
    return images;
  };
  // The reference comes from one thread, before the others start.
  const std::vector<std::string> expected = convertAll();
  std::vector<std::future<std::vector<std::string>>> threads;
  // Without launch::async the calls could be deferred and run one after another in get().
  for (int i = 0; i < 8; ++i) threads.push_back(std::async(std::launch::async, convertAll));
  for (auto& thread : threads) EXPECT_EQ(thread.get(), expected);
}

}  // namespace
}  // namespace Kovra::Support
