#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>

#include "ODBC/Arguments.h"

namespace Kovra::ODBC {

class Connection;

// Implements SQLGetConnectAttr and SQLSetConnectAttr. Most attributes are properties of the data source's
// connection. A statement attribute can be set here too; it then applies to all existing and future
// statements of the connection. The Connection owns this object, and any thread may call it.
class ConnectionAttributes {
 public:
  explicit ConnectionAttributes(Connection& connection) : m_connection(connection) {}

  AttributeData GetAttribute(SQLINTEGER attribute) const;
  // Sets an attribute. If this throws, the connection and its statements keep the old value.
  void SetAttribute(SQLINTEGER attribute, const ValueIn& value);

  // Returns the value that is stored here for an attribute, or nullopt if there is none. New statements
  // inherit these values.
  std::optional<AttributeData> GetODBCAttribute(SQLINTEGER attribute) const;
  // Sets the SQL_ATTR_QUERY_TIMEOUT that statements inherit unless the application sets one. Zero means no
  // timeout.
  void SetDefaultQueryTimeout(std::uint32_t seconds) { m_defaultQueryTimeout = seconds; }

 private:
  void CheckSupport(SQLINTEGER attribute, const ValueIn& value) const;
  void SetProperty(std::int32_t property, AttributeData value);
  void SetForStatements(SQLINTEGER attribute, AttributeData data);
  void ResetConnection(const AttributeData& value);

  Connection& m_connection;
  mutable std::mutex m_lock;
  std::atomic<std::uint64_t> m_defaultQueryTimeout = 0;
  std::map<SQLINTEGER, AttributeData> m_values;  // set by the application; guarded by m_lock
};

}  // namespace Kovra::ODBC
