#pragma once

#include <memory>

#include "DrillClient/Server/Messages.h"

namespace Drill {

/// The rows in a message of data. The batch keeps the message's memory, where its values stay as far as they
/// already are as DrillClient.h wants them.
///
/// Columns of types that this library can't read are NULL. Throws a DamagedMessage or a DrillClientError.
std::unique_ptr<RecordBatch> ReadBatch(const Message& message);

}  // namespace Drill
