/*
 * Finds result columns by index or name and logs them. The lookup by name first gets an index and
 * then goes through the lookup by index.
 */
#include "DSI/Results/DSIResultSetColumns.h"

#include <algorithm>

#include "DSI/Core/DSIException.h"
#include "Support/ILogger.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DSI {

const DSIColumn& DSIResultSetColumns::GetColumn(std::uint16_t index) const {
  if (index < m_columns.size()) return m_columns[index];
  KOVRA_THROW(DSIException(u"InvalidColumnNum", {std::to_string(index)}));
}

std::uint16_t DSIResultSetColumns::GetColumnIndex(const Support::kovra_wstring& name) const {
  const auto column = std::ranges::find(
      m_columns, name, [](const DSIColumn& column) { return column.GetColumnMetadata().name; });
  // The distance from the start is the index: a match on the third column gives 2.
  if (column != m_columns.end()) return static_cast<std::uint16_t>(column - m_columns.begin());
  KOVRA_THROW(DSIException(u"InvalidColumnName", {name}));
}

void DSIResultSetColumns::LogColumns(Support::ILogger* log) const {
  if (log) log->LogFunctionEntrance("Kovra::DSI", "DSIResultSetColumns", "LogColumns");
  // The loop also runs for a null logger, since LogColumn then returns at once.
  for (const DSIColumn& column : m_columns) column.LogColumn(log);
}

}  // namespace Kovra::DSI
