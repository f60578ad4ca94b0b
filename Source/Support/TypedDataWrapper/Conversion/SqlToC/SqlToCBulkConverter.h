#pragma once

#include <cstring>

#include "Support/TypedDataWrapper/Conversion/Edges/Room.h"
#include "Support/TypedDataWrapper/Conversion/ISqlToCBulkConverter.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Support {

// The part that is the same for all functors: where rows are, and what happens seldom.
class SqlToCBulkConverterBase : public ISqlToCBulkConverter {
 public:
  std::uint32_t Convert(const SqlToCBulkSource& source, const BulkTarget& target,
                        IBulkConversionListener& listener) final;

 protected:
  struct Rows {
    const std::byte* data;
    std::ptrdiff_t dataStride;
    bool arePointers;  // `data` has the addresses of the values
    const std::byte* lengths;
    std::ptrdiff_t lengthStride;
    std::uint32_t count;
  };

  virtual std::uint32_t ConvertRows(const Rows& rows, const BulkTarget& target,
                                    IBulkConversionListener& listener) = 0;
  // For the layouts of a data source's own. Throws an InvalidOperationException.
  virtual std::uint32_t ConvertCustom(const SqlToCBulkSource& source, const BulkTarget& target,
                                      IBulkConversionListener& listener);

  static void WriteLength(std::byte* target, SQLLEN length) { std::memcpy(target, &length, sizeof length); }
  // For a negative length. False when there is no value to convert; otherwise `length` becomes that of the
  // part that is there.
  static bool HasValue(std::int32_t& length, std::byte* lengthTarget, IBulkConversionListener& listener);
  static void Tell(Report report, bool goesOn, IBulkConversionListener& listener);
};

// Converts column by column with the functor that also serves single values.
template <class Functor>
class SqlToCBulkConverter : public SqlToCBulkConverterBase {
 public:
  SqlToCBulkConverter(const SqlTypeMetadata& source, const SqlCTypeMetadata& target)
      : m_functor(source, target) {}

 private:
  std::uint32_t ConvertRows(const Rows& rows, const BulkTarget& target,
                            IBulkConversionListener& listener) override {
    std::uint32_t& number = *listener.GetRowNumberAddress();
    const std::byte* source = rows.data;
    const std::byte* lengths = rows.lengths;
    std::byte* out = target.data;
    auto* lengthOut = reinterpret_cast<std::byte*>(target.lengths);
    const std::ptrdiff_t stride = out != nullptr ? target.stride : 0;
    for (std::uint32_t left = rows.count; left > 0; --left) {
      std::int32_t length;
      std::memcpy(&length, lengths, sizeof length);
      const bool isSpecial = length < 0;
      if (!isSpecial || HasValue(length, lengthOut, listener)) [[likely]] {
        const void* value = source;
        if (rows.arePointers) std::memcpy(&value, source, sizeof value);
        std::int64_t fullLength = 0;
        const Report report =
            m_functor(value, static_cast<std::size_t>(length), Room(out, target.capacity), fullLength);
        WriteLength(lengthOut, fullLength);
        if (isSpecial || !report.IsGood()) [[unlikely]]
          Tell(report, isSpecial && Functor::kHasSize, listener);
      }
      source += rows.dataStride;
      lengths += rows.lengthStride;
      out += stride;
      lengthOut += target.lengthStride;
      ++number;
    }
    return rows.count;
  }

  Functor m_functor;
};

}  // namespace Kovra::Support
