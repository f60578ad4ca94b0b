/*
 * Looks up columns by zero-based index: with three columns, 2 is the last valid index and 3
 * throws.
 */
#include "DSI/DSIResultSetColumns.h"

#include "DSI/DSIException.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DSI {

const DSIColumn& DSIResultSetColumns::GetColumn(std::uint16_t index) const {
  if (index < m_columns.size()) return m_columns[index];
  KOVRA_THROW(DSIException(u"InvalidColumnNum", {std::to_string(index)}));
}

}  // namespace Kovra::DSI
