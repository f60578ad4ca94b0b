#pragma once

#include "DrillClient/Server/Batches.h"
#include "DrillClient/Server/Vectors.h"

namespace Drill {

/// Returns whether a column holds maps, lists, or values of several types.
bool IsNested(const FieldMetadata& column);

/// Returns the values of a nested column as JSON, in the format of Drill's CONVERT_TO(column, 'JSON').
/// Subtracts the length of the JSON from `maxSize`, which is its limit.
///
/// Throws a DamagedMessage if the vectors are inconsistent, and a DrillClientError if they hold a type that
/// the library can't read or exceed the limits that protect the application's memory.
ValueVector ConvertToJson(const VectorDefinition& column, std::span<char> bytes, std::size_t rows,
                          NestedValues format, std::size_t& maxSize);
/// Changes the description of a nested column to that of its JSON text.
void DescribeAsJson(FieldMetadata& column);

}  // namespace Drill
