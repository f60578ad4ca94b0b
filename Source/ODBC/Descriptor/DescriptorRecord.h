#pragma once

#include "ODBC/ODBCTypes.h"
#include "Support/TypedDataWrapper/TypeMetadata.h"

namespace Kovra::ODBC {

// The base class of writable descriptor records. It keeps SQL_DESC_CONCISE_TYPE consistent with SQL_DESC_TYPE
// and SQL_DESC_DATETIME_INTERVAL_CODE, for both C types and SQL types. The lock of the descriptor that stores
// a record guards it.
class DescriptorRecord {
 public:
  virtual ~DescriptorRecord() = default;

 protected:
  DescriptorRecord() = default;
  DescriptorRecord(const DescriptorRecord&) = default;
  DescriptorRecord& operator=(const DescriptorRecord&) = default;

  SQLSMALLINT GetType() const { return m_type; }
  SQLSMALLINT GetCode() const { return m_code; }

  // SetType and SetConciseType throw HY021 for an invalid type and leave the record unchanged. SetCode
  // accepts any code, because the application may set the matching type afterward.
  void SetType(SQLSMALLINT type);
  void SetConciseType(SQLSMALLINT type);
  void SetCode(SQLSMALLINT code);

  // Performs ODBC's consistency check. Throws HY021 if the code doesn't match the type, and HY104 for an
  // invalid precision or scale.
  void CheckConsistency(const Support::TypeMetadata& type) const;

 private:
  virtual bool IsConciseType(SQLSMALLINT type) const = 0;
  virtual void ApplyConciseType(SQLSMALLINT type) = 0;

  SQLSMALLINT m_type = SQL_C_DEFAULT;  // SQL_DESC_TYPE, the verbose type
  SQLSMALLINT m_code = 0;              // SQL_DESC_DATETIME_INTERVAL_CODE
};

}  // namespace Kovra::ODBC
