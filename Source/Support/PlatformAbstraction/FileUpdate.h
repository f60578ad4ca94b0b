#pragma once

#include <functional>
#include <string>

namespace Kovra::Support {

// Changes a small text file in two steps, so that a full disk or a missing permission leaves it as it was.
// The constructor reserves the space that the new text needs by appending empty lines, and Commit writes the
// text. Without a successful Commit, the destructor restores the file.
//
// The file is changed in place: it keeps its owner, mode and links, and its folder may be read-only. Failures
// throw std::system_error, whose message names the file. An object is used by one thread.
class FileUpdate {
 public:
  // `edit` receives the current contents and returns the new contents. A missing file is created. If
  // `isPrivate` is true, only the user may access a file that was missing or empty.
  FileUpdate(const std::string& path, const std::function<std::string(const std::string&)>& edit,
             bool isPrivate = false);
  ~FileUpdate();
  FileUpdate(const FileUpdate&) = delete;
  FileUpdate& operator=(const FileUpdate&) = delete;

  void Commit();

 private:
  explicit FileUpdate(const std::string& path);

  void Require(bool hasSucceeded) const;
  bool WriteAt(std::size_t offset, const std::string& text) const;
  bool Replace(const std::string& text) const;

  const std::string m_path;
  const bool m_isNewFile;
  const int m_descriptor;
  enum class State { Untouched, Reserved, Overwritten, Committed } m_state = State::Untouched;
  std::string m_oldText;
  std::string m_newText;
};

}  // namespace Kovra::Support
