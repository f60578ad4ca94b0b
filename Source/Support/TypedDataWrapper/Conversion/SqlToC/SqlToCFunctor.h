#pragma once

#include <concepts>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "Support/TypedDataWrapper/Conversion/Edges/CEdge.h"
#include "Support/TypedDataWrapper/Conversion/Edges/DataWriter.h"
#include "Support/TypedDataWrapper/Conversion/Edges/SqlEdge.h"
#include "Support/TypedDataWrapper/Conversion/Rules/BinaryImage.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Convert.h"
#include "Support/TypedDataWrapper/Conversion/Rules/FormattedText.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

// The functors that convert one non-NULL SQL value into an application's buffer. SqlToCConverter and
// SqlToCBulkConverter both call them through this signature:
//
//   Report operator()(const void* source, std::size_t size, TargetBuffer target, std::int64_t& fullLength);
//
// `size` is the length of the source in bytes; only functors that set kHasSize use it. Character and binary
// output is limited to the capacity of `target`, while a fixed-size C type ignores the capacity. `fullLength`
// receives the untruncated length in bytes, without a terminator.
namespace Kovra::Support {

// Converts a plain value of type Source to a plain value of type Target.
template <class Source, class Target>
class ValueFunctor {
 public:
  static constexpr bool kHasSize = DataValue<Source>;

  ValueFunctor(const SqlTypeMetadata& source, const SqlCTypeMetadata& target)
      : m_format(source, target, Direction::SqlToC) {}

  Report operator()(const void* source, std::size_t size, TargetBuffer target,
                    std::int64_t& fullLength) const {
    const Source value = SqlEdge<Source>::Load(source, size, m_format);
    if constexpr (std::same_as<Target, Bytes>) {
      return PutImage(BinaryImage(value, m_format), target, fullLength);
    } else if constexpr (std::same_as<Target, Text>) {
      return m_format.Classify(
          PutText(FormatValue(value, m_format), m_format.targetEncoding, target, fullLength));
    } else {
      Target out{};
      const Report report = Convert(value, m_format, out);
      fullLength = CEdge<Target>::kSize;
      if (!report.IsGood()) [[unlikely]]
        return HandleReport(report, out, target);
      if (target.data != nullptr) CEdge<Target>::Store(out, m_format, target.data);
      return {};
    }
  }

 private:
  // Handles a warning or error. It is not inlined, which keeps the successful path short.
  [[gnu::noinline]] Report HandleReport(Report report, Target value, TargetBuffer target) const {
    report = m_format.Classify(report);
    if (target.data == nullptr) return report;
    if (report.stored)
      CEdge<Target>::Store(value, m_format, target.data);
    else if constexpr (std::same_as<Target, IntervalFields>)
      ClearInterval(value.isNegative, target.data);
    return report;
  }

  // Zeroes an interval after an error, so that no field of a previous value remains. The type and sign are
  // still set, unless the source is a string.
  void ClearInterval(bool isNegative, void* target) const {
    if (std::same_as<Source, Text>)
      std::memset(target, 0, CEdge<IntervalFields>::kSize);
    else
      CEdge<IntervalFields>::Store({.isNegative = isNegative}, m_format, target);
  }

  Format m_format;
};

// Converts character or binary data to character or binary data.
class DataFunctor {
 public:
  static constexpr bool kHasSize = true;

  DataFunctor(const SqlTypeMetadata& source, const SqlCTypeMetadata& target) : m_writer(source, target) {}

  Report operator()(const void* source, std::size_t size, TargetBuffer target, std::int64_t& fullLength) {
    return m_writer.WriteWhole(source, size, target, fullLength);
  }

 private:
  DataWriter m_writer;
};

template <TDWType kSqlType, TDWType kCType>
using SqlToCFunctor = std::conditional_t<DataValue<PlainValue<kSqlType>> && DataValue<PlainValue<kCType>>,
                                         DataFunctor, ValueFunctor<PlainValue<kSqlType>, PlainValue<kCType>>>;

}  // namespace Kovra::Support
