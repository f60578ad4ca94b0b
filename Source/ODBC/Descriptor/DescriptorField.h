#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <iterator>
#include <limits>

#include "ODBC/ODBCTypes.h"
#include "Support/AttributeData.h"

namespace Kovra::ODBC {

// Driver-defined descriptor fields.
inline constexpr SQLSMALLINT kDescDataSourceType = 16385;  // the data source's code for a column's type
inline constexpr SQLSMALLINT kDescEncoding = 16386;        // an EncodingType
inline constexpr SQLSMALLINT kDescTypeNullable = 16387;    // the nullability of the column's type

// Describes one descriptor field: its type, and the access that each kind of descriptor gives applications.
struct DescriptorField {
  enum Access : std::uint8_t { None = 0, Read = 1, Write = 2, ReadWrite = 3 };

  SQLSMALLINT id;
  const char* name;
  AttributeData::Type type;
  bool isHeader;
  Access app;        // in an ARD or an APD
  Access implParam;  // in an IPD
  Access implRow;    // in an IRD
};

namespace DescriptorFields {

using enum AttributeData::Type;
using enum DescriptorField::Access;
inline constexpr bool kHeader = true, kRecord = false;

inline constexpr DescriptorField kFields[] = {
    {SQL_DESC_CONCISE_TYPE, "SQL_DESC_CONCISE_TYPE", Int16, kRecord, ReadWrite, ReadWrite, Read},
    {SQL_COLUMN_LENGTH, "SQL_COLUMN_LENGTH", IntNative, kRecord, None, None, Read},
    {SQL_COLUMN_PRECISION, "SQL_COLUMN_PRECISION", Int32, kRecord, None, None, Read},
    {SQL_COLUMN_SCALE, "SQL_COLUMN_SCALE", Int16, kRecord, None, None, Read},
    {SQL_DESC_DISPLAY_SIZE, "SQL_DESC_DISPLAY_SIZE", IntNative, kRecord, None, None, Read},
    {SQL_DESC_UNSIGNED, "SQL_DESC_UNSIGNED", Int16, kRecord, None, Read, Read},
    {SQL_DESC_FIXED_PREC_SCALE, "SQL_DESC_FIXED_PREC_SCALE", Int16, kRecord, None, Read, Read},
    {SQL_DESC_UPDATABLE, "SQL_DESC_UPDATABLE", Int16, kRecord, None, None, Read},
    {SQL_DESC_AUTO_UNIQUE_VALUE, "SQL_DESC_AUTO_UNIQUE_VALUE", Int32, kRecord, None, None, Read},
    {SQL_DESC_CASE_SENSITIVE, "SQL_DESC_CASE_SENSITIVE", Int32, kRecord, None, Read, Read},
    {SQL_DESC_SEARCHABLE, "SQL_DESC_SEARCHABLE", Int16, kRecord, None, None, Read},
    {SQL_DESC_TYPE_NAME, "SQL_DESC_TYPE_NAME", WString, kRecord, None, Read, Read},
    {SQL_DESC_TABLE_NAME, "SQL_DESC_TABLE_NAME", WString, kRecord, None, None, Read},
    {SQL_DESC_SCHEMA_NAME, "SQL_DESC_SCHEMA_NAME", WString, kRecord, None, None, Read},
    {SQL_DESC_CATALOG_NAME, "SQL_DESC_CATALOG_NAME", WString, kRecord, None, None, Read},
    {SQL_DESC_LABEL, "SQL_DESC_LABEL", WString, kRecord, None, None, Read},
    {SQL_DESC_ARRAY_SIZE, "SQL_DESC_ARRAY_SIZE", UIntNative, kHeader, ReadWrite, None, None},
    {SQL_DESC_ARRAY_STATUS_PTR, "SQL_DESC_ARRAY_STATUS_PTR", Pointer, kHeader, ReadWrite, ReadWrite,
     ReadWrite},
    {SQL_DESC_BASE_COLUMN_NAME, "SQL_DESC_BASE_COLUMN_NAME", WString, kRecord, None, None, Read},
    {SQL_DESC_BASE_TABLE_NAME, "SQL_DESC_BASE_TABLE_NAME", WString, kRecord, None, None, Read},
    {SQL_DESC_BIND_OFFSET_PTR, "SQL_DESC_BIND_OFFSET_PTR", Pointer, kHeader, ReadWrite, None, None},
    {SQL_DESC_BIND_TYPE, "SQL_DESC_BIND_TYPE", UIntNative, kHeader, ReadWrite, None, None},
    {SQL_DESC_DATETIME_INTERVAL_PRECISION, "SQL_DESC_DATETIME_INTERVAL_PRECISION", Int32, kRecord, ReadWrite,
     ReadWrite, Read},
    {SQL_DESC_LITERAL_PREFIX, "SQL_DESC_LITERAL_PREFIX", WString, kRecord, None, None, Read},
    {SQL_DESC_LITERAL_SUFFIX, "SQL_DESC_LITERAL_SUFFIX", WString, kRecord, None, None, Read},
    {SQL_DESC_LOCAL_TYPE_NAME, "SQL_DESC_LOCAL_TYPE_NAME", WString, kRecord, None, Read, Read},
    {SQL_DESC_MAXIMUM_SCALE, "SQL_DESC_MAXIMUM_SCALE", Int16, kRecord, None, None, None},
    {SQL_DESC_MINIMUM_SCALE, "SQL_DESC_MINIMUM_SCALE", Int16, kRecord, None, None, None},
    {SQL_DESC_NUM_PREC_RADIX, "SQL_DESC_NUM_PREC_RADIX", Int32, kRecord, Read, Read, Read},
    {SQL_DESC_PARAMETER_TYPE, "SQL_DESC_PARAMETER_TYPE", Int16, kRecord, None, ReadWrite, None},
    {SQL_DESC_ROWS_PROCESSED_PTR, "SQL_DESC_ROWS_PROCESSED_PTR", Pointer, kHeader, None, ReadWrite,
     ReadWrite},
    {SQL_DESC_ROWVER, "SQL_DESC_ROWVER", Int16, kRecord, None, None, None},
    {SQL_DESC_COUNT, "SQL_DESC_COUNT", Int16, kHeader, ReadWrite, ReadWrite, Read},
    {SQL_DESC_TYPE, "SQL_DESC_TYPE", Int16, kRecord, ReadWrite, ReadWrite, Read},
    {SQL_DESC_LENGTH, "SQL_DESC_LENGTH", UIntNative, kRecord, ReadWrite, ReadWrite, Read},
    {SQL_DESC_OCTET_LENGTH_PTR, "SQL_DESC_OCTET_LENGTH_PTR", Pointer, kRecord, ReadWrite, None, None},
    {SQL_DESC_PRECISION, "SQL_DESC_PRECISION", Int16, kRecord, ReadWrite, ReadWrite, Read},
    {SQL_DESC_SCALE, "SQL_DESC_SCALE", Int16, kRecord, ReadWrite, ReadWrite, Read},
    {SQL_DESC_DATETIME_INTERVAL_CODE, "SQL_DESC_DATETIME_INTERVAL_CODE", Int16, kRecord, ReadWrite, ReadWrite,
     Read},
    {SQL_DESC_NULLABLE, "SQL_DESC_NULLABLE", Int16, kRecord, None, Read, Read},
    {SQL_DESC_INDICATOR_PTR, "SQL_DESC_INDICATOR_PTR", Pointer, kRecord, ReadWrite, None, None},
    {SQL_DESC_DATA_PTR, "SQL_DESC_DATA_PTR", Pointer, kRecord, ReadWrite, Write, None},
    {SQL_DESC_NAME, "SQL_DESC_NAME", WString, kRecord, None, ReadWrite, Read},
    {SQL_DESC_UNNAMED, "SQL_DESC_UNNAMED", Int16, kRecord, None, ReadWrite, Read},
    {SQL_DESC_OCTET_LENGTH, "SQL_DESC_OCTET_LENGTH", IntNative, kRecord, ReadWrite, ReadWrite, Read},
    {SQL_DESC_ALLOC_TYPE, "SQL_DESC_ALLOC_TYPE", Int16, kHeader, Read, Read, Read},
    {kDescDataSourceType, "SQL_DESC_DATA_SOURCE_TYPE", Int16, kRecord, None, None, Read},
    {kDescEncoding, nullptr, Int32, kRecord, ReadWrite, Read, Read},
    {kDescTypeNullable, nullptr, Int16, kRecord, None, Read, Read},
};
static_assert(std::ranges::is_sorted(kFields, {}, &DescriptorField::id));

// Stands for every field that isn't in the table. The data source may define such fields for its types and
// columns; such a field has the type of its current value, not the type in this row.
inline constexpr DescriptorField kCustom{0, nullptr, WString, kRecord, ReadWrite, ReadWrite, Read};

// Returns the field's row in kFields, or null if it has none.
constexpr const DescriptorField* Find(SQLSMALLINT id) {
  const auto* field = std::ranges::lower_bound(kFields, id, {}, &DescriptorField::id);
  return field != std::end(kFields) && field->id == id ? field : nullptr;
}

}  // namespace DescriptorFields

// Returns `size` as a field value of type `To`, limited to the maximum of that type.
template <class To>
AttributeData Clamp(std::size_t size) {
  return AttributeData(static_cast<To>(std::min<std::size_t>(size, std::numeric_limits<To>::max())));
}

// These functions check whether a SQL_DESC_DATETIME_INTERVAL_CODE is valid for SQL_DATETIME or SQL_INTERVAL.
constexpr bool IsDatetimeCode(SQLSMALLINT code) {
  return code >= SQL_CODE_DATE && code <= SQL_CODE_TIMESTAMP;
}
constexpr bool IsIntervalCode(SQLSMALLINT code) {
  return code >= SQL_CODE_YEAR && code <= SQL_CODE_MINUTE_TO_SECOND;
}

// These functions return the concise type for a SQL_DESC_DATETIME_INTERVAL_CODE. An invalid code throws
// HY021.
SQLSMALLINT DatetimeCodeToConciseType(SQLSMALLINT code);
SQLSMALLINT IntervalCodeToConciseType(SQLSMALLINT code);

}  // namespace Kovra::ODBC
