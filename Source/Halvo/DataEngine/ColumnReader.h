#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "DrillClient/DrillClient.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::Halvo {

class BatchReader;

// Reads the values of one column of a batch. What depends on the column's type is decided when the batch
// comes, not for each value.
struct ColumnReader {
  using Function = void(const ColumnReader&, std::size_t row, Support::SqlData& target);

  const Drill::ValueVector* vector = nullptr;
  Function* function = nullptr;
  std::size_t maxLength = SIZE_MAX;  // of a text in characters, of binary data in bytes
  bool displaysInUtc = false;
  const BatchReader* owner = nullptr;

  // Texts and bytes are attached. The owner hears of a value that was cut at maxLength.
  void Read(std::size_t row, Support::SqlData& target) const {
    if (!vector->isNull(row)) return function(*this, row, target);
    target.SetNull(true);
  }
  void TellCut() const;

  // For columns whose values can't be read: all of them are NULL.
  static void ReadNothing(const ColumnReader&, std::size_t row, Support::SqlData& target);
  bool ReadsNothing() const { return function == ReadNothing; }
};

// How the values of Drill's types are read.
ColumnReader::Function ReadText, ReadBytes, ReadDecimal, ReadDate, ReadTime, ReadTimestamp,
    ReadZonedTimestamp, ReadYearInterval, ReadDayInterval, ReadGeneralInterval;
template <std::size_t kSize>
void ReadPlain(const ColumnReader& column, std::size_t row, Support::SqlData& target) {
  std::memcpy(target.GetBuffer(), column.vector->getData() + row * kSize, kSize);
}

}  // namespace Kovra::Halvo
