#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>

#include "ServerProcess.h"
#include "TemporaryFolder.h"

namespace Kovra {

// Whether the data source "Drill Sample" is a real Drill server.
inline bool IsRealServer() { return std::getenv("OVER_NETWORK") && std::getenv("DRILL_SERVER"); }

// An ODBC configuration with the drivers of this build and the data source "Drill Sample", which gets a copy
// of the sample data and two empty schemas: "work" for all, and "shop" for the tests of the catalog. There is
// one for the whole program, from before its first call: the driver manager reads the files once and keeps
// what it read for some 20 seconds.
//
// With OVER_NETWORK in the environment a Drill server answers instead of the embedded databases: that of the
// tests, with the same data, or the one that DRILL_SERVER names as "host:port", with whatever it has.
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
    // On a desktop, connecting could open a window and wait for somebody.
    setenv("GDK_BACKEND", "x11", 1);
    unsetenv("DISPLAY");
    if (std::getenv("OVER_NETWORK")) UseServer();
  }

 private:
  void UseServer() {
    std::string address;
    if (IsRealServer()) {
      address = std::getenv("DRILL_SERVER");
    } else {
      m_server = std::make_unique<ServerDouble>(std::vector<std::string>{}, m_folder.GetPath("data"));
      address = "127.0.0.1:" + m_server->port;
    }
    const std::size_t colon = address.rfind(':');
    m_folder.Write("odbc.ini",
                   "[Drill Sample]\nDriver=Kovra Halvo ODBC Driver\nConnectionType=Direct\nHost=" +
                       address.substr(0, colon) + "\nPort=" + address.substr(colon + 1) +
                       "\nAuthenticationType=No Authentication\nIgnoreTransactions=1\n");
    setenv("ODBCINI", m_folder.GetPath("odbc.ini").c_str(), 1);
  }

  TemporaryFolder m_folder;
  std::unique_ptr<ServerDouble> m_server;
};
inline const PrivateConfiguration kConfiguration;

// Tests that need tables of their own, or a server that does what they tell it.
class SampleData : public testing::Test {
 protected:
  void SetUp() override {
    if (IsRealServer()) GTEST_SKIP() << "A real server doesn't have the sample data.";
  }
};

}  // namespace Kovra
