/*
 * Holds the default behaviour of a result: an unknown statement type, a forward-only cursor, and
 * errors for bulk fetching and marking cells.
 */
#include "DSI/Results/IResult.h"

#include <sqlext.h>

#include "DSI/Core/DSIException.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DSI {

const TaggedName& IResult::GetStatementTypeTag() const {
  // One static instance serves all results, so the returned reference stays valid after a result
  // is destroyed.
  static Support::NeverDestroyed<TaggedName> unknown;
  return *unknown;
}

std::uint64_t IResult::BulkFetch(std::uint64_t, std::span<IBulkColumn* const>) {
  KOVRA_THROW(DSIException(u"FuncNotSupported"));
}

void IResult::SetCursorType(std::int32_t type) {
  if (type != SQL_CURSOR_FORWARD_ONLY)
    KOVRA_THROW(DSIException(u"CursorTypeNotSupported", {std::to_string(type)}));
}

void IResult::MarkCell(std::uint16_t) { KOVRA_THROW(DSIException(u"CellmarkingNotSupported")); }

}  // namespace Kovra::DSI
