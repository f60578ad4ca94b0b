/*
 * Runs one SQL value through the standard converter into a freshly allocated buffer and renders
 * the outcome as a short string. Column prepares the value and its metadata from the options;
 * Fetch does the same for the C type, converts, posts the result to a StateListener and lets Show
 * decode the buffer. Show and its helpers print raw struct fields rather than formatted values, so
 * that a test sees exactly what an application would find in memory.
 */
#include "Fetch.h"

#include <gtest/gtest.h>

#include <vector>

#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/SqlCData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::Support {
namespace {

// Copies the bytes out, which avoids alignment and aliasing problems. The buffer must hold at
// least sizeof(T) bytes.
template <class T>
T Read(const std::vector<std::byte>& buffer) {
  T value;
  std::memcpy(static_cast<void*>(&value), buffer.data(), sizeof(value));
  return value;
}

// The length comes from snprintf, which counts the untruncated output, so the text must stay below
// 200 characters.
std::string Print(const char* format, auto... values) {
  char text[200];
  return {text, static_cast<std::size_t>(std::snprintf(text, sizeof(text), format, values...))};
}

__extension__ typedef unsigned __int128 UInt128;

// Prints the unscaled integer followed by precision and scale: -123 stored with scale 2 appears as
// "-12300 (5,2)". The do-while loop makes zero print as "0". Copying the bytes straight into an
// integer relies on a little-endian host, as the struct stores its low byte first.
std::string ShowNumeric(const SQL_NUMERIC_STRUCT& value) {
  UInt128 magnitude;
  std::memcpy(&magnitude, value.val, sizeof(magnitude));
  std::string digits;
  do digits.insert(digits.begin(), static_cast<char>('0' + static_cast<int>(magnitude % 10)));
  while (magnitude /= 10);
  return Print("%s%s (%d,%d)", value.sign == 0 ? "-" : "", digits.c_str(), value.precision, value.scale);
}

// The sign is held apart from the fields, so minus twelve hours prints as "-0d 12h 0m 0s 0".
std::string ShowInterval(const SQL_INTERVAL_STRUCT& value) {
  const char* sign = value.interval_sign == SQL_TRUE ? "-" : "";
  const auto& [year, month] = value.intval.year_month;
  const auto& [day, hour, minute, second, fraction] = value.intval.day_second;
  if (value.interval_type == SQL_IS_YEAR || value.interval_type == SQL_IS_MONTH ||
      value.interval_type == SQL_IS_YEAR_TO_MONTH)
    return Print("%s%uY %uM", sign, year, month);
  return Print("%s%ud %uh %um %us %u", sign, day, hour, minute, second, fraction);
}

std::string Show(std::int16_t cType, const std::vector<std::byte>& buffer, std::size_t fullLength,
                 const SqlCTypeMetadata& metadata) {
  switch (cType) {
    case SQL_C_CHAR:
    case SQL_C_WCHAR: {
      // Not even a terminator fits into such a buffer, so its content must not be read as a
      // string.
      if (metadata.GetOctetLength() < EncodingTraits::GetCodeUnitSize(metadata.GetEncoding()))
        return Print("none (%zu)", fullLength);
      const kovra_wstring text =
          WideStringConverter::ConvertToWString(buffer.data(), kNullTerminated, metadata.GetEncoding());
      // Truncation is detected by measuring the text that arrived: "ab" with a reported length of
      // 3 becomes "ab (3)".
      const std::size_t size = WideStringConverter::GetEncodedLength(text.GetView(), metadata.GetEncoding());
      return text.GetAsUtf8() + (size == fullLength ? "" : Print(" (%zu)", fullLength));
    }
    case SQL_C_BINARY: {
      std::string text;
      // The reported length covers the whole value and can exceed the buffer, so the loop stops at
      // the smaller of the two.
      for (std::size_t i = 0; i < std::min(fullLength, metadata.GetOctetLength()); ++i)
        text += Print("%02X", static_cast<unsigned>(buffer[i]));
      return text + (fullLength <= metadata.GetOctetLength() ? "" : Print(" (%zu)", fullLength));
    }
    case SQL_C_BIT:
    case SQL_C_UTINYINT:
      return std::to_string(Read<std::uint8_t>(buffer));
    case SQL_C_STINYINT:
      return std::to_string(Read<std::int8_t>(buffer));
    case SQL_C_SSHORT:
      return std::to_string(Read<std::int16_t>(buffer));
    case SQL_C_USHORT:
      return std::to_string(Read<std::uint16_t>(buffer));
    case SQL_C_SLONG:
      return std::to_string(Read<std::int32_t>(buffer));
    case SQL_C_ULONG:
      return std::to_string(Read<std::uint32_t>(buffer));
    case SQL_C_SBIGINT:
      return std::to_string(Read<std::int64_t>(buffer));
    case SQL_C_UBIGINT:
      return std::to_string(Read<std::uint64_t>(buffer));
    case SQL_C_FLOAT:
      // Nine digits, and 17 for a double, are enough to tell any two distinct values apart.
      return Print("%.9g", static_cast<double>(Read<float>(buffer)));
    case SQL_C_DOUBLE:
      return Print("%.17g", Read<double>(buffer));
    case SQL_C_NUMERIC:
      return ShowNumeric(Read<SQL_NUMERIC_STRUCT>(buffer));
    case SQL_C_TYPE_DATE: {
      const auto [year, month, day] = Read<SQL_DATE_STRUCT>(buffer);
      return Print("%d-%u-%u", year, month, day);
    }
    case SQL_C_TYPE_TIME: {
      const auto [hour, minute, second] = Read<SQL_TIME_STRUCT>(buffer);
      return Print("%u:%u:%u", hour, minute, second);
    }
    case SQL_C_TYPE_TIMESTAMP: {
      const auto [year, month, day, hour, minute, second, fraction] = Read<SQL_TIMESTAMP_STRUCT>(buffer);
      return Print("%d-%u-%u %u:%u:%u %u", year, month, day, hour, minute, second, fraction);
    }
    case SQL_C_GUID: {
      const auto guid = Read<SQLGUID>(buffer);
      return Print("%08X %04X %04X %02X..%02X", guid.Data1, guid.Data2, guid.Data3, guid.Data4[0],
                   guid.Data4[7]);
    }
    // Covers the interval types, and SQL_C_DEFAULT when the column is an interval.
    default:
      return ShowInterval(Read<SQL_INTERVAL_STRUCT>(buffer));
  }
}

}  // namespace

// The class declares m_metadata before m_value, so the metadata exists by the time the value is
// created from it.
Column::Column(std::int16_t sqlType, const FetchOptions& options)
    : m_metadata(SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(sqlType, options.isUnsigned, true)),
      m_value(SqlDataFactory().CreateNewSqlData(*m_metadata)) {
  m_metadata->SetEncoding(options.encoding);
  // Zero is a real setting; only a negative number keeps the type's default.
  if (options.columnPrecision >= 0)
    m_metadata->SetPrecision(static_cast<std::int16_t>(options.columnPrecision));
  if (options.columnLeadingPrecision >= 0)
    m_metadata->SetLengthOrIntervalPrecision(static_cast<std::size_t>(options.columnLeadingPrecision));
}

// All properties must be set on the metadata before the buffer is sized and the converter is
// chosen, because both steps read them.
std::string Fetch(const SqlData& value, std::int16_t cType, const FetchOptions& options) {
  const SqlCTypeMetadataFactory cTypes;
  SqlCData target(cTypes, cType);
  SqlCTypeMetadata& metadata = target.GetMetadata();
  if (cType == SQL_C_WCHAR) metadata.SetEncoding(options.wide);
  metadata.SetOctetLength(static_cast<std::size_t>(options.capacity));
  if (options.precision >= 0) metadata.SetPrecision(static_cast<std::int16_t>(options.precision));
  if (options.scale >= 0) metadata.SetScale(static_cast<std::int16_t>(options.scale));
  if (options.leadingPrecision >= 0) metadata.SetLength(static_cast<std::size_t>(options.leadingPrecision));

  // At least four bytes are allocated so that a capacity of 0 still gives a valid pointer. The
  // converter learns the true capacity from the metadata.
  std::vector<std::byte> buffer(std::max<std::size_t>(metadata.GetBufferLength(), 4));
  target.SetDataPointer(buffer.data());
  const auto converter = SqlConverterFactory().CreateNewSqlToCConverter(value.GetMetadata(), metadata);
  StateListener listener;
  const ConversionResult* result = converter->Convert(value, target);
  // A null result means success without diagnostics. Errors are posted rather than thrown, so they
  // come back as a SQLSTATE.
  const bool isError = result != nullptr && result->PostToDiagnostics(listener, 1, 1, false);
  if (target.IsNull()) return "NULL";

  // After an error the buffer content is not meaningful, and only the state is returned.
  std::string shown = isError ? "" : Show(cType, buffer, target.GetConvertedLength(), metadata);
  if (!shown.empty() && result != nullptr) shown += " ";
  return shown + listener.state;
}

}  // namespace Kovra::Support
