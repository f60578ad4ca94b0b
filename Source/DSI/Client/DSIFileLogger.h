#pragma once

#include <memory>

#include "DSI/Client/DSILog.h"

namespace Kovra::Support {
class FileHandler;
}

namespace Kovra::DSI {

// Writes a log file in the folder that the setting LogPath names, and begins a new one when it has grown to
// LogFileSize; the last LogFileCount files stay. Lines that can't be written go to standard error. The file
// is created with the first line.
class DSIFileLogger : public DSILog {
 public:
  explicit DSIFileLogger(const std::string& fileName);
  ~DSIFileLogger() override;

 protected:
  void WriteLine(Support::LogLevel level, const char* className, const char* functionName,
                 const std::string& message) noexcept override;

 private:
  std::unique_ptr<Support::FileHandler> m_file;
};

}  // namespace Kovra::DSI
