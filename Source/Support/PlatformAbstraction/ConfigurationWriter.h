#pragma once

#include <string>

#include "Support/PlatformAbstraction/ConfigurationReader.h"

namespace Kovra::Support {

// Changes settings in one section of an ini file, as IniFileConfigurationReader reads it. Everything else in
// the file stays as it is, comments included. False if the file can't be written.
bool WriteConfiguration(const std::string& path, const std::string& section, const SettingMap& changed);

// Whether the file has that section.
bool HasSection(const std::string& path, const std::string& section);

}  // namespace Kovra::Support
