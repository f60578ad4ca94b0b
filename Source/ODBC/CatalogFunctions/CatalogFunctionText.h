#pragma once

#include <string>
#include <vector>

#include "DSI/Execution/CatalogFunction.h"

namespace Kovra::ODBC {

// Formats a call for the log, for example: SQLTables(NULL, "schema", "table", "")
std::string FormatCatalogFunction(DSI::CatalogFunction function,
                                  const std::vector<Support::Variant>& arguments);

}  // namespace Kovra::ODBC
