#pragma once

#include <memory>

#include "DSI/Results/DSIResultSetColumns.h"
#include "ODBC/Descriptor/Descriptor.h"
#include "ODBC/Descriptor/ExpectedTypes.h"

namespace Kovra::ODBC {

// A statement's implementation row descriptor: the columns of its current result, or of the query that it has
// prepared.
class ImplRowDescriptor final : public Descriptor {
 public:
  explicit ImplRowDescriptor(std::shared_ptr<Connection> connection);

  // Null for a query that gives no columns, which is not the same as no query.
  void SetColumns(std::shared_ptr<const DSI::DSIResultSetColumns> columns);
  void ClearColumns();
  ExpectedTypes& GetExpectedTypes() { return m_expectedTypes; }

  // For SQLNumResultCols: 0 without columns.
  SQLSMALLINT GetColumnCount() const;
  // For SQLDescribeCol. Throws 07009 for a column that isn't there and HY091 for a field that columns don't
  // have, as the next ones do.
  AttributeData GetColumnField(SQLUSMALLINT column, SQLSMALLINT field) const;
  std::uint64_t GetDescribedSize(SQLUSMALLINT column) const;
  // For SQLColAttribute, which means something else by some fields.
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
