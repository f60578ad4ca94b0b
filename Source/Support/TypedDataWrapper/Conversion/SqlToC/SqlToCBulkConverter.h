#pragma once

#include <cstring>

#include "Support/TypedDataWrapper/Conversion/Edges/TargetBuffer.h"
#include "Support/TypedDataWrapper/Conversion/ISqlToCBulkConverter.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Support {

// The non-template part of SqlToCBulkConverter: it decodes the source layout and handles NULL, warnings and
// errors.
class SqlToCBulkConverterBase : public ISqlToCBulkConverter {
 public:
  std::uint32_t Convert(const SqlToCBulkSource& source, const BulkTarget& target,
                        IBulkConversionListener& listener) final;

 protected:
  // A view of the source column that covers both standard layouts.
  struct Rows {
    const std::byte* data;
    std::ptrdiff_t dataStride;
    bool arePointers;  // `data` holds pointers to the values instead of the values
    const std::byte* lengths;
    std::ptrdiff_t lengthStride;
    std::uint32_t count;
  };

  virtual std::uint32_t ConvertRows(const Rows& rows, const BulkTarget& target,
                                    IBulkConversionListener& listener) = 0;
  // Converts a source with a custom layout. The default implementation throws InvalidOperationException.
  virtual std::uint32_t ConvertCustom(const SqlToCBulkSource& source, const BulkTarget& target,
                                      IBulkConversionListener& listener);

  static void WriteLength(std::byte* target, SQLLEN length) { std::memcpy(target, &length, sizeof length); }
  // Handles a negative source length. Returns false for NULL and for error markers. For a partial value,
  // makes `length` positive and returns true.
  static bool HasValue(std::int32_t& length, std::byte* lengthTarget, IBulkConversionListener& listener);
  // Posts the report, or a truncation warning if the report is good but the value is partial.
  static void PostResult(Report report, bool isPartial, IBulkConversionListener& listener);
};

// Converts a column in a loop, with the same functor that SqlToCConverter uses for single values.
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
        const Report report = m_functor(value, static_cast<std::size_t>(length),
                                        TargetBuffer(out, target.capacity), fullLength);
        WriteLength(lengthOut, fullLength);
        if (isSpecial || !report.IsGood()) [[unlikely]]
          PostResult(report, isSpecial && Functor::kHasSize, listener);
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
