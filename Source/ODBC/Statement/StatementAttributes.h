#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>

#include "ODBC/Arguments.h"
#include "ODBC/Attributes/StatementAttributeInfo.h"

namespace Kovra::ODBC {

class Descriptor;
class Statement;

// Implements SQLGetStmtAttr and SQLSetStmtAttr. An attribute is stored here, in a property of the data
// source's statement, or in a descriptor; StatementAttributeInfo.h lists the location of each. The Statement
// owns this object, and callers hold the statement lock. Only ReplaceAttribute is called without it, so that
// setting an attribute on the connection does not wait for a running query.
class StatementAttributes {
 public:
  // Starts with the statement attributes that the application has set on the connection.
  explicit StatementAttributes(Statement& statement);

  AttributeData GetAttribute(SQLINTEGER attribute) const;
  void SetAttribute(SQLINTEGER attribute, const ValueIn& value);

  // Sets an inherited attribute that the connection has already validated, and returns the old value.
  std::uint64_t ReplaceAttribute(SQLINTEGER attribute, std::uint64_t value);

  // Restores the previous value of each attribute for which the data source substituted a value (01S02).
  // Called when the cursor is closed.
  void RevertToSavedSettings();

 private:
  Descriptor& GetDescriptor(SQLINTEGER attribute) const;
  void SetDescriptor(SQLINTEGER attribute, SQLHANDLE handle);
  void SetProperty(std::int32_t property, AttributeData value);
  // Returns false if the old value was kept with a warning (01S02). Throws for any other unsupported value.
  bool SetStored(const StatementAttributeInfo& info, std::uint64_t value);
  void Store(const StatementAttributeInfo& info, std::uint64_t value);
  bool IsAutoIpdSupported() const;

  Statement& m_statement;
  // The values of the attributes that are stored here, in the order of AttributeTables::kStatement.
  std::array<std::atomic<std::uint64_t>, std::size(AttributeTables::kStatement)> m_values;
  std::mutex m_savedPropertiesLock;
  // The values that RevertToSavedSettings restores. Guarded by m_savedPropertiesLock.
  std::map<std::int32_t, AttributeData> m_savedProperties;
};

}  // namespace Kovra::ODBC
