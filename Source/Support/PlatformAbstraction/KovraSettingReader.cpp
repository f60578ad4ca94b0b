/*
 * Keeps one process-wide set of driver settings behind a lock. The first read loads the sources,
 * and lookups then try the values set by this process before the loaded ones. Loading and setting
 * a value both go through State::Change, which compares the watched values before and after and
 * calls the listeners. ReadStoredSettings and StoreSettings work on the files directly, so a
 * process that has already loaded its settings doesn't see a stored value until Reset and another
 * load.
 */
#include "Support/PlatformAbstraction/KovraSettingReader.h"

#include <filesystem>
#include <mutex>
#include <optional>
#include <system_error>
#include <utility>
#include <vector>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ConfigurationReader.h"
#include "Support/PlatformAbstraction/ConfigurationWriter.h"
#include "Support/PlatformAbstraction/ICU/ICUUtils.h"
#include "Support/PlatformAbstraction/ICU/StreamConverter.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/Tools/NeverDestroyed.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support::KovraSettingReader {

namespace {

struct Registration {
  ISettingListener* listener;
  std::string key;
};

// Guarded by g_lock. The methods don't lock, so their callers have to hold it.
struct State {
  std::string iniFileName;
  std::string registryKeyPath;
  std::string section;
  bool isLoaded = false;
  SettingMap loaded;
  SettingMap overrides;  // Set by SetSetting.
  std::vector<Registration> registrations;

  void Load();
  std::string Find(const std::string& key) const;
  // Runs `change`, and then notifies the listeners of the settings whose values have changed.
  template <class Body>
  void Change(Body&& change);
};

void State::Load() {
  // The sources aren't set while the driver is shut down, for instance after a failed start. An empty set of
  // settings must not be cached then, because the next start would use it.
  if (section.empty()) return;
  // Read into a local map, so that a malformed file, which throws here, leaves the cached values
  // and isLoaded as they were.
  SettingMap settings;
  if (!IniFileConfigurationReader::LoadConfiguration(settings, iniFileName, section))
    RegistryConfigurationReader::LoadConfiguration(settings, RegistryRoot::CurrentUser,
                                                   "SOFTWARE\\" + registryKeyPath + '\\' + section);
  // Must be set before Change: a listener may call ReadSetting, which would otherwise start
  // another load from inside this one.
  isLoaded = true;
  Change([&] { loaded = std::move(settings); });
}

// Never loads anything. A missing setting and one set to an empty string look the same to the
// caller.
std::string State::Find(const std::string& key) const {
  const kovra_wstring name = Utf8ToWString(key);
  for (const SettingMap* settings : {&overrides, &loaded})
    if (const auto found = settings->find(name); found != settings->end())
      return found->second.GetStringValue();
  return "";
}

template <class Body>
void State::Change(Body&& change) {
  // Work on a copy, because a listener may register or unregister from its callback, which would
  // shift the entries that oldValues is matched to by index.
  const std::vector<Registration> listening = registrations;
  std::vector<std::string> oldValues;
  for (const auto& [listener, key] : listening) oldValues.push_back(Find(key));
  change();
  StreamConverterFactory::SetUseOptimized(!Variant(Find("DisableOptimizedEncodingConverter")).GetBoolValue());
  for (std::size_t i = 0; i < listening.size(); ++i) {
    const std::string value = Find(listening[i].key);
    // Compares effective values: if LogLevel is overridden with "5" and a load then brings "3",
    // Find gives "5" both times and its listener isn't called.
    if (value != oldValues[i]) listening[i].listener->OnSettingChanged(listening[i].key, oldValues[i], value);
  }
}

std::recursive_mutex g_lock;

// The state is never destroyed, because threads may read settings while the process exits.
State& GetState() {
  static NeverDestroyed<State> state;
  return *state;
}

// Like ReadSetting, but returns an empty string if the settings file is malformed. Use it for the settings
// that the driver needs in order to report the malformed file.
std::string ReadSettingOrEmpty(const std::string& key) {
  try {
    return ReadSetting(key);
  } catch (...) {
    // The failed load left isLoaded false, so a later ReadSetting reads the file again and can
    // still report the error.
    return {};
  }
}

// Leaves an empty folder empty, because a lone "/" would mean the root folder. "logs" becomes
// "logs/", and "logs/" stays as it is.
std::string AppendSlash(std::string folder) {
  if (!folder.empty() && !folder.ends_with('/')) folder += '/';
  return folder;
}

[[noreturn]] void ThrowInvalidEncoding(const char* message) {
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
  State fresh;
  // Bypasses Change, so listeners aren't called when the values disappear. After the next load
  // they are called with an empty old value, even if a setting is "3" both before and after the
  // reset.
  fresh.registrations = std::move(GetState().registrations);
  GetState() = std::move(fresh);
}

std::string ReadSetting(const std::string& key) {
  const std::lock_guard lock(g_lock);
  State& state = GetState();
  if (!state.isLoaded) state.Load();
  return state.Find(key);
}

void SetSetting(const std::string& key, const std::string& value) {
  const std::lock_guard lock(g_lock);
  State& state = GetState();
  // Doesn't load the sources. The entry also hides a value that is loaded later, because Find
  // looks at the overrides first.
  state.Change([&] { state.overrides.insert_or_assign(Utf8ToWString(key), Utf8ToWString(value)); });
}

void RegisterListener(ISettingListener& listener, const std::string& key) {
  const std::lock_guard lock(g_lock);
  // Stores only the address, so the listener must unregister before it is destroyed, with the key
  // in the same spelling.
  GetState().registrations.push_back({&listener, key});
}

void UnregisterListener(ISettingListener& listener, std::string_view key) noexcept {
  const std::lock_guard lock(g_lock);
  std::erase_if(GetState().registrations, [&](const Registration& registration) {
    return registration.listener == &listener && registration.key == key;
  });
}

bool GetUseLogPrefix() {
  const kovra_wstring value = Utf8ToWString(ReadSetting("UseLogPrefix"));
  return value.IsEqual(u"1", false) || value.IsEqual(u"true", false);
}

bool GetTraceToStdErr() { return ReadSetting("TRACETOSTDERR") == "1"; }

std::string GetDriverLocale() {
  const std::string locale = ReadSettingOrEmpty("DriverLocale");
  return locale.empty() ? "en-US" : locale;
}

std::string GetLogPath() {
  const std::string folder = ReadSetting("LogPath");
  return AppendSlash(folder.empty() ? "." : folder);
}

std::string GetErrorMessagesPath(const std::string& baseFolder) {
  const std::string folder = ReadSettingOrEmpty("ERRORMESSAGESPATH");
  return AppendSlash(Platform::IsRelativePath(folder) ? AppendSlash(baseFolder) + folder : folder);
}

EncodingType GetAppCharEncoding() {
  Platform::LogToStdErr("KovraSettingReader::GetAppCharEncoding()");
  const std::optional<std::string> variable = Platform::GetEnvironmentVariable("KOVRA_APP_ANSI_ENCODING");
  // If the variable has a value, even an empty one, the setting isn't read.
  const std::string name = variable ? *variable : ReadSettingOrEmpty("ANSIENCODING");
  if (name.empty()) return EncodingType::None;
  // These two names give no byte order, so little-endian is chosen here. The comparison is
  // case-sensitive: "utf-16" goes on to GetEncodingEnum.
  if (name == "UTF-16") return EncodingType::Utf16LE;
  if (name == "UTF-32") return EncodingType::Utf32LE;
  try {
    return ICUUtils::GetEncodingEnum(name);
  } catch (...) {
    ThrowInvalidEncoding("ANSIEncoding setting is not a legal encoding.");
  }
}

EncodingType GetDriverManagerEncoding() {
  Platform::LogToStdErr("KovraSettingReader::GetDriverManagerEncoding()");
  const std::string name = ReadSettingOrEmpty("DRIVERMANAGERENCODING");
  if (name == "UTF-8") return EncodingType::Utf8;
  if (name == "UTF-16") return EncodingType::Utf16LE;
  if (name == "UTF-32") return EncodingType::Utf32LE;
  // Other spellings, such as "utf-8", end here too. An empty name, which a malformed file also
  // gives, falls through to the default.
  if (!name.empty()) ThrowInvalidEncoding("DriverManagerEncoding setting is not a legal encoding.");
  Platform::LogToStdErr("DriverManagerEncoding setting not loaded, using default: UTF-16_LE.");
  return EncodingType::Utf16LE;
}

namespace {

// A copy of the source names, taken under one lock so that they belong together. The slow file
// access can then run without the lock.
struct Sources {
  std::string iniFile, section, registryKey;

  static Sources Get() {
    const std::lock_guard lock(g_lock);
    const State& state = GetState();
    const bool isBesideLibrary = Platform::IsRelativePath(state.iniFileName);
    return {(isBesideLibrary ? Platform::GetModuleFolder() : "") + state.iniFileName, state.section,
            "SOFTWARE\\" + state.registryKeyPath + '\\' + state.section};
  }
};

}  // namespace

SettingMap ReadStoredSettings() {
  const Sources sources = Sources::Get();
  SettingMap settings;
  if (!IniFileConfigurationReader::LoadConfiguration(settings, sources.iniFile, sources.section))
    RegistryConfigurationReader::LoadConfiguration(settings, RegistryRoot::CurrentUser, sources.registryKey);
  return settings;
}

void StoreSettings(const SettingMap& changed) {
  const Sources sources = Sources::Get();
  const RegistryFiles registry = RegistryFiles::GetDefault();
  // If this write fails, the error goes to the caller. Falling back to the registry would be
  // useless, because an existing ini file hides it.
  if (std::filesystem::is_regular_file(sources.iniFile))
    return WriteConfiguration(sources.iniFile, sources.section, changed);
  // Prefer a registry file that already has the key, because a new ini file would hide its settings.
  for (const std::string& file : {registry.currentUser, registry.localMachine}) {
    if (!ReadSectionLines(file, sources.registryKey, IniSyntax::DriverSettings).empty())
      return WriteConfiguration(file, sources.registryKey, changed);
  }
  try {
    WriteConfiguration(sources.iniFile, sources.section, changed);
  } catch (const std::system_error&) {
    // Only the administrator may write to the folder of an installed library.
    std::error_code ignored;
    // An error here can be ignored, because the write below then fails and its exception names the
    // file.
    std::filesystem::create_directories(std::filesystem::path(registry.currentUser).parent_path(), ignored);
    WriteConfiguration(registry.currentUser, sources.registryKey, changed);
  }
}

}  // namespace Kovra::Support::KovraSettingReader
