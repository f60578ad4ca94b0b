/*
 * Uses the DSI_CONN_CURRENT_CATALOG property of the statement's parent connection as the default
 * catalog, whichever catalog function is called.
 */
#include "DSI/Core/ODBCSemantics.h"

#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IConnection.h"
#include "DSI/Core/IStatement.h"

namespace Kovra::DSI {

Support::kovra_wstring ODBCSemantics::GetCurrentCatalog(IStatement& statement, CatalogFunction) {
  return statement.GetParentConnection().Get(DSI_CONN_CURRENT_CATALOG);
}

}  // namespace Kovra::DSI
