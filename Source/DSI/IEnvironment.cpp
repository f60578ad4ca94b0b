/*
 * Refuses to create a connection from given credentials: the call throws, and the credentials
 * handed over are destroyed.
 */
#include "DSI/IEnvironment.h"

#include "DSI/DSIException.h"
#include "DSI/IConnection.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DSI {

std::unique_ptr<IConnection> IEnvironment::CreateConnection(std::unique_ptr<Support::ICredentials>) {
  KOVRA_THROW(DSIException(u"FuncNotSupported"));
}

}  // namespace Kovra::DSI
