#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include "TemporaryFolder.h"

namespace Kovra {

// An ODBC configuration with the drivers of this build and the data source "Drill Sample", which gets a copy
// of the sample data and an empty schema "work". There is one for the whole program, from before its first
// call: the driver manager reads the files once and keeps what it read for some 20 seconds.
class PrivateConfiguration {
 public:
  PrivateConfiguration() {
    m_folder.Write("odbcinst.ini", "[TestDriver]\nDriver=" DRIVER_FOLDER
                                   "/libTestDriver.so\nDontDLClose=0\n"
                                   "[Kovra Halvo ODBC Driver]\nDriver=" DRIVER_FOLDER "/libHalvoODBC.so\n");
    std::filesystem::copy(DRIVER_FOLDER "/SampleData", m_folder.GetPath("data"));
    m_folder.Write("data/work.db", "");
    setenv("ODBCSYSINI", m_folder.GetPath("").c_str(), 1);
    setenv("ODBCINI", PROJECT_FOLDER "/Resources/odbc.ini", 1);
    setenv("DRILL_CLIENT_DATA", m_folder.GetPath("data").c_str(), 1);
  }

 private:
  TemporaryFolder m_folder;
};
inline const PrivateConfiguration kConfiguration;

}  // namespace Kovra
