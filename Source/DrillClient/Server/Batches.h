#pragma once

#include <memory>

#include "DrillClient/Server/Messages.h"

namespace Drill {

/// Decodes the record batch in a QueryData message. Values that need no conversion stay in the message's
/// memory, which the batch keeps alive and partly overwrites. Columns of unsupported types are NULL.
///
/// Throws a protozero::exception if the message is malformed, and a DrillClientError if a decimal can't be
/// represented.
std::unique_ptr<RecordBatch> ReadBatch(const Message& message);

}  // namespace Drill
