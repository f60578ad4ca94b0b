#pragma once

#include "DSI/Client/DSILog.h"
#include "Support/PlatformAbstraction/FileHandler.h"

namespace Kovra::DSI {

// A logger that writes to a file in the LogPath folder. It starts a new file when the current one reaches
// LogFileSize, and keeps the last LogFileCount files. Lines that can't be written go to standard error. Any
// thread may use it.
class DSIFileLogger : public DSILog {
 public:
  explicit DSIFileLogger(const std::string& fileName);

 protected:
  void WriteLine(Support::LogLevel level, const std::string& origin, const std::string& message) override;

 private:
  Support::FileHandler m_file;
};

}  // namespace Kovra::DSI
