#include "DrillClient/Server/NestedColumn.h"

#include <charconv>
#include <cstring>

#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/JsonText.h"
#include "DrillClient/Server/Values.h"
#include "DrillClient/VectorBuilder.h"

namespace Drill {
namespace {

// These limits are far above what a Drill server can read from a file, or keep in one batch.
constexpr int kMaxDepth = 1000;
constexpr std::size_t kMaxVectors = 1'000'000;
constexpr std::size_t kMaxEmptyElements = 1'000'000;

// A union has at most one field for each type.
constexpr std::size_t kMaxUnionFields = static_cast<std::size_t>(MinorType::DICT) + 1;

constexpr char kAdvice[] =
    " To read the column as JSON, select CONVERT_FROM(CONVERT_TO(column, 'JSON'), 'UTF8').";

// A vector with its parts. A list has one child, whose values are the elements of all rows.
struct Vector {
  enum class Kind { Scalar, Map, List, Union };

  Kind kind = Kind::Scalar;
  MinorType type{};
  std::int32_t scale = 0;
  std::string key;               // the field's name in JSON, such as "\"city\" : "
  ValueVector::Arrays arrays{};  // the values of a scalar; the offsets of a list; the types of a union
  std::vector<Vector> children;
};

// Returns the number of the type at a position in the protocol's enumeration, whose numbers have gaps.
char GetTypeNumber(char position) {
  return static_cast<char>(position + (position > 31 ? 5 : position > 25 ? 3 : position > 1 ? 1 : 0));
}

// Converts one column. It owns the arrays that its vectors need, so it must outlive them.
class JsonConverter {
 public:
  JsonConverter(const VectorDefinition& column, std::span<char> bytes, std::size_t rows, NestedValues format,
                std::size_t& maxSize)
      : m_name(column.metadata.name),
        m_rows(rows),
        m_format(format),
        m_maxSize(maxSize),
        m_column(readVector(column, bytes, rows, 0)) {}

  ValueVector convert() {
    VectorBuilder values(MinorType::VARCHAR, m_rows);
    for (std::size_t row = 0; row < m_rows; ++row) {
      m_json.clear();
      if (const Vector* const value = findValue(m_column, row)) {
        write(value, row, 0);
        values.append(m_json);
        m_maxSize -= std::min(m_maxSize, m_json.size());
      } else {
        values.appendNull();
      }
    }
    return values.take();
  }

 private:
  Vector readVector(const VectorDefinition& definition, std::span<char> bytes, std::size_t count, int depth);
  void readList(Vector& list, ChildReader& children, std::size_t count, bool hasMaps, int depth);
  void readFields(Vector& map, ChildReader& fields, std::size_t count, int depth);
  std::size_t readOffsets(Vector& list, ChildReader& children, std::size_t count);

  static const Vector* findValue(const Vector& vector, std::size_t index);
  void write(const Vector* value, std::size_t index, std::size_t depth);
  void writeMap(const Vector& map, std::size_t index, std::size_t depth);
  void writeList(const Vector& list, std::size_t index, std::size_t depth);
  void writeScalar(const Vector& scalar, std::size_t index);

  [[noreturn]] void refuse(const std::string& reason) const {
    throw DrillClientError{QRY_FAILURE, "The column \"" + m_name + "\" " + reason};
  }
  [[noreturn]] void refuseSize() const {
    refuse("has too many nested values to be returned as JSON. Select only the fields that you need.");
  }

  const std::string m_name;
  const std::size_t m_rows;
  const NestedValues m_format;
  std::size_t& m_maxSize;  // the length that remains for the JSON of the batch
  ArrayStore m_store;
  std::size_t m_vectorCount = 0;
  const Vector m_column;
  std::string m_json;  // the current row
};

// ---- Reading the vectors ----

Vector JsonConverter::readVector(const VectorDefinition& definition, std::span<char> bytes, std::size_t count,
                                 int depth) {
  if (depth > kMaxDepth || ++m_vectorCount > kMaxVectors) refuseSize();
  const auto& [name, type, mode, precision, scale] = definition.metadata;
  Vector vector;
  vector.type = type;
  vector.scale = scale;
  AppendJsonString(vector.key, name);
  vector.key += " : ";

  ChildReader children(definition, bytes);
  if (mode == DataMode::Repeated || type == MinorType::LIST || type == MinorType::DICT) {
    vector.kind = Vector::Kind::List;
    // The elements of these lists are maps, whose fields follow. Those of a DICT are the key and the value.
    const bool hasMaps = type == (mode == DataMode::Repeated ? MinorType::MAP : MinorType::DICT);
    readList(vector, children, count, hasMaps, depth + 1);
  } else if (type == MinorType::MAP) {
    vector.kind = Vector::Kind::Map;
    readFields(vector, children, count, depth + 1);
  } else if (type == MinorType::UNION) {
    vector.kind = Vector::Kind::Union;
    const ChildReader::Child map = children.require();
    ChildReader fields(map.definition, map.bytes);
    const ChildReader::Child types = fields.require();
    if (types.definition.metadata.minorType != MinorType::UINT1) throw DamagedMessage();
    if (m_format != NestedValues::JsonFromOldServer)
      std::ranges::transform(types.bytes, types.bytes.begin(), GetTypeNumber);
    vector.arrays = ReadArrays(types.definition, types.bytes, count, m_store);
    readFields(vector, fields, count, depth + 1);
    if (vector.children.size() > kMaxUnionFields) throw DamagedMessage();
  } else if (type == MinorType::LATE) {
    vector.kind = Vector::Kind::Union;  // without fields, so each value is NULL
  } else if (count > 0) {
    const WireEncoding encoding = GetMinorTypeInfo(type).encoding;
    if (encoding == WireEncoding::Unsupported || encoding == WireEncoding::OldDecimal)
      refuse(std::string("has nested values of a type that this driver can't read.") + kAdvice);
    vector.arrays = ReadArrays(definition, bytes, count, m_store);
  }
  return vector;
}

void JsonConverter::readList(Vector& list, ChildReader& children, std::size_t count, bool hasMaps,
                             int depth) {
  const std::size_t elements = readOffsets(list, children, count);
  if (hasMaps) {
    Vector& map = list.children.emplace_back();
    map.kind = Vector::Kind::Map;
    readFields(map, children, elements, depth);
    if (elements > 0 && map.children.empty() && list.type == MinorType::DICT) {
      refuse(
          "has lists of Parquet maps, whose keys and values the Drill server drops in a JOIN or UNION ALL. "
          "Flatten the lists in a subquery before it with FLATTEN(column), which leaves out empty lists.");
    }
    return;
  }
  std::optional<ChildReader::Child> child = children.next();
  // Drill writes a list that is NULL as an empty list, so these flags aren't needed.
  if (child && child->definition.metadata.name == "$bits$") child = children.next();
  if (child) {
    list.children.push_back(readVector(child->definition, child->bytes, elements, depth));
  } else if (elements > 0) {
    throw DamagedMessage();
  }
}

void JsonConverter::readFields(Vector& map, ChildReader& fields, std::size_t count, int depth) {
  while (const std::optional<ChildReader::Child> field = fields.next()) {
    const FieldMetadata& metadata = field->definition.metadata;
    const bool canBeNull = !IsNested(metadata) || metadata.minorType == MinorType::UNION;
    // A field that is NULL in every row has no values. Without this check, it would still be visited for each
    // row, and a small message could keep this thread busy for hours.
    if (canBeNull && (!field->definition.isWritten() || metadata.minorType == MinorType::LATE)) continue;
    map.children.push_back(readVector(field->definition, field->bytes, count, depth));
  }
}

// Returns the number of elements in all rows.
std::size_t JsonConverter::readOffsets(Vector& list, ChildReader& children, std::size_t count) {
  const ChildReader::Child offsets = children.require();
  if (offsets.bytes.empty()) return 0;  // All lists are empty.
  list.arrays.offsets = ReadOffsets(offsets.bytes, count, m_store);
  if (list.arrays.offsets == nullptr) {
    refuse(
        "has lists of which the Drill server hasn't sent all elements. That happens in an outer join with "
        "rows without a match, and in a UNION ALL with exec.enable_union_type. Convert the column to JSON in "
        "a subquery before it: CONVERT_FROM(CONVERT_TO(column, 'JSON'), 'UTF8').");
  }
  const std::size_t elements = list.arrays.offsets[count];
  // An element has at least one bit, unless it is an empty map. A small message could claim billions of
  // those.
  if (elements > kMaxEmptyElements + 8 * children.getRest().size()) refuseSize();
  return elements;
}

// ---- Writing JSON ----

// Returns the vector that holds a value, which is a part of the given one if that is a union. Returns null if
// the value is NULL, which maps and lists can't be.
const Vector* JsonConverter::findValue(const Vector& vector, std::size_t index) {
  const Vector* value = &vector;
  while (value->kind == Vector::Kind::Union) {
    if (value->children.empty()) return nullptr;
    const MinorType type{value->arrays.data[index]};
    const auto found = std::ranges::find(value->children, type, &Vector::type);
    if (found == value->children.end()) return nullptr;
    value = &*found;
  }
  return value->arrays.nulls == nullptr || value->arrays.nulls[index] == 0 ? value : nullptr;
}

// Writes a value that findValue has returned.
void JsonConverter::write(const Vector* value, std::size_t index, std::size_t depth) {
  if (m_json.size() >= m_maxSize) refuseSize();
  if (value == nullptr) {
    m_json += "null";
  } else if (value->kind == Vector::Kind::Map) {
    writeMap(*value, index, depth);
  } else if (value->kind == Vector::Kind::List) {
    writeList(*value, index, depth);
  } else {
    writeScalar(*value, index);
  }
}

// Each field is on a line of its own, indented by the number of enclosing maps. NULL fields are left out.
void JsonConverter::writeMap(const Vector& map, std::size_t index, std::size_t depth) {
  static constexpr std::size_t kIndent = 2;
  bool isEmpty = true;
  for (const Vector& field : map.children) {
    const Vector* const value = findValue(field, index);
    if (value == nullptr) continue;
    m_json += isEmpty ? "{\n" : ",\n";
    isEmpty = false;
    m_json.append(kIndent * (depth + 1), ' ') += field.key;
    write(value, index, depth + 1);
  }
  if (isEmpty) {
    m_json += "{ }";
  } else {
    (m_json += '\n').append(kIndent * depth, ' ') += '}';
  }
}

void JsonConverter::writeList(const Vector& list, std::size_t index, std::size_t depth) {
  const std::uint32_t* const offsets = list.arrays.offsets;
  m_json += '[';
  if (offsets != nullptr) {
    for (std::size_t i = offsets[index]; i < offsets[index + 1]; ++i) {
      m_json += i == offsets[index] ? " " : ", ";
      write(findValue(list.children[0], i), i, depth);
    }
  }
  m_json += " ]";
}

void JsonConverter::writeScalar(const Vector& scalar, std::size_t index) {
  const ValueVector::Arrays& arrays = scalar.arrays;
  const auto read = [&]<class T>(T, std::size_t at) {
    T value;
    std::memcpy(&value, arrays.data + at * sizeof(T), sizeof(T));
    return value;
  };
  const auto readString = [&] {
    const std::uint32_t begin = arrays.offsets[index];
    return std::string_view(arrays.data + begin, arrays.offsets[index + 1] - begin);
  };
  const auto appendInteger = [&]<class T>(T type) {
    char text[24];
    m_json.append(text, std::to_chars(text, std::end(text), read(type, index)).ptr);
  };
  switch (scalar.type) {
    case MinorType::BIT:
      m_json += arrays.data[index / 8] >> index % 8 & 1 ? "true" : "false";
      break;
    case MinorType::TINYINT:
      return appendInteger(std::int8_t());
    case MinorType::SMALLINT:
      return appendInteger(std::int16_t());
    case MinorType::INT:
      return appendInteger(std::int32_t());
    case MinorType::BIGINT:
      return appendInteger(std::int64_t());
    case MinorType::UINT1:
      return appendInteger(std::uint8_t());
    case MinorType::UINT2:
      return appendInteger(std::uint16_t());
    case MinorType::UINT4:
      return appendInteger(std::uint32_t());
    case MinorType::UINT8:
      return appendInteger(std::uint64_t());
    case MinorType::FLOAT4:
      return AppendJsonNumber(m_json, read(float(), index));
    case MinorType::FLOAT8:
      return AppendJsonNumber(m_json, read(double(), index));
    case MinorType::VARDECIMAL:
      if (const std::optional<std::string> decimal = DecimalToString(readString(), scalar.scale))
        return AppendJsonDecimal(m_json, *decimal);
      refuse("has a nested DECIMAL of more than " + std::to_string(kMaxDecimalDigits) + " digits." + kAdvice);
    case MinorType::DATE:
      return AppendJsonDate(m_json, read(std::int64_t(), index));
    case MinorType::TIME:
      return AppendJsonTime(m_json, read(std::int32_t(), index));
    case MinorType::TIMESTAMP:
      return AppendJsonTimestamp(m_json, read(std::int64_t(), index));
    case MinorType::INTERVALYEAR:
      return AppendJsonInterval(m_json, read(std::int32_t(), index), 0, 0);
    case MinorType::INTERVALDAY:
      return AppendJsonInterval(m_json, 0, read(std::int32_t(), 3 * index),
                                read(std::int32_t(), 3 * index + 1));
    case MinorType::INTERVAL:
      return AppendJsonInterval(m_json, read(std::int32_t(), 4 * index), read(std::int32_t(), 4 * index + 1),
                                read(std::int32_t(), 4 * index + 2));
    case MinorType::VARCHAR:
      return AppendJsonString(m_json, readString());
    case MinorType::VAR16CHAR:
      return AppendJsonString(m_json, Utf16ToUtf8(readString()));
    case MinorType::VARBINARY:
      return AppendJsonBinary(m_json, readString());
    default:
      break;  // readVector refuses the other types.
  }
}

}  // namespace

bool IsNested(const FieldMetadata& column) {
  switch (column.minorType) {
    case MinorType::MAP:
    case MinorType::LIST:
    case MinorType::UNION:
    case MinorType::DICT:
      return true;
    default:
      return column.dataMode == DataMode::Repeated;
  }
}

ValueVector ConvertToJson(const VectorDefinition& column, std::span<char> bytes, std::size_t rows,
                          NestedValues format, std::size_t& maxSize) {
  return JsonConverter(column, bytes, rows, format, maxSize).convert();
}

void DescribeAsJson(FieldMetadata& column) {
  // The server describes its JSON text in the same way.
  static constexpr std::int32_t kLength = 65535;
  column.minorType = MinorType::VARCHAR;
  column.dataMode = column.dataMode == DataMode::Optional ? DataMode::Optional : DataMode::Required;
  column.precision = kLength;
  column.scale = 0;
}

}  // namespace Drill
