#include "Support/PlatformAbstraction/FileUpdate.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <tuple>

namespace Kovra::Support {

FileUpdate::FileUpdate(const std::string& path)
    : m_path(path),
      m_isNewFile(faccessat(AT_FDCWD, path.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) != 0 && errno == ENOENT),
      m_descriptor(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666)) {
  Require(m_descriptor >= 0);
}

// Because this constructor delegates, the destructor also runs when its body throws.
FileUpdate::FileUpdate(const std::string& path, const std::function<std::string(const std::string&)>& edit,
                       bool isPrivate)
    : FileUpdate(path) {
  char buffer[4096];
  while (const ssize_t length = read(m_descriptor, buffer, sizeof buffer)) {
    Require(length > 0);
    m_oldText.append(buffer, static_cast<std::size_t>(length));
  }
  if (isPrivate && m_oldText.empty()) std::ignore = fchmod(m_descriptor, 0600);
  m_newText = edit(m_oldText);
  if (m_newText.size() <= m_oldText.size()) return;
  m_state = State::Reserved;
  // Network file systems report a full disk only when the data is flushed.
  Require(WriteAt(m_oldText.size(), std::string(m_newText.size() - m_oldText.size(), '\n')) &&
          fsync(m_descriptor) == 0);
}

FileUpdate::~FileUpdate() {
  if (m_state == State::Reserved) std::ignore = ftruncate(m_descriptor, static_cast<off_t>(m_oldText.size()));
  if (m_state == State::Overwritten) Replace(m_oldText);
  if (m_state != State::Committed && m_isNewFile) unlink(m_path.c_str());
  close(m_descriptor);
}

void FileUpdate::Commit() {
  m_state = State::Overwritten;
  Require(Replace(m_newText));
  m_state = State::Committed;
}

void FileUpdate::Require(bool hasSucceeded) const {
  if (!hasSucceeded) throw std::system_error(errno, std::generic_category(), m_path);
}

bool FileUpdate::WriteAt(std::size_t offset, const std::string& text) const {
  for (std::size_t done = 0; done < text.size();) {
    const ssize_t length =
        pwrite(m_descriptor, text.data() + done, text.size() - done, static_cast<off_t>(offset + done));
    if (length < 0) return false;
    done += static_cast<std::size_t>(length);
  }
  return true;
}

// The file is truncated last. If writing fails, the file then still has the disk space that is needed to
// restore the old text.
bool FileUpdate::Replace(const std::string& text) const {
  return WriteAt(0, text) && fsync(m_descriptor) == 0 &&
         ftruncate(m_descriptor, static_cast<off_t>(text.size())) == 0;
}

}  // namespace Kovra::Support
