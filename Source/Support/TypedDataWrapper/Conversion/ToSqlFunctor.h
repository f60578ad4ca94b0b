#pragma once

#include <concepts>
#include <type_traits>

#include "Support/TypedDataWrapper/Conversion/Edges/SqlEdge.h"
#include "Support/TypedDataWrapper/Conversion/Edges/SqlStore.h"
#include "Support/TypedDataWrapper/Conversion/Rules/BinaryImage.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Convert.h"

// The functors that convert one non-NULL C or SQL value into a SqlData. CToSqlConverter and SqlToSqlConverter
// both call them through this signature:
//
//   Report operator()(const void* source, std::size_t size, SqlData& target);
namespace Kovra::Support {

// Converts a plain value of type Source to a plain value of type Target. Edge loads the source: it is CEdge
// for a C value and SqlEdge for a SQL value.
template <template <class> class Edge, class Source, class Target>
class ToSqlFunctor {
 public:
  ToSqlFunctor(const TypeMetadata& source, const TypeMetadata& target, Direction direction)
      : m_format(source, target, direction) {}

  Report operator()(const void* source, std::size_t size, SqlData& target) const {
    const Source value = Edge<Source>::Load(source, size, m_format);
    if constexpr (std::same_as<Target, Text>) {
      return m_format.Classify(StoreText(FormatValue(value, m_format), m_format, target));
    } else if constexpr (std::same_as<Target, Bytes>) {
      if constexpr (std::same_as<Source, Text>)
        return StoreHexText(value, m_format, target);
      else
        return StoreImage(BinaryImage(value, m_format), target);
    } else {
      Target out{};
      const Report report = Convert(value, m_format, out);
      if constexpr (std::same_as<Source, Bytes> && DateTimeValue<Target>) {
        if (report.IsGood() && m_format.isSourceChecked && !out.IsValid())
          return MAKE_DATETIME_FIELD_OVERFLOW();
      }
      if (report.stored) SqlEdge<Target>::Store(out, m_format, target.GetBuffer());
      target.SetConvertedLength(target.GetLength());
      return m_format.Classify(report);
    }
  }

 private:
  Format m_format;
};

// Converts character data to character data, and binary data to binary or character data.
class DataToSqlFunctor {
 public:
  DataToSqlFunctor(const TypeMetadata& source, const TypeMetadata& target, Direction direction)
      : m_format(source, target, direction), m_writer(source, target) {}

  Report operator()(const void* source, std::size_t size, SqlData& target) {
    return StoreData(m_writer, source, size, m_format, target);
  }

 private:
  Format m_format;
  DataWriter m_writer;
};

template <template <class> class Edge, class Source, class Target>
using ToSqlFunctorOf = std::conditional_t<(std::same_as<Source, Text> && std::same_as<Target, Text>) ||
                                              (std::same_as<Source, Bytes> && DataValue<Target>),
                                          DataToSqlFunctor, ToSqlFunctor<Edge, Source, Target>>;

}  // namespace Kovra::Support
