#pragma once

#include <string>
#include <utility>

// File names and folders. Paths are bytes, with "/" between their parts.
namespace Kovra::Support::FileSystemUtils {

// {folder with its "/", file name}; the folder is empty if the path has none.
std::pair<std::string, std::string> SplitPath(const std::string& path);
// {name, extension with its "."}; a "." that begins a hidden file's name begins no extension.
std::pair<std::string, std::string> SplitExtension(const std::string& fileName);

bool RemoveFile(const std::string& path);
// Never replaces a file.
bool RenameFile(const std::string& from, const std::string& to);

}  // namespace Kovra::Support::FileSystemUtils
