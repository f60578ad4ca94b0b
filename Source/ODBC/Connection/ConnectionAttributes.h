#pragma once

#include <optional>

#include "ODBC/Attributes/Attributes.h"

namespace Kovra::ODBC {

class Connection;

// What SQLSetConnectAttr and SQLGetConnectAttr work on. Most attributes are properties of the data source's
// connection. Attributes of statements may be set here too: the statements that exist follow, and new ones
// begin with them.
class ConnectionAttributes : public Attributes {
 public:
  explicit ConnectionAttributes(Connection& connection) : m_connection(connection) {}

  AttributeData GetAttribute(SQLINTEGER attribute) const override;
  // When it throws, everything is as before, in the statements too.
  void SetAttribute(SQLINTEGER attribute, const ValueIn& value) override;

  // What a new statement begins with, if the application set that attribute on the connection.
  std::optional<AttributeData> GetODBCAttribute(SQLINTEGER attribute) const;

 private:
  void CheckSupport(SQLINTEGER attribute, const ValueIn& value) const;
  void SetProperty(std::int32_t property, AttributeData value);
  void ApplyToStatements(SQLINTEGER attribute, std::uint64_t value);
  void ResetConnection(const AttributeData& value);

  Connection& m_connection;
};

}  // namespace Kovra::ODBC
