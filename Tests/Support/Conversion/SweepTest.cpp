/*
 * Checks conversions from SQL values to application buffers in two ways. The first test binds a
 * column to a C type and converts it again and again into buffers of growing capacity, using one
 * conversion into a large buffer as the reference. The second test joins values of the same kind
 * into a bulk column and uses one-by-one conversion as the reference for bulk conversion. Both
 * walk through the pairs that CanConvert accepts and stop after the first pair that fails.
 */
#include <gtest/gtest.h>

#include <deque>
#include <map>
#include <set>
#include <tuple>
#include <vector>

#include "AllocationCounter.h"
#include "Fetch.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/SqlCData.h"

// Fetches ordinary, extreme and NULL values for every pair of types into buffers of many sizes. Nothing
// outside the buffer may be written, strings must be null-terminated, and any data loss must be reported.
namespace Kovra::Support {
namespace {

// The result is null when there is nothing to report. The full length is that of the complete
// value, even if the buffer held only a part, so it must not vary with the capacity.
struct Outcome {
  const ConversionResult* result;
  std::size_t fullLength;
  std::string written;  // the contents of the whole buffer
};

// One column bound to one C type.
class Binding {
 public:
  Binding(Column& column, const SqlCTypeRow& type)
      : m_column(column), m_type(type), m_target(m_cTypes, type.code) {
    // The fixed encoding makes a wide code unit two bytes on any platform. It must be set before
    // the converter is created, because the converter is chosen from this metadata.
    if (type.code == SQL_C_WCHAR) m_target.GetMetadata().SetEncoding(EncodingType::Utf16LE);
    m_converter = SqlConverterFactory().CreateNewSqlToCConverter(column.GetValue().GetMetadata(),
                                                                 m_target.GetMetadata());
  }

  // Binary data has no encoding and is counted in bytes.
  std::size_t GetUnitSize() const {
    return m_type.code == SQL_C_BINARY
               ? 1
               : EncodingTraits::GetCodeUnitSize(m_target.GetMetadata().GetEncoding());
  }

  // Converts the value into an unaligned buffer that is surrounded by guard bytes.
  Outcome Convert(std::size_t capacity) {
    constexpr char kGuard = '\x5A';
    constexpr std::size_t kBefore = 5;
    m_target.GetMetadata().SetOctetLength(capacity);
    // The size is read back after the capacity is set, because a fixed-size type ignores the
    // capacity and needs its own size even for 0.
    const std::size_t size = m_target.GetMetadata().GetBufferLength();
    std::string memory(kBefore + size + 16, kGuard);
    // The memory lives only for this call, so the pointer must be set anew before any later
    // conversion, as Measure does too.
    m_target.SetDataPointer(memory.data() + kBefore);

    const std::size_t allocations = CountAllocations();
    const ConversionResult* result = m_converter->Convert(m_column.GetValue(), m_target);
    // A conversion with nothing to report must not allocate. One that returns a warning or an
    // error may.
    EXPECT_TRUE(result != nullptr || CountAllocations() == allocations);
    EXPECT_EQ(memory.substr(0, kBefore), std::string(kBefore, kGuard));
    EXPECT_EQ(memory.substr(kBefore + size), std::string(16, kGuard));
    return {result, m_target.GetConvertedLength(), memory.substr(kBefore, size)};
  }

  // Without a data pointer the converter writes nothing but still reports the full length, which
  // lets an application ask for the size first.
  std::size_t Measure() {
    m_target.SetDataPointer(nullptr);
    m_converter->Convert(m_column.GetValue(), m_target);
    return m_target.GetConvertedLength();
  }

  // The buffer must keep its guard bytes throughout, so a NULL may not even write a terminator.
  void ExpectNull() {
    m_column.GetValue().SetNull(true);
    const Outcome outcome = Convert(40);
    // The column is shared with the sweeps that follow and with later bindings, so the flag must
    // be cleared again.
    m_column.GetValue().SetNull(false);
    EXPECT_TRUE(m_target.IsNull());
    EXPECT_EQ(outcome.result, nullptr);
    EXPECT_EQ(outcome.written, std::string(outcome.written.size(), '\x5A'));
  }

 private:
  Column& m_column;
  const SqlCTypeRow& m_type;
  // Must be declared before m_target, whose constructor receives it, since members are initialized
  // in order of declaration.
  SqlCTypeMetadataFactory m_cTypes;
  SqlCData m_target;
  std::unique_ptr<ISqlToCConverter> m_converter;
};

// Returns the string up to its null terminator.
std::string UpToTerminator(const std::string& buffer, std::size_t unitSize) {
  // The search moves by whole code units. In UTF-16LE the letter A is 41 00, and its zero byte
  // must not be taken for the end.
  for (std::size_t i = 0; i + unitSize <= buffer.size(); i += unitSize)
    if (buffer.compare(i, unitSize, std::string(unitSize, '\0')) == 0) return buffer.substr(0, i);
  ADD_FAILURE() << "not terminated";
  return buffer;
}

// Compares the text in small buffers with the complete text. The full length excludes the
// terminator, so UTF-16 text of 6 bytes needs a capacity of 8.
void SweepText(Binding& binding) {
  const std::size_t unitSize = binding.GetUnitSize();
  const Outcome whole = binding.Convert(100'000);
  const std::string text = UpToTerminator(whole.written, unitSize);
  const bool hasText = whole.result == nullptr || !whole.result->IsError();
  EXPECT_TRUE(!hasText || whole.fullLength == text.size());
  EXPECT_EQ(binding.Measure(), whole.fullLength);
  // Starting at 0 covers a missing terminator, and the odd capacities end in the middle of a
  // UTF-16 code unit.
  for (std::size_t capacity = 0; capacity <= 90; ++capacity) {
    SCOPED_TRACE(capacity);
    const Outcome outcome = binding.Convert(capacity);
    EXPECT_EQ(outcome.fullLength, whole.fullLength);
    // A buffer smaller than one code unit has no room for a terminator, so it is not searched.
    const std::string part = capacity < unitSize ? "" : UpToTerminator(outcome.written, unitSize);
    if (part == text && capacity >= unitSize) {
      // Complete text must give the same result object as the large buffer, so a warning about the
      // value itself is kept.
      EXPECT_TRUE(outcome.result == whole.result || text.empty());
    } else if (outcome.result == nullptr) {
      ADD_FAILURE() << "truncated without a warning: " << part;
    } else {
      // Truncated text must be a prefix of the whole. An error, unlike a warning, must leave an
      // empty string.
      EXPECT_TRUE(text.starts_with(part));
      EXPECT_TRUE(part.empty() || !outcome.result->IsError());
    }
  }
}

// Bytes have no terminator, so a capacity equal to the full length is enough: a value of 16 bytes
// is complete at 16 and must be reported as cut at 15.
void SweepBytes(Binding& binding) {
  const Outcome whole = binding.Convert(1'000);
  EXPECT_EQ(whole.result, nullptr);
  EXPECT_EQ(binding.Measure(), whole.fullLength);
  for (std::size_t capacity = 0; capacity <= 90; ++capacity) {
    SCOPED_TRACE(capacity);
    const Outcome outcome = binding.Convert(capacity);
    EXPECT_EQ(outcome.fullLength, whole.fullLength);
    EXPECT_EQ(outcome.result == nullptr, capacity >= whole.fullLength);
    const std::string part = outcome.written.substr(0, whole.fullLength);
    // After a warning the buffer must hold the start of the value. After an error its contents are
    // not checked.
    EXPECT_TRUE(whole.written.starts_with(part) || outcome.result->IsError());
  }
}

TEST(SweepTest, EveryPairInBuffersOfEverySize) {
  std::set<std::pair<TDWType, TDWType>> pairs;
  for (Column& column : MakeColumns()) {
    const TDWType sqlType = column.GetValue().GetMetadata().GetTDWType();
    for (int type = TDW_C_CHAR; type <= TDW_C_GUID; ++type) {
      const SqlCTypeRow* cType = FindCType(static_cast<TDWType>(type));
      // Some codes in this range have no C type, so the lookup may return null.
      if (cType == nullptr || !SqlConverterFactory::CanConvert(sqlType, cType->type)) continue;
      SCOPED_TRACE(testing::Message() << "SQL type " << sqlType << " to C type " << type);
      pairs.emplace(sqlType, cType->type);
      Binding binding(column, *cType);
      binding.ExpectNull();
      if (cType->code == SQL_C_CHAR || cType->code == SQL_C_WCHAR) {
        SweepText(binding);
      } else if (cType->code == SQL_C_BINARY) {
        SweepBytes(binding);
      } else {
        // The buffer length is ignored for a fixed-size type.
        const Outcome outcome = binding.Convert(0);
        // Comparing the capacities 0 and 90 shows that the same bytes are written either way.
        EXPECT_EQ(outcome.written, binding.Convert(90).written);
        EXPECT_EQ(outcome.fullLength, cType->size);
      }
      if (testing::Test::HasFailure()) return;
    }
  }
  // Columns of the same type count once. The total reveals pairs that the check above has begun to
  // skip.
  EXPECT_EQ(pairs.size(), 814U);
}

// The outcome of converting a column: the buffers including the gaps between them, the lengths, and the
// result of each row.
struct ColumnOutcome {
  std::string buffers;
  std::vector<SQLLEN> lengths;
  std::vector<std::pair<std::uint32_t, const ConversionResult*>> results;

  // Buffers are compared with their gaps, so a stray write between two elements is a difference.
  // Results are compared by address.
  bool operator==(const ColumnOutcome&) const = default;
};

// The bulk converter advances the row number through the address it is given, and Post records
// whatever row is current at that moment.
class RecordingListener : public IBulkConversionListener {
 public:
  explicit RecordingListener(ColumnOutcome& outcome) : m_outcome(outcome) {}
  void Post(const ConversionResult& result) override { m_outcome.results.emplace_back(m_row, &result); }
  std::uint32_t* GetRowNumberAddress() override { return &m_row; }

 private:
  ColumnOutcome& m_outcome;
  // Rows count from 1, matching the i + 1 used for the expected results.
  std::uint32_t m_row = 1;
};

// Combines values of one type into a column, with a NULL after each value. CompareAs checks that bulk
// conversion gives the same outcome as converting the values one at a time.
class BulkColumn {
 public:
  // Keeps pointers to the values and a reference to the metadata of the first, so the columns must
  // outlive this object. All values must be of one kind, and the list must not be empty.
  explicit BulkColumn(const std::vector<const SqlData*>& values) : m_metadata(values.front()->GetMetadata()) {
    // The extra byte keeps the stride above 0 even if all values are empty.
    for (const SqlData* value : values) m_stride = std::max(m_stride, value->GetLength() + 1);
    m_copies.resize(values.size() * 2 * m_stride);
    for (const SqlData* value : values) {
      // The number of lengths so far is the index of the current row, so the copy must come before
      // the lengths are added. The second value goes to row 2, after the first value and its NULL.
      std::memcpy(m_copies.data() + m_lengths.size() * m_stride, value->GetBuffer(), value->GetLength());
      m_pairs.push_back({value->GetBuffer(), static_cast<std::int32_t>(value->GetLength())});
      m_pairs.push_back({nullptr, kBulkNull});
      m_values.push_back(value);
      m_values.push_back(nullptr);
      m_lengths.push_back(m_pairs[m_lengths.size()].length);
      m_lengths.push_back(kBulkNull);
    }
  }

  void CompareAs(const SqlCTypeRow& cType, std::size_t capacity) const {
    SqlCTypeMetadata type = SqlCTypeMetadataFactory().CreateNewSqlCTypeMetadata(cType.code);
    type.SetOctetLength(capacity);
    // The three extra bytes form a gap after each element and misalign the next ones: elements of
    // 4 bytes start at 0, 7 and 14.
    const std::size_t elementSize = type.GetBufferLength() + 3;
    const auto makeOutcome = [&] {
      // The length -7 and the filler bytes mark what a conversion never wrote.
      return ColumnOutcome{
          std::string(m_values.size() * elementSize, '\x5A'), std::vector<SQLLEN>(m_values.size(), -7), {}};
    };

    ColumnOutcome expected = makeOutcome();
    const auto converter = SqlConverterFactory().CreateNewSqlToCConverter(m_metadata, type);
    SqlCData target(SqlCTypeMetadataFactory(), type);
    for (std::size_t i = 0; i < m_values.size(); ++i) {
      // A NULL row sets only its length. Its buffer keeps the filler and it posts no result.
      expected.lengths[i] = SQL_NULL_DATA;
      if (!m_values[i]) continue;
      target.SetDataPointer(expected.buffers.data() + i * elementSize);
      if (const ConversionResult* result = converter->Convert(*m_values[i], target))
        expected.results.emplace_back(i + 1, result);
      expected.lengths[i] = static_cast<SQLLEN>(target.GetConvertedLength());
    }

    const auto convert = [&](const SqlToCBulkSource& source) {
      ColumnOutcome outcome = makeOutcome();
      RecordingListener listener(outcome);
      const auto bulkConverter = SqlConverterFactory().CreateNewSqlToCBulkConverter(m_metadata, type);
      const BulkTarget buffers = {reinterpret_cast<std::byte*>(outcome.buffers.data()),
                                  static_cast<std::int64_t>(type.GetBufferLength()),
                                  static_cast<std::ptrdiff_t>(elementSize), outcome.lengths.data(),
                                  sizeof(SQLLEN)};
      // The converter must process all rows despite warnings or errors, and must leave the row
      // number one past the last row.
      EXPECT_EQ(bulkConverter->Convert(source, buffers, listener), m_values.size());
      EXPECT_EQ(*listener.GetRowNumberAddress(), m_values.size() + 1);
      return outcome;
    };
    const auto count = static_cast<std::uint32_t>(m_values.size());
    const auto stride = static_cast<std::ptrdiff_t>(m_stride);
    // Values lie at a fixed stride with their lengths in a separate array, and 4 is the distance
    // in bytes between those 32-bit lengths.
    EXPECT_EQ(convert(StridedBulkSource{
                  {BULK_LAYOUT_STRIDED, count}, m_copies.data(), stride, m_lengths.data(), 4}),
              expected);
    // The pairs point at the original values instead of the copies, yet the outcome must be the
    // same.
    EXPECT_EQ(convert(PairedBulkSource{{BULK_LAYOUT_PAIRS, count}, m_pairs.data()}), expected);
  }

 private:
  const SqlTypeMetadata& m_metadata;
  std::vector<const SqlData*> m_values;
  std::size_t m_stride = 0;
  std::string m_copies;
  std::vector<std::int32_t> m_lengths;
  std::vector<PairedBulkSource::Pair> m_pairs;
};

TEST(SweepTest, BulkConversionMatchesSingleValueConversion) {
  // The groups below store pointers into this container, so it must live until the end of the
  // test.
  const std::deque<Column> columns = MakeColumns();
  // One converter serves a whole bulk column, so values are joined only if type, encoding and
  // precision agree.
  std::map<std::tuple<TDWType, EncodingType, int>, std::vector<const SqlData*>> kinds;
  for (const Column& column : columns) {
    const SqlTypeMetadata& type = column.GetValue().GetMetadata();
    kinds[{type.GetTDWType(), type.GetEncoding(), type.GetPrecision()}].push_back(&column.GetValue());
  }
  for (const auto& [kind, values] : kinds) {
    const BulkColumn column(values);
    for (int type = TDW_C_CHAR; type <= TDW_C_GUID; ++type) {
      const SqlCTypeRow* cType = FindCType(static_cast<TDWType>(type));
      if (cType == nullptr || !SqlConverterFactory::CanConvert(std::get<0>(kind), cType->type)) continue;
      SCOPED_TRACE(testing::Message() << "SQL type " << std::get<0>(kind) << " to C type " << type);
      // A capacity of 200 leaves ample room, 7 cuts longer values and splits a UTF-16 code unit,
      // and 0 leaves no room at all.
      for (const std::size_t capacity : {200, 7, 0}) column.CompareAs(*cType, capacity);
      if (testing::Test::HasFailure()) return;
    }
  }
}

}  // namespace
}  // namespace Kovra::Support
