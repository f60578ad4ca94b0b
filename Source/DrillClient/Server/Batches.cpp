/*
 * Turns the record batch of a server's message into a RecordBatch of ValueVectors. The constructor
 * of BatchParser reads the batch's definition, and parse() then walks through the columns in
 * order, cutting each one's bytes from the front of the message's data. Values that already have
 * the right layout are used in place, while others are unpacked, converted to strings or written
 * as JSON. Vectors that point into the message or into the parser's arrays share ownership of a
 * Memory object, so they outlive the parser.
 */
#include "DrillClient/Server/Batches.h"

#include <algorithm>
#include <cstring>

#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/NestedColumn.h"
#include "DrillClient/Server/Protocol.h"
#include "DrillClient/Server/Values.h"
#include "DrillClient/Server/Vectors.h"
#include "DrillClient/VectorBuilder.h"

namespace Drill {
namespace {

// The server's own limit. Without it, a small message could claim a huge number of rows, because a column may
// take one bit per row or no bytes at all.
constexpr std::int32_t kMaxRows = 65536;

// The limits for the JSON of all nested columns. The JSON of a map with many booleans is 40 times as long as
// the server's vectors, but a small message must not fill the memory.
constexpr std::size_t kMaxJsonGrowth = 64;
// A message with 1 MiB of data may grow to 256 MiB of JSON, the lower bound; 10 MiB may grow to
// 640 MiB; from 16 MiB on, the upper bound of 1 GiB applies.
constexpr std::size_t kMinJsonLimit = std::size_t(256) << 20, kMaxJsonLimit = std::size_t(1) << 30;

// Fails the query. The connection remains usable, because the message is well-formed.
[[noreturn]] void RefuseColumn(const FieldMetadata& field, const std::string& content) {
  throw DrillClientError{QRY_FAILURE,
                         "The column \"" + field.name + "\" holds " + content +
                             ", which the driver can't represent. Use CAST(... AS VARCHAR) to read it."};
}

// Decodes one batch. Every length and offset comes from the server, so each is checked before it is used.
class BatchParser {
 public:
  BatchParser(const Message& message, NestedValues nestedValues)
      : m_nestedValues(nestedValues),
        m_memory(std::make_shared<Memory>()),
        m_data(message.data),
        m_maxJsonSize(std::clamp(kMaxJsonGrowth * m_data.size(), kMinJsonLimit, kMaxJsonLimit)) {
    m_memory->message = message.memory;
    std::string_view batch;
    std::int32_t rows = 0;
    ReadFields(message.body, Field{Protocol::QueryData::kRecordBatchDef, batch});
    // This comes before the next ReadFields, which adds an entry to m_fields for each column.
    CheckColumnCount(batch, Protocol::RecordBatchDef::kField);
    ReadFields(batch, Field{Protocol::RecordBatchDef::kRecordCount, rows},
               Field{Protocol::RecordBatchDef::kField, m_fields});
    // The sign is checked while the number is still an int32, since a negative one would become
    // huge in m_rows.
    if (rows < 0 || rows > kMaxRows) throw DamagedMessage();
    m_rows = rows;
  }

  // Call this once per parser, because it uses up m_data.
  std::unique_ptr<RecordBatch> parse() {
    if (m_fields.empty()) return std::make_unique<RecordBatch>(m_rows);
    auto fields = std::make_shared<std::vector<FieldMetadata>>();
    std::vector<ValueVector> vectors;
    for (const std::string_view message : m_fields) {
      VectorDefinition column = ReadDefinition(message);
      // Columns that end up as NULLs must give up their bytes too, or the next column would start
      // at the wrong place.
      const std::span<char> bytes = TakeFront(m_data, column.bufferLength);
      const bool isJson = m_nestedValues != NestedValues::Null && IsNested(column.metadata);
      vectors.push_back(isJson ? readNestedColumn(column, bytes) : readColumn(column, bytes));
      // The conversion needs the column's original description, so the metadata changes only after
      // it, and is moved away last.
      if (isJson) DescribeAsJson(column.metadata);
      fields->push_back(std::move(column.metadata));
    }
    return std::make_unique<RecordBatch>(std::move(fields), std::move(vectors));
  }

 private:
  // Owns the memory that the batch's vectors point into.
  struct Memory : ArrayStore {
    std::shared_ptr<char[]> message;
  };

  // Returns an array whose bytes all equal `value`. `filled` caches the array, so that columns share it.
  template <class T>
  const T* getFilled(std::span<const char>& filled, char value, std::size_t count) {
    // A cached array is reused without a look at its contents, so each cache must go with one
    // value: m_zeros with 0 and m_ones with 1. A larger request allocates a new array, and the old
    // one stays in m_memory for the vectors that use it.
    if (filled.size() < count * sizeof(T)) {
      char* const bytes = m_memory->allocate<char>(count * sizeof(T));
      std::memset(bytes, value, count * sizeof(T));
      filled = {bytes, count * sizeof(T)};
    }
    return reinterpret_cast<const T*>(filled.data());
  }

  ValueVector readColumn(const VectorDefinition& column, std::span<char> bytes);
  ValueVector readNestedColumn(const VectorDefinition& column, std::span<char> bytes);
  ValueVector makeNulls(MinorType type);
  const char* unpackBits(const char* bits);
  ValueVector convertToStrings(const FieldMetadata& field, WireEncoding encoding,
                               const ValueVector::Arrays& values);

  const NestedValues m_nestedValues;
  const std::shared_ptr<Memory> m_memory;
  // Must stay declared before m_maxJsonSize, whose initializer reads its size.
  std::span<char> m_data;
  std::vector<std::string_view> m_fields;
  std::size_t m_maxJsonSize, m_rows = 0;
  std::span<const char> m_zeros, m_ones;
};

ValueVector BatchParser::readColumn(const VectorDefinition& column, std::span<char> bytes) {
  const MinorType type = column.metadata.minorType;
  // This precedes the check for old decimals, so such a column doesn't fail the query if the
  // server wrote no values for it.
  if (m_rows > 0 && !column.isWritten()) return makeNulls(type);
  const MinorTypeInfo info = GetMinorTypeInfo(type);
  if (info.encoding == WireEncoding::OldDecimal)
    RefuseColumn(column.metadata, "a DECIMAL in the format of servers before 1.14");
  if (info.encoding == WireEncoding::Unsupported || IsNested(column.metadata)) return makeNulls(type);

  ValueVector::Arrays arrays = ReadArrays(column, bytes, m_rows, *m_memory);
  // In `nulls`, 0 marks a value and 1 a NULL, so a column without such an array gets zeros.
  if (arrays.nulls == nullptr) arrays.nulls = getFilled<std::uint8_t>(m_zeros, 0, m_rows);
  if (info.encoding == WireEncoding::Bits) arrays.data = unpackBits(arrays.data);
  if (info.encoding == WireEncoding::Plain || info.encoding == WireEncoding::Bits)
    return {type, m_rows, arrays, m_memory};
  return convertToStrings(column.metadata, info.encoding, arrays);
}

ValueVector BatchParser::readNestedColumn(const VectorDefinition& column, std::span<char> bytes) {
  // The NULLs are VARCHAR, not the column's nested type, because the caller describes the column
  // as JSON text.
  if (m_rows > 0 && !column.isWritten()) return makeNulls(MinorType::VARCHAR);
  return ConvertToJson(column, bytes, m_rows, m_nestedValues, m_maxJsonSize);
}

// A fixed-width type gets zeros as values, and a variable-width type gets zero offsets, which make
// every string empty. For 100 rows, a BIGINT takes 800 bytes of values, and a VARCHAR takes 101
// offsets.
ValueVector BatchParser::makeNulls(MinorType type) {
  const std::size_t width = GetValueWidth(type);
  const ValueVector::Arrays arrays{getFilled<char>(m_zeros, 0, width * m_rows),
                                   getFilled<std::uint32_t>(m_zeros, 0, width == 0 ? m_rows + 1 : 0),
                                   getFilled<std::uint8_t>(m_ones, 1, m_rows)};
  return {type, m_rows, arrays, m_memory};
}

const char* BatchParser::unpackBits(const char* bits) {
  char* const values = m_memory->allocate<char>(m_rows);
  // The shift binds tighter than the &. Row 10, for example, is bit 2 of byte 1.
  for (std::size_t i = 0; i < m_rows; ++i) values[i] = static_cast<char>(bits[i / 8] >> i % 8 & 1);
  return values;
}

// Converts decimals, intervals and UTF-16 to the strings that kMinorTypes specifies.
ValueVector BatchParser::convertToStrings(const FieldMetadata& field, WireEncoding encoding,
                                          const ValueVector::Arrays& values) {
  // The index counts int32 numbers, not rows. The copy with memcpy works even if the server's
  // bytes aren't aligned for an int32.
  const auto numberAt = [&](std::size_t index) {
    std::int32_t number;
    std::memcpy(&number, values.data + index * sizeof(number), sizeof(number));
    return number;
  };
  const auto makeString = [&](std::size_t row) {
    // Called only for the encodings of variable length, because intervals have a fixed size and
    // need no offsets.
    const auto bytes = [&] {
      return std::string_view(values.data + values.offsets[row],
                              values.offsets[row + 1] - values.offsets[row]);
    };
    switch (encoding) {
      case WireEncoding::Decimal:
        if (std::optional<std::string> text = DecimalToString(bytes(), field.scale)) return std::move(*text);
        // RefuseColumn doesn't return, so control can't fall into the next case.
        RefuseColumn(field, "a DECIMAL of more than " + std::to_string(kMaxDecimalDigits) + " digits");
      case WireEncoding::Utf16:
        return Utf16ToUtf8(bytes());
      case WireEncoding::YearInterval:
        return YearIntervalToString(numberAt(row));
      case WireEncoding::DayInterval:
        // A value takes three numbers, of which the last is padding: row 2 reads the numbers 6 and
        // 7.
        return DayIntervalToString(numberAt(3 * row), numberAt(3 * row + 1));
      // Only GeneralInterval is left here, because readColumn handles the encodings that aren't
      // listed. Row 2 reads the numbers 8, 9 and 10, and skips the padding in 11.
      default:
        return IntervalToString(numberAt(4 * row), numberAt(4 * row + 1), numberAt(4 * row + 2));
    }
  };
  VectorBuilder strings(field.minorType, m_rows);
  for (std::size_t row = 0; row < m_rows; ++row) {
    // The bytes of a NULL aren't decoded, so they can't fail the query.
    if (values.nulls[row] != 0) {
      strings.appendNull();
    } else {
      strings.append(makeString(row));
    }
  }
  return strings.take();
}

}  // namespace

std::unique_ptr<RecordBatch> ReadBatch(const Message& message, NestedValues nestedValues) {
  return BatchParser(message, nestedValues).parse();
}

}  // namespace Drill
