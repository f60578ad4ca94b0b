#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "DrillClient/DrillClient.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::Halvo {

// Reads the values of one column of a batch in place. The read function for the column's type is chosen once
// for each batch, not for each value.
class ColumnReader {
 public:
  using Function = void(const ColumnReader&, std::size_t row, Support::SqlData& target);

  // The vector's arrays must outlive the reader.
  ColumnReader(const Drill::ValueVector& vector, Function* function)
      : m_nulls(vector.getNulls()),
        m_data(vector.getData() ? vector.getData() : ""),
        m_offsets(vector.getOffsets()),
        m_function(function) {}

  // Reads one value into `target`. Character and binary values are attached to the target, not copied.
  void Read(std::size_t row, Support::SqlData& target) const {
    if (m_nulls[row] == 0) return m_function(*this, row, target);
    target.SetNull(true);
  }

  // Returns a value of a fixed-width type. If `width` is larger than T, returns the first bytes of the value.
  template <class T>
  T Get(std::size_t row, std::size_t width = sizeof(T)) const {
    T value;
    std::memcpy(&value, m_data + row * width, sizeof(T));
    return value;
  }
  // Returns a value of a variable-width type.
  std::string_view GetBytes(std::size_t row) const {
    return {m_data + m_offsets[row], m_offsets[row + 1] - m_offsets[row]};
  }

 private:
  const std::uint8_t* m_nulls;
  const char* m_data;
  const std::uint32_t* m_offsets;
  Function* m_function;
};

// The read functions that the rows of DrillTypes.cpp refer to. ReadNull returns NULL for every row.
ColumnReader::Function ReadNull, ReadBytes, ReadDecimal, ReadDate, ReadTime, ReadTimestamp,
    ReadZonedTimestamp, ReadZonedTimestampInUtc, ReadYearInterval, ReadDayInterval, ReadGeneralInterval;

// Copies a number that has the same representation in Drill and in ODBC, so that only the size of T matters.
// With a larger `Target`, T must be Drill's unsigned type.
template <class T, class Target = T>
void ReadPlain(const ColumnReader& column, std::size_t row, Support::SqlData& target) {
  const Target value = column.Get<T>(row);
  std::memcpy(target.GetBuffer(), &value, sizeof value);
}

}  // namespace Kovra::Halvo
