#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

namespace Kovra::Support {

enum FileOpenMode {
  OPENMODE_READONLY = 1,
  OPENMODE_APPEND = 3,  // creates the file, and its folder (not the folders above)
};

// A file of lines, open until the object goes. Failures are traced. For one thread at a time.
class TextFile {
 public:
  // A file that can't be opened leaves the object closed; then only IsOpen may be called.
  TextFile(const std::string& fileName, FileOpenMode mode);

  bool IsOpen() const { return m_stream != nullptr; }
  std::int64_t GetFileSize() const;
  bool HasName() const;  // false once the file was renamed, replaced or deleted

  // False at the end of the file. The lines may end with "\r\n" too. Throws ProductException "IOError".
  bool ReadLine(std::string& line);
  // In one piece, so that lines of several writers of a file don't mix. False if it can't be written.
  bool WriteLine(std::string_view line);

 private:
  struct Closer {
    void operator()(std::FILE* stream) const { std::fclose(stream); }
  };

  std::string m_fileName;
  std::unique_ptr<std::FILE, Closer> m_stream;
};

}  // namespace Kovra::Support
