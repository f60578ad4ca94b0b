#pragma once

#include <sqltypes.h>

#include <cstddef>
#include <cstdint>
#include <limits>

#include "Support/TypedDataWrapper/Conversion/ConversionResult.h"

namespace Kovra::Support {

// How a data source holds the values of one column. The layouts from BULK_LAYOUT_CUSTOM on are for converters
// of its own.
enum BulkSourceLayout : std::uint32_t {
  BULK_LAYOUT_STRIDED = 1,     // StridedBulkSource
  BULK_LAYOUT_PAIRS = 2,       // PairedBulkSource
  BULK_LAYOUT_CUSTOM = 0x8000  // whatever derives from SqlToCBulkSource
};

// Lengths count the bytes of text and of binary values; those of other values don't matter. A negative one is
// that of a value that goes on, of which only the beginning is there. These are no lengths:
inline constexpr std::int32_t kBulkNull = std::numeric_limits<std::int32_t>::min();
inline constexpr std::int32_t kLastBulkMarker = kBulkNull + 3;  // those in between are errors

struct SqlToCBulkSource {
  std::uint32_t layout;
  std::uint32_t rowCount;
};

struct StridedBulkSource : SqlToCBulkSource {
  const void* data;
  std::ptrdiff_t dataStride;  // in bytes, as the next one
  const std::int32_t* lengths;
  std::ptrdiff_t lengthStride;

  void Skip(std::uint32_t rows) {
    rowCount -= rows;
    data = static_cast<const std::byte*>(data) + rows * dataStride;
    lengths = reinterpret_cast<const std::int32_t*>(reinterpret_cast<const std::byte*>(lengths) +
                                                    rows * lengthStride);
  }
};

struct PairedBulkSource : SqlToCBulkSource {
  struct Pair {
    const void* data;  // may be anything for NULL
    std::int32_t length;
  };
  const Pair* pairs;

  void Skip(std::uint32_t rows) {
    rowCount -= rows;
    pairs += rows;
  }
};

// Where the application wants the values of a column, and the length of each or SQL_NULL_DATA. All may stand
// at any address.
struct BulkTarget {
  std::byte* data;  // null: only the lengths are wanted
  std::int64_t capacity;
  std::ptrdiff_t stride;
  SQLLEN* lengths;
  std::ptrdiff_t lengthStride;
};

// Hears what there is to tell of single values. The row that it is about stands in the listener's own
// counter, which the converter advances behind each row.
class IBulkConversionListener : public IConversionListener {
 public:
  virtual std::uint32_t* GetRowNumberAddress() = 0;
};

// Turns the values of one column into one C type, many at once. Made once, when the application binds the
// column, and used by one thread at a time.
class ISqlToCBulkConverter {
 public:
  virtual ~ISqlToCBulkConverter() = default;

  // Converts all rows of the source, each as ISqlToCConverter would, and answers how many. Throws an
  // InvalidArgumentException for an unknown layout, before it writes anything, and an ErrorException for text
  // that is broken: the rows before are then done, neither value nor length of that row is written, and the
  // listener's counter stands on it.
  virtual std::uint32_t Convert(const SqlToCBulkSource& source, const BulkTarget& target,
                                IBulkConversionListener& listener) = 0;
};

}  // namespace Kovra::Support
