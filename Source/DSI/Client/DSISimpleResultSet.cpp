#include "DSI/Client/DSISimpleResultSet.h"

namespace Kovra::DSI {

void DSISimpleResultSet::SetDataNeeded(std::uint16_t column, bool needed) {
  const auto columns = GetSelectColumns();
  columns->GetColumn(column);  // throws if there is no such column
  m_isDataNeeded.resize(columns->GetColumnCount());
  m_isDataNeeded[column] = needed;
}

}  // namespace Kovra::DSI
