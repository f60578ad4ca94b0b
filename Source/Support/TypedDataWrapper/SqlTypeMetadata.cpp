/*
 * Works out the sizes, literal delimiters and other properties that describe a SQL type. SetType
 * copies the defaults from a row of the type table and also keeps a pointer to the row. The
 * setters then change the copies, and the size functions combine both: they start from the row's
 * size and correct it for the current length and precision.
 */
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

#include <string>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/TextOptions.h"

namespace Kovra::Support {
namespace {

constexpr std::size_t kMaxTimePrecision = 9;  // for leading interval fields and fractional seconds

void CheckTimePrecision(std::size_t precision) {
  if (precision > kMaxTimePrecision)
    KOVRA_THROW(BadPrecisionException(QK_ERR_PREC_EXCEEDED,
                                      {std::to_string(precision), std::to_string(kMaxTimePrecision)}));
}

// Returns the length of the decimal point and the fractional digits.
std::size_t GetFractionLength(std::int16_t precision) { return precision > 0 ? precision + 1 : 0; }

}  // namespace

void SqlTypeMetadata::SetType(const SqlTypeRow& row, EncodingType encoding, bool isAttached) {
  m_row = &row;
  m_type = row.type;
  m_classes = row.classes;
  m_encoding = encoding;
  m_octetLength = row.octetLength;
  m_length = row.length;
  m_precision = row.precision;
  m_scale = 0;
  m_radix = row.radix;
  m_fields.reset();
  m_nullable = SQL_NULLABLE;
  m_isUnsigned = row.IsUnsigned();
  m_isAttached = isAttached && IsCharacterOrBinaryType();
  m_typeName = row.GetTypeName();
  m_localTypeName = row.name;
  // Overrides belong to the previous type, so the defaults of the new type apply again.
  m_literalPrefix = m_literalSuffix = m_createParams = std::nullopt;
}

void SqlTypeMetadata::SetUnsigned(bool isUnsigned) {
  if (m_isUnsigned == isUnsigned) return;
  m_isUnsigned = isUnsigned;
  // The lookup keeps the type code and changes only the signedness. For a type that isn't an
  // integer, just the flag changes.
  const SqlTypeRow* row = IsIntegerType() ? FindSqlType(m_row->code, isUnsigned) : nullptr;
  if (!row) return;
  m_row = row;
  m_type = row->type;
  m_precision = row->precision;
  m_localTypeName = row->name;
}

// Uses the row's precision, not m_precision, because an interval with seconds may have been set to
// precision 0.
bool SqlTypeMetadata::HasSeconds() const { return IsTimeOrTimestampType() || m_row->precision != 0; }

// Returns the column size of a time or interval without its fractional seconds. The size in the type table
// assumes the default precisions.
std::size_t SqlTypeMetadata::GetLengthBeforeFraction() const {
  // For example, a timestamp row with column size 26 and precision 6 gives 26 - 7 = 19, the length
  // of "YYYY-MM-DD HH:MM:SS".
  const std::size_t length = m_row->columnSize - GetFractionLength(m_row->precision);
  // Swaps the row's leading precision for the current one: with a length of 9 and a row value of
  // 2, a leading precision of 5 gives 12.
  return IsIntervalType() ? length - m_row->length + m_length : length;
}

std::size_t SqlTypeMetadata::GetColumnSize(std::size_t length) const {
  if (IsCharacterOrBinaryType()) return length;
  if (IsExactNumericType()) return m_precision;
  if (IsTimeOrTimestampType() || IsIntervalType())
    return GetLengthBeforeFraction() + (HasSeconds() ? GetFractionLength(m_precision) : 0);
  return m_row->columnSize;
}

std::size_t SqlTypeMetadata::GetDisplaySize(std::size_t length) const {
  if (IsCharacterData()) return length;
  // Each byte is shown as two hexadecimal digits.
  if (IsBinaryType()) return length * 2;
  // If the scale equals the precision, there are no integer digits, and a leading zero takes one
  // more character. Precision 5 and scale 5 need 8 characters for "-0.12345", or 7 without the
  // zero.
  if (IsExactNumericType())  // plus the sign and the decimal point
    return m_precision + (m_precision == m_scale && g_textOptions.numericLeadingZero ? 3 : 2);
  if (IsTimeOrTimestampType()) return GetColumnSize(length);
  if (IsIntervalType())  // plus the sign, and a decimal point for seconds even at precision 0
    return GetLengthBeforeFraction() + (HasSeconds() ? m_precision + 2 : 1);
  return m_row->displaySize;
}

void SqlTypeMetadata::SetLengthOrIntervalPrecision(std::size_t length) {
  if (IsIntervalType()) CheckTimePrecision(length);
  m_length = length;
}

void SqlTypeMetadata::SetPrecision(std::int16_t precision) {
  const bool isTime = IsIntervalType() || IsTimeOrTimestampType();
  // This test must come first: CheckTimePrecision takes an unsigned value, so -1 would turn into a
  // huge number and be reported as too large.
  if (precision < 0 && (isTime || IsExactNumericType()))
    KOVRA_THROW(BadPrecisionException(QK_ERR_PREC_LESS_THAN_ZERO));
  if (isTime) CheckTimePrecision(precision);
  m_precision = precision;
  // The octet length counts the digits plus a sign and a decimal point, so precision 10 gives 12.
  if (IsExactNumericType()) m_octetLength = precision + 2;
}

void SqlTypeMetadata::CheckValidity() const {
  if (!IsExactNumericType()) return;
  if (m_precision < 0) KOVRA_THROW(BadPrecisionException(QK_ERR_PREC_LESS_THAN_ZERO));
  // SetScale accepts any value, so a negative scale is detected only here.
  if (m_scale < 0) KOVRA_THROW(BadScaleException(QK_ERR_SCALE_LESS_THAN_ZERO));
}

kovra_wstring SqlTypeMetadata::GetLiteralPrefix() const {
  if (m_literalPrefix) return *m_literalPrefix;
  if (IsCharacterData() || IsDatetimeType()) return u"'";
  if (IsBinaryType()) return u"0x";
  return {};
}

kovra_wstring SqlTypeMetadata::GetLiteralSuffix() const {
  if (m_literalSuffix) return *m_literalSuffix;
  if (IsCharacterData() || IsDatetimeType()) return u"'";
  if (IsBinaryType()) return u"";
  return {};
}

kovra_wstring SqlTypeMetadata::GetCreateParams() const {
  if (m_createParams) return *m_createParams;
  // Must precede the general character test, which would return "length" for this type too.
  if (m_type == TDW_SQL_WCHAR) return u"max length";
  if (IsCharacterOrBinaryType()) return u"length";
  if (IsExactNumericType()) return u"precision,scale";
  if (IsIntervalType()) return u"precision";
  return u"";
}

}  // namespace Kovra::Support
