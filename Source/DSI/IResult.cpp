/*
 * Gives results a default statement type, one empty tag shared by all of them, and a bulk fetch
 * that throws.
 */
#include "DSI/IResult.h"

#include "DSI/DSIException.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DSI {

const TaggedName& IResult::GetStatementTypeTag() const {
  static Support::NeverDestroyed<TaggedName> unknown;
  return *unknown;
}

std::uint64_t IResult::BulkFetch(std::uint64_t, std::span<IBulkColumn* const>) {
  KOVRA_THROW(DSIException(u"FuncNotSupported"));
}

}  // namespace Kovra::DSI
