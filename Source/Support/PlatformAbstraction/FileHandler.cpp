#include "Support/PlatformAbstraction/FileHandler.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/NumberConverter.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

namespace {

// Never replaces a file: another process may have put it there just now.
void RenameFile(const std::string& from, const std::string& to) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return;
  // Not every file system can promise that.
  if (errno == EINVAL && access(to.c_str(), F_OK) != 0) std::rename(from.c_str(), to.c_str());
}

}  // namespace

FileHandler::FileHandler(const std::string& fileName, std::uint32_t maximumSize, std::uint32_t maximumCount)
    : m_fileName(fileName), m_maximumSize(maximumSize), m_maximumCount(maximumCount) {
  if (maximumCount == 0)
    KOVRA_THROW(InvalidArgumentException(QK_ERR_INVALID_ARG, {"FileHandler.cpp", std::to_string(__LINE__)}));
}

bool FileHandler::WriteLine(std::string_view line) noexcept try {
  const std::lock_guard lock(m_lock);
  if (!m_file || !m_file->IsOpen()) Open();
  if (!m_file->IsOpen() || !m_file->WriteLine(line)) return false;
  if (m_maximumSize != 0 && m_file->GetFileSize() >= m_maximumSize) RollOver();
  return true;
} catch (...) {
  return false;  // no memory
}

void FileHandler::Open() { m_file.emplace(m_fileName, OPENMODE_APPEND); }

// What can't be moved away stays, and lines are added to it.
void FileHandler::RollOver() {
  // Another process that writes to the same log may have been here first.
  if (m_file->HasName()) {
    // Up to the first number that is free: the maximum may be in the millions.
    std::uint32_t last = 0;
    while (last < m_maximumCount - 1 && access(GetFileName(last).c_str(), F_OK) == 0) ++last;
    if (last == m_maximumCount - 1) unlink(GetFileName(last).c_str());
    for (; last > 0; --last) RenameFile(GetFileName(last - 1), GetFileName(last));
  }
  Open();
}

std::string FileHandler::GetFileName(std::uint32_t number) const {
  if (number == 0) return m_fileName;
  std::filesystem::path path = m_fileName;
  return path.replace_extension('.' + std::to_string(number) + path.extension().string());
}

std::uint32_t ConvertStringToUInt32OrDefault(const std::string& text, std::uint32_t defaultValue) try {
  if (text.empty()) return defaultValue;  // as usual, and without the cost of an exception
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
  takeLast("");
  const double size = NumberConverter::ConvertStringToFloatingPoint(number, true) * unit;
  return size >= 0 ? static_cast<std::uint32_t>(std::min(size, kLargest)) : defaultValue;
} catch (const NumberConversionException&) {
  return defaultValue;
}

}  // namespace Kovra::Support
