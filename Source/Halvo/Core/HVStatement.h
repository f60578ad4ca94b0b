#pragma once

#include "DSI/Client/DSIStatement.h"
#include "Halvo/API/HalvoClient.h"

namespace Kovra::Halvo {

// A statement of the Drill data source. It gives the data engine access to the connection's settings and
// client. The ODBC statement handle owns it and serializes calls to it.
class HVStatement : public DSI::DSIStatement {
 public:
  HVStatement(DSI::IConnection& connection, const HVConnectionSettings& settings, HalvoClient& client)
      : DSIStatement(connection), m_settings(settings), m_client(client) {}

  std::unique_ptr<DSI::IDataEngine> CreateDataEngine() override;

  const HVConnectionSettings& GetSettings() const { return m_settings; }
  HalvoClient& GetClient() const { return m_client; }

 private:
  const HVConnectionSettings& m_settings;
  HalvoClient& m_client;
};

}  // namespace Kovra::Halvo
