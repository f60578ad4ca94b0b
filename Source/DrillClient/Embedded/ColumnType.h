#pragma once

#include <string>
#include <string_view>

#include "DrillClient/VectorBuilder.h"

struct sqlite3_value;

namespace Drill {

/// The type of a column as its table declares it, "DECIMAL TEXT(38,10)" for one.
struct DeclaredType {
  const MinorTypeInfo* info = nullptr;  ///< null when only the values can tell
  std::int32_t precision = 0;           ///< digits or characters; 0 when it doesn't limit them
  std::int32_t scale = 0;
};

DeclaredType ParseDeclaredType(std::string_view declaration);

/// Adds a value that isn't NULL to a column. False when the column's type can't hold it.
bool AppendValue(VectorBuilder& vector, const FieldMetadata& field, sqlite3_value* value, int storageClass);

}  // namespace Drill
