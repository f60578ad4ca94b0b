#pragma once

#include <string>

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

// Returns whether a driver settings file has the section.
bool HasSection(const std::string& path, const std::string& section);

}  // namespace Kovra::Support
