#pragma once

#include <map>
#include <string>
#include <string_view>

#include "Support/Variant.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {

// Names of settings differ by more than case; this is the same in every locale, the Turkish ones included.
struct SettingNameLess {
  bool operator()(const kovra_wstring& a, const kovra_wstring& b) const {
    return a.Compare(b, ComparisonMode::CaseInsensitive) < 0;
  }
};
using SettingMap = std::map<kovra_wstring, Variant, SettingNameLess>;

// Whether the name suggests a secret, as "Password" or "AccessToken" do. Logs and traces hide such values
// even if the driver doesn't know the setting.
bool IsSecretSettingName(std::string_view name);

namespace IniFileConfigurationReader {

// Adds the settings of one section to the map, replacing those of the same name. False if there is no such
// file; a section that is missing or empty adds nothing. A relative name means the folder of this library.
//
//   # "#" and ";" begin a comment everywhere, even between quotes
//   [Section]
//   Key = value
//   Key = "  value that keeps its blanks"
//
// A line that is none of these, in whatever section, throws ProductException "IniParseError" with the path
// and the number of the line.
bool LoadConfiguration(SettingMap& settings, const std::string& fileName, const std::string& section);

}  // namespace IniFileConfigurationReader

// Stands in for a system registry: each root is an ini file, whose sections are the paths of the keys and
// whose values are text, "dword:5" or "qword:5".
enum class RegistryRoot { LocalMachine, CurrentUser };

struct RegistryFiles {
  std::string localMachine;
  std::string currentUser;

  // /etc/kovra/registry.ini and ~/.config/kovra/registry.ini
  static RegistryFiles GetDefault();
};

namespace RegistryConfigurationReader {

// Adds the values of one key to the map; a key that doesn't exist adds nothing. What the current user's root
// doesn't have is looked for in the machine's. The value named "Driver" says where the library lies and is no
// setting.
void LoadConfiguration(SettingMap& settings, RegistryRoot root, const std::string& keyPath,
                       bool includeDriverValue = false,
                       const RegistryFiles& files = RegistryFiles::GetDefault());

}  // namespace RegistryConfigurationReader

}  // namespace Kovra::Support
