#pragma once

#include <vector>

#include "DSI/Core/IStatement.h"
#include "DSI/Core/ODBCSemantics.h"
#include "DSI/Execution/CatalogFunction.h"

namespace Kovra::ODBC {

// What an application's call of a catalog function asks of the data source. Throws for arguments that ODBC
// forbids or the data source can't serve. A catalog that is left out is the current one, and SQLTables has
// forms that list catalogs, schemas or table types alone.
DSI::CatalogCall MakeCatalogCall(DSI::IStatement& statement, DSI::ODBCSemantics& semantics,
                                 DSI::CatalogFunction function, std::vector<Support::Variant> arguments,
                                 bool argumentsAreIdentifiers);

}  // namespace Kovra::ODBC
