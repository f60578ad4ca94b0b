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

// Functors convert the values of one column into buffers of one C type. They are made when the column is
// bound, know neither NULL nor listeners and always start at the beginning of the value.
//
//   Report operator()(const void* source, std::size_t size, Room target, std::int64_t& fullLength);
//
// `size` is that of text and bytes; other values have their own. Text and bytes keep to the room that there
// is; a C type of fixed size always has its own. `fullLength` becomes the length of the whole value in bytes,
// without a terminator. Functors for which `size` matters have kHasSize set.
namespace Kovra::Support {

// Between plain values of the kinds Source and Target.
template <class Source, class Target>
class ValueFunctor {
 public:
  static constexpr bool kHasSize = DataValue<Source>;

  ValueFunctor(const SqlTypeMetadata& source, const SqlCTypeMetadata& target)
      : m_format(source, target, Direction::SqlToC) {}

  Report operator()(const void* source, std::size_t size, Room target, std::int64_t& fullLength) const {
    const Source value = SqlEdge<Source>::Load(source, size, m_format);
    if constexpr (std::same_as<Target, Bytes>) {
      return PutImage(BinaryImage(value, m_format), target, fullLength);
    } else if constexpr (std::same_as<Target, Text>) {
      return m_format.Judge(
          PutText(FormatValue(value, m_format), m_format.targetEncoding, target, fullLength));
    } else {
      Target out{};
      const Report report = Convert(value, m_format, out);
      fullLength = CEdge<Target>::kSize;
      if (!report.IsGood()) [[unlikely]]
        return Tell(report, out, target);
      if (target.data != nullptr) CEdge<Target>::Store(out, m_format, target.data);
      return {};
    }
  }

 private:
  // For a value with something to be said about it, which may be that there is none.
  [[gnu::noinline]] Report Tell(Report report, Target value, Room target) const {
    report = m_format.Judge(report);
    if (target.data == nullptr) return report;
    if (report.stored)
      CEdge<Target>::Store(value, m_format, target.data);
    else if constexpr (std::same_as<Target, IntervalFields>)
      ClearInterval(value.isNegative, target.data);
    return report;
  }

  // So that no field of an older value stays. What was a number keeps its sign.
  void ClearInterval(bool isNegative, void* target) const {
    if (std::same_as<Source, Text>)
      std::memset(target, 0, CEdge<IntervalFields>::kSize);
    else
      CEdge<IntervalFields>::Store({.isNegative = isNegative}, m_format, target);
  }

  Format m_format;
};

// Between text and bytes.
class DataFunctor {
 public:
  static constexpr bool kHasSize = true;

  DataFunctor(const SqlTypeMetadata& source, const SqlCTypeMetadata& target) : m_writer(source, target) {}

  Report operator()(const void* source, std::size_t size, Room target, std::int64_t& fullLength) {
    return m_writer.WriteWhole(source, size, target, fullLength);
  }

 private:
  DataWriter m_writer;
};

template <TDWType kSqlType, TDWType kCType>
using SqlToCFunctor = std::conditional_t<DataValue<PlainValue<kSqlType>> && DataValue<PlainValue<kCType>>,
                                         DataFunctor, ValueFunctor<PlainValue<kSqlType>, PlainValue<kCType>>>;

}  // namespace Kovra::Support
