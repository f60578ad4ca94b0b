#pragma once

#include "ODBC/ODBCTypes.h"
#include "Support/TypedDataWrapper/TypeMetadata.h"

namespace Kovra::ODBC {

// How a record of a descriptor says its type, whether that is a C type or a SQL type: the concise type, and
// the verbose type with a code that follow from it and can also be set one by one.
class DescriptorRecord {
 public:
  virtual ~DescriptorRecord() = default;

 protected:
  DescriptorRecord() = default;
  DescriptorRecord(const DescriptorRecord&) = default;
  DescriptorRecord& operator=(const DescriptorRecord&) = default;

  SQLSMALLINT GetType() const { return m_type; }
  SQLSMALLINT GetCode() const { return m_code; }

  // These throw HY021 for what is no type, and then change nothing.
  void SetType(SQLSMALLINT type);
  void SetConciseType(SQLSMALLINT type);
  void SetCode(SQLSMALLINT code);

  // Whether all that was set belongs together; HY021 or HY104 if not.
  void CheckConsistency(const Support::TypeMetadata& type) const;

 private:
  virtual bool IsConciseType(SQLSMALLINT type) const = 0;
  virtual void ApplyConciseType(SQLSMALLINT type) = 0;

  SQLSMALLINT m_type = SQL_C_DEFAULT;  // SQL_DATETIME and SQL_INTERVAL stand for all of their kind
  SQLSMALLINT m_code = 0;              // which of these it is
};

}  // namespace Kovra::ODBC
