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

// What SQLSetStmtAttr and SQLGetStmtAttr work on. Some attributes are properties of the data source's
// statement, some are fields of the statement's descriptors. Used under the statement's lock, but for
// ReplaceAttribute, so that setting it for all statements of a connection waits for no query.
class StatementAttributes {
 public:
  // Begins with what the application has set on the connection.
  explicit StatementAttributes(Statement& statement);

  AttributeData GetAttribute(SQLINTEGER attribute) const;
  void SetAttribute(SQLINTEGER attribute, const ValueIn& value);

  // Sets an attribute that statements inherit, after the connection has tested it, and returns what it was.
  std::uint64_t ReplaceAttribute(SQLINTEGER attribute, std::uint64_t value);

  // Where the data source chose another value than the application: goes back to the one before.
  void RevertToSavedSettings();

 private:
  Descriptor& GetDescriptor(SQLINTEGER attribute) const;
  void SetDescriptor(SQLINTEGER attribute, SQLHANDLE handle);
  void SetProperty(std::int32_t property, AttributeData value);
  // False if it kept the value that it had.
  bool SetStored(const StatementAttributeInfo& info, std::uint64_t value);
  void Store(const StatementAttributeInfo& info, std::uint64_t value);
  bool IsAutoIpdSupported() const;

  Statement& m_statement;
  std::array<std::atomic<std::uint64_t>, std::size(AttributeTables::kStatement)> m_values;  // kept here
  std::mutex m_savedPropertiesLock;
  std::map<std::int32_t, AttributeData> m_savedProperties;
};

}  // namespace Kovra::ODBC
