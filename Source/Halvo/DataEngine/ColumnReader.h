#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "DSI/DSIColumn.h"
#include "DrillClient/DrillClient.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::Halvo {

// Reads the values of one column of a batch. What depends on the column's type is decided when the batch
// comes, not for each value.
struct ColumnReader {
  using Function = bool (*)(const ColumnReader&, std::size_t row, Support::SqlData& target);

  const Drill::ValueVector* vector = nullptr;
  Function function = nullptr;
  std::size_t maxLength = SIZE_MAX;  // of a text in characters, of binary data in bytes
  bool displaysInUtc = false;

  // False when the value was cut at maxLength. Texts and bytes are attached.
  bool Read(std::size_t row, Support::SqlData& target) const {
    if (!vector->isNull(row)) return function(*this, row, target);
    target.SetNull(true);
    return true;
  }

  // For columns whose values can't be read: all of them are NULL.
  static bool ReadNothing(const ColumnReader&, std::size_t row, Support::SqlData& target);
  bool ReadsNothing() const { return function == ReadNothing; }
};

// How the driver shows a type of Drill.
struct DrillType {
  Drill::MinorType type;
  std::string_view name;
  std::int16_t sqlType;  // ODBC's code
  ColumnReader::Function function;
};

// For types that the driver doesn't know it is one that reads nothing.
const DrillType& GetDrillType(Drill::MinorType type);

// The function that reads such a field as a value of that column.
ColumnReader::Function FindReader(const Drill::FieldMetadata& field, const Support::SqlTypeMetadata& column);

}  // namespace Kovra::Halvo
