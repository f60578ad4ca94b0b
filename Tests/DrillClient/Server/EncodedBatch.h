#pragma once

#include <cstdint>
#include <initializer_list>
#include <protozero/pbf_writer.hpp>
#include <string>
#include <utility>
#include <vector>

#include "DrillClient/Server/Messages.h"
#include "DrillClient/Server/Protocol.h"

namespace Drill {

template <class T>
std::string Bytes(const std::vector<T>& values) {
  return {reinterpret_cast<const char*>(values.data()), values.size() * sizeof(T)};
}
template <class T>
std::string Bytes(std::initializer_list<T> values) {
  return Bytes(std::vector<T>(values));
}

// A column as a server sends it. An optional column has two children: the flags that mark values as present,
// and the values.
struct Column {
  MinorType type;
  DataMode mode;
  std::string data;
  std::vector<Column> children = {};
  std::int32_t scale = 0;
  std::string name = "column";

  std::string describe() const {
    std::string field;
    protozero::pbf_writer writer(field);
    {
      protozero::pbf_writer major(writer, Protocol::Field::kType);
      major.add_enum(Protocol::FieldType::kMinorType, static_cast<int>(type));
      major.add_enum(Protocol::FieldType::kMode, static_cast<int>(mode));
      major.add_int32(Protocol::FieldType::kScale, scale);
    }
    protozero::pbf_writer(writer, Protocol::Field::kName).add_string(Protocol::FieldName::kName, name);
    for (const Column& child : children) writer.add_message(Protocol::Field::kChild, child.describe());
    writer.add_int32(Protocol::Field::kBufferLength, static_cast<std::int32_t>(getData().size()));
    return field;
  }
  std::string getData() const {
    std::string all;
    for (const Column& child : children) all += child.getData();
    return all + data;
  }
};

inline Column Optional(const std::string& isValue, Column column) {
  return {column.type,
          DataMode::Optional,
          "",
          {{MinorType::UINT1, DataMode::Required, isValue}, column},
          column.scale};
}
inline Column VariableWidth(MinorType type, const std::vector<std::uint32_t>& offsets, std::string data,
                            std::int32_t scale = 0) {
  return {type,
          DataMode::Required,
          std::move(data),
          {{MinorType::UINT4, DataMode::Required, Bytes(offsets)}},
          scale};
}

// Returns a complete QueryData message that holds the columns.
inline std::string Encode(std::int32_t rows, const std::vector<Column>& columns, const QueryId& query = {}) {
  std::string body, data;
  protozero::pbf_writer writer(body);
  writer.add_message(Protocol::QueryData::kQueryId, Encode(query));
  {
    protozero::pbf_writer batch(writer, Protocol::QueryData::kRecordBatchDef);
    batch.add_int32(Protocol::RecordBatchDef::kRecordCount, rows);
    for (const Column& column : columns) {
      batch.add_message(Protocol::RecordBatchDef::kField, column.describe());
      data += column.getData();
    }
  }
  std::string framed = EncodeMessage(MessageMode::Request, 7, RpcType::QueryData, body);
  constexpr char kHeaderKey = '\x0A';        // the first byte of the envelope
  framed.erase(0, framed.find(kHeaderKey));  // Remove the length prefix; the raw data changes the length.
  protozero::pbf_writer(framed).add_bytes(Protocol::Envelope::kRawData, data);
  std::string length;
  protozero::write_varint(std::back_inserter(length), framed.size());
  return length + framed;
}

}  // namespace Drill
