#include "ODBC/Arguments.h"

#include <algorithm>
#include <climits>
#include <string_view>

#include "ODBC/ODBCDiagnostics/DiagManager.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/ODBCStringConverter.h"
#include "Support/Tools/Trace.h"

namespace Kovra::ODBC {

namespace {

// Decodes a string up to its first null character. Throws an error for text in another encoding, because its
// invalid characters would become U+FFFD.
kovra_wstring ReadAnsiText(const void* text, SQLINTEGER length, EncodingType encoding) {
  const kovra_wstring decoded = kovra_wstring(text, length, encoding).TruncateAtNul();
  if (decoded.Find(u"\uFFFD") < 0) return decoded;
  const std::size_t size = length == SQL_NTS
                               ? WideStringConverter::GetNulTerminatedStringLength(text, encoding)
                               : static_cast<std::size_t>(length);
  // The string may also contain U+FFFD itself.
  if (!std::string_view(static_cast<const char*>(text), size).starts_with(decoded.GetAsString(encoding)))
    kErrors.invalidText.Throw({EncodingTraits::GetEncodingName(encoding)});
  return decoded;
}

kovra_wstring ReadText(TextForm form, const void* text, SQLINTEGER length, bool inBytes,
                       EncodingType ansiEncoding) {
  if (text && length < 0 && length != SQL_NTS) kErrors.invalidLength.Throw();
  return form == TextForm::Wide ? ODBCStringConverter::ConvertSQLWCHARCharsToWString(text, length, inBytes)
                                : ReadAnsiText(text, length, ansiEncoding);
}

}  // namespace

kovra_wstring TextIn::Read(EncodingType ansiEncoding) const {
  if (m_text && m_length < m_minLength && m_length != SQL_NTS) kErrors.invalidLength.Throw();
  return ReadText(m_form, m_text, m_length, /*inBytes=*/false, ansiEncoding);
}

kovra_wstring ValueIn::GetText() const {
  return ReadText(m_form, m_value, m_length, /*inBytes=*/true, m_ansiEncoding);
}

AttributeData ValueIn::GetData(AttributeData::Type type) const {
  switch (type) {
    case AttributeData::Type::Pointer:
      return AttributeData(m_value);
    case AttributeData::Type::WString:
      return AttributeData(GetText());
    case AttributeData::Type::Int32:
      return AttributeData(GetNumber<std::int32_t>());
    case AttributeData::Type::UInt32:
      return AttributeData(GetNumber<std::uint32_t>());
    case AttributeData::Type::Int16:
      return AttributeData(GetNumber<std::int16_t>());
    case AttributeData::Type::UInt16:
      return AttributeData(GetNumber<std::uint16_t>());
    case AttributeData::Type::IntNative:
      return AttributeData(GetNumber<std::int64_t>());
    case AttributeData::Type::UIntNative:
      return AttributeData(GetNumber<std::uint64_t>());
  }
  kErrors.attributeTypeUnsupported.Throw();
}

bool TextOut::Write(const kovra_wstring& text) const {
  if (m_deferred) {
    m_deferred->text = text;
    return true;
  }
  if (m_buffer && m_capacity < 0) kErrors.invalidLength.Throw();

  const EncodingType encoding =
      m_form == TextForm::Wide ? kovra_wstring::GetDriverManagerEncoding() : m_ansiEncoding;
  const std::size_t unit = EncodingTraits::GetCodeUnitSize(encoding);
  const std::size_t countedUnit = m_countsBytes ? 1 : unit;
  const std::size_t capacity = m_buffer ? static_cast<std::size_t>(m_capacity) * countedUnit : 0;
  const auto length = ODBCStringConverter::ConvertWStringToBuffer(text, m_buffer, capacity, encoding);
  WriteLength(length.full / countedUnit);
  return !m_buffer || (capacity >= unit && !length.IsTruncated());
}

void TextOut::Write(const kovra_wstring& text, DiagManager& diagnostics) const {
  if (!Write(text)) diagnostics.PostTruncation({DIAG_01004});
}

void TextOut::WriteDeferred(const Deferred& deferred, DiagManager& diagnostics) const {
  if (deferred.text) Write(*deferred.text, diagnostics);
  if (deferred.length) WriteLength(*deferred.length);
}

void TextOut::WriteLength(std::size_t length) const {
  if (m_deferred) {
    m_deferred->length = length;
    return;
  }
  if (!m_length) return;
  if (m_isLengthShort) {
    *static_cast<SQLSMALLINT*>(m_length) = static_cast<SQLSMALLINT>(std::min<std::size_t>(length, SHRT_MAX));
  } else {
    *static_cast<SQLINTEGER*>(m_length) = static_cast<SQLINTEGER>(std::min<std::size_t>(length, INT_MAX));
  }
}

void ValueOut::WriteData(const AttributeData& value, DiagManager& diagnostics) const {
  switch (value.GetType()) {
    case AttributeData::Type::Pointer:
      return WriteNumber(value.GetPointerValue());
    case AttributeData::Type::WString:
      return Write(value.GetWStringValue(), diagnostics);
    case AttributeData::Type::Int32:
      return WriteNumber(value.GetInt32Value());
    case AttributeData::Type::UInt32:
      return WriteNumber(value.GetUInt32Value());
    case AttributeData::Type::Int16:
      return WriteNumber(value.GetInt16Value());
    case AttributeData::Type::UInt16:
      return WriteNumber(value.GetUInt16Value());
    case AttributeData::Type::IntNative:
      return WriteNumber(value.GetIntNativeValue());
    case AttributeData::Type::UIntNative:
      return WriteNumber(value.GetUIntNativeValue());
  }
}

}  // namespace Kovra::ODBC
