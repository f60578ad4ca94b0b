#pragma once

#include <algorithm>
#include <functional>
#include <iterator>

#include "DSI/DSIProperties.h"
#include "ODBC/ODBCTypes.h"
#include "Support/AttributeData.h"

namespace Kovra::ODBC {

// What there is to know of an attribute of an environment or a connection.
struct AttributeInfo {
  enum class Access { ReadWrite, ReadOnly, WriteOnly };
  static constexpr std::int32_t kStored = 0;  // not a property: the ODBC layer keeps the value itself

  SQLINTEGER id;
  const char* name;
  AttributeData::Type type;
  std::int32_t property;  // of the data source's object
  Access access = Access::ReadWrite;
};

// The driver manager's wide encoding as this driver understood it: 1 for UTF-16, 2 for UTF-8, 3 for UTF-32.
inline constexpr SQLINTEGER kAttrDriverUnicodeType = 1065;
inline constexpr SQLINTEGER kAttrApplicationKey = 203;
inline constexpr SQLINTEGER kAttrPrivateDriverLocation = 204;

namespace AttributeTables {

using enum AttributeData::Type;
using enum AttributeInfo::Access;

inline constexpr AttributeInfo kEnvironment[] = {
    {SQL_ATTR_ODBC_VERSION, "SQL_ATTR_ODBC_VERSION", Int32, DSI::DSI_ENV_ODBC_VERSION},
    {SQL_ATTR_CONNECTION_POOLING, "SQL_ATTR_CONNECTION_POOLING", UInt32, AttributeInfo::kStored},
    {SQL_ATTR_CP_MATCH, "SQL_ATTR_CP_MATCH", UInt32, AttributeInfo::kStored},
    {kAttrApplicationKey, "SQL_ATTR_APPLICATION_KEY", WString, DSI::DSI_ENV_APPLICATION_KEY},
    {kAttrPrivateDriverLocation, "SQL_ATTR_PRIVATE_DRIVER_LOCATION", WString,
     DSI::DSI_ENV_PRIVATE_DRIVER_LOCATION},
    {kAttrDriverUnicodeType, "SQL_ATTR_DRIVER_UNICODE_TYPE", UInt32, AttributeInfo::kStored, ReadOnly},
    {SQL_ATTR_OUTPUT_NTS, "SQL_ATTR_OUTPUT_NTS", Int32, DSI::DSI_ENV_OUTPUT_NTS},
};

inline constexpr AttributeInfo kConnection[] = {
    {SQL_ATTR_ASYNC_ENABLE, "SQL_ATTR_ASYNC_ENABLE", UIntNative, AttributeInfo::kStored},
    {SQL_ATTR_ACCESS_MODE, "SQL_ATTR_ACCESS_MODE", UInt32, DSI::DSI_CONN_ACCESS_MODE},
    {SQL_ATTR_AUTOCOMMIT, "SQL_ATTR_AUTOCOMMIT", UInt32, DSI::DSI_CONN_AUTOCOMMIT},
    {SQL_ATTR_LOGIN_TIMEOUT, "SQL_ATTR_LOGIN_TIMEOUT", UInt32, DSI::DSI_CONN_LOGIN_TIMEOUT},
    {SQL_ATTR_TRANSLATE_LIB, "SQL_ATTR_TRANSLATE_LIB", WString, DSI::DSI_CONN_TRANSLATE_LIB},
    {SQL_ATTR_TRANSLATE_OPTION, "SQL_ATTR_TRANSLATE_OPTION", UInt32, DSI::DSI_CONN_TRANSLATE_OPTION},
    {SQL_ATTR_TXN_ISOLATION, "SQL_ATTR_TXN_ISOLATION", UInt32, DSI::DSI_CONN_TXN_ISOLATION},
    {SQL_ATTR_CURRENT_CATALOG, "SQL_ATTR_CURRENT_CATALOG", WString, DSI::DSI_CONN_CURRENT_CATALOG},
    {SQL_ATTR_QUIET_MODE, "SQL_ATTR_QUIET_MODE", UIntNative, DSI::DSI_CONN_QUIET_MODE},
    {SQL_ATTR_PACKET_SIZE, "SQL_ATTR_PACKET_SIZE", UInt32, DSI::DSI_CONN_PACKET_SIZE},
    {SQL_ATTR_CONNECTION_TIMEOUT, "SQL_ATTR_CONNECTION_TIMEOUT", UInt32, DSI::DSI_CONN_CONNECTION_TIMEOUT},
    {SQL_ATTR_ANSI_APP, "SQL_ATTR_ANSI_APP", Int32, DSI::DSI_CONN_ANSI_APP, WriteOnly},
    {SQL_ATTR_RESET_CONNECTION, "SQL_ATTR_RESET_CONNECTION", UInt32, AttributeInfo::kStored, WriteOnly},
    {SQL_ATTR_ASYNC_DBC_FUNCTIONS_ENABLE, "SQL_ATTR_ASYNC_DBC_FUNCTIONS_ENABLE", UInt32,
     AttributeInfo::kStored},
    {SQL_ATTR_CONNECTION_DEAD, "SQL_ATTR_CONNECTION_DEAD", UInt32, DSI::DSI_CONN_CONNECTION_DEAD, ReadOnly},
    {SQL_ATTR_AUTO_IPD, "SQL_ATTR_AUTO_IPD", UInt32, DSI::DSI_CONN_AUTO_IPD, ReadOnly},
    {SQL_ATTR_METADATA_ID, "SQL_ATTR_METADATA_ID", UInt32, AttributeInfo::kStored},
};

static_assert(std::ranges::is_sorted(kEnvironment, std::less{}, &AttributeInfo::id));
static_assert(std::ranges::is_sorted(kConnection, std::less{}, &AttributeInfo::id));

}  // namespace AttributeTables

// Null when the table doesn't have the attribute.
template <class Info, std::size_t kSize>
constexpr const Info* FindAttribute(const Info (&table)[kSize], SQLINTEGER id) {
  const auto entry = std::ranges::lower_bound(table, id, std::less{}, &Info::id);
  return entry != std::end(table) && entry->id == id ? entry : nullptr;
}

}  // namespace Kovra::ODBC
