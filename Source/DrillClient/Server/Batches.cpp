#include "DrillClient/Server/Batches.h"

#include <array>
#include <cstring>

#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/Protocol.h"
#include "DrillClient/Server/Values.h"
#include "DrillClient/VectorBuilder.h"

namespace Drill {
namespace {

// The server's own limit. Without it, a small message could claim a huge number of rows, because a column may
// take one bit per row or no bytes at all.
constexpr std::int32_t kMaxRows = 65536;

// The descriptions of the child vectors that make up a column. Only the first two are stored, because the
// columns that have more are of unsupported types.
struct Children {
  std::array<std::string_view, 2> descriptions;
  std::size_t count = 0;
};
void ReadMessage(std::string_view bytes, Children& children) {
  if (children.count < children.descriptions.size()) children.descriptions[children.count] = bytes;
  ++children.count;
}

// The server's description of a column, or of one of its child vectors.
struct FieldDefinition {
  FieldMetadata metadata;
  Children children;
  std::int32_t valueCount = 0, bufferLength = 0;
};

FieldDefinition ReadDefinition(std::string_view bytes) {
  FieldDefinition field;
  std::string_view type, name;
  using enum Protocol::Field::Number;
  ReadFields(bytes, Field{kType, type}, Field{kName, name}, Field{kChild, field.children},
             Field{kValueCount, field.valueCount}, Field{kBufferLength, field.bufferLength});
  FieldMetadata& metadata = field.metadata;
  ReadFields(type, Field{Protocol::FieldType::kMinorType, metadata.minorType},
             Field{Protocol::FieldType::kMode, metadata.dataMode},
             Field{Protocol::FieldType::kPrecision, metadata.precision},
             Field{Protocol::FieldType::kScale, metadata.scale});
  ReadFields(name, Field{Protocol::FieldName::kName, metadata.name});
  if (field.bufferLength < 0) throw DamagedMessage();
  return field;
}

std::span<char> TakeFront(std::span<char>& bytes, std::size_t size) {
  if (size > bytes.size()) throw DamagedMessage();
  const std::span<char> front = bytes.first(size);
  bytes = bytes.subspan(size);
  return front;
}

// Fails the query. The connection remains usable, because the message is well-formed.
[[noreturn]] void RefuseColumn(const FieldMetadata& field, const std::string& content) {
  throw DrillClientError{QRY_FAILURE,
                         "The column \"" + field.name + "\" holds " + content +
                             ", which the driver can't represent. Use CAST(... AS VARCHAR) to read it."};
}

// Returns the number of bytes per value on the wire, or 0 if the values vary in length.
std::size_t GetWireWidth(const MinorTypeInfo& info) {
  switch (info.encoding) {
    case WireEncoding::YearInterval:
      return sizeof(std::int32_t);
    case WireEncoding::DayInterval:
      return 3 * sizeof(std::int32_t);
    case WireEncoding::GeneralInterval:
      return 4 * sizeof(std::int32_t);
    default:
      return info.width;
  }
}

// Decodes one batch. Every length and offset comes from the server, so each is checked before it is used.
class BatchParser {
 public:
  explicit BatchParser(const Message& message) : m_memory(std::make_shared<Memory>()), m_data(message.data) {
    m_memory->message = message.memory;
    std::string_view batch;
    std::int32_t rows = 0;
    ReadFields(message.body, Field{Protocol::QueryData::kRecordBatchDef, batch});
    CheckColumnCount(batch, Protocol::RecordBatchDef::kField);
    ReadFields(batch, Field{Protocol::RecordBatchDef::kRecordCount, rows},
               Field{Protocol::RecordBatchDef::kField, m_fields});
    if (rows < 0 || rows > kMaxRows) throw DamagedMessage();
    m_rows = rows;
  }

  std::unique_ptr<RecordBatch> parse() {
    if (m_fields.empty()) return std::make_unique<RecordBatch>(m_rows);
    auto fields = std::make_shared<std::vector<FieldMetadata>>();
    std::vector<ValueVector> vectors;
    for (const std::string_view bytes : m_fields) {
      const FieldDefinition field = ReadDefinition(bytes);
      vectors.push_back(readColumn(field, TakeFront(m_data, field.bufferLength)));
      fields->push_back(field.metadata);
    }
    return std::make_unique<RecordBatch>(std::move(fields), std::move(vectors));
  }

 private:
  // Owns the memory that the batch's vectors point into.
  struct Memory {
    std::shared_ptr<char[]> message;
    std::vector<std::unique_ptr<char[]>> arrays;
  };

  template <class T>
  T* allocate(std::size_t count) {
    return reinterpret_cast<T*>(
        m_memory->arrays.emplace_back(std::make_unique_for_overwrite<char[]>(count * sizeof(T))).get());
  }
  // Returns an array whose bytes all equal `value`. `filled` caches the array, so that columns share it.
  template <class T>
  const T* getFilled(std::span<const char>& filled, char value, std::size_t count) {
    if (filled.size() < count * sizeof(T)) {
      char* const bytes = allocate<char>(count * sizeof(T));
      std::memset(bytes, value, count * sizeof(T));
      filled = {bytes, count * sizeof(T)};
    }
    return reinterpret_cast<const T*>(filled.data());
  }

  ValueVector readColumn(const FieldDefinition& field, std::span<char> bytes);
  ValueVector makeNulls(MinorType type);
  const std::uint8_t* readNulls(std::span<char> isValue);
  ValueVector::Arrays readVariableWidth(const FieldDefinition& field, std::span<char> bytes);
  const char* readBits(std::span<char> bytes);
  ValueVector convertToStrings(const FieldMetadata& field, WireEncoding encoding,
                               const ValueVector::Arrays& values);

  const std::shared_ptr<Memory> m_memory;
  std::span<char> m_data;
  std::vector<std::string_view> m_fields;
  std::size_t m_rows = 0;
  std::span<const char> m_zeros, m_ones;
};

ValueVector BatchParser::readColumn(const FieldDefinition& field, std::span<char> bytes) {
  const MinorType type = field.metadata.minorType;
  // If the file that the server is reading lacks a column, the batch still lists the column, but without
  // values or a buffer.
  if (m_rows > 0 && field.valueCount == 0 && field.bufferLength == 0) return makeNulls(type);
  const MinorTypeInfo info = GetMinorTypeInfo(type);
  if (info.encoding == WireEncoding::OldDecimal)
    RefuseColumn(field.metadata, "a DECIMAL in the format of servers before 1.14");
  if (info.encoding == WireEncoding::Unsupported || field.metadata.dataMode == DataMode::Repeated)
    return makeNulls(type);

  const std::uint8_t* nulls = nullptr;
  FieldDefinition values = field;
  if (field.metadata.dataMode == DataMode::Optional) {
    if (field.children.count < 2) throw DamagedMessage();
    nulls = readNulls(TakeFront(bytes, ReadDefinition(field.children.descriptions[0]).bufferLength));
    values = ReadDefinition(field.children.descriptions[1]);
  } else {
    nulls = getFilled<std::uint8_t>(m_zeros, 0, m_rows);
  }

  ValueVector::Arrays arrays{bytes.data(), nullptr, nulls};
  const std::size_t width = GetWireWidth(info);
  if (width == 0) {
    arrays = readVariableWidth(values, bytes);
    arrays.nulls = nulls;
  } else if (info.encoding == WireEncoding::Bits) {
    arrays.data = readBits(bytes);
  } else if (bytes.size() / width < m_rows) {
    throw DamagedMessage();
  }
  if (info.encoding == WireEncoding::Plain || info.encoding == WireEncoding::Bits)
    return {type, m_rows, arrays, m_memory};
  return convertToStrings(field.metadata, info.encoding, arrays);
}

ValueVector BatchParser::makeNulls(MinorType type) {
  const std::size_t width = GetValueWidth(type);
  const ValueVector::Arrays arrays{getFilled<char>(m_zeros, 0, width * m_rows),
                                   getFilled<std::uint32_t>(m_zeros, 0, width == 0 ? m_rows + 1 : 0),
                                   getFilled<std::uint8_t>(m_ones, 1, m_rows)};
  return {type, m_rows, arrays, m_memory};
}

// The server sends 1 for a value and a ValueVector has 1 for NULL, so the bytes are inverted in place.
const std::uint8_t* BatchParser::readNulls(std::span<char> isValue) {
  if (isValue.size() < m_rows) throw DamagedMessage();
  for (char& byte : isValue) byte = static_cast<char>(byte == 0);
  return reinterpret_cast<const std::uint8_t*>(isValue.data());
}

ValueVector::Arrays BatchParser::readVariableWidth(const FieldDefinition& field, std::span<char> bytes) {
  if (m_rows == 0) return {bytes.data(), getFilled<std::uint32_t>(m_zeros, 0, 1), nullptr};
  if (field.children.count == 0) throw DamagedMessage();
  const std::span<char> offsetBytes =
      TakeFront(bytes, ReadDefinition(field.children.descriptions[0]).bufferLength);
  if (offsetBytes.size() / sizeof(std::uint32_t) < m_rows + 1) throw DamagedMessage();

  // The offsets are copied because they may be unaligned in the message.
  auto* const offsets = allocate<std::uint32_t>(m_rows + 1);
  std::memcpy(offsets, offsetBytes.data(), (m_rows + 1) * sizeof(std::uint32_t));
  bool isDamaged = offsets[m_rows] > bytes.size();
  for (std::size_t i = 0; i < m_rows; ++i) isDamaged |= offsets[i] > offsets[i + 1];
  if (isDamaged) throw DamagedMessage();
  return {bytes.data(), offsets, nullptr};
}

const char* BatchParser::readBits(std::span<char> bytes) {
  if (bytes.size() < (m_rows + 7) / 8) throw DamagedMessage();
  char* const values = allocate<char>(m_rows);
  for (std::size_t i = 0; i < m_rows; ++i) values[i] = static_cast<char>(bytes[i / 8] >> i % 8 & 1);
  return values;
}

// Converts decimals, intervals and UTF-16 to the strings that kMinorTypes specifies.
ValueVector BatchParser::convertToStrings(const FieldMetadata& field, WireEncoding encoding,
                                          const ValueVector::Arrays& values) {
  const auto numberAt = [&](std::size_t index) {
    std::int32_t number;
    std::memcpy(&number, values.data + index * sizeof(number), sizeof(number));
    return number;
  };
  const auto makeString = [&](std::size_t row) {
    const auto bytes = [&] {
      return std::string_view(values.data + values.offsets[row],
                              values.offsets[row + 1] - values.offsets[row]);
    };
    switch (encoding) {
      case WireEncoding::Decimal:
        if (std::optional<std::string> text = DecimalToString(bytes(), field.scale)) return std::move(*text);
        RefuseColumn(field, "a DECIMAL of more than " + std::to_string(kMaxDecimalDigits) + " digits");
      case WireEncoding::Utf16:
        return Utf16ToUtf8(bytes());
      case WireEncoding::YearInterval:
        return YearIntervalToString(numberAt(row));
      case WireEncoding::DayInterval:
        return DayIntervalToString(numberAt(3 * row), numberAt(3 * row + 1));
      default:
        return IntervalToString(numberAt(4 * row), numberAt(4 * row + 1), numberAt(4 * row + 2));
    }
  };
  VectorBuilder strings(field.minorType, m_rows);
  for (std::size_t row = 0; row < m_rows; ++row) {
    if (values.nulls[row] != 0) {
      strings.appendNull();
    } else {
      strings.append(makeString(row));
    }
  }
  return strings.take();
}

}  // namespace

std::unique_ptr<RecordBatch> ReadBatch(const Message& message) { return BatchParser(message).parse(); }

}  // namespace Drill
