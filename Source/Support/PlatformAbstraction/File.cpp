#include "Support/PlatformAbstraction/File.h"

#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ErrorText.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

TextFile::TextFile(const std::string& fileName, FileOpenMode mode) : m_fileName(fileName) {
  std::error_code ignored;  // opening the file says what is wrong
  if (mode == OPENMODE_APPEND)
    std::filesystem::create_directory(std::filesystem::path(fileName).parent_path(), ignored);
  // A folder can be opened, but not read.
  const bool isFolder = std::filesystem::is_directory(fileName, ignored);
  if (!isFolder) m_stream.reset(std::fopen(fileName.c_str(), mode == OPENMODE_APPEND ? "ae" : "re"));
  if (!m_stream)
    KOVRA_TRACE(1, "Failed to open \"%s\": %s", fileName.c_str(),
                GetErrorText(isFolder ? EISDIR : errno).c_str());
}

std::int64_t TextFile::GetFileSize() const {
  struct stat status {};
  return fstat(fileno(m_stream.get()), &status) == 0 ? status.st_size : -1;
}

bool TextFile::HasName() const {
  struct stat opened {};
  struct stat named {};
  return fstat(fileno(m_stream.get()), &opened) == 0 && stat(m_fileName.c_str(), &named) == 0 &&
         opened.st_ino == named.st_ino && opened.st_dev == named.st_dev;
}

bool TextFile::ReadLine(std::string& line) {
  char* text = nullptr;
  std::size_t capacity = 0;
  const ssize_t length = getline(&text, &capacity, m_stream.get());
  const int error = errno;
  line.assign(text, length > 0 ? static_cast<std::size_t>(length) : 0);
  std::free(text);
  if (length < 0 && !std::feof(m_stream.get())) {
    KOVRA_TRACE(1, "Failed to read \"%s\": %s", m_fileName.c_str(), GetErrorText(error).c_str());
    KOVRA_THROW(ProductException(u"IOError"));
  }
  if (line.ends_with('\n')) {
    line.pop_back();
    if (line.ends_with('\r')) line.pop_back();
  }
  return length > 0;
}

bool TextFile::WriteLine(std::string_view line) {
  const std::string text = std::string(line) + '\n';
  const bool isWritten = std::fwrite(text.data(), 1, text.size(), m_stream.get()) == text.size() &&
                         std::fflush(m_stream.get()) == 0;
  if (!isWritten)
    KOVRA_TRACE(1, "Failed to write \"%s\": %s", m_fileName.c_str(), GetErrorText(errno).c_str());
  return isWritten;
}

}  // namespace Kovra::Support
