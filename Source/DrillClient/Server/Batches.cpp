#include "DrillClient/Server/Batches.h"

#include <algorithm>
#include <cstring>

#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/Protocol.h"
#include "DrillClient/Server/Values.h"
#include "DrillClient/VectorBuilder.h"

namespace Drill {
namespace {

// How the server describes a column, or a part of one.
struct FieldDefinition {
  FieldMetadata metadata;
  std::vector<std::string_view> children;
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

// Fails only the query: the message is well-formed, so the connection remains usable.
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

class BatchParser {
 public:
  explicit BatchParser(const Message& message) : m_memory(std::make_shared<Memory>()), m_data(message.data) {
    m_memory->message = message.memory;
    std::string_view batch;
    std::int32_t rows = 0;
    ReadFields(message.body, Field{Protocol::QueryData::kRecordBatchDef, batch});
    ReadFields(batch, Field{Protocol::RecordBatchDef::kRecordCount, rows},
               Field{Protocol::RecordBatchDef::kField, m_fields});
    // Columns that can't be read need no bytes for their rows.
    static constexpr std::size_t kMostWithoutBytes = 65536;
    m_rows = rows;
    if (rows < 0 || m_rows > std::max(kMostWithoutBytes, 8 * m_data.size())) throw DamagedMessage();
  }

  std::unique_ptr<RecordBatch> parse() {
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
  // What the batch's arrays lie in.
  struct Memory {
    std::shared_ptr<char[]> message;
    std::vector<std::unique_ptr<char[]>> arrays;
  };

  template <class T>
  T* allocate(std::size_t count) {
    return reinterpret_cast<T*>(m_memory->arrays.emplace_back(new char[count * sizeof(T)]).get());
  }
  // All columns share them.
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
  ValueVector::Arrays readVariable(const FieldDefinition& field, std::span<char> bytes);
  const char* readBits(std::span<char> bytes);
  ValueVector rewrite(const FieldMetadata& field, WireEncoding encoding, const ValueVector::Arrays& values);

  const std::shared_ptr<Memory> m_memory;
  std::span<char> m_data;
  std::vector<std::string_view> m_fields;
  std::size_t m_rows = 0;
  std::span<const char> m_zeros, m_ones;
};

ValueVector BatchParser::readColumn(const FieldDefinition& field, std::span<char> bytes) {
  const MinorType type = field.metadata.minorType;
  // A column that the current file lacks stays in the batch, without values and without a buffer.
  if (m_rows > 0 && field.valueCount == 0 && field.bufferLength == 0) return makeNulls(type);
  const MinorTypeInfo info = GetMinorTypeInfo(type);
  if (info.encoding == WireEncoding::OldDecimal)
    RefuseColumn(field.metadata, "a DECIMAL in the format of servers before 1.14");
  if (info.encoding == WireEncoding::Unsupported || field.metadata.dataMode == DataMode::Repeated)
    return makeNulls(type);

  const std::uint8_t* nulls = nullptr;
  FieldDefinition values = field;
  if (field.metadata.dataMode == DataMode::Optional) {
    if (field.children.size() < 2) throw DamagedMessage();
    nulls = readNulls(TakeFront(bytes, ReadDefinition(field.children[0]).bufferLength));
    values = ReadDefinition(field.children[1]);
  } else {
    nulls = getFilled<std::uint8_t>(m_zeros, 0, m_rows);
  }

  ValueVector::Arrays arrays{bytes.data(), nullptr, nulls};
  const std::size_t width = GetWireWidth(info);
  if (width == 0) {
    arrays = readVariable(values, bytes);
    arrays.nulls = nulls;
  } else if (info.encoding == WireEncoding::Bits) {
    arrays.data = readBits(bytes);
  } else if (bytes.size() / width < m_rows) {
    throw DamagedMessage();
  }
  if (info.encoding == WireEncoding::Plain || info.encoding == WireEncoding::Bits)
    return {type, m_rows, arrays, m_memory};
  return rewrite(field.metadata, info.encoding, arrays);
}

ValueVector BatchParser::makeNulls(MinorType type) {
  const std::size_t width = GetValueWidth(type);
  const ValueVector::Arrays arrays{getFilled<char>(m_zeros, 0, width * m_rows),
                                   getFilled<std::uint32_t>(m_zeros, 0, width == 0 ? m_rows + 1 : 0),
                                   getFilled<std::uint8_t>(m_ones, 1, m_rows)};
  return {type, m_rows, arrays, m_memory};
}

const std::uint8_t* BatchParser::readNulls(std::span<char> isValue) {
  if (isValue.size() < m_rows) throw DamagedMessage();
  for (char& byte : isValue) byte = static_cast<char>(byte == 0);
  return reinterpret_cast<const std::uint8_t*>(isValue.data());
}

ValueVector::Arrays BatchParser::readVariable(const FieldDefinition& field, std::span<char> bytes) {
  if (m_rows == 0) return {bytes.data(), getFilled<std::uint32_t>(m_zeros, 0, 1), nullptr};
  if (field.children.empty()) throw DamagedMessage();
  const std::span<char> given = TakeFront(bytes, ReadDefinition(field.children[0]).bufferLength);
  if (given.size() / sizeof(std::uint32_t) < m_rows + 1) throw DamagedMessage();

  auto* const offsets = allocate<std::uint32_t>(m_rows + 1);
  std::memcpy(offsets, given.data(), (m_rows + 1) * sizeof(std::uint32_t));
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

// Values that the server writes in another way.
ValueVector BatchParser::rewrite(const FieldMetadata& field, WireEncoding encoding,
                                 const ValueVector::Arrays& values) {
  const auto numberAt = [&](std::size_t place) {
    std::int32_t number;
    std::memcpy(&number, values.data + place * sizeof(number), sizeof(number));
    return number;
  };
  const auto makeText = [&](std::size_t row) {
    const auto bytes = [&] {
      return std::string_view(values.data + values.offsets[row],
                              values.offsets[row + 1] - values.offsets[row]);
    };
    switch (encoding) {
      case WireEncoding::Decimal:
        if (std::optional<std::string> text = DecimalToText(bytes(), field.scale)) return std::move(*text);
        RefuseColumn(field, "a DECIMAL of more than " + std::to_string(kMaxDecimalDigits) + " digits");
      case WireEncoding::Utf16:
        return Utf16ToText(bytes());
      case WireEncoding::YearInterval:
        return YearIntervalToText(numberAt(row));
      case WireEncoding::DayInterval:
        return DayIntervalToText(numberAt(3 * row), numberAt(3 * row + 1));
      default:
        return IntervalToText(numberAt(4 * row), numberAt(4 * row + 1), numberAt(4 * row + 2));
    }
  };
  VectorBuilder texts(field.minorType, m_rows);
  for (std::size_t row = 0; row < m_rows; ++row) {
    if (values.nulls[row] != 0) {
      texts.appendNull();
    } else {
      texts.append(makeText(row));
    }
  }
  return texts.take();
}

}  // namespace

std::unique_ptr<RecordBatch> ReadBatch(const Message& message) { return BatchParser(message).parse(); }

}  // namespace Drill
