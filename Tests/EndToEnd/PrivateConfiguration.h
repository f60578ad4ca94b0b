#pragma once

#include <cstdlib>
#include <string>

#include "TemporaryFolder.h"

namespace Kovra {

// An ODBC configuration of its own, with the drivers of this build. Create it before the first call: the
// driver manager reads the files once and keeps what it read for some 20 seconds.
class PrivateConfiguration {
 public:
  // `dataSources` is the content of odbc.ini.
  explicit PrivateConfiguration(const std::string& dataSources = {}) {
    m_folder.Write("odbcinst.ini", "[TestDriver]\nDriver=" DRIVER_FOLDER
                                   "/libTestDriver.so\nDontDLClose=0\n"
                                   "[Kovra Halvo ODBC Driver]\nDriver=" DRIVER_FOLDER "/libHalvoODBC.so\n");
    setenv("ODBCSYSINI", m_folder.GetPath("").c_str(), 1);
    setenv("ODBCINI", m_folder.Write("odbc.ini", dataSources).c_str(), 1);
  }

 private:
  TemporaryFolder m_folder;
};

}  // namespace Kovra
