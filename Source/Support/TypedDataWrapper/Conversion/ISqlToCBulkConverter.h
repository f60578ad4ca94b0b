#pragma once

#include <sqltypes.h>

#include <cstddef>
#include <cstdint>
#include <limits>

#include "Support/TypedDataWrapper/Conversion/ConversionResult.h"

namespace Kovra::Support {

// Identifies how a data source lays out the values of one column. Values from BULK_LAYOUT_CUSTOM upward are
// reserved for a data source's own converters.
enum BulkSourceLayout : std::uint32_t {
  BULK_LAYOUT_STRIDED = 1,     // StridedBulkSource
  BULK_LAYOUT_PAIRS = 2,       // PairedBulkSource
  BULK_LAYOUT_CUSTOM = 0x8000  // a custom subclass of SqlToCBulkSource
};

// Every value of a bulk source has a length in bytes, which matters only for character and binary data. A
// length of -n means that only the first n bytes of a longer value are present. The four most negative
// lengths are markers for any type: kBulkNull means NULL, and the next three mean that the value has an
// error.
inline constexpr std::int32_t kBulkNull = std::numeric_limits<std::int32_t>::min();
inline constexpr std::int32_t kLastBulkMarker = kBulkNull + 3;

// The values of one column for a bulk conversion. `layout` is a BulkSourceLayout and identifies the subclass.
struct SqlToCBulkSource {
  std::uint32_t layout;
  std::uint32_t rowCount;
};

// A column whose values are a fixed number of bytes apart (the stride). The lengths have their own stride.
struct StridedBulkSource : SqlToCBulkSource {
  const void* data;
  std::ptrdiff_t dataStride;  // in bytes, like lengthStride
  const std::int32_t* lengths;
  std::ptrdiff_t lengthStride;

  void Skip(std::uint32_t rows) {
    rowCount -= rows;
    data = static_cast<const std::byte*>(data) + rows * dataStride;
    lengths = reinterpret_cast<const std::int32_t*>(reinterpret_cast<const std::byte*>(lengths) +
                                                    rows * lengthStride);
  }
};

// A column that is an array with a pointer and a length for each value.
struct PairedBulkSource : SqlToCBulkSource {
  struct Pair {
    const void* data;  // ignored for NULL
    std::int32_t length;
  };
  const Pair* pairs;

  void Skip(std::uint32_t rows) {
    rowCount -= rows;
    pairs += rows;
  }
};

// The application's arrays for one bound column: the values, and their lengths or SQL_NULL_DATA. The arrays
// may be unaligned.
struct BulkTarget {
  std::byte* data;  // if null, only the lengths are written
  std::int64_t capacity;
  std::ptrdiff_t stride;
  SQLLEN* lengths;
  std::ptrdiff_t lengthStride;
};

// Receives the warnings and errors of a bulk conversion. The listener owns a row counter, which the converter
// increments after each row, so that Post knows which row a result belongs to.
class IBulkConversionListener : public IConversionListener {
 public:
  virtual std::uint32_t* GetRowNumberAddress() = 0;
};

// Converts many values of one column to one C type in a single call. SqlConverterFactory creates it once for
// each column binding, and the caller owns it. Not thread-safe.
class ISqlToCBulkConverter {
 public:
  virtual ~ISqlToCBulkConverter() = default;

  // Converts every row of `source` as ISqlToCConverter would, and returns the number of rows.
  //
  // Throws InvalidArgumentException for an unknown layout, before writing anything. Throws ErrorException if
  // character data is invalid in its encoding. In that case the earlier rows are complete, the length of the
  // failed row is not written, and the listener's counter points at that row.
  virtual std::uint32_t Convert(const SqlToCBulkSource& source, const BulkTarget& target,
                                IBulkConversionListener& listener) = 0;
};

}  // namespace Kovra::Support
