#pragma once

#include <cstdint>
#include <span>

#include "DSI/Client/Metadata/MetadataColumns.h"

namespace Kovra::DSI {

// What becomes of a catalog function's argument.
struct MetadataArgument {
  enum class Use {
    Ordinary,
    Pattern,
    PatternInOdbc3,  // ordinary in ODBC 2
    ValueList,
    SmallInteger,
    TypeCode,    // a small integer; 0 is every type
    Restriction  // filters no rows: only the data source can use it
  };

  std::uint8_t position;  // among the function's arguments
  MetadataColumnTag tag;  // the column that it restricts
  Use use;
};

// Arguments that restrict nothing are left out.
std::span<const MetadataArgument> GetMetadataArguments(CatalogFunction function);

}  // namespace Kovra::DSI
