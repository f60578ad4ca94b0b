#pragma once

#include <optional>

#include "DSI/Core/IConnection.h"
#include "ODBC/Arguments.h"
#include "ODBC/ConnectionSettings/ConnectionSettings.h"
#include "ODBC/Driver/Driver.h"
#include "ODBC/ODBCDiagnostics/DiagManager.h"

namespace Kovra::ODBC {

// Implements SQLConnect, SQLDriverConnect and SQLBrowseConnect. Each function collects the settings, lets the
// data source report any missing settings, and then connects. The Connection owns this object, and holds the
// connection lock and the session lock while it connects.
class Connector {
 public:
  Connector(DSI::IConnection& connection, Driver& driver, DiagManager& diagnostics)
      : m_connection(connection), m_driver(driver), m_diagnostics(diagnostics) {}

  SQLRETURN Connect(const kovra_wstring& dataSource, const kovra_wstring& user,
                    const kovra_wstring& password);
  SQLRETURN DriverConnect(SQLHWND window, const kovra_wstring& connectionString, const TextOut& output,
                          SQLUSMALLINT completion);
  // Returns SQL_NEED_DATA if settings are missing; `output` then lists the settings for the next call.
  SQLRETURN BrowseConnect(const kovra_wstring& connectionString, const TextOut& output);

  // Returns the default for SQL_ATTR_QUERY_TIMEOUT from the connection settings, or zero if they have none.
  std::uint32_t GetQueryTimeout() const { return m_queryTimeout; }

  bool IsBrowsing() const { return m_browseSettings.has_value(); }
  void EndBrowsing() { m_browseSettings.reset(); }

 private:
  bool ShouldCheckSettings() const;
  void ReadQueryTimeout(const DSI::DSIConnSettingRequestMap& settings);
  SQLRETURN ConnectToDataSource(const ConnectionSettings& settings);
  SQLRETURN RequestMoreSettings(const ConnectionSettings& settings, const TextOut& output);

  DSI::IConnection& m_connection;
  Driver& m_driver;
  DiagManager& m_diagnostics;
  std::uint32_t m_queryTimeout = 0;
  std::optional<ConnectionSettings> m_browseSettings;  // kept between calls of SQLBrowseConnect
};

}  // namespace Kovra::ODBC
