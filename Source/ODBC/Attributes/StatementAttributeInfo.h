#pragma once

#include <limits>

#include "ODBC/Attributes/AttributeInfo.h"

namespace Kovra::ODBC {

// Describes one statement attribute.
struct StatementAttributeInfo {
  // Where the attribute's value is kept.
  enum class Location {
    Stored,    // in StatementAttributes
    Property,  // in a property of the data source's statement
    Handle,    // the value is the handle of one of the statement's descriptors
    // The next four locations are header fields of a descriptor. Each enumerator equals the statement
    // attribute that returns the handle of that descriptor.
    AppRowDesc = SQL_ATTR_APP_ROW_DESC,
    AppParamDesc = SQL_ATTR_APP_PARAM_DESC,
    ImpRowDesc = SQL_ATTR_IMP_ROW_DESC,
    ImpParamDesc = SQL_ATTR_IMP_PARAM_DESC,
  };

  SQLINTEGER id;
  const char* name;
  AttributeData::Type type;
  Location location;
  std::int32_t field = 0;  // the number of the property or of the descriptor field
  AttributeInfo::Access access = AttributeInfo::Access::ReadWrite;

  // For a Stored attribute: its default, and the range of values that can be set. The default may lie outside
  // that range.
  std::uint64_t initialValue = 0;
  std::uint64_t lowestValue = 0;
  std::uint64_t highestValue = 0;

  bool IsSupportedValue(std::uint64_t value) const {
    return location != Location::Stored || (value >= lowestValue && value <= highestValue);
  }
  // Returns true if the attribute can be set on a connection, whose statements then inherit it.
  bool IsInherited() const {
    return (location == Location::Stored || location == Location::Property) &&
           access == AttributeInfo::Access::ReadWrite;
  }
};

namespace AttributeTables {

using enum StatementAttributeInfo::Location;

inline constexpr std::uint64_t kAnyNumber = std::numeric_limits<std::uint64_t>::max();

// Sorted by id. The columns are: id, name, type, location, field, access, and the initial, lowest and highest
// value.
inline constexpr StatementAttributeInfo kStatement[] = {
    {SQL_ATTR_CURSOR_SENSITIVITY, "SQL_ATTR_CURSOR_SENSITIVITY", UIntNative, Stored, 0, ReadWrite,
     SQL_UNSPECIFIED, SQL_INSENSITIVE, SQL_INSENSITIVE},
    {SQL_ATTR_CURSOR_SCROLLABLE, "SQL_ATTR_CURSOR_SCROLLABLE", UIntNative, Stored},
    {SQL_ATTR_QUERY_TIMEOUT, "SQL_ATTR_QUERY_TIMEOUT", UIntNative, Property, DSI::DSI_STMT_QUERY_TIMEOUT},
    {SQL_ATTR_MAX_ROWS, "SQL_ATTR_MAX_ROWS", UIntNative, Property, DSI::DSI_STMT_MAX_ROWS},
    {SQL_ATTR_NOSCAN, "SQL_ATTR_NOSCAN", UIntNative, Property, DSI::DSI_STMT_NOSCAN},
    {SQL_ATTR_MAX_LENGTH, "SQL_ATTR_MAX_LENGTH", UIntNative, Property, DSI::DSI_STMT_MAX_LENGTH},
    {SQL_ATTR_ASYNC_ENABLE, "SQL_ATTR_ASYNC_ENABLE", UIntNative, Stored, 0, ReadWrite, SQL_ASYNC_ENABLE_OFF,
     SQL_ASYNC_ENABLE_OFF, SQL_ASYNC_ENABLE_ON},
    {SQL_ATTR_ROW_BIND_TYPE, "SQL_ATTR_ROW_BIND_TYPE", UIntNative, AppRowDesc, SQL_DESC_BIND_TYPE},
    {SQL_ATTR_CURSOR_TYPE, "SQL_ATTR_CURSOR_TYPE", UIntNative, Stored},
    {SQL_ATTR_CONCURRENCY, "SQL_ATTR_CONCURRENCY", UIntNative, Stored, 0, ReadWrite, SQL_CONCUR_READ_ONLY,
     SQL_CONCUR_READ_ONLY, SQL_CONCUR_READ_ONLY},
    {SQL_ROWSET_SIZE, "SQL_ROWSET_SIZE", UIntNative, Stored, 0, ReadWrite, 1, 0, kAnyNumber},
    {SQL_ATTR_RETRIEVE_DATA, "SQL_ATTR_RETRIEVE_DATA", UIntNative, Property, DSI::DSI_STMT_RETRIEVE_DATA},
    {SQL_ATTR_USE_BOOKMARKS, "SQL_ATTR_USE_BOOKMARKS", UIntNative, Stored},
    {SQL_ATTR_ROW_NUMBER, "SQL_ATTR_ROW_NUMBER", UIntNative, Stored, 0, ReadOnly},
    {SQL_ATTR_ENABLE_AUTO_IPD, "SQL_ATTR_ENABLE_AUTO_IPD", UIntNative, Stored, 0, ReadWrite, SQL_FALSE,
     SQL_FALSE, SQL_TRUE},
    {SQL_ATTR_PARAM_BIND_OFFSET_PTR, "SQL_ATTR_PARAM_BIND_OFFSET_PTR", Pointer, AppParamDesc,
     SQL_DESC_BIND_OFFSET_PTR},
    {SQL_ATTR_PARAM_BIND_TYPE, "SQL_ATTR_PARAM_BIND_TYPE", UIntNative, AppParamDesc, SQL_DESC_BIND_TYPE},
    {SQL_ATTR_PARAM_OPERATION_PTR, "SQL_ATTR_PARAM_OPERATION_PTR", Pointer, AppParamDesc,
     SQL_DESC_ARRAY_STATUS_PTR},
    {SQL_ATTR_PARAM_STATUS_PTR, "SQL_ATTR_PARAM_STATUS_PTR", Pointer, ImpParamDesc,
     SQL_DESC_ARRAY_STATUS_PTR},
    {SQL_ATTR_PARAMS_PROCESSED_PTR, "SQL_ATTR_PARAMS_PROCESSED_PTR", Pointer, ImpParamDesc,
     SQL_DESC_ROWS_PROCESSED_PTR},
    {SQL_ATTR_PARAMSET_SIZE, "SQL_ATTR_PARAMSET_SIZE", UIntNative, AppParamDesc, SQL_DESC_ARRAY_SIZE},
    {SQL_ATTR_ROW_BIND_OFFSET_PTR, "SQL_ATTR_ROW_BIND_OFFSET_PTR", Pointer, AppRowDesc,
     SQL_DESC_BIND_OFFSET_PTR},
    {SQL_ATTR_ROW_OPERATION_PTR, "SQL_ATTR_ROW_OPERATION_PTR", Pointer, AppRowDesc,
     SQL_DESC_ARRAY_STATUS_PTR},
    {SQL_ATTR_ROW_STATUS_PTR, "SQL_ATTR_ROW_STATUS_PTR", Pointer, ImpRowDesc, SQL_DESC_ARRAY_STATUS_PTR},
    {SQL_ATTR_ROWS_FETCHED_PTR, "SQL_ATTR_ROWS_FETCHED_PTR", Pointer, ImpRowDesc,
     SQL_DESC_ROWS_PROCESSED_PTR},
    {SQL_ATTR_ROW_ARRAY_SIZE, "SQL_ATTR_ROW_ARRAY_SIZE", UIntNative, AppRowDesc, SQL_DESC_ARRAY_SIZE},
    {SQL_ATTR_APP_ROW_DESC, "SQL_ATTR_APP_ROW_DESC", Pointer, Handle},
    {SQL_ATTR_APP_PARAM_DESC, "SQL_ATTR_APP_PARAM_DESC", Pointer, Handle},
    {SQL_ATTR_IMP_ROW_DESC, "SQL_ATTR_IMP_ROW_DESC", Pointer, Handle, 0, ReadOnly},
    {SQL_ATTR_IMP_PARAM_DESC, "SQL_ATTR_IMP_PARAM_DESC", Pointer, Handle, 0, ReadOnly},
    {SQL_ATTR_METADATA_ID, "SQL_ATTR_METADATA_ID", UIntNative, Stored, 0, ReadWrite, SQL_FALSE, SQL_FALSE,
     SQL_TRUE},
};
static_assert(std::ranges::is_sorted(kStatement, std::less{}, &StatementAttributeInfo::id));

}  // namespace AttributeTables

}  // namespace Kovra::ODBC
