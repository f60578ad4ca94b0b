#pragma once

#include <memory>
#include <string>
#include <vector>

#include "DSI/Core/IConnection.h"
#include "DSI/Core/IEnvironment.h"
#include "DSI/Execution/CatalogFunction.h"

namespace Kovra::Halvo {

// A connection of the setup's own, to try settings and to ask the server what it has. Needs no ODBC handle.
class HVSetupConnection {
 public:
  // Connects. Throws what an application would read.
  explicit HVSetupConnection(const DSI::DSIConnSettingRequestMap& settings);
  ~HVSetupConnection();
  HVSetupConnection(const HVSetupConnection&) = delete;
  HVSetupConnection& operator=(const HVSetupConnection&) = delete;

  std::vector<std::string> GetCatalogs();
  std::vector<std::string> GetSchemas();

 private:
  // The values of that column. What goes wrong becomes the parameter of an error with that key.
  std::vector<std::string> List(DSI::CatalogCall call, std::uint16_t column, const char16_t* failureKey);
  std::vector<std::string> List(DSI::CatalogCall call, std::uint16_t column);

  std::unique_ptr<DSI::IEnvironment> m_environment;
  std::unique_ptr<DSI::IConnection> m_connection;
};

}  // namespace Kovra::Halvo
