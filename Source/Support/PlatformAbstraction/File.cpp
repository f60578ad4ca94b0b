#include "Support/PlatformAbstraction/File.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <limits>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/ILogger.h"
#include "Support/PlatformAbstraction/ErrorText.h"
#include "Support/PlatformAbstraction/FileSystemUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

namespace {

// One row for each FileOpenMode, starting with OPENMODE_READONLY.
constexpr struct {
  int flags;
  const char* streamMode;
} kOpenModes[] = {
    {O_RDONLY, "r"},
    {O_WRONLY | O_CREAT | O_TRUNC, "w"},
    {O_WRONLY | O_CREAT | O_APPEND, "a"},
    {O_RDWR, "r+"},
    {O_RDWR | O_CREAT, "r+"},
    {O_RDWR | O_CREAT | O_APPEND, "a+"},
    {O_RDWR | O_CREAT, "r+"},
};
static_assert(std::size(kOpenModes) == OPENMODE_SWAP);

bool IsFolder(int file) {
  struct stat status {};
  return fstat(file, &status) == 0 && S_ISDIR(status.st_mode);
}

}  // namespace

BinaryFile::BinaryFile(const std::string& fileName, FileOpenMode mode, ILogger* logger, bool throwOnFailure)
    : m_fileName(fileName), m_mode(mode), m_logger(logger) {
  if (fileName.empty()) KOVRA_THROW(ProductException(u"InvalidFileName"));
  const int error = Open();
  if (error && throwOnFailure)
    KOVRA_THROW(
        ProductException(u"CannotOpenFile", {Utf8ToWString(fileName), Utf8ToWString(GetErrorText(error))}));
}

int BinaryFile::Open() {
  const auto& [flags, streamMode] = kOpenModes[m_mode - 1];
  // A failure of mkdir is ignored, because open then reports the problem.
  if (flags & O_CREAT) mkdir(FileSystemUtils::SplitPath(m_fileName).first.c_str(), 0777);
  const int file = m_mode == OPENMODE_APPEND ? FileSystemUtils::OpenLog(m_fileName)
                                             : open(m_fileName.c_str(), flags | O_CLOEXEC, 0600);
  int error = file < 0 ? errno : 0;
  if (file >= 0 && IsFolder(file)) {  // open accepts a folder, but reading it would fail.
    close(file);
    error = EISDIR;
  } else if (file >= 0) {
    m_stream.reset(fdopen(file, streamMode));
    // Without a buffer, each append is a single write system call, regardless of its length.
    if (m_stream && m_mode == OPENMODE_APPEND) std::setvbuf(m_stream.get(), nullptr, _IONBF, 0);
  }
  if (error) {
    Report("Failed to open", error);
    errno = error;
  }
  if (!error && m_mode == OPENMODE_SWAP) unlink(m_fileName.c_str());
  return error;
}

bool BinaryFile::Report(const char* problem, int error) const {
  const std::string reason = IsOpen() || error ? GetErrorText(error) : "it is not open";
  if (m_logger)
    m_logger->Log(LogLevel::Error, "Kovra::Support", "BinaryFile", "Report", "%s \"%s\": %s", problem,
                  m_fileName.c_str(), reason.c_str());
  else
    KOVRA_TRACE(1, "%s \"%s\": %s", problem, m_fileName.c_str(), reason.c_str());
  return false;
}

void BinaryFile::Require(bool hasSucceeded, const char* problem, const char16_t* messageKey) const {
  if (hasSucceeded) return;
  Report(problem, IsOpen() ? errno : 0);
  KOVRA_THROW(ProductException(messageKey));
}

bool BinaryFile::IsStillAtPath() const {
  struct stat opened {};
  struct stat named {};
  return IsOpen() && fstat(fileno(GetStream()), &opened) == 0 && stat(m_fileName.c_str(), &named) == 0 &&
         opened.st_ino == named.st_ino && opened.st_dev == named.st_dev;
}

std::int64_t BinaryFile::GetFileSize() const {
  struct stat status {};
  return IsOpen() && fstat(fileno(GetStream()), &status) == 0 ? status.st_size : -1;
}

std::int64_t BinaryFile::Read(void* buffer, std::int64_t size) {
  if (!IsOpen() || !buffer || size <= 0) return -1;
  const std::size_t count = std::fread(buffer, 1, static_cast<std::size_t>(size), GetStream());
  if (std::ferror(GetStream())) Report("Failed to read", errno);
  std::clearerr(GetStream());
  return static_cast<std::int64_t>(count);
}

std::int64_t BinaryFile::Write(const void* buffer, std::int64_t size) {
  if (!IsOpen() || !buffer || size <= 0) return -1;
  const std::size_t count = std::fwrite(buffer, 1, static_cast<std::size_t>(size), GetStream());
  if (count < static_cast<std::size_t>(size)) Report("Failed to write", errno);
  return static_cast<std::int64_t>(count);
}

std::int64_t BinaryFile::GetPosition() const { return IsOpen() ? ftello(GetStream()) : -1; }

std::int64_t BinaryFile::Seek(std::int64_t offset, SeekFrom origin) {
  if (!IsOpen()) return -1;
  if (origin == SeekFrom::Backwards) {
    if (offset == std::numeric_limits<std::int64_t>::min()) return -1;
    offset = -offset;
  }
  const int whence = origin == SeekFrom::Beginning ? SEEK_SET : origin == SeekFrom::End ? SEEK_END : SEEK_CUR;
  if (fseeko(GetStream(), offset, whence) == 0) return GetPosition();
  Report("Failed to seek in", errno);
  return -1;
}

void BinaryFile::Flush() {
  Require(IsOpen() && (m_mode == OPENMODE_READONLY || std::fflush(GetStream()) == 0), "Failed to write");
}

void BinaryFile::Extend(std::int64_t size) {
  Flush();
  if (size > GetFileSize()) Require(ftruncate(fileno(GetStream()), size) == 0, "Failed to extend");
}

void BinaryFile::TruncateAtCurrent() {
  Flush();
  Require(ftruncate(fileno(GetStream()), GetPosition()) == 0, "Failed to truncate",
          GetPosition() == 0 ? u"CannotClearFile" : u"IOError");
}

void BinaryFile::Clear() {
  Seek(0, SeekFrom::Beginning);
  TruncateAtCurrent();
}

void BinaryFile::ReOpen(FileOpenMode mode) {
  Require(IsOpen() && m_mode != OPENMODE_SWAP, "Failed to reopen");
  Close();
  m_mode = mode;
  Open();
}

void BinaryFile::Delete() {
  Close();
  if (m_mode != OPENMODE_SWAP && !FileSystemUtils::RemoveFile(m_fileName)) Report("Failed to delete", errno);
}

bool TextFile::ReadLine(std::string& line) {
  Require(IsOpen(), "Failed to read");
  char* text = nullptr;
  std::size_t capacity = 0;
  const ssize_t length = getline(&text, &capacity, GetStream());
  const std::unique_ptr<char, decltype(&std::free)> owner(text, &std::free);
  Require(length >= 0 || std::feof(GetStream()), "Failed to read");
  line.assign(text, length > 0 ? static_cast<std::size_t>(length) : 0);
  if (line.ends_with('\n')) {
    line.pop_back();
    if (line.ends_with('\r')) line.pop_back();
  }
  return length > 0;
}

void TextFile::WriteLine(std::string_view line) {
  const std::string text = std::string(line) + '\n';
  const auto size = static_cast<std::int64_t>(text.size());
  if (Write(text.data(), size) < size) KOVRA_THROW(ProductException(u"IOError"));
}

}  // namespace Kovra::Support
