#pragma once

#include <cstdint>
#include <span>

#include "DSI/Client/Metadata/MetadataColumns.h"

namespace Kovra::DSI {

// Describes how one argument of a catalog function restricts the result.
struct MetadataArgument {
  enum class Use {
    Ordinary,
    Pattern,
    PatternInOdbc3,  // an ordinary argument in ODBC 2
    ValueList,
    SmallInteger,
    TypeCode,    // a SQL type code; SQL_ALL_TYPES selects every type
    Restriction  // passed to the data source only; no filter is created
  };

  std::uint8_t position;  // the index in CatalogCall::arguments
  MetadataColumnTag tag;  // the column that it restricts
  Use use;
};

// Returns the arguments of the function that restrict its result.
std::span<const MetadataArgument> GetMetadataArguments(CatalogFunction function);

}  // namespace Kovra::DSI
