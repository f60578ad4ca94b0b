#include "Support/PlatformAbstraction/ConfigurationReader.h"

#include <cerrno>
#include <optional>
#include <string_view>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ErrorText.h"
#include "Support/PlatformAbstraction/File.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {

namespace {

using StringUtils::Trim;

// Returns the value without its enclosing quotes, if it has any. Returns nullopt if the quotes are
// unbalanced.
std::optional<std::string_view> Unquote(std::string_view value) {
  if (value.size() < 2 || (value.front() != '\'' && value.front() != '"')) return value;
  if (value.find(value.front(), 1) != value.size() - 1) return std::nullopt;
  return value.substr(1, value.size() - 2);
}

struct IniSection {
  bool fileExists = false;
  bool exists = false;
  SettingMap settings;
};

// Reads one section of an ini file. Raw lines are never traced, because they may contain a password.
IniSection ReadIniSection(const std::string& path, const std::string& sectionName) {
  IniSection section;
  // Files in the working directory are not trusted.
  if (Platform::IsRelativePath(path)) return section;
  TextFile file(path, OPENMODE_READONLY, nullptr, false);
  if (!file.IsOpen()) {
    RequireFileDescriptor(path);
    return section;
  }
  section.fileExists = true;

  const kovra_wstring wanted = Utf8ToWString(sectionName);
  bool isInside = false;
  std::string text;
  for (std::uint32_t number = 1; file.ReadLine(text); ++number) {
    const std::string_view line = Trim(std::string_view(text).substr(0, text.find_first_of("#;")));
    if (line.empty()) continue;
    if (line.front() == '[' && line.back() == ']') {
      const kovra_wstring name = Utf8ToWString(line.substr(1, line.size() - 2));
      isInside = name.IsEqual(wanted, ComparisonMode::CaseInsensitive);
      section.exists |= isInside;
      continue;
    }
    const std::size_t equals = line.find('=');
    const auto value =
        equals == line.npos || equals == 0 ? std::nullopt : Unquote(Trim(line.substr(equals + 1)));
    if (!value)
      KOVRA_THROW(ProductException(u"IniParseError", {Utf8ToWString(path), std::to_string(number)}));
    if (!isInside) continue;
    const std::string key(Trim(line.substr(0, equals)));
    section.settings.insert_or_assign(Utf8ToWString(key), Utf8ToWString(*value));
    KOVRA_TRACE(3, "Key=\"%s\" Value=\"%s\"", key.c_str(),
                IsSecretSettingName(key) ? "***" : std::string(*value).c_str());
  }
  return section;
}

// Converts "dword:5" and "qword:5" to the number 5. Any other value stays a string.
Variant ConvertRegistryValue(const std::string& text) {
  if (text.starts_with("dword:"))
    return NumberConverter::ConvertStringToInteger<std::uint32_t>(text.substr(6), true);
  if (text.starts_with("qword:"))
    return NumberConverter::ConvertStringToInteger<std::uint64_t>(text.substr(6), true);
  return Utf8ToWString(text);
}

}  // namespace

bool IsSecretSettingName(std::string_view name) {
  const std::string lowerCase = StringUtils::ToLower(name);
  for (const char* word : {"pwd", "pass", "token", "secret"})
    if (lowerCase.find(word) != lowerCase.npos) return true;
  return false;
}

void RequireFileDescriptor(const std::string& path) {
  const int error = errno;
  if (error == EMFILE || error == ENFILE)
    KOVRA_THROW(
        ProductException(u"CannotOpenFile", {Utf8ToWString(path), Utf8ToWString(GetErrorText(error))}));
}

bool IniFileConfigurationReader::LoadConfiguration(SettingMap& settings, const std::string& fileName,
                                                   const std::string& sectionName) {
  const bool isBesideLibrary = !fileName.empty() && Platform::IsRelativePath(fileName);
  IniSection section =
      ReadIniSection(isBesideLibrary ? Platform::GetModuleFolder() + fileName : fileName, sectionName);
  for (const auto& [key, value] : section.settings) settings.insert_or_assign(key, value);
  return section.fileExists;
}

RegistryFiles RegistryFiles::GetDefault() {
  const std::string home = Platform::GetEnvironmentVariable("HOME").value_or("");
  return {"/etc/kovra/registry.ini", home.empty() ? "" : home + "/.config/kovra/registry.ini"};
}

void RegistryConfigurationReader::LoadConfiguration(SettingMap& settings, RegistryRoot root,
                                                    const std::string& keyPath, bool includeDriverValue,
                                                    const RegistryFiles& files) {
  IniSection key;
  if (root == RegistryRoot::CurrentUser) key = ReadIniSection(files.currentUser, keyPath);
  if (!key.exists) key = ReadIniSection(files.localMachine, keyPath);
  if (!includeDriverValue) key.settings.erase(u"Driver");
  for (const auto& [name, value] : key.settings)
    settings.insert_or_assign(name, ConvertRegistryValue(value.GetStringValue()));
}

}  // namespace Kovra::Support
