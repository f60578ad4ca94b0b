#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "DSI/Client/DSISimpleResultSet.h"
#include "DSI/Execution/CatalogFunction.h"
#include "Support/TypedDataWrapper/SqlData.h"

// Adapts catalog results for OLE DB clients. CreateMetadataColumns already gives the columns OLE DB's names
// and order; these classes convert the values that OLE DB represents differently.
namespace Kovra::DSI {

// Owns a catalog result and converts its values to OLE DB's representation as they are read.
class OleDbResult final : public DSISimpleResultSet {
 public:
  // Returns whether the result of the function has values that need converting.
  static bool NeedsConversion(CatalogFunction function);

  OleDbResult(std::unique_ptr<IResult> result, CatalogFunction function);

  std::shared_ptr<const DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  std::optional<std::uint64_t> GetRowCount() const override { return m_result->GetRowCount(); }
  bool Move() override { return m_result->Move(); }
  void RetrieveData(std::uint16_t column, Support::SqlData& target) override;
  void SetDataNeeded(std::uint16_t column, bool needed) override;
  void CloseCursor() override { m_result->CloseCursor(); }

  // Returns the unconverted value of the current row. The next call for the same column overwrites it.
  const Support::SqlData& ReadSource(std::uint16_t column);

 private:
  const std::unique_ptr<IResult> m_result;
  const CatalogFunction m_function;
  std::shared_ptr<const DSIResultSetColumns> m_columns;
  std::map<std::uint16_t, std::unique_ptr<Support::SqlData>> m_sources;
};

// The result of TypeInfo, sorted by OLE DB type number. Several SQL types may map to the same number; at most
// one of them is marked as the best match.
class OleDbTypesResult final : public DSISimpleResultSet {
 public:
  // Reads all rows of `types`. If `dataType` or `isBestMatch` is given, it keeps only the rows with that
  // value.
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
    int preference;  // the row with the highest nonzero preference is the best match
    bool isBestMatch;
    std::vector<std::unique_ptr<Support::SqlData>> cells;
  };

  std::shared_ptr<const DSIResultSetColumns> m_columns;
  std::vector<Row> m_rows;
  std::size_t m_next = 0;  // the index of the row after the current one
};

}  // namespace Kovra::DSI
