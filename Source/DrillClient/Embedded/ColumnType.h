#pragma once

#include <string>
#include <string_view>

#include "DrillClient/VectorBuilder.h"

struct sqlite3_value;

namespace Drill {

/// The parsed type of a column in a SQLite table, such as "DECIMAL TEXT(38,10)".
struct DeclaredType {
  const MinorTypeInfo* info = nullptr;  ///< null if the type must be inferred from the values
  std::int32_t precision = 0;           ///< digits or characters; 0 means no limit
  std::int32_t scale = 0;
};

DeclaredType ParseDeclaredType(std::string_view declaration);

/// Appends a value that isn't NULL to a column. Returns false if the column's type can't hold the value.
bool AppendValue(VectorBuilder& vector, const FieldMetadata& field, sqlite3_value* value, int storageClass);

}  // namespace Drill
