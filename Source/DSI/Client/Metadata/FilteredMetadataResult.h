#pragma once

#include <memory>
#include <vector>

#include "DSI/Client/DSISimpleResultSet.h"
#include "DSI/Client/Metadata/DSIMetadataSource.h"

namespace Kovra::DSI {

// The result set of a catalog function. It owns a metadata source and presents its rows in the standard
// columns, followed by the source's custom columns.
class FilteredMetadataResult final : public DSISimpleResultSet {
 public:
  // If `filtersRows` is true, the result skips rows that fail a filter. Otherwise the source must have
  // filtered them.
  FilteredMetadataResult(std::unique_ptr<DSIMetadataSource> source, std::vector<MetadataColumn> columns,
                         MetadataFilters filters, bool filtersRows);

  std::shared_ptr<const DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  std::optional<std::uint64_t> GetRowCount() const override;
  bool Move() override;
  void RetrieveData(std::uint16_t column, Support::SqlData& target) override;
  void CloseCursor() override { m_source->CloseCursor(); }

 private:
  struct ColumnSource {
    MetadataColumnTag tag;
    bool isAlwaysNull;
  };
  // A filter, with a buffer for the value that it examines.
  struct ActiveFilter {
    std::shared_ptr<const DSIMetadataFilter> filter;
    std::unique_ptr<Support::SqlTypeMetadata> type;
    std::unique_ptr<Support::SqlData> value;
  };
  bool PassesFilters();

  const std::unique_ptr<DSIMetadataSource> m_source;
  std::shared_ptr<const DSIResultSetColumns> m_columns;
  std::vector<ColumnSource> m_columnSources;  // one for each column
  std::vector<ActiveFilter> m_filters;
};

}  // namespace Kovra::DSI
