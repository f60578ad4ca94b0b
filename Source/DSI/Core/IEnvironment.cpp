/*
 * Makes creating a connection from credentials fail with FuncNotSupported unless the data source
 * overrides that overload.
 */
#include "DSI/Core/IEnvironment.h"

#include "DSI/Core/DSIException.h"
#include "DSI/Core/IConnection.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DSI {

std::unique_ptr<IConnection> IEnvironment::CreateConnection(std::unique_ptr<Support::ICredentials>) {
  KOVRA_THROW(DSIException(u"FuncNotSupported"));
}

}  // namespace Kovra::DSI
