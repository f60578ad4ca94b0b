/*
 * Converts intervals to exact numbers or to other intervals, and narrows text to the single-byte
 * form that the parsers take. The interval conversions check the source value against its own type
 * before they pass it to the shared rules.
 */
#include "Support/TypedDataWrapper/Conversion/Rules/Convert.h"

#include "Support/NumberConverter.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"

namespace Kovra::Support {

Report Convert(const IntervalFields& value, const Format& format, TDWExactNumericType& out) {
  const IntervalFormat& interval = format.sourceInterval;
  const std::uint32_t whole = value[interval.GetLeading()];
  const bool isLimited = format.direction == Direction::SqlToSql && interval.HasSeconds();
  if (isLimited && whole > kLargestIntervalField) return MAKE_INTERVAL_FIELD_OVERFLOW(kNoDirection);
  // For an interval type without seconds, the value 0 fits even if the target has no digits before the
  // decimal point.
  const int wholeDigits =
      whole == 0 && !interval.HasSeconds() ? 0 : NumberConverter::GetNumberOfDigits(whole);
  // The digits are counted before the conversion: 120 days need 3, so a target with 2 whole digits
  // is out of range.
  if (wholeDigits > format.targetNumeric.maxWholeDigits) return NumericOutOfRange(value.isNegative);
  if (!interval.HasValidFraction(value)) return MAKE_INTERVAL_FIELD_OVERFLOW(kNoDirection);
  return ConvertNumber(ConvertToExactNumeric(value, interval), format.targetNumeric, out);
}

Report Convert(const IntervalFields& value, const Format& format, IntervalFields& out) {
  if (format.isSourceChecked && !format.sourceInterval.HasValidFraction(value))
    return MAKE_INTERVAL_FIELD_OVERFLOW(kNoDirection);
  return ConvertInterval(value, format.sourceInterval, format.targetInterval, out);
}

SingleByteText::SingleByteText(const Text& text, EncodingType encoding) {
  const std::size_t unitSize = EncodingTraits::GetCodeUnitSize(encoding);
  const std::size_t length = text.size / unitSize;
  // The lengths match for single-byte encodings and for empty text. The view then points to the
  // caller's data without a copy, so that data must outlive this object.
  if (length == text.size) {
    m_text = {static_cast<const char*>(text.data), length};
    return;
  }
  char* buffer = m_buffer;
  // One byte is kept for a terminator, so m_buffer holds up to 255 characters.
  if (length >= sizeof(m_buffer)) {
    m_long.resize(length + 1);
    buffer = m_long.data();
  }
  // Text that ends inside a code unit is never narrowed, which leaves the buffer without usable
  // content. Callers must therefore check IsValid before they use Get.
  m_isValid = text.size % unitSize == 0 &&
              WideStringConverter::NarrowToSingleByteText(text.data, text.size, encoding, buffer, length + 1);
  m_text = {buffer, length};
}

}  // namespace Kovra::Support
