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

// These functions return false on failure and leave the reason in errno.
bool RemoveFile(const std::string& path);
bool RenameFile(const std::string& from, const std::string& to);  // Fails if `to` exists.

}  // namespace Kovra::Support::FileSystemUtils
