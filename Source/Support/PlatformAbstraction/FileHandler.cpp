#include "Support/PlatformAbstraction/FileHandler.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/NumberConverter.h"
#include "Support/PlatformAbstraction/ErrorText.h"
#include "Support/PlatformAbstraction/FileSystemUtils.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

FileHandler::FileHandler(const std::string& fileName, std::uint32_t maximumSize, std::uint32_t maximumCount)
    : m_fileName(fileName), m_maximumSize(maximumSize), m_maximumCount(maximumCount) {
  if (maximumCount == 0)
    KOVRA_THROW(InvalidArgumentException(QK_ERR_INVALID_ARG, {"FileHandler.cpp", std::to_string(__LINE__)}));
}

bool FileHandler::WriteLine(std::string_view line) noexcept try {
  const std::lock_guard lock(m_lock);
  if (!OpenIfClosed()) return false;
  m_file->WriteLine(line);
  m_file->Flush();
  if (m_maximumSize != 0 && m_file->GetFileSize() >= m_maximumSize) RollOver();
  return true;
} catch (...) {
  return false;
}

bool FileHandler::CanWrite() noexcept try {
  const std::lock_guard lock(m_lock);
  return OpenIfClosed();
} catch (...) {
  return false;
}

bool FileHandler::OpenIfClosed() {
  if (!m_file || !m_file->IsOpen()) m_file.emplace(m_fileName, OPENMODE_APPEND, nullptr, false);
  if (m_file->IsOpen()) return true;
  const int error = errno;
  if (!std::exchange(m_hasReportedFailure, true))
    std::fprintf(stderr, "The log \"%s\" can't be opened: %s\n", m_fileName.c_str(),
                 GetErrorText(error).c_str());
  return false;
}

// If the file can't be renamed, later lines are appended to it. A rename never overwrites an existing file,
// which another process may have just created.
void FileHandler::RollOver() {
  // Another process that writes to the same log may have rotated it already.
  if (m_file->IsStillAtPath()) {
    // Stop at the first unused number, because the maximum count may be in the millions.
    std::uint32_t last = 0;
    while (last < m_maximumCount - 1 && access(GetFileName(last).c_str(), F_OK) == 0) ++last;
    if (last == m_maximumCount - 1) FileSystemUtils::RemoveFile(GetFileName(last));
    for (; last > 0; --last) FileSystemUtils::RenameFile(GetFileName(last - 1), GetFileName(last));
  }
  m_file.reset();
  OpenIfClosed();
}

std::string FileHandler::GetFileName(std::uint32_t number) const {
  if (number == 0) return m_fileName;
  const auto [folder, name] = FileSystemUtils::SplitPath(m_fileName);
  const auto [stem, extension] = FileSystemUtils::SplitExtension(name);
  return folder + stem + '.' + std::to_string(number) + extension;
}

std::uint32_t ConvertStringToUInt32OrDefault(const std::string& text, std::uint32_t defaultValue) try {
  if (text.empty()) return defaultValue;  // Avoids an exception in the usual case.
  const auto number = NumberConverter::ConvertStringToInteger<std::uint32_t>(text, true);
  return number == 0 ? defaultValue : number;
} catch (const NumberConversionException&) {
  return defaultValue;
}

std::uint32_t ConvertSizeStringToUInt32OrDefault(const std::string& text, std::uint32_t defaultValue) try {
  if (text.empty()) return defaultValue;
  constexpr double kLargest = 0xFFFFFFFF;
  std::string_view number = text;
  const auto takeLast = [&number](std::string_view letters) {
    number = StringUtils::TrimRight(number);
    if (number.empty() || letters.find(number.back()) == letters.npos) return false;
    number.remove_suffix(1);
    return true;
  };
  takeLast("bB");
  const double unit = takeLast("kK") ? 1 << 10 : takeLast("mM") ? 1 << 20 : takeLast("gG") ? 1 << 30 : 1;
  number = StringUtils::TrimRight(number);
  const double size = NumberConverter::ConvertStringToFloatingPoint(number, true) * unit;
  return size >= 0 ? static_cast<std::uint32_t>(std::min(size, kLargest)) : defaultValue;
} catch (const NumberConversionException&) {
  return defaultValue;
}

}  // namespace Kovra::Support
