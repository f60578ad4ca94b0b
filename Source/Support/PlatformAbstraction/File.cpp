#include "Support/PlatformAbstraction/File.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <limits>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/ILogger.h"
#include "Support/PlatformAbstraction/ErrorText.h"
#include "Support/PlatformAbstraction/FileSystemUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

namespace {

constexpr struct {
  const char* name;
  int flags;
  const char* streamMode;
} kOpenModes[] = {
    {"OPENMODE_READONLY", O_RDONLY, "r"},
    {"OPENMODE_WRITE_NEW", O_WRONLY | O_CREAT | O_TRUNC, "w"},
    {"OPENMODE_APPEND", O_WRONLY | O_CREAT | O_APPEND, "a"},
    {"OPENMODE_READWRITE", O_RDWR, "r+"},
    {"OPENMODE_READWRITE_NEW", O_RDWR | O_CREAT, "r+"},
    {"OPENMODE_READAPPEND", O_RDWR | O_CREAT | O_APPEND, "a+"},
    {"OPENMODE_SWAP", O_RDWR | O_CREAT, "r+"},
};
static_assert(std::size(kOpenModes) == OPENMODE_SWAP);

}  // namespace

BinaryFile::BinaryFile(const std::string& fileName, FileOpenMode mode, ILogger* logger, bool throwOnFailure)
    : m_fileName(fileName), m_mode(mode), m_logger(logger) {
  if (fileName.empty()) KOVRA_THROW(ProductException(u"InvalidFileName"));
  const std::string reason = Open();
  if (!reason.empty() && throwOnFailure)
    KOVRA_THROW(ProductException(u"CannotOpenFile", {Utf8ToWString(fileName), Utf8ToWString(reason)}));
}

std::string BinaryFile::Open() {
  const auto& mode = kOpenModes[m_mode - 1];
  const std::string folder = FileSystemUtils::SplitPath(m_fileName).first;
  if (m_mode == OPENMODE_READONLY || folder.empty() || mkdir(folder.c_str(), 0777) == 0 || errno == EEXIST) {
    const int file = open(m_fileName.c_str(), mode.flags | O_CLOEXEC, 0666);
    struct stat status {};
    if (file >= 0 && fstat(file, &status) == 0 && S_ISDIR(status.st_mode)) {
      close(file);
      errno = EISDIR;
    } else if (file >= 0) {
      m_stream.reset(fdopen(file, mode.streamMode));
    }
  }
  if (!m_stream) {
    const std::string reason = GetErrorText(errno);
    Report(__func__, "Failed to open file \"%s\": %s", m_fileName.c_str(), reason.c_str());
    return reason;
  }
  if (m_mode == OPENMODE_SWAP) unlink(m_fileName.c_str());
  KOVRA_TRACE(3, "Opened file \"%s\" with openmode=%s", m_fileName.c_str(), mode.name);
  return {};
}

std::int64_t BinaryFile::GetFileSize() const {
  struct stat status {};
  return RequireOpen(__func__) && fstat(fileno(GetStream()), &status) == 0 ? status.st_size : -1;
}

bool BinaryFile::HasName() const {
  struct stat opened {};
  struct stat named {};
  return RequireOpen(__func__) && fstat(fileno(GetStream()), &opened) == 0 &&
         stat(m_fileName.c_str(), &named) == 0 && opened.st_ino == named.st_ino &&
         opened.st_dev == named.st_dev;
}

std::int64_t BinaryFile::Read(void* buffer, std::int64_t size) {
  if (!RequireOpen(__func__) || !buffer || size <= 0) return -1;
  const std::size_t count = std::fread(buffer, 1, static_cast<std::size_t>(size), GetStream());
  if (std::ferror(GetStream()))
    Report(__func__, "Failed to read \"%s\": %s", m_fileName.c_str(), GetErrorText(errno).c_str());
  std::clearerr(GetStream());
  return static_cast<std::int64_t>(count);
}

std::int64_t BinaryFile::Write(const void* buffer, std::int64_t size) {
  if (!RequireOpen(__func__) || !buffer || size <= 0) return -1;
  const auto count =
      static_cast<std::int64_t>(std::fwrite(buffer, 1, static_cast<std::size_t>(size), GetStream()));
  if (count < size)
    Report(__func__, "Failed to write \"%s\": %s", m_fileName.c_str(), GetErrorText(errno).c_str());
  return count;
}

void BinaryFile::Flush() {
  if (!RequireOpen(__func__)) ThrowIOError();
  if (m_mode == OPENMODE_READONLY || std::fflush(GetStream()) == 0) return;
  Report(__func__, "Failed to write \"%s\": %s", m_fileName.c_str(), GetErrorText(errno).c_str());
  ThrowIOError();
}

std::int64_t BinaryFile::GetPosition() const { return RequireOpen(__func__) ? ftello(GetStream()) : -1; }

std::int64_t BinaryFile::Seek(std::int64_t offset, SeekFrom origin) {
  if (!RequireOpen(__func__)) return -1;
  if (origin == SeekFrom::Backwards) {
    if (offset == std::numeric_limits<std::int64_t>::min()) return -1;
    offset = -offset;
  }
  const int whence = origin == SeekFrom::Beginning ? SEEK_SET : origin == SeekFrom::End ? SEEK_END : SEEK_CUR;
  if (fseeko(GetStream(), offset, whence) == 0) return GetPosition();
  Report(__func__, "Failed to move in \"%s\": %s", m_fileName.c_str(), GetErrorText(errno).c_str());
  return -1;
}

void BinaryFile::Extend(std::int64_t size) {
  Flush();
  if (size < GetFileSize()) {
    Report(__func__, "\"%s\" is longer than %lld bytes", m_fileName.c_str(), static_cast<long long>(size));
  } else if (ftruncate(fileno(GetStream()), size) != 0) {
    Report(__func__, "Failed to extend \"%s\": %s", m_fileName.c_str(), GetErrorText(errno).c_str());
  }
}

void BinaryFile::TruncateAtCurrent() {
  Flush();
  const std::int64_t position = GetPosition();
  if (position >= 0 && ftruncate(fileno(GetStream()), position) == 0) return;
  Report(__func__, "Failed to cut \"%s\": %s", m_fileName.c_str(), GetErrorText(errno).c_str());
  if (position == 0) KOVRA_THROW(ProductException(u"CannotClearFile"));
  ThrowIOError();
}

void BinaryFile::Clear() {
  Seek(0, SeekFrom::Beginning);
  TruncateAtCurrent();
}

void BinaryFile::ReOpen(FileOpenMode mode) {
  if (!RequireOpen(__func__)) return;
  if (m_mode == OPENMODE_SWAP) {
    Report(__func__, "\"%s\" can't be opened again, it has no name", m_fileName.c_str());
    return;
  }
  Close();
  m_mode = mode;
  Open();
}

void BinaryFile::Delete() {
  Close();
  if (m_mode != OPENMODE_SWAP && !FileSystemUtils::RemoveFile(m_fileName))
    Report(__func__, "Failed to delete \"%s\": %s", m_fileName.c_str(), GetErrorText(errno).c_str());
}

bool BinaryFile::RequireOpen(const char* function) const {
  if (!IsOpen()) Report(function, "File \"%s\" is not open!", m_fileName.c_str());
  return IsOpen();
}

void BinaryFile::Report(const char* function, const char* format, ...) const {
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  KOVRA_TRACE(1, "%s: %s", function, text);
  if (m_logger) m_logger->Log(LogLevel::Error, "Kovra::Support", "BinaryFile", function, "%s", text);
}

void BinaryFile::ThrowIOError() const { KOVRA_THROW(ProductException(u"IOError")); }

bool TextFile::ReadLine(std::string& line) {
  line.clear();
  if (!RequireOpen(__func__)) ThrowIOError();
  char* text = nullptr;
  std::size_t capacity = 0;
  errno = 0;
  const ssize_t length = getline(&text, &capacity, GetStream());
  const int error = errno;
  if (length > 0) line.assign(text, static_cast<std::size_t>(length));
  std::free(text);
  if (length < 0 && !std::feof(GetStream())) {
    Report(__func__, "Failed to read \"%s\": %s", GetFileName().c_str(), GetErrorText(error).c_str());
    ThrowIOError();
  }
  if (line.ends_with('\n')) {
    line.pop_back();
    if (line.ends_with('\r')) line.pop_back();
  }
  return length > 0;
}

void TextFile::WriteLine(std::string_view line) {
  const std::string text = std::string(line) + '\n';
  if (Write(text.data(), static_cast<std::int64_t>(text.size())) < static_cast<std::int64_t>(text.size()))
    ThrowIOError();
}

}  // namespace Kovra::Support
