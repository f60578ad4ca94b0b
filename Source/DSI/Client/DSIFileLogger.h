#pragma once

#include "DSI/Client/DSILog.h"
#include "Support/PlatformAbstraction/FileHandler.h"

namespace Kovra::DSI {

// Writes a file in the folder that the setting LogPath names. When it has grown to LogFileSize a new one
// begins; the last LogFileCount files stay. Lines that can't be written go to standard error.
class DSIFileLogger : public DSILog {
 public:
  explicit DSIFileLogger(const std::string& fileName);

 protected:
  void WriteLine(Support::LogLevel level, const std::string& place, const std::string& message) override;

 private:
  Support::FileHandler m_file;
};

}  // namespace Kovra::DSI
