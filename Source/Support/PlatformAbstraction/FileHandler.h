#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "Support/PlatformAbstraction/File.h"

namespace Kovra::Support {

// A rotating log file. When the file reaches its maximum size, it is renamed and a new one is started:
// driver.log becomes driver.1.log, then driver.2.log, and so on. Any thread may write to it.
class FileHandler {
 public:
  // A `maximumSize` of 0 means no limit. `maximumCount` includes the current file; 0 throws
  // InvalidArgumentException. The file is opened on first use.
  FileHandler(const std::string& fileName, std::uint32_t maximumSize, std::uint32_t maximumCount);

  // Returns false if the line can't be written. The next call tries again. If the file can't be opened, the
  // first call prints the reason to standard error.
  bool WriteLine(std::string_view line) noexcept;
  // Returns whether the file is open or can be opened.
  bool CanWrite() noexcept;

 private:
  bool OpenIfClosed();
  void RollOver();
  std::string GetFileName(std::uint32_t number) const;

  const std::string m_fileName;
  const std::uint32_t m_maximumSize;
  const std::uint32_t m_maximumCount;
  std::mutex m_lock;
  std::optional<TextFile> m_file;
  bool m_hasReportedFailure = false;
};

// These functions parse the settings LogFileCount and LogFileSize, and return `defaultValue` if the string is
// invalid. A count of 0 is invalid. A size may have a unit, as in "1.5M" or "10 kb".
std::uint32_t ConvertStringToUInt32OrDefault(const std::string& text, std::uint32_t defaultValue);
std::uint32_t ConvertSizeStringToUInt32OrDefault(const std::string& text, std::uint32_t defaultValue);

}  // namespace Kovra::Support
