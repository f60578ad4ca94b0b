#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "DSI/Client/DSISimpleResultSet.h"
#include "DSI/Execution/CatalogFunction.h"
#include "Support/TypedDataWrapper/SqlData.h"

// The form that catalog results take for an OLE DB layer. Their columns have OLE DB's names and order
// already; what remains are values that OLE DB counts or names in another way.
namespace Kovra::DSI {

// Shows a catalog result with such values converted.
class OleDbResult final : public DSISimpleResultSet {
 public:
  static bool IsFor(CatalogFunction function);  // others need no conversion

  OleDbResult(std::unique_ptr<IResult> result, CatalogFunction function);

  std::shared_ptr<const DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  std::optional<std::uint64_t> GetRowCount() const override { return m_result->GetRowCount(); }
  bool Move() override { return m_result->Move(); }
  void RetrieveData(std::uint16_t column, Support::SqlData& target) override;
  void SetDataNeeded(std::uint16_t column, bool needed) override;
  void CloseCursor() override { m_result->CloseCursor(); }

  // The value as it was, in a holder that the next call for the same column reuses.
  const Support::SqlData& ReadSource(std::uint16_t column);

 private:
  const std::unique_ptr<IResult> m_result;
  const CatalogFunction m_function;
  std::shared_ptr<const DSIResultSetColumns> m_columns;
  std::map<std::uint16_t, std::unique_ptr<Support::SqlData>> m_sources;
};

// The data types, ordered by OLE DB's numbers for them. Several types may have the same number; one of them
// is its best match.
class OleDbTypesResult final : public DSISimpleResultSet {
 public:
  // Keeps only the types of that number, and only the best matches or the others, where these are given.
  OleDbTypesResult(std::unique_ptr<IResult> types, std::optional<std::uint16_t> dataType,
                   std::optional<bool> isBestMatch);

  std::shared_ptr<const DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  std::optional<std::uint64_t> GetRowCount() const override { return m_rows.size(); }
  bool Move() override { return m_next < m_rows.size() && ++m_next; }
  void RetrieveData(std::uint16_t column, Support::SqlData& target) override;
  void CloseCursor() override { m_next = 0; }

 private:
  struct Row {
    std::uint16_t dataType;
    int preference;  // to be the best match; 0 never is
    bool isBestMatch;
    std::vector<std::unique_ptr<Support::SqlData>> cells;
  };

  std::shared_ptr<const DSIResultSetColumns> m_columns;
  std::vector<Row> m_rows;
  std::size_t m_next = 0;  // the row after the current one
};

}  // namespace Kovra::DSI
