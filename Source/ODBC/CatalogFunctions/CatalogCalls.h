#pragma once

#include <vector>

#include "DSI/Core/IStatement.h"
#include "DSI/Core/ODBCSemantics.h"
#include "DSI/Execution/CatalogFunction.h"

namespace Kovra::ODBC {

// Translates an application's call of a catalog function into the request for the data source. A null catalog
// usually becomes the current catalog, and the special forms of SQLTables become functions of their own.
// Throws for arguments that ODBC forbids or that the data source does not support.
DSI::CatalogCall MakeCatalogCall(DSI::IStatement& statement, DSI::ODBCSemantics& semantics,
                                 DSI::CatalogFunction function, std::vector<Support::Variant> arguments,
                                 bool argumentsAreIdentifiers);

}  // namespace Kovra::ODBC
