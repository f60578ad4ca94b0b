#include "Support/PlatformAbstraction/FileSystemUtils.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

namespace Kovra::Support::FileSystemUtils {

std::pair<std::string, std::string> SplitPath(const std::string& path) {
  const std::size_t nameAt = path.rfind('/') + 1;
  return {path.substr(0, nameAt), path.substr(nameAt)};
}

std::pair<std::string, std::string> SplitExtension(const std::string& fileName) {
  const std::size_t point = fileName.rfind('.');
  if (point == fileName.npos || point < 2) return {fileName, ""};
  return {fileName.substr(0, point), fileName.substr(point)};
}

int OpenLog(const std::string& path) {
  const int file =
      open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600);
  struct stat status {};
  if (file < 0 || fstat(file, &status) != 0) return file;
  // Terminals and /dev/null may belong to root. Only root can create such a device.
  if (status.st_uid == geteuid() || S_ISCHR(status.st_mode)) return file;
  close(file);
  errno = EPERM;
  return -1;
}

bool RemoveFile(const std::string& path) { return unlink(path.c_str()) == 0; }

bool RenameFile(const std::string& from, const std::string& to) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
  // Some file systems don't support RENAME_NOREPLACE.
  return errno == EINVAL && access(to.c_str(), F_OK) != 0 && std::rename(from.c_str(), to.c_str()) == 0;
}

}  // namespace Kovra::Support::FileSystemUtils
