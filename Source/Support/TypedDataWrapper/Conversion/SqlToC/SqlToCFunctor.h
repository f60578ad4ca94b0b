#pragma once

#include <concepts>
#include <cstdint>
#include <cstring>
#include <tuple>
#include <type_traits>

#include "Support/TypedDataWrapper/Conversion/FormattedText.h"
#include "Support/TypedDataWrapper/Conversion/SqlToC/BinaryImage.h"
#include "Support/TypedDataWrapper/Conversion/SqlToC/CharacterFunctor.h"
#include "Support/TypedDataWrapper/Conversion/SqlToC/ConvertValue.h"
#include "Support/TypedDataWrapper/SqlValueTypes.h"

namespace Kovra::Support {

struct BinaryValue {};
struct TextBuffer {};  // the application's, like the next one
struct BinaryBuffer {};

// What the rules take for the values of a SQL type. Intervals of all types are the same to them.
template <TDWType kSqlType>
auto GetSource() {
  if constexpr (kSqlType <= TDW_SQL_WLONGVARCHAR)
    return CharacterValue();
  else if constexpr (kSqlType == TDW_SQL_BIT)
    return Bit();
  else if constexpr (kSqlType <= TDW_SQL_LONGVARBINARY)
    return BinaryValue();
  else if constexpr (kSqlType >= TDW_SQL_INTERVAL_DAY && kSqlType <= TDW_SQL_INTERVAL_YEAR_TO_MONTH)
    return IntervalFields();
  else
    return SqlValueType<kSqlType>();
}

// What each C type is, from TDW_C_CHAR on.
using CValues =
    std::tuple<TextBuffer, Bit, TextBuffer, BinaryBuffer, SQL_NUMERIC_STRUCT, std::int8_t, std::uint8_t,
               std::int8_t, std::int64_t, std::uint64_t, std::int16_t, std::uint16_t, std::int16_t,
               std::int32_t, std::uint32_t, std::int32_t, float, double, TDWDate, SQL_TIME_STRUCT,
               TDWTimestamp, SQL_INTERVAL_STRUCT, SQL_INTERVAL_STRUCT, SQL_INTERVAL_STRUCT,
               SQL_INTERVAL_STRUCT, SQL_INTERVAL_STRUCT, SQL_INTERVAL_STRUCT, SQL_INTERVAL_STRUCT,
               SQL_INTERVAL_STRUCT, SQL_INTERVAL_STRUCT, SQL_INTERVAL_STRUCT, SQL_INTERVAL_STRUCT,
               SQL_INTERVAL_STRUCT, SQL_INTERVAL_STRUCT, SQLGUID>;
static_assert(std::tuple_size_v<CValues> == TDW_C_GUID + 1);

// Converts the values of one column. Made when the column is bound; it knows neither NULL nor listeners and
// always starts at the beginning of the value.
template <class Source, class Target>
class ValueFunctor {
 public:
  ValueFunctor(const SqlTypeMetadata& source, const SqlCTypeMetadata& target) : m_format(source, target) {}

  // `length` is that of text and bytes; other values have their own. Text and bytes keep to the room that
  // there is; a C type of fixed size always has its own.
  Report operator()(const void* source, std::int64_t length, Room target, std::int64_t& fullLength) const {
    constexpr bool isVariable = std::same_as<Source, BinaryValue> || std::same_as<Source, CharacterValue>;
    if constexpr (std::same_as<Target, BinaryBuffer> && isVariable) {
      return PutBytes(source, length, target, fullLength);
    } else if constexpr (std::same_as<Target, BinaryBuffer>) {
      return PutImage(GetImage(Read(source, length)), target, fullLength);
    } else if constexpr (std::same_as<Source, BinaryValue>) {
      return PutHexText(source, static_cast<std::size_t>(length), m_format.targetEncoding, target, true,
                        fullLength);
    } else if constexpr (std::same_as<Target, TextBuffer>) {
      return PutText(Format(Read(source, length)), m_format.targetEncoding, target, true, fullLength);
    } else {
      Target out{};
      const Report report = ConvertValue(Read(source, length), m_format, out);
      fullLength = sizeof(out);
      if (report.stored && target.data != nullptr) std::memcpy(target.data, &out, sizeof(out));
      return report;
    }
  }

 private:
  Source Read(const void* source, std::int64_t length) const {
    if constexpr (std::same_as<Source, CharacterValue>) {
      return {static_cast<const std::byte*>(source), static_cast<std::size_t>(length)};
    } else if constexpr (std::same_as<Source, IntervalFields>) {
      return ReadInterval(source, m_format.sourceInterval);
    } else {
      Source value;
      std::memcpy(static_cast<void*>(&value), source, sizeof(value));
      return value;
    }
  }

  FormattedText Format(const Source& value) const {
    if constexpr (std::same_as<Source, Bit>)
      return FormatValue(std::uint64_t{value.value != 0});
    else if constexpr (std::signed_integral<Source>)
      return FormatValue(std::int64_t{value});
    else if constexpr (std::unsigned_integral<Source>)
      return FormatValue(std::uint64_t{value});
    else if constexpr (std::same_as<Source, TDWTime> || std::same_as<Source, TDWTimestamp>)
      return FormatValue(value, m_format.sourcePrecision);
    else if constexpr (std::same_as<Source, IntervalFields>)
      return FormatValue(value, m_format.sourceInterval);
    else
      return FormatValue(value);
  }

  BinaryImage GetImage(const Source& value) const {
    if constexpr (std::same_as<Source, IntervalFields>)
      return BinaryImage(value, m_format.sourceInterval);
    else
      return BinaryImage(value);
  }

  SqlToCFormat m_format;
};

template <TDWType kSqlType, TDWType kCType>
class SqlToCFunctorOf {
  using Source = decltype(GetSource<kSqlType>());
  using Target = std::tuple_element_t<kCType, CValues>;

 public:
  using Type = std::conditional_t<std::same_as<Source, CharacterValue> && std::same_as<Target, TextBuffer>,
                                  CharacterFunctor, ValueFunctor<Source, Target>>;
};
template <TDWType kSqlType, TDWType kCType>
using SqlToCFunctor = typename SqlToCFunctorOf<kSqlType, kCType>::Type;

}  // namespace Kovra::Support
