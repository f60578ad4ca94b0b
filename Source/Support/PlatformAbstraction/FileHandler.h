#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "Support/PlatformAbstraction/File.h"

namespace Kovra::Support {

// A log file that starts anew when it is full. The older ones are kept under numbered names: driver.log,
// driver.1.log, driver.2.log, ... (a.log, a.log.1, ...). Any thread may write.
class FileHandler {
 public:
  // A maximum size of 0 means no limit; the maximum count includes the current file and is at least 1, else
  // this throws InvalidArgumentException. The file is opened when the first line comes.
  FileHandler(const std::string& fileName, std::uint32_t maximumSize, std::uint32_t maximumCount);

  // False if the line can't be written. Never throws; the next line tries again.
  bool WriteLine(std::string_view line) noexcept;
  // Whether the file can be opened.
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
};

// The settings LogFileCount and LogFileSize; the size may have a unit, as in "1.5M" or "10 kb". What makes no
// sense gives the default.
std::uint32_t ConvertStringToUInt32OrDefault(const std::string& text, std::uint32_t defaultValue);
std::uint32_t ConvertSizeStringToUInt32OrDefault(const std::string& text, std::uint32_t defaultValue);

}  // namespace Kovra::Support
