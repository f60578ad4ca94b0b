#pragma once

#include <memory>
#include <string>
#include <vector>

#include "DSI/Core/IConnection.h"
#include "DSI/Core/IEnvironment.h"
#include "DSI/Execution/CatalogFunction.h"
#include "Halvo/Core/HVErrors.h"

namespace Kovra::Halvo {

// A connection that the setup windows use to test settings and to list catalogs and schemas. It calls the DSI
// classes directly and needs no ODBC handle. Only one thread uses it, and the driver must stay initialized
// (see SharedSingletonManager::Acquire) while it exists.
class HVSetupConnection {
 public:
  // Connects to the server. Throws the same errors that an application would get.
  explicit HVSetupConnection(const DSI::DSIConnSettingRequestMap& settings);
  ~HVSetupConnection();
  HVSetupConnection(const HVSetupConnection&) = delete;
  HVSetupConnection& operator=(const HVSetupConnection&) = delete;

  std::vector<std::string> GetCatalogs();
  std::vector<std::string> GetSchemas();

 private:
  // Returns one column of a catalog function's result. An error is rethrown as `failure`,
  // which includes the original message.
  std::vector<std::string> List(DSI::CatalogCall call, std::uint16_t column, const HVError& failure);
  std::vector<std::string> List(DSI::CatalogCall call, std::uint16_t column);

  std::unique_ptr<DSI::IEnvironment> m_environment;
  std::unique_ptr<DSI::IConnection> m_connection;
};

}  // namespace Kovra::Halvo
