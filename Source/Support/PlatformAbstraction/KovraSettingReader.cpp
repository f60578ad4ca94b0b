#include "Support/PlatformAbstraction/KovraSettingReader.h"

#include <mutex>
#include <optional>
#include <utility>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ConfigurationReader.h"
#include "Support/PlatformAbstraction/ICU/ICUUtils.h"
#include "Support/PlatformAbstraction/ICU/StreamConverter.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support::KovraSettingReader {

namespace {

struct State {
  std::string iniFileName;
  std::string registryKeyPath;
  std::string section;
  bool isLoaded = false;
  SettingMap settings;

  void Load();
  std::string Find(const std::string& key) const;
};

void State::Load() {
  SettingMap loaded;
  if (!IniFileConfigurationReader::LoadConfiguration(loaded, iniFileName, section))
    RegistryConfigurationReader::LoadConfiguration(loaded, RegistryRoot::CurrentUser,
                                                   "SOFTWARE\\" + registryKeyPath + '\\' + section);
  settings = std::move(loaded);
  isLoaded = true;

  const auto disabled = settings.find(u"DisableOptimizedEncodingConverter");
  StreamConverterFactory::SetUseOptimized(disabled == settings.end() || !disabled->second.GetBoolValue());
}

std::string State::Find(const std::string& key) const {
  const auto found = settings.find(Utf8ToWString(key));
  return found == settings.end() ? "" : found->second.GetStringValue();
}

constinit std::mutex g_lock;

// Threads may ask while the process exits.
State& GetState() {
  static NeverDestroyed<State> state;
  return *state;
}

// For the settings that reporting a broken file needs itself.
std::string ReadSettingOrNothing(const std::string& key) {
  try {
    return ReadSetting(key);
  } catch (...) {
    return {};
  }
}

std::string AppendSlash(std::string folder) {
  if (!folder.empty() && !folder.ends_with('/')) folder += '/';
  return folder;
}

[[noreturn]] void ThrowNoEncoding(const char* message) {
  Platform::LogToStdErr(message);
  KOVRA_THROW(StartupInitException(message));
}

}  // namespace

void SetConfigurationSources(const std::string& iniFileName, const std::string& registryKeyPath,
                             const std::string& section) {
  const std::lock_guard lock(g_lock);
  State& state = GetState();
  state.iniFileName = iniFileName;
  state.registryKeyPath = registryKeyPath;
  state.section = section;
}

void SetIniFileName(const std::string& iniFileName) {
  const std::lock_guard lock(g_lock);
  GetState().iniFileName = iniFileName;
}

void SetRegistryKeyPath(const std::string& registryKeyPath) {
  const std::lock_guard lock(g_lock);
  GetState().registryKeyPath = registryKeyPath;
}

std::string GetIniFileName() {
  const std::lock_guard lock(g_lock);
  return GetState().iniFileName;
}

void Reset() {
  const std::lock_guard lock(g_lock);
  GetState() = {};
}

std::string ReadSetting(const std::string& key) {
  const std::lock_guard lock(g_lock);
  State& state = GetState();
  if (!state.isLoaded) state.Load();
  return state.Find(key);
}

bool GetUseLogPrefix() {
  const kovra_wstring value = Utf8ToWString(ReadSetting("UseLogPrefix"));
  return value.IsEqual(u"1", false) || value.IsEqual(u"true", false);
}

bool GetTraceToStdErr() { return ReadSetting("TRACETOSTDERR") == "1"; }

std::string GetDriverLocale() {
  const std::string locale = ReadSettingOrNothing("DriverLocale");
  return locale.empty() ? "en-US" : locale;
}

std::string GetLogPath() {
  const std::string folder = ReadSetting("LogPath");
  return AppendSlash(folder.empty() ? "." : folder);
}

std::string GetErrorMessagesPath(const std::string& baseFolder) {
  const std::string folder = ReadSettingOrNothing("ERRORMESSAGESPATH");
  return AppendSlash(Platform::IsRelativePath(folder) ? AppendSlash(baseFolder) + folder : folder);
}

EncodingType GetAppCharEncoding() {
  Platform::LogToStdErr("KovraSettingReader::GetAppCharEncoding()");
  const std::optional<std::string> variable = Platform::GetEnvironmentVariable("KOVRA_APP_ANSI_ENCODING");
  const std::string name = variable ? *variable : ReadSettingOrNothing("ANSIENCODING");
  if (name.empty()) return EncodingType::None;
  if (name == "UTF-16") return EncodingType::Utf16LE;
  if (name == "UTF-32") return EncodingType::Utf32LE;
  try {
    return ICUUtils::GetEncodingEnum(name);
  } catch (...) {
    ThrowNoEncoding("ANSIEncoding setting is not a legal encoding.");
  }
}

EncodingType GetDriverManagerEncoding() {
  Platform::LogToStdErr("KovraSettingReader::GetDriverManagerEncoding()");
  const std::string name = ReadSettingOrNothing("DRIVERMANAGERENCODING");
  if (name == "UTF-8") return EncodingType::Utf8;
  if (name == "UTF-16") return EncodingType::Utf16LE;
  if (name == "UTF-32") return EncodingType::Utf32LE;
  if (!name.empty()) ThrowNoEncoding("DriverManagerEncoding setting is not a legal encoding.");
  Platform::LogToStdErr("DriverManagerEncoding setting not loaded, using default: UTF-16_LE.");
  return EncodingType::Utf16LE;
}

}  // namespace Kovra::Support::KovraSettingReader
