#pragma once

#include <memory>
#include <vector>

#include "DSI/Client/DSISimpleResultSet.h"
#include "DSI/Client/Metadata/DSIMetadataSource.h"

namespace Kovra::DSI {

// The result of a catalog function: a metadata source's rows in the standard columns, followed by the
// source's own.
class FilteredMetadataResult final : public DSISimpleResultSet {
 public:
  // With `filtersRows` only rows that pass all filters are shown. Else the source has seen to that.
  FilteredMetadataResult(std::unique_ptr<DSIMetadataSource> source, std::vector<MetadataColumn> columns,
                         MetadataFilters filters, bool filtersRows);

  std::shared_ptr<const DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  std::optional<std::uint64_t> GetRowCount() const override;
  bool Move() override;
  void RetrieveData(std::uint16_t column, Support::SqlData& target) override;
  void CloseCursor() override { m_source->CloseCursor(); }

 private:
  struct Cell {
    MetadataColumnTag tag;
    bool isAlwaysNull;
  };
  // A filter, and room for the value that it looks at.
  struct Test {
    std::shared_ptr<const DSIMetadataFilter> filter;
    std::unique_ptr<Support::SqlTypeMetadata> type;
    std::unique_ptr<Support::SqlData> value;
  };
  bool PassesFilters();

  const std::unique_ptr<DSIMetadataSource> m_source;
  std::shared_ptr<const DSIResultSetColumns> m_columns;
  std::vector<Cell> m_cells;  // one a column
  std::vector<Test> m_tests;
};

}  // namespace Kovra::DSI
