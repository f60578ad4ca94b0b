#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>

#include "ServerProcess.h"
#include "TemporaryFolder.h"

namespace Kovra {

// Returns whether the DSN "Drill Sample" points to a real Drill server.
inline bool IsRealServer() { return std::getenv("OVER_NETWORK") && std::getenv("DRILL_SERVER"); }

// An ODBC configuration with this build's drivers and the DSN "Drill Sample". The DSN has a copy of the
// sample data and two empty schemas: "shop" for the catalog tests and "work" for all others. The program has
// one instance, created before main, because the driver manager caches the files for about 20 seconds.
//
// If the environment variable OVER_NETWORK is set, the DSN points to a server instead of the embedded
// databases. That is the real server at DRILL_SERVER ("host:port") if this variable is set, and otherwise the
// server double with the same sample data.
class PrivateConfiguration {
 public:
  PrivateConfiguration() {
    m_folder.Write("odbcinst.ini", "[TestDriver]\nDriver=" DRIVER_FOLDER
                                   "/libTestDriver.so\nDontDLClose=0\n"
                                   "[Kovra Halvo ODBC Driver]\nDriver=" DRIVER_FOLDER "/libHalvoODBC.so\n");
    std::filesystem::copy(DRIVER_FOLDER "/SampleData", m_folder.GetPath("data"));
    for (const char* schema : {"work", "shop"}) m_folder.Write("data/" + std::string(schema) + ".db", "");
    setenv("ODBCSYSINI", m_folder.GetPath("").c_str(), 1);
    setenv("ODBCINI", PROJECT_FOLDER "/Resources/odbc.ini", 1);
    setenv("DRILL_CLIENT_DATA", m_folder.GetPath("data").c_str(), 1);
    // Hide the display, so that connecting can't open a dialog and wait for the user.
    setenv("GDK_BACKEND", "x11", 1);
    unsetenv("DISPLAY");
    if (std::getenv("OVER_NETWORK")) UseServer();
  }

 private:
  void UseServer() {
    std::string address, login = "AuthenticationType=No Authentication";
    if (IsRealServer()) {
      address = std::getenv("DRILL_SERVER");
      login = std::getenv("DRILL_LOGIN");
      std::ranges::replace(login, ';', '\n');
    } else {
      m_server = std::make_unique<ServerDouble>(std::vector<std::string>{}, m_folder.GetPath("data"));
      address = "127.0.0.1:" + m_server->port;
    }
    const std::size_t colon = address.rfind(':');
    m_folder.Write("odbc.ini",
                   "[Drill Sample]\nDriver=Kovra Halvo ODBC Driver\nConnectionType=Direct\nHost=" +
                       address.substr(0, colon) + "\nPort=" + address.substr(colon + 1) + '\n' + login +
                       "\nIgnoreTransactions=1\nAdvancedProperties=HandshakeTimeout=60\n");
    setenv("ODBCINI", m_folder.GetPath("odbc.ini").c_str(), 1);
  }

  TemporaryFolder m_folder;
  std::unique_ptr<ServerDouble> m_server;
};
inline const PrivateConfiguration kConfiguration;

// A fixture for tests that need the sample data or simulated faults. They are skipped on a real server.
class SampleData : public testing::Test {
 protected:
  void SetUp() override {
    if (IsRealServer()) GTEST_SKIP() << "A real server doesn't have the sample data.";
  }
};

}  // namespace Kovra
