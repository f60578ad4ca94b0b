#pragma once

#include <map>
#include <string>
#include <string_view>

#include "Support/Variant.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {

// Orders setting names case-insensitively. The order is the same in every locale, including Turkish.
struct SettingNameLess {
  bool operator()(const kovra_wstring& a, const kovra_wstring& b) const {
    return a.Compare(b, ComparisonMode::CaseInsensitive) < 0;
  }
};
using SettingMap = std::map<kovra_wstring, Variant, SettingNameLess>;

// Returns whether the name suggests a secret, as "Password" and "AccessToken" do. Logs and traces hide the
// value of such a setting, even if the driver doesn't know the setting.
bool IsSecretSettingName(std::string_view name);

// Call this function after a settings file could not be opened. If the process has no file descriptor left,
// it throws ProductException "CannotOpenFile", because the file must not count as missing then.
void RequireFileDescriptor(const std::string& path);

namespace IniFileConfigurationReader {

// Adds the settings of one section to the map, replacing those of the same name. Returns false if the file
// can't be opened. A missing section adds nothing. A relative file name refers to the folder of this library.
// The syntax is:
//
//   # "#" and ";" start a comment anywhere, even between quotes
//   [Section]
//   Key = value
//   Key = "  value that keeps its spaces"
//
// Any other nonempty line, in any section, throws ProductException "IniParseError" with the path and the line
// number.
bool LoadConfiguration(SettingMap& settings, const std::string& fileName, const std::string& section);

}  // namespace IniFileConfigurationReader

// Linux has no system registry, so an ini file emulates each registry root. The section names are the key
// paths, and a value is either a string or a number in the form "dword:5" or "qword:5".
enum class RegistryRoot { LocalMachine, CurrentUser };

struct RegistryFiles {
  std::string localMachine;
  std::string currentUser;

  // Returns /etc/kovra/registry.ini and $HOME/.config/kovra/registry.ini. The second is empty without HOME.
  static RegistryFiles GetDefault();
};

namespace RegistryConfigurationReader {

// Adds the values of one registry key to the map. A missing key adds nothing. If the root is CurrentUser and
// the key doesn't exist there, it is read from LocalMachine; the two are never merged. The value named
// "Driver" holds the path of the library, and is skipped unless `includeDriverValue` is true.
void LoadConfiguration(SettingMap& settings, RegistryRoot root, const std::string& keyPath,
                       bool includeDriverValue = false,
                       const RegistryFiles& files = RegistryFiles::GetDefault());

}  // namespace RegistryConfigurationReader

}  // namespace Kovra::Support
