#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>

#include "ODBC/Arguments.h"

namespace Kovra::ODBC {

class Connection;

// What SQLSetConnectAttr and SQLGetConnectAttr work on. Most attributes are properties of the data source's
// connection. Attributes of statements may be set here too: the statements that exist follow, and new ones
// begin with them. Any thread may use it.
class ConnectionAttributes {
 public:
  explicit ConnectionAttributes(Connection& connection) : m_connection(connection) {}

  AttributeData GetAttribute(SQLINTEGER attribute) const;
  // When it throws, everything is as before, in the statements too.
  void SetAttribute(SQLINTEGER attribute, const ValueIn& value);

  // What a new statement begins with, if the application set that attribute on the connection.
  std::optional<AttributeData> GetODBCAttribute(SQLINTEGER attribute) const;
  // The same for SQL_ATTR_QUERY_TIMEOUT if the application didn't set it; 0 is none.
  void SetFirstQueryTimeout(std::uint32_t seconds) { m_firstQueryTimeout = seconds; }

 private:
  void CheckSupport(SQLINTEGER attribute, const ValueIn& value) const;
  void SetProperty(std::int32_t property, AttributeData value);
  void SetForStatements(SQLINTEGER attribute, AttributeData data);
  void ResetConnection(const AttributeData& value);

  Connection& m_connection;
  mutable std::mutex m_lock;
  std::atomic<std::uint64_t> m_firstQueryTimeout = 0;
  std::map<SQLINTEGER, AttributeData> m_values;  // that the application has set here; guarded by m_lock
};

}  // namespace Kovra::ODBC
