#pragma once

#include <string>
#include <utility>

// File names. Paths are bytes, with "/" between their parts.
namespace Kovra::Support::FileSystemUtils {

// {folder with its "/", file name}; the folder is empty if the path has none.
std::pair<std::string, std::string> SplitPath(const std::string& path);
// {name, extension with its "."}. A "." at the first or second place begins no extension: "a.log" has none.
std::pair<std::string, std::string> SplitExtension(const std::string& fileName);

// False, with the reason in errno, if it can't be done.
bool RemoveFile(const std::string& path);
bool RenameFile(const std::string& from, const std::string& to);  // never replaces a file

}  // namespace Kovra::Support::FileSystemUtils
