#include "DSI/Client/Metadata/FilteredMetadataResult.h"

#include <algorithm>

#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::DSI {

FilteredMetadataResult::FilteredMetadataResult(std::unique_ptr<DSIMetadataSource> source,
                                               std::vector<MetadataColumn> columns, MetadataFilters filters,
                                               bool filtersRows)
    : m_source(std::move(source)) {
  if (filtersRows) {
    m_source->SetFilters(filters);
    for (auto& filter : filters) {
      auto type = Support::SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(filter->GetSqlType());
      auto value = Support::SqlDataFactory().CreateNewSqlData(*type);
      m_filters.push_back({std::move(filter), std::move(type), std::move(value)});
    }
  }
  m_source->AddCustomColumns(columns);
  auto list = std::make_shared<DSIResultSetColumns>();
  for (auto& [tag, isAlwaysNull, column] : columns) {
    m_columnSources.push_back({tag, isAlwaysNull});
    list->AddColumn(std::move(column));
  }
  m_columns = std::move(list);
}

std::optional<std::uint64_t> FilteredMetadataResult::GetRowCount() const {
  return m_filters.empty() ? m_source->GetRowCount() : std::nullopt;
}

bool FilteredMetadataResult::Move() {
  while (m_source->Move()) {
    if (PassesFilters()) return true;
  }
  return false;
}

bool FilteredMetadataResult::PassesFilters() {
  return std::ranges::all_of(m_filters, [this](const ActiveFilter& active) {
    active.value->SetNull(false);
    m_source->GetMetadata(active.filter->GetTag(), *active.value);
    return active.filter->Filter(*active.value);
  });
}

void FilteredMetadataResult::RetrieveData(std::uint16_t column, Support::SqlData& target) {
  const ColumnSource& source = m_columnSources[column];
  if (source.isAlwaysNull) return target.SetNull(true);
  m_source->GetMetadata(source.tag, target);
}

}  // namespace Kovra::DSI
