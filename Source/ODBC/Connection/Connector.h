#pragma once

#include <optional>

#include "DSI/Core/IConnection.h"
#include "ODBC/Arguments.h"
#include "ODBC/ConnectionSettings/ConnectionSettings.h"
#include "ODBC/Driver/Driver.h"
#include "ODBC/ODBCDiagnostics/DiagManager.h"

namespace Kovra::ODBC {

// The three ways to connect. Each collects the settings, lets the data source say what is missing, and has it
// connect. Runs under the connection's lock.
class Connector {
 public:
  Connector(DSI::IConnection& connection, Driver& driver, DiagManager& diagnostics)
      : m_connection(connection), m_driver(driver), m_diagnostics(diagnostics) {}

  SQLRETURN Connect(const kovra_wstring& dataSource, const kovra_wstring& user,
                    const kovra_wstring& password);
  SQLRETURN DriverConnect(SQLHWND window, const kovra_wstring& connectionString, const TextOut& output,
                          SQLUSMALLINT completion);
  // SQL_NEED_DATA: `output` says which settings the next call shall bring.
  SQLRETURN BrowseConnect(const kovra_wstring& connectionString, const TextOut& output);

  // What the settings of the connection say of SQL_ATTR_QUERY_TIMEOUT; 0 is nothing.
  std::uint32_t GetQueryTimeout() const { return m_queryTimeout; }

  bool IsBrowsing() const { return m_browseSettings.has_value(); }
  void EndBrowsing() { m_browseSettings.reset(); }

 private:
  bool ExchangesSettings() const;
  void ReadQueryTimeout(const DSI::DSIConnSettingRequestMap& settings);
  SQLRETURN ConnectToDataSource(const ConnectionSettings& settings);
  SQLRETURN AskForMore(const ConnectionSettings& settings, const TextOut& output);

  DSI::IConnection& m_connection;
  Driver& m_driver;
  DiagManager& m_diagnostics;
  std::uint32_t m_queryTimeout = 0;
  std::optional<ConnectionSettings> m_browseSettings;  // between two calls of SQLBrowseConnect
};

}  // namespace Kovra::ODBC
