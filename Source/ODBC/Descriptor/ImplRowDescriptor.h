#pragma once

#include <memory>

#include "DSI/Results/DSIResultSetColumns.h"
#include "ODBC/Descriptor/Descriptor.h"
#include "ODBC/Descriptor/ExpectedTypes.h"

namespace Kovra::ODBC {

// A statement's implementation row descriptor (IRD): it describes the columns of the current result or of the
// prepared query. Any thread may call it.
class ImplRowDescriptor final : public Descriptor {
 public:
  explicit ImplRowDescriptor(std::shared_ptr<Connection> connection);

  // Sets the columns, which are null for a query that returns none.
  void SetColumns(std::shared_ptr<const DSI::DSIResultSetColumns> columns);
  // Records that the statement has no query. Reading a record or SQL_DESC_COUNT then throws HY007.
  void ClearColumns();
  ExpectedTypes& GetExpectedTypes() { return m_expectedTypes; }

  // Returns the number of columns for SQLNumResultCols, which is 0 if there are none.
  SQLSMALLINT GetColumnCount() const;
  // Returns a field of a column. Throws 07009 for an invalid column number and HY091 for an unknown field.
  AttributeData GetColumnField(SQLUSMALLINT column, SQLSMALLINT field) const;
  // Returns the column size for SQLDescribeCol. Throws 07009 for an invalid column number.
  std::uint64_t GetDescribedSize(SQLUSMALLINT column) const;
  // Returns a field for SQLColAttribute. Unlike GetColumnField, it returns the precision as the length of an
  // approximate number, and the display size as the octet length of an exact number.
  AttributeData GetColumnAttribute(SQLUSMALLINT column, SQLUSMALLINT field) const;

 private:
  SQLSMALLINT GetCount() const override;
  void SetCount(SQLSMALLINT count) override;
  AttributeData GetRecordField(SQLSMALLINT record, SQLSMALLINT field) const override;
  void SetRecordField(SQLSMALLINT record, SQLSMALLINT field, const AttributeData& value) override;

  SQLSMALLINT CountColumns() const;
  std::uint16_t GetTypeClasses(SQLUSMALLINT column) const;
  void CheckPopulated() const;

  std::shared_ptr<const DSI::DSIResultSetColumns> m_columns;
  bool m_isPopulated = false;
  mutable ExpectedTypes m_expectedTypes;
};

}  // namespace Kovra::ODBC
