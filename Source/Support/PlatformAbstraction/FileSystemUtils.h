#pragma once

#include <string>
#include <utility>

// Helpers for files and paths. A path is a byte string whose components are separated by "/".
namespace Kovra::Support::FileSystemUtils {

// Returns the folder, including its final "/", and the file name. The folder is empty if the path has no "/".
std::pair<std::string, std::string> SplitPath(const std::string& path);
// Returns the stem and the extension, including its ".". A "." in the first two characters doesn't start an
// extension, so "a.log" has none.
std::pair<std::string, std::string> SplitExtension(const std::string& fileName);

// Opens a log for appending, and creates it for the user alone if it is missing. In a folder that others can
// write, they could place a link or a file of their own under the log's name, so both are refused. A named
// pipe never makes the caller wait. Returns -1 on failure and leaves the reason in errno.
int OpenLog(const std::string& path);

// These functions return false on failure and leave the reason in errno.
bool RemoveFile(const std::string& path);
bool RenameFile(const std::string& from, const std::string& to);  // Fails if `to` exists.

}  // namespace Kovra::Support::FileSystemUtils
