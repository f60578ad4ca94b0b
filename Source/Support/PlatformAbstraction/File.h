#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

namespace Kovra::Support {

class ILogger;

// Only OPENMODE_WRITE_NEW drops what an existing file holds.
enum FileOpenMode {
  OPENMODE_READONLY = 1,  // must exist
  OPENMODE_WRITE_NEW = 2,
  OPENMODE_APPEND = 3,         // every write goes to the end
  OPENMODE_READWRITE = 4,      // must exist
  OPENMODE_READWRITE_NEW = 5,  // created if missing
  OPENMODE_READAPPEND = 6,
  OPENMODE_SWAP = 7,  // has no name once it is open, and is gone when closed
};

enum class SeekFrom { Forwards = 1, Backwards = 2, Beginning = 3, End = 4 };

// An open file. What fails is traced, and logged if there is a logger. For one thread at a time.
class BinaryFile {
 public:
  // Creates the folder of a file that is to be written (not the folders above). If the file can't be opened,
  // throws ProductException "CannotOpenFile" with its name and the reason, or leaves the object closed.
  BinaryFile(const std::string& fileName, FileOpenMode mode, ILogger* logger = nullptr,
             bool throwOnFailure = true);

  bool IsOpen() const { return m_stream != nullptr; }
  const std::string& GetFileName() const { return m_fileName; }
  bool HasName() const;  // false once the file was renamed, replaced or deleted

  // These return -1 when nothing can be done. Read and Write tell how many bytes it were, fewer than asked
  // for at the end of the file and on errors.
  std::int64_t GetFileSize() const;  // of what was flushed
  std::int64_t Read(void* buffer, std::int64_t size);
  std::int64_t Write(const void* buffer, std::int64_t size);
  std::int64_t GetPosition() const;
  std::int64_t Seek(std::int64_t offset, SeekFrom origin);  // returns the new position

  // These throw ProductException "IOError", Clear "CannotClearFile".
  void Flush();
  void Extend(std::int64_t size);  // with zeros; never shortens
  void TruncateAtCurrent();
  void Clear();

  void ReOpen(FileOpenMode mode);  // by its name
  void Close() { m_stream.reset(); }
  void Delete();  // closes the file as well

 protected:
  std::FILE* GetStream() const { return m_stream.get(); }
  bool Report(const char* problem, int error) const;  // returns false
  // Throws, after a report, if `isDone` is false.
  void Require(bool isDone, const char* problem, const char16_t* messageKey = u"IOError") const;

 private:
  struct Closer {
    void operator()(std::FILE* stream) const { std::fclose(stream); }
  };

  int Open();  // returns the errno of a failure

  std::string m_fileName;
  FileOpenMode m_mode;
  ILogger* m_logger;
  std::unique_ptr<std::FILE, Closer> m_stream;
};

// A file of lines that end with "\n", or "\r\n" when read.
class TextFile : public BinaryFile {
 public:
  using BinaryFile::BinaryFile;

  // False at the end of the file. Throws like Flush.
  bool ReadLine(std::string& line);
  // In one piece, so that lines of several writers of a file don't mix.
  void WriteLine(std::string_view line);

  void Extend(std::int64_t) = delete;  // zeros are no text
};

}  // namespace Kovra::Support
