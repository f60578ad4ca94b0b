#pragma once

#include <string>
#include <vector>

#include "DSI/Execution/CatalogFunction.h"

namespace Kovra::ODBC {

// A call as the log shows it: SQLTables(NULL, "schema", "table", "")
std::string FormatCatalogFunction(DSI::CatalogFunction function,
                                  const std::vector<Support::Variant>& arguments);

}  // namespace Kovra::ODBC
