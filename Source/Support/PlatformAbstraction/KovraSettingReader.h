#pragma once

#include <string>

#include "Support/EncodingType.h"
#include "Support/PlatformAbstraction/ConfigurationReader.h"

namespace Kovra::Support {

// Told when the value of a setting changes, on the thread that reads or makes the settings and under their
// lock. It may ask for settings.
class ISettingListener {
 public:
  virtual void OnSettingChanged(const std::string& key, const std::string& oldValue,
                                const std::string& newValue) = 0;

 protected:
  ~ISettingListener() = default;
};

// The driver's own settings, for the whole process: section "Driver" of the ini file beside this library, or
// the registry if there is no such file. Read at the first question and then kept until Reset. Any thread
// may ask. Keys are compared without case, in every locale alike.
//
// A file that is there but can't be understood throws ProductException "IniParseError" with its name and the
// line.
namespace KovraSettingReader {

// Where to read. A relative file name means the folder of this library, never the working directory. Takes
// effect before the first reading and after Reset.
void SetConfigurationSources(const std::string& iniFileName, const std::string& registryKeyPath,
                             const std::string& section);
void SetIniFileName(const std::string& iniFileName);
void SetRegistryKeyPath(const std::string& registryKeyPath);
std::string GetIniFileName();

// Forgets all settings and where they came from, but not the listeners.
void Reset();

// The text of a setting, empty when it isn't set.
std::string ReadSetting(const std::string& key);
// Goes before what the file or the registry says.
void SetSetting(const std::string& key, const std::string& value);

// A listener can have several keys, each once.
void RegisterListener(ISettingListener& listener, const std::string& key);
void UnregisterListener(ISettingListener& listener, const std::string& key);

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
std::string GetDriverLocale();  // "en-US" unless set

// Folders, with "/" at the end.
std::string GetLogPath();  // "./" unless set
std::string GetErrorMessagesPath(const std::string& baseFolder);

// Throw StartupInitException when the setting names no encoding.
EncodingType GetAppCharEncoding();  // None unless set; the environment variable KOVRA_APP_ANSI_ENCODING wins
EncodingType GetDriverManagerEncoding();  // UTF-16LE unless set

// What the file or the registry says right now; the functions above know what it said at the first question.
SettingMap ReadStoredSettings();
// Changes settings there, for programs that start later. If no file for them can be written, nothing changes
// and std::system_error is thrown, whose message names the file.
void StoreSettings(const SettingMap& changed);

}  // namespace KovraSettingReader

}  // namespace Kovra::Support
