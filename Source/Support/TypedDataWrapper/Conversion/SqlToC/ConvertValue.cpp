#include "Support/TypedDataWrapper/Conversion/SqlToC/ConvertValue.h"

#include "Support/NumberConverter.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"

namespace Kovra::Support {

IntervalFields ReadInterval(const void* source, const IntervalFormat& format) {
  IntervalFields fields;
  const IntervalField last = format.HasSeconds() ? IntervalField::Fraction : format.GetTrailing();
  const std::size_t size =
      (static_cast<std::size_t>(last) - static_cast<std::size_t>(format.GetLeading()) + 1) * 4;
  std::memcpy(&fields[format.GetLeading()], source, size);
  fields.isNegative = static_cast<const char*>(source)[size] != 0;
  return fields;
}

void PutInterval(const IntervalFields& fields, SQLINTERVAL type, SQL_INTERVAL_STRUCT& out) {
  std::memset(&out, 0, sizeof(out));
  out.interval_type = type;
  out.interval_sign = fields.isNegative;
  using enum IntervalField;
  if (IntervalFormat{type}.GetLeading() <= Month)
    out.intval.year_month = {fields[Year], fields[Month]};
  else
    out.intval.day_second = {fields[Day], fields[Hour], fields[Minute], fields[Second], fields[Fraction]};
}

Report ConvertValue(const IntervalFields& value, const SqlToCFormat& format, SQL_NUMERIC_STRUCT& out) {
  const IntervalFormat& interval = format.sourceInterval;
  const int digits = NumberConverter::GetNumberOfDigits(value[interval.GetLeading()]);
  if (digits > format.targetPrecision - format.targetScale) return NumericOutOfRange(value.isNegative);
  if (value[IntervalField::Fraction] >= kPowersOfTen[interval.precision])
    return MAKE_INTERVAL_FIELD_OVERFLOW(2);

  const TDWExactNumericType exact = ConvertToExactNumeric(value, interval);
  if (interval.HasSeconds())
    return ConvertToNumericStruct(exact, format.targetPrecision, format.targetScale, out);
  // A whole number has the precision of the column.
  constexpr std::int16_t kMostDigits = 10;
  const Report report = ConvertToNumericStruct(exact, kMostDigits, 0, out);
  out.precision = static_cast<SQLCHAR>(interval.leadingPrecision);
  return report;
}

Report ConvertValue(const IntervalFields& value, const SqlToCFormat& format, SQL_INTERVAL_STRUCT& out) {
  IntervalFields fields;
  const Report report = ConvertInterval(value, format.sourceInterval, format.targetInterval, fields);
  PutInterval(fields, format.targetInterval.type, out);
  return report;
}

SingleByteText::SingleByteText(const CharacterValue& value, EncodingType encoding) {
  const std::size_t length = value.size / EncodingTraits::GetCodeUnitSize(encoding);
  if (length == value.size) {
    m_text = {reinterpret_cast<const char*>(value.data), length};
    return;
  }
  char* buffer = m_buffer;
  if (length >= sizeof(m_buffer)) {
    m_long.resize(length + 1);
    buffer = m_long.data();
  }
  m_isValid =
      WideStringConverter::NarrowToSingleByteText(value.data, value.size, encoding, buffer, length + 1);
  m_text = {buffer, length};
}

}  // namespace Kovra::Support
