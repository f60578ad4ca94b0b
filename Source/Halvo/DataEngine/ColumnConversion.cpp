#include "Halvo/DataEngine/ColumnConversion.h"

#include <sql.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "DrillClient/VectorBuilder.h"
#include "Support/Exceptions/ErrorException.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"

namespace Kovra::Halvo {
namespace {

using namespace Support;

std::string_view GetBytes(const SqlData& value) {
  return {static_cast<const char*>(value.GetBuffer()), value.GetLength()};
}

// Reads a fixed-size value that was stored as the bytes of its SqlData.
void ReadConverted(const ColumnReader& column, std::size_t row, SqlData& target) {
  const std::string_view value = column.GetBytes(row);
  std::memcpy(target.GetBuffer(), value.data(), value.size());
}

// Formats a number with as many digits as are needed to read it back exactly. The standard converter would
// round it to 15 digits.
template <class Number>
void WriteAllDigits(Number number, SqlData& target) {
  char text[32];
  const bool isPlain = std::abs(number) >= 1e-4 && std::abs(number) < 1e15;
  char* const end = std::to_chars(text, std::end(text), number,
                                  isPlain ? std::chars_format::fixed : std::chars_format::general)
                        .ptr;
  target.SetLength(end - text);
  std::copy(text, end, static_cast<char*>(target.GetBuffer()));
}

// Converts values in one direction, and holds the last result.
class Conversion {
 public:
  Conversion(const SqlTypeMetadata& from, const SqlTypeMetadata& to)
      : m_type(to.IsCharacterData() ? CreateStringType() : to.Clone()),
        m_converter(SqlConverterFactory().CreateNewSqlToSqlConverter(from, *m_type)),
        m_result(SqlDataFactory().CreateNewSqlData(*m_type)) {}

  // Returns null if the converter reports a loss or an error.
  const SqlData* Convert(const SqlData& value) {
    const SqlTypeMetadata& from = value.GetMetadata();
    if (!from.IsApproximateType() || !m_type->IsCharacterData())
      return m_converter->Convert(value, *m_result) ? nullptr : m_result.get();
    if (from.GetTDWType() == TDW_SQL_REAL) {
      WriteAllDigits(value.GetValue<float>(), *m_result);
    } else {
      WriteAllDigits(value.GetValue<double>(), *m_result);
    }
    return m_result.get();
  }

 private:
  // Returns a VARCHAR type that has no maximum length. Each value of this type owns its buffer.
  static std::unique_ptr<SqlTypeMetadata> CreateStringType() {
    auto type = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(SQL_VARCHAR);
    type->SetLengthOrIntervalPrecision(0);
    return type;
  }

  const std::unique_ptr<SqlTypeMetadata> m_type;
  const std::unique_ptr<ISqlToSqlConverter> m_converter;
  const std::unique_ptr<SqlData> m_result;
};

// Converts only the values that the target type holds exactly. Converters round some values silently, such as
// a large BIGINT to DOUBLE, so each result is converted back and compared with the original.
class ExactConversion {
 public:
  // Returns whether an exact conversion between two types is possible. Converters that invent content are
  // excluded: hexadecimal digits for binary data, and today's date for a TIME.
  static bool Exists(const SqlTypeMetadata& from, const SqlTypeMetadata& to) {
    return !from.IsBinaryType() && !to.IsBinaryType() &&
           !(from.IsTimeOrTimestampType() && to.IsTimeOrTimestampType()) &&
           SqlConverterFactory::CanConvert(from.GetTDWType(), to.GetTDWType()) &&
           SqlConverterFactory::CanConvert(to.GetTDWType(), from.GetTDWType());
  }

  ExactConversion(const SqlTypeMetadata& from, const SqlTypeMetadata& to)
      : m_forward(from, to), m_back(to, from) {}

  const SqlData* Convert(const SqlData& value) {
    const SqlData* const result = m_forward.Convert(value);
    if (!result || result->GetMetadata().IsCharacterData()) return result;
    const SqlData* const original = m_back.Convert(*result);
    return original && AreEqual(value, *original) ? result : nullptr;
  }

 private:
  static bool AreEqual(const SqlData& a, const SqlData& b) {
    if (!a.GetMetadata().IsExactNumericType()) return GetBytes(a) == GetBytes(b);
    return a.GetValue<TDWExactNumericType>() == b.GetValue<TDWExactNumericType>();
  }

  Conversion m_forward, m_back;
};

// Returns how many bytes the first `characters` characters of a UTF-8 string take.
std::size_t GetLengthInBytes(std::string_view text, std::size_t characters) {
  const auto isFirstByte = [](char c) { return (c & 0xC0) != 0x80; };
  return std::ranges::find_if(text, [&](char c) { return isFirstByte(c) && characters-- == 0; }) -
         text.begin();
}

// Returns whether any value is longer than `bytes`. Values are checked in groups first: if a group's total
// length is within the limit, so is each of its values.
bool HasLongerValue(const Drill::ValueVector& vector, std::size_t bytes) {
  constexpr std::size_t kStep = 16;
  const std::uint32_t* const offsets = vector.getOffsets();
  for (std::size_t first = 0; first < vector.size(); first += kStep) {
    const std::size_t end = std::min(first + kStep, vector.size());
    if (offsets[end] - offsets[first] <= bytes) continue;
    for (std::size_t row = first; row < end; ++row)
      if (offsets[row + 1] - offsets[row] > bytes) return true;
  }
  return false;
}

}  // namespace

ConvertedColumn ConvertColumn(const ColumnReader& source, std::size_t rows, const SqlTypeMetadata& from,
                              const SqlTypeMetadata& to) {
  std::optional<ExactConversion> conversion;
  if (ExactConversion::Exists(from, to)) conversion.emplace(from, to);
  const std::unique_ptr<SqlData> value = SqlDataFactory().CreateNewSqlData(from);
  Drill::VectorBuilder values(Drill::MinorType::VARBINARY, rows);
  bool hasLostValues = false;
  for (std::size_t row = 0; row < rows; ++row) {
    const SqlData* result = nullptr;
    value->SetNull(false);
    try {
      source.Read(row, *value);
      if (conversion && !value->IsNull()) result = conversion->Convert(*value);
    } catch (const ErrorException&) {
      // An unreadable value, such as a date after the year 9999, becomes NULL and counts as lost.
    }
    if (result) {
      values.append(GetBytes(*result));
    } else {
      values.appendNull();
      hasLostValues |= !value->IsNull();
    }
  }
  return {values.take(), to.IsCharacterOrBinaryType() ? ReadBytes : ReadConverted, hasLostValues};
}

std::optional<TruncatedColumn> TruncateColumn(const Drill::ValueVector& source, std::size_t maxLength,
                                              bool isBinary) {
  if (!HasLongerValue(source, maxLength)) return std::nullopt;
  Drill::VectorBuilder values(Drill::MinorType::VARBINARY, source.size());
  std::vector<std::size_t> rows;
  for (std::size_t row = 0; row < source.size(); ++row) {
    if (source.isNull(row)) {
      values.appendNull();
      continue;
    }
    const std::string_view value = source.getValue(row);
    const std::size_t length =
        isBinary || value.size() <= maxLength ? maxLength : GetLengthInBytes(value, maxLength);
    values.append(value.substr(0, length));
    if (length < value.size()) rows.push_back(row);
  }
  return TruncatedColumn{values.take(), std::move(rows)};
}

}  // namespace Kovra::Halvo
