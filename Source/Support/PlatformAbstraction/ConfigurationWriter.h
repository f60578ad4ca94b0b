#pragma once

#include <string>
#include <vector>

#include "Support/PlatformAbstraction/ConfigurationReader.h"

namespace Kovra::Support {

enum class IniSyntax {
  DriverSettings,  // IniFileConfigurationReader's syntax: values may be quoted and followed by a comment.
  OdbcIni,         // libodbcinst's syntax: values are literal, and a comment takes a whole line.
};

// SetEntries and RemoveSection take the contents of an ini file, edit one section and return the new
// contents. All other lines, including comments, are kept. SetEntries appends the section if it is missing.
std::string SetEntries(const std::string& text, const std::string& section, const SettingMap& changed,
                       IniSyntax syntax);
std::string RemoveSection(const std::string& text, const std::string& section, IniSyntax syntax);

// Changes settings in one section of a driver settings file. On failure, leaves the file unchanged and throws
// std::system_error, whose message names the file.
void WriteConfiguration(const std::string& path, const std::string& section, const SettingMap& changed);

// Returns the lines of a section as they are written in the file, including its header but no comments or
// blank lines. The result is empty if the file or the section doesn't exist.
std::vector<std::string> ReadSectionLines(const std::string& path, const std::string& section,
                                          IniSyntax syntax);

}  // namespace Kovra::Support
