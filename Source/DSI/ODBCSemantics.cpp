/*
 * Answers which catalog is current by reading a property of the statement's connection, whichever
 * catalog function asks.
 */
#include "DSI/ODBCSemantics.h"

#include "DSI/DSIProperties.h"
#include "DSI/IConnection.h"
#include "DSI/IStatement.h"

namespace Kovra::DSI {

Support::kovra_wstring ODBCSemantics::GetCurrentCatalog(IStatement& statement, CatalogFunction) {
  return statement.GetParentConnection().Get(DSI_CONN_CURRENT_CATALOG);
}

}  // namespace Kovra::DSI
