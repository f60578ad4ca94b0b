/*
 * Turns the server's description of a column and its bytes into pointers for a ValueVector.
 * ReadDefinition decodes a description, ChildReader walks the nested ones and cuts the parent's
 * buffer into consecutive pieces, and ReadArrays uses both and checks the sizes against the number
 * of values. Values and null flags stay in the message's buffer, which must therefore outlive the
 * result. Only offsets are copied, into the ArrayStore.
 */
#include "DrillClient/Server/Vectors.h"

#include <cstring>

#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/Protocol.h"

namespace Drill {
namespace {

// Returns the number of bytes per value on the wire, or 0 if the values vary in length.
std::size_t GetWireWidth(const MinorTypeInfo& info) {
  // Intervals arrive as 32-bit parts, so their size follows from the encoding and not from
  // `info.width`: a DayInterval takes 3 * 4 = 12 bytes.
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

// The server sends 1 for a value and a ValueVector has 1 for NULL, so the bytes are inverted in place.
const std::uint8_t* ReadNulls(std::span<char> isValue, std::size_t count) {
  if (isValue.size() < count) throw DamagedMessage();
  // The bytes 1, 1, 0 become 0, 0, 1. A second pass over the same buffer would undo this, so the
  // flags of a vector may be read only once.
  for (char& byte : isValue) byte = static_cast<char>(byte == 0);
  return reinterpret_cast<const std::uint8_t*>(isValue.data());
}

// Drill's Parquet reader overwrites the values of an INT96 column that contains NULL. Only the query fails,
// because the message is well-formed.
[[noreturn]] void RefuseOverwrittenValues(const FieldMetadata& field) {
  throw DrillClientError{QRY_FAILURE,
                         "The Drill server returned damaged values for the column \"" + field.name +
                             "\". If it contains timestamps from a Parquet file, run ALTER SESSION "
                             "SET `store.parquet.reader.int96_as_timestamp` = true before the query."};
}

}  // namespace

VectorDefinition ReadDefinition(std::string_view message) {
  VectorDefinition vector;
  vector.message = message;
  std::string_view type, name;
  using enum Protocol::Field::Number;
  ReadFields(message, Field{kType, type}, Field{kName, name}, Field{kValueCount, vector.valueCount},
             Field{kBufferLength, vector.bufferLength});
  FieldMetadata& metadata = vector.metadata;
  ReadFields(type, Field{Protocol::FieldType::kMinorType, metadata.minorType},
             Field{Protocol::FieldType::kMode, metadata.dataMode},
             Field{Protocol::FieldType::kPrecision, metadata.precision},
             Field{Protocol::FieldType::kScale, metadata.scale});
  ReadFields(name, Field{Protocol::FieldName::kName, metadata.name});
  // ChildReader::next() passes the length on as a std::size_t, where -1 would become a huge
  // number.
  if (vector.bufferLength < 0) throw DamagedMessage();
  return vector;
}

std::span<char> TakeFront(std::span<char>& bytes, std::size_t size) {
  // This check must come first, because first() and subspan() require a size within the span.
  if (size > bytes.size()) throw DamagedMessage();
  const std::span<char> front = bytes.first(size);
  bytes = bytes.subspan(size);
  return front;
}

std::optional<ChildReader::Child> ChildReader::next() {
  if (!m_reader.next(Protocol::Field::kChild)) return std::nullopt;
  std::string_view message;
  ReadField(m_reader, message);
  Child child{ReadDefinition(message), {}};
  // A child's position follows only from the lengths of those before it, so none may be skipped.
  // Lengths of 3 and 12 give bytes 0 to 2 and 3 to 14.
  child.bytes = TakeFront(m_bytes, child.definition.bufferLength);
  return child;
}

ChildReader::Child ChildReader::require() {
  std::optional<Child> child = next();
  if (!child) throw DamagedMessage();
  return std::move(*child);
}

const std::uint32_t* ReadOffsets(std::span<const char> bytes, std::size_t count, ArrayStore& store) {
  // `count` values need `count` + 1 offsets, as each value ends where the next one starts. For 3
  // values, 15 bytes hold only 15 / 4 = 3 offsets and are refused.
  if (bytes.size() / sizeof(std::uint32_t) < count + 1) throw DamagedMessage();
  auto* const offsets = store.allocate<std::uint32_t>(count + 1);
  std::memcpy(offsets, bytes.data(), (count + 1) * sizeof(std::uint32_t));
  bool isDecreasing = false;
  // Equal neighbors are allowed and mean an empty value: 0, 3, 3, 7 passes, but 0, 5, 2 gives
  // null.
  for (std::size_t i = 0; i < count; ++i) isDecreasing |= offsets[i] > offsets[i + 1];
  return isDecreasing ? nullptr : offsets;
}

ValueVector::Arrays ReadArrays(const VectorDefinition& vector, std::span<char> bytes, std::size_t count,
                               ArrayStore& store) {
  if (vector.metadata.dataMode == DataMode::Optional) {
    ChildReader children(vector, bytes);
    // The null flags are the first child and the values the second, so the order of these calls
    // matters.
    const std::uint8_t* const nulls = ReadNulls(children.require().bytes, count);
    ChildReader::Child values = children.require();
    values.definition.metadata = vector.metadata;  // The caller relies on the parent's type.
    values.definition.metadata.dataMode = DataMode::Required;
    // The mode is Required now, so the recursion ends after one level.
    ValueVector::Arrays arrays = ReadArrays(values.definition, values.bytes, count, store);
    arrays.nulls = nulls;
    return arrays;
  }
  const MinorTypeInfo info = GetMinorTypeInfo(vector.metadata.minorType);
  if (const std::size_t width = GetWireWidth(info)) {
    const bool isPacked = info.encoding == WireEncoding::Bits;
    // Packed bits hold eight values per byte: 10 values need 2 bytes, since one byte gives only 8.
    if ((isPacked ? bytes.size() * 8 : bytes.size() / width) < count) throw DamagedMessage();
    return {bytes.data(), nullptr, nullptr};
  }
  // The caller gets a valid offsets[0] here without any offsets child being required.
  if (count == 0) {
    static constexpr std::uint32_t kNoOffsets[] = {0};
    return {bytes.data(), kNoOffsets, nullptr};
  }
  ChildReader children(vector, bytes);
  const std::uint32_t* const offsets = ReadOffsets(children.require().bytes, count, store);
  const std::span<char> data = children.getRest();
  if (offsets == nullptr) RefuseOverwrittenValues(vector.metadata);
  // The offsets don't decrease, so the last one is the largest and this check covers them all. The
  // null check above must come before this access.
  if (offsets[count] > data.size()) throw DamagedMessage();
  return {data.data(), offsets, nullptr};
}

}  // namespace Drill
