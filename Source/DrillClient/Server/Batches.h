#pragma once

#include <memory>

#include "DrillClient/Server/Messages.h"

namespace Drill {

/// How the values of maps, lists and unions are returned.
enum class NestedValues {
  Null,
  Json,
  JsonFromOldServer,  ///< like Json, for a server before 1.18, which encodes the types in a union differently
};

/// Decodes the record batch in a QueryData message. Values that need no conversion stay in the message's
/// memory, which the batch keeps alive and partly overwrites. Columns of unsupported types are NULL.
///
/// Throws a protozero::exception if the message is malformed, and a DrillClientError if a value can't be
/// represented.
std::unique_ptr<RecordBatch> ReadBatch(const Message& message, NestedValues nestedValues);

}  // namespace Drill
