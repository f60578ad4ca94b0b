#include "DSI/IResult.h"

#include "Support/Tools/NeverDestroyed.h"

namespace Kovra::DSI {

const TaggedName& IResult::GetStatementTypeTag() const {
  static Support::NeverDestroyed<TaggedName> unknown;
  return *unknown;
}

}  // namespace Kovra::DSI
