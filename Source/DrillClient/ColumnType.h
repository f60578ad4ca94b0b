#pragma once

#include <string>
#include <string_view>

#include "DrillClient/VectorBuilder.h"

struct sqlite3_value;

namespace Drill {

enum class TypeClass { Text, Binary, Number, DateTime, Interval, Boolean };

/// What a SQL type name says of its values.
struct TypeFacts {
  std::string_view name;
  MinorType minorType;
  TypeClass typeClass;
  std::int32_t columnSize;  ///< digits, characters or bytes of the longest value, unless a column says more
};

const TypeFacts& FactsOf(MinorType type);

/// The type of a column as its table declares it, "DECIMAL TEXT(38,10)" for one.
struct DeclaredType {
  const TypeFacts* facts = nullptr;  ///< null when only the values can tell
  std::int32_t precision = 0;        ///< digits or characters; 0 when it doesn't limit them
  std::int32_t scale = 0;
};

DeclaredType ParseDeclaredType(std::string_view declaration);

/// Adds a value that isn't NULL to a column. False when the column's type can't hold it.
bool AppendValue(VectorBuilder& vector, const FieldMetadata& field, sqlite3_value* value, int storageClass);

}  // namespace Drill
