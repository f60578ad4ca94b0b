#pragma once

#include <atomic>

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
  void SetProperty(std::int32_t id, Support::AttributeData value) override;

  // HVResultSet also calls this function, before a fetch waits for the server.
  void StartTimeout() override;
  // Returns the end of the time that StartTimeout has started.
  StatementDeadline GetDeadline() const { return m_deadline; }
  bool HasTimedOut() const { return m_deadline && std::chrono::steady_clock::now() >= *m_deadline; }

  const HVConnectionSettings& GetSettings() const { return m_settings; }
  HalvoClient& GetClient() const { return m_client; }

 private:
  const HVConnectionSettings& m_settings;
  HalvoClient& m_client;
  // Whether the application has set SQL_ATTR_QUERY_TIMEOUT. Another thread may do so at any time.
  std::atomic<bool> m_hasTimeout = false;
  StatementDeadline m_deadline;
};

}  // namespace Kovra::Halvo
