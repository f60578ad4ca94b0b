#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

namespace Kovra::Support {

class ILogger;

// Only OPENMODE_WRITE_NEW discards the contents of an existing file.
enum FileOpenMode {
  OPENMODE_READONLY = 1,  // The file must exist.
  OPENMODE_WRITE_NEW = 2,
  OPENMODE_APPEND = 3,     // For logs: every write goes to the end. FileSystemUtils::OpenLog has the rules.
  OPENMODE_READWRITE = 4,  // The file must exist.
  OPENMODE_READWRITE_NEW = 5,  // The file is created if it is missing.
  OPENMODE_READAPPEND = 6,
  OPENMODE_SWAP = 7,  // A temporary file, which is unlinked as soon as it is open.
};

enum class SeekFrom { Forwards = 1, Backwards = 2, Beginning = 3, End = 4 };

// Owns an open file. Only the user may access a file that it creates, because logs and swap files contain the
// application's data. Failures are written to the logger, or only to the trace if there is no logger. One
// thread at a time may use it.
class BinaryFile {
 public:
  // Opens the file. A mode that creates the file also creates its folder, but not the folder's parents. On
  // failure, throws ProductException "CannotOpenFile" with the file name and the reason, or leaves the object
  // closed and the reason in errno if `throwOnFailure` is false.
  BinaryFile(const std::string& fileName, FileOpenMode mode, ILogger* logger = nullptr,
             bool throwOnFailure = true);

  bool IsOpen() const { return m_stream != nullptr; }
  const std::string& GetFileName() const { return m_fileName; }
  // Returns false if the open file has since been renamed, replaced or deleted.
  bool IsStillAtPath() const;

  // These functions return -1 if the file is closed or an argument is invalid. Read and Write return the
  // number of bytes transferred, which is less than `size` at the end of the file and after an error.
  std::int64_t GetFileSize() const;  // Doesn't count data that has not been flushed.
  std::int64_t Read(void* buffer, std::int64_t size);
  std::int64_t Write(const void* buffer, std::int64_t size);
  std::int64_t GetPosition() const;
  std::int64_t Seek(std::int64_t offset, SeekFrom origin);  // Returns the new position.

  // On failure these functions throw ProductException "IOError", or "CannotClearFile" if the file can't be
  // truncated to zero bytes.
  void Flush();
  void Extend(std::int64_t size);  // Pads the file with zeros; never shortens it.
  void TruncateAtCurrent();
  void Clear();

  void ReOpen(FileOpenMode mode);  // Closes the file and opens the same path again.
  void Close() { m_stream.reset(); }
  void Delete();  // Closes the file and deletes it.

 protected:
  std::FILE* GetStream() const { return m_stream.get(); }
  // Logs or traces a failure. Always returns false.
  bool Report(const char* problem, int error) const;
  // Reports the problem and throws ProductException if `hasSucceeded` is false.
  void Require(bool hasSucceeded, const char* problem, const char16_t* messageKey = u"IOError") const;

 private:
  struct Closer {
    void operator()(std::FILE* stream) const { std::fclose(stream); }
  };

  int Open();  // Returns 0 on success and the errno value on failure.

  std::string m_fileName;
  FileOpenMode m_mode;
  ILogger* m_logger;
  std::unique_ptr<std::FILE, Closer> m_stream;
};

// A file that is read and written line by line. Lines end with "\n"; ReadLine also accepts "\r\n".
class TextFile : public BinaryFile {
 public:
  using BinaryFile::BinaryFile;

  // Returns false at the end of the file. Throws ProductException "IOError" on failure.
  bool ReadLine(std::string& line);
  // Writes the line and its "\n" with one call, so that the lines of concurrent writers don't interleave.
  void WriteLine(std::string_view line);

  void Extend(std::int64_t) = delete;  // Zero bytes don't belong in a text file.
};

}  // namespace Kovra::Support
