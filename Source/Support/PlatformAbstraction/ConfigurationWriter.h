#pragma once

#include <string>

#include "Support/PlatformAbstraction/ConfigurationReader.h"

namespace Kovra::Support {

enum class IniSyntax {
  DriverSettings,  // as IniFileConfigurationReader reads it: values may be quoted, comments may follow them
  OdbcIni,         // as libodbcinst reads it: values are literal, and a comment takes a whole line
};

// These edit one section in the text of an ini file. All other lines, including comments, stay as they are.
// SetEntries appends the section if it is missing.
std::string SetEntries(const std::string& text, const std::string& section, const SettingMap& changed,
                       IniSyntax syntax);
std::string RemoveSection(const std::string& text, const std::string& section, IniSyntax syntax);

// Changes settings in one section of a file of driver settings. If that fails, the file stays as it was and
// std::system_error is thrown, whose message names the file.
void WriteConfiguration(const std::string& path, const std::string& section, const SettingMap& changed);

// Returns whether a file of driver settings has that section.
bool HasSection(const std::string& path, const std::string& section);

}  // namespace Kovra::Support
