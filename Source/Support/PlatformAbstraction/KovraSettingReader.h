#pragma once

#include <string>
#include <string_view>

#include "Support/EncodingType.h"
#include "Support/PlatformAbstraction/ConfigurationReader.h"

namespace Kovra::Support {

// A listener for changes to driver-wide settings. It is called on the thread that loads or changes a setting,
// while that thread holds the settings lock. That lock is recursive, so the listener may read settings.
class ISettingListener {
 public:
  virtual void OnSettingChanged(const std::string& key, const std::string& oldValue,
                                const std::string& newValue) = 0;

 protected:
  ~ISettingListener() = default;
};

// Provides the driver-wide settings, which apply to the whole process. They come from the first of these
// sources that exists; the sources are not merged:
//   1. The ini file in the folder of this library, section [Driver].
//   2. The product's key in the user's registry file (see RegistryFiles).
//   3. The same key in the machine's registry file.
//
// The settings are loaded on first use and cached until Reset. No setting is set before
// SetConfigurationSources has been called. Keys are case-insensitive. Any thread may call these functions. A
// malformed file throws ProductException "IniParseError" with the path and the line number.
namespace KovraSettingReader {

// Sets where the settings are read from. A relative file name refers to the folder of this library, never to
// the working directory. Settings that are already cached are not reloaded.
void SetConfigurationSources(const std::string& iniFileName, const std::string& registryKeyPath,
                             const std::string& section);
void SetIniFileName(const std::string& iniFileName);
void SetRegistryKeyPath(const std::string& registryKeyPath);
std::string GetIniFileName();

// Clears all settings and their sources. Listeners stay registered.
void Reset();

// Returns the value of a setting, or an empty string if it isn't set.
std::string ReadSetting(const std::string& key);
// Sets a value for this process only. It takes precedence over the ini file and the registry.
void SetSetting(const std::string& key, const std::string& value);

// Registers a listener for one key. A listener may register for several keys, but only once for each.
void RegisterListener(ISettingListener& listener, const std::string& key);
void UnregisterListener(ISettingListener& listener, std::string_view key) noexcept;

inline std::string GetLogLevel() { return ReadSetting("LogLevel"); }
inline std::string GetLogNamespace() { return ReadSetting("LogNamespace"); }
inline std::string GetLogFileSize() { return ReadSetting("LogFileSize"); }
inline std::string GetLogFileCount() { return ReadSetting("LogFileCount"); }
inline std::string GetLogType() { return ReadSetting("LogType"); }
inline std::string GetEncryptSwapFile() { return ReadSetting("EncryptSwapFile"); }
inline std::string GetMemoryManagerStrategy() { return ReadSetting("MemoryManagerStrategy"); }
inline std::string GetMemoryManagerMemoryLimit() { return ReadSetting("MemoryManagerMemoryLimit"); }
inline std::string GetMemoryManagerThresholdPercent() { return ReadSetting("MemoryManagerThresholdPercent"); }
inline std::string GetMemoryManagerSwapDiskLimit() { return ReadSetting("MemoryManagerSwapDiskLimit"); }

bool GetUseLogPrefix();
bool GetTraceToStdErr();
std::string GetDriverLocale();  // The default is "en-US".

// Returns the log folder, ending with "/". The default is "./".
std::string GetLogPath();
// Returns the folder of the message files, ending with "/". A relative setting refers to `baseFolder`.
std::string GetErrorMessagesPath(const std::string& baseFolder);

// Returns the encoding of the application's narrow strings, or None if it isn't set. The environment variable
// KOVRA_APP_ANSI_ENCODING takes precedence over the setting ANSIEncoding. Throws StartupInitException if the
// encoding is unknown.
EncodingType GetAppCharEncoding();
// Returns the encoding of SQLWCHAR strings; the default is UTF-16LE. Throws StartupInitException unless the
// setting DriverManagerEncoding is empty, "UTF-8", "UTF-16" or "UTF-32".
EncodingType GetDriverManagerEncoding();

// Returns the settings that the ini file or the registry holds now, bypassing the cache.
SettingMap ReadStoredSettings();
// Writes settings to the ini file or the registry, for processes that start later. If no settings file can be
// written, changes nothing and throws std::system_error, whose message names the file.
void StoreSettings(const SettingMap& changed);

}  // namespace KovraSettingReader

}  // namespace Kovra::Support
