#pragma once

#include <algorithm>
#include <functional>
#include <iterator>

#include "DSI/Core/DSIProperties.h"
#include "ODBC/ODBCTypes.h"
#include "Support/AttributeData.h"

namespace Kovra::ODBC {

// Describes one attribute of an environment or a connection.
struct AttributeInfo {
  enum class Access { ReadWrite, ReadOnly, WriteOnly };
  static constexpr std::int32_t kStored = 0;  // marks an attribute that the ODBC layer stores itself

  template <class T>
  constexpr AttributeInfo(SQLINTEGER attribute, const char* macroName, DSI::Property<T> dataSourceProperty,
                          Access accessMode = Access::ReadWrite)
      : id(attribute),
        name(macroName),
        type(AttributeData::kTypeOf<T>),
        property(dataSourceProperty),
        access(accessMode) {}
  constexpr AttributeInfo(SQLINTEGER attribute, const char* macroName, AttributeData::Type valueType,
                          Access accessMode = Access::ReadWrite)
      : id(attribute), name(macroName), type(valueType), access(accessMode) {}

  SQLINTEGER id;
  const char* name;
  AttributeData::Type type;
  std::int32_t property = kStored;  // the property of the data source's environment or connection
  Access access;
};

// A read-only attribute that reports the SQLWCHAR encoding that the driver assumes: 1 for UTF-16, 2 for UTF-8
// and 3 for UTF-32.
inline constexpr SQLINTEGER kAttrDriverUnicodeType = 1065;
inline constexpr SQLINTEGER kAttrApplicationKey = 203;
inline constexpr SQLINTEGER kAttrPrivateDriverLocation = 204;

namespace AttributeTables {

using enum AttributeData::Type;
using enum AttributeInfo::Access;

inline constexpr AttributeInfo kEnvironment[] = {
    {SQL_ATTR_ODBC_VERSION, "SQL_ATTR_ODBC_VERSION", DSI::DSI_ENV_ODBC_VERSION},
    {SQL_ATTR_CONNECTION_POOLING, "SQL_ATTR_CONNECTION_POOLING", UInt32},
    {SQL_ATTR_CP_MATCH, "SQL_ATTR_CP_MATCH", UInt32},
    {kAttrApplicationKey, "SQL_ATTR_APPLICATION_KEY", DSI::DSI_ENV_APPLICATION_KEY},
    {kAttrPrivateDriverLocation, "SQL_ATTR_PRIVATE_DRIVER_LOCATION", DSI::DSI_ENV_PRIVATE_DRIVER_LOCATION},
    {kAttrDriverUnicodeType, "SQL_ATTR_DRIVER_UNICODE_TYPE", UInt32, ReadOnly},
    {SQL_ATTR_OUTPUT_NTS, "SQL_ATTR_OUTPUT_NTS", DSI::DSI_ENV_OUTPUT_NTS},
};

inline constexpr AttributeInfo kConnection[] = {
    {SQL_ATTR_ASYNC_ENABLE, "SQL_ATTR_ASYNC_ENABLE", UIntNative},
    {SQL_ATTR_ACCESS_MODE, "SQL_ATTR_ACCESS_MODE", DSI::DSI_CONN_ACCESS_MODE},
    {SQL_ATTR_AUTOCOMMIT, "SQL_ATTR_AUTOCOMMIT", DSI::DSI_CONN_AUTOCOMMIT},
    {SQL_ATTR_LOGIN_TIMEOUT, "SQL_ATTR_LOGIN_TIMEOUT", DSI::DSI_CONN_LOGIN_TIMEOUT},
    {SQL_ATTR_TRANSLATE_LIB, "SQL_ATTR_TRANSLATE_LIB", DSI::DSI_CONN_TRANSLATE_LIB},
    {SQL_ATTR_TRANSLATE_OPTION, "SQL_ATTR_TRANSLATE_OPTION", DSI::DSI_CONN_TRANSLATE_OPTION},
    {SQL_ATTR_TXN_ISOLATION, "SQL_ATTR_TXN_ISOLATION", DSI::DSI_CONN_TXN_ISOLATION},
    {SQL_ATTR_CURRENT_CATALOG, "SQL_ATTR_CURRENT_CATALOG", DSI::DSI_CONN_CURRENT_CATALOG},
    {SQL_ATTR_QUIET_MODE, "SQL_ATTR_QUIET_MODE", DSI::DSI_CONN_QUIET_MODE},
    {SQL_ATTR_PACKET_SIZE, "SQL_ATTR_PACKET_SIZE", DSI::DSI_CONN_PACKET_SIZE},
    {SQL_ATTR_CONNECTION_TIMEOUT, "SQL_ATTR_CONNECTION_TIMEOUT", DSI::DSI_CONN_CONNECTION_TIMEOUT},
    {SQL_ATTR_ANSI_APP, "SQL_ATTR_ANSI_APP", DSI::DSI_CONN_ANSI_APP, WriteOnly},
    {SQL_ATTR_RESET_CONNECTION, "SQL_ATTR_RESET_CONNECTION", UInt32, WriteOnly},
    {SQL_ATTR_ASYNC_DBC_FUNCTIONS_ENABLE, "SQL_ATTR_ASYNC_DBC_FUNCTIONS_ENABLE", UInt32},
    {SQL_ATTR_CONNECTION_DEAD, "SQL_ATTR_CONNECTION_DEAD", DSI::DSI_CONN_CONNECTION_DEAD, ReadOnly},
    {SQL_ATTR_AUTO_IPD, "SQL_ATTR_AUTO_IPD", DSI::DSI_CONN_AUTO_IPD, ReadOnly},
    {SQL_ATTR_METADATA_ID, "SQL_ATTR_METADATA_ID", UInt32},
};

static_assert(std::ranges::is_sorted(kEnvironment, std::less{}, &AttributeInfo::id));
static_assert(std::ranges::is_sorted(kConnection, std::less{}, &AttributeInfo::id));

}  // namespace AttributeTables

// Returns the attribute's row in `table`, or null if there is none. The table must be sorted by id.
template <class Info, std::size_t kSize>
constexpr const Info* FindAttribute(const Info (&table)[kSize], SQLINTEGER id) {
  const auto entry = std::ranges::lower_bound(table, id, std::less{}, &Info::id);
  return entry != std::end(table) && entry->id == id ? entry : nullptr;
}

}  // namespace Kovra::ODBC
