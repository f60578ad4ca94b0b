/*
 * Derives a column's size from its type and columnLength; m_type must be set.
 */
#include "DSI/DSIColumn.h"

#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::DSI {

std::size_t DSIColumn::GetColumnSize() const { return m_type->GetColumnSize(m_metadata.columnLength); }

}  // namespace Kovra::DSI
