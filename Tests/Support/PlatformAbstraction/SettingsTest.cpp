/*
 * Checks how driver-wide settings are found, parsed, overridden and stored.
 * SetConfigurationSources only names an ini file, a registry path and a section; the first read
 * loads them, and the result stays in memory until Reset. This state is global to the process, so
 * the fixture resets it after each test. It also redirects HOME, which keeps the user's registry
 * file inside the temporary folder.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ConfigurationReader.h"
#include "Support/PlatformAbstraction/ICU/StreamConverter.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "TemporaryFolder.h"

namespace Kovra::Support {
namespace {

using KovraSettingReader::ReadSetting;

// Reads the driver-wide settings from a temporary folder, which is also the home folder.
class SettingsTest : public testing::Test {
 protected:
  SettingsTest() {
    setenv("HOME", m_folder.GetPath("").c_str(), 1);
    // An inherited value would take precedence over the ANSIEncoding entry of the ini files.
    unsetenv("KOVRA_APP_ANSI_ENCODING");
  }
  ~SettingsTest() override { KovraSettingReader::Reset(); }

  void Load(const std::string& iniFile) {
    // Without the Reset, settings that were loaded earlier would stay in use and the new file
    // would be ignored.
    KovraSettingReader::Reset();
    KovraSettingReader::SetConfigurationSources(m_folder.Write("kovra.ini", iniFile), "Kovra\\Test",
                                                "Driver");
  }

  const TemporaryFolder m_folder;
};

TEST_F(SettingsTest, ParsesIniFileSyntax) {
  // Entries before the first section or in another section are ignored. The section name matches
  // in any case and may appear again later, and the last of several equal keys wins, so LogLevel
  // is 5.
  Load(
      "Early = 1\n"
      "[Other]\n"
      "Foreign = 1\n"
      "[dRiVeR]\r\n"
      "  LogLevel = 4  # comment\r\n"
      "loglevel = 5;comment\n"
      " \t\n"
      "Single = ' \"kept\" '\n"
      "Double = \"  kept  \"\n"
      "Quote = '\n"
      "Equals = a=b\n"
      "Empty =\n"
      "Größe = Ω\n"
      "[Other]\n"
      "[Driver]\n"
      "Last = no line end");
  // Keys are compared by Unicode case folding, so "GRÖSSE" finds "Größe" although ß becomes two
  // letters. A lone quote is an ordinary value.
  const struct {
    const char* key;
    const char* value;
  } cases[] = {
      {"Early", ""},  {"Foreign", ""},   {"LOGLEVEL", "5"},       {"Single", " \"kept\" "},
      {"Quote", "'"}, {"Equals", "a=b"}, {"Empty", ""},           {"Double", "  kept  "},
      {"größe", "Ω"}, {"GRÖSSE", "Ω"},   {"LAST", "no line end"}, {"Unset", ""},
  };
  for (const auto& [key, value] : cases) EXPECT_EQ(ReadSetting(key), value) << key;
}

TEST_F(SettingsTest, ParseErrorNamesTheFileAndTheLine) {
  for (const char* line :
       {"no equals sign", "= no key", "key = 'unfinished", "key = 'a'b'", "key = \"a;b\"", "[Driver"}) {
    SCOPED_TRACE(line);
    // The error is reported even though the line is in another section.
    Load("# comment\n\n[Other]\n" + std::string(line) + "\n[Driver]\nDriverLocale=de-DE\n");
    try {
      // Load doesn't parse the file, so the error first appears at this read.
      ReadSetting("LogLevel");
      ADD_FAILURE() << "Nothing was thrown";
    } catch (const ProductException& exception) {
      EXPECT_EQ(exception.GetMessageKey(), u"IniParseError");
      // A comment, an empty line and the section header precede the bad line, so its number is 4.
      EXPECT_EQ(exception.GetMessageParams(),
                (MessageParameters{Utf8ToWString(m_folder.GetPath("kovra.ini")), u"4"}));
    }
    // These getters must not throw, because the driver needs them to report the error.
    EXPECT_EQ(KovraSettingReader::GetDriverLocale(), "en-US");
    EXPECT_EQ(KovraSettingReader::GetErrorMessagesPath("/base"), "/base/");
    EXPECT_EQ(KovraSettingReader::GetDriverManagerEncoding(), EncodingType::Utf16LE);
    EXPECT_EQ(KovraSettingReader::GetAppCharEncoding(), EncodingType::None);
  }
}

TEST_F(SettingsTest, FallsBackToTheRegistryWithoutAnIniFile) {
  std::filesystem::create_directories(m_folder.GetPath(".config/kovra"));
  m_folder.Write(".config/kovra/registry.ini",
                 "[Software\\kovra\\test\\Driver]\nLogLevel = 3\nDriver = /usr/lib\n");
  KovraSettingReader::SetConfigurationSources(m_folder.GetPath("missing.ini"), "Kovra\\Test", "Driver");
  EXPECT_EQ(ReadSetting("LogLevel"), "3");
  // The registry key also holds an entry named Driver, which isn't handed out as a setting.
  EXPECT_EQ(ReadSetting("Driver"), "");

  // An ini file that exists rules out the registry, even if it lacks the driver's section.
  Load("[Elsewhere]\n");
  EXPECT_EQ(ReadSetting("LogLevel"), "");

  // A folder at the path of the ini file counts as a missing file.
  KovraSettingReader::Reset();
  KovraSettingReader::SetConfigurationSources(m_folder.GetPath(".config"), "Kovra\\Test", "Driver");
  EXPECT_EQ(ReadSetting("LogLevel"), "3");
}

TEST_F(SettingsTest, UserRegistryKeyHidesTheMachineKey) {
  const RegistryFiles files{
      m_folder.Write("machine",
                     "[A\\B]\nx=machine\nn=dword:4294967295\n[A\\C]\nx=machine\nq=qword:5000000000\n"),
      m_folder.Write("user", "[a\\b]\nX=user\n")};
  const auto read = [&](RegistryRoot root, const char* keyPath) {
    SettingMap settings;
    RegistryConfigurationReader::LoadConfiguration(settings, root, keyPath, false, files);
    return settings;
  };
  // The user's key replaces the machine's key as a whole: "n" is not merged into the result.
  EXPECT_EQ(read(RegistryRoot::CurrentUser, "A\\B"), (SettingMap{{u"X", u"user"}}));
  EXPECT_EQ(read(RegistryRoot::CurrentUser, "A\\C"), read(RegistryRoot::LocalMachine, "A\\C"));
  // "A" exists only as the parent of other keys and has no values of its own.
  EXPECT_TRUE(read(RegistryRoot::LocalMachine, "A").empty());

  // Names are looked up in any case, and the digits after "dword:" are read as decimal.
  EXPECT_EQ(read(RegistryRoot::LocalMachine, "A\\B")[u"N"].GetUInt32Value(), 4294967295u);
  EXPECT_EQ(read(RegistryRoot::LocalMachine, "A\\C")[u"Q"].GetUInt64Value(), 5'000'000'000u);
  m_folder.Write("machine", "[A]\nx=dword:many\n");
  EXPECT_THROW(read(RegistryRoot::LocalMachine, "A"), NumberConversionException);
}

// The driver manager may free and load the driver's environment many times in one process.
TEST_F(SettingsTest, RelativeIniFileIsReadFromTheLibraryFolderAfterEachReset) {
  // The process ID keeps simultaneous test runs from using the same file in the library folder.
  const std::string name = "settings-test-" + Platform::GetProcessId() + ".ini";
  const std::string path = Platform::GetModuleFolder() + name;
  // This decoy has the same relative name in the working directory and must never be read.
  m_folder.Write(name, "[Driver]\nLogLevel=untrusted\n");
  const std::filesystem::path workingDirectory = std::filesystem::current_path();
  std::filesystem::current_path(m_folder.GetPath(""));
  // The second pass starts with the settings of the first still loaded, so it shows that a Reset
  // also forgets a file that has since been removed.
  for (int i = 0; i < 2; ++i) {
    KovraSettingReader::Reset();
    KovraSettingReader::SetConfigurationSources(name, "Kovra\\Test", "Driver");
    // This read also fixes the outcome: the file written next stays unseen until the Reset.
    EXPECT_EQ(ReadSetting("LogLevel"), "");
    std::ofstream(path) << "[Driver]\nLogLevel=own\n";
    EXPECT_EQ(ReadSetting("LogLevel"), "") << "The file was read again without a Reset";
    KovraSettingReader::Reset();
    KovraSettingReader::SetConfigurationSources(name, "Kovra\\Test", "Driver");
    EXPECT_EQ(ReadSetting("LogLevel"), "own");
    std::filesystem::remove(path);
  }
  // Leaves the temporary folder before the fixture is destroyed, so that later tests don't run in
  // a removed directory.
  std::filesystem::current_path(workingDirectory);
}

TEST_F(SettingsTest, FoldersEndInASlash) {
  const struct {
    const char* value;
    const char* logPath;
    const char* messagesPath;
  } cases[] = {
      {"", "./", "/base/"},
      {"logs", "logs/", "/base/logs/"},
      {"/var/log/", "/var/log/", "/var/log/"},
      {"/a\\b", "/a\\b/", "/a\\b/"},
  };
  // A relative messages path is appended to the base, while an absolute path replaces it. A
  // backslash is an ordinary character here and doesn't count as a separator.
  for (const auto& [value, logPath, messagesPath] : cases) {
    Load(std::string("[Driver]\nLogPath=") + value + "\nErrorMessagesPath=" + value);
    EXPECT_EQ(KovraSettingReader::GetLogPath(), logPath);
    EXPECT_EQ(KovraSettingReader::GetErrorMessagesPath("/base"), messagesPath);
  }
}

TEST_F(SettingsTest, Encodings) {
  // Stands for a thrown StartupInitException, so that a table column can hold either a result or a
  // rejection.
  constexpr auto kRejected = static_cast<EncodingType>(-2);
  const struct {
    const char* name;
    EncodingType application;
    EncodingType driverManager;
  } cases[] = {
      {"", EncodingType::None, EncodingType::Utf16LE},
      {"UTF-8", EncodingType::Utf8, EncodingType::Utf8},
      {"utf-8", EncodingType::Utf8, kRejected},
      {"UTF-16", EncodingType::Utf16LE, EncodingType::Utf16LE},
      {"UTF-32", EncodingType::Utf32LE, EncodingType::Utf32LE},
      {"ISO-8859-1", EncodingType::Latin1, kRejected},
      {"klingon", kRejected, kRejected},
  };
  const auto get = [](EncodingType (*getter)()) {
    try {
      return getter();
    } catch (const StartupInitException&) {
      return kRejected;
    }
  };
  // The two getters differ: the one for the application accepts "utf-8" and ISO-8859-1, while the
  // one for the driver manager rejects both.
  for (const auto& [name, application, driverManager] : cases) {
    SCOPED_TRACE(name);
    Load(std::string("[Driver]\nANSIEncoding=") + name + "\nDriverManagerEncoding=" + name);
    EXPECT_EQ(get(KovraSettingReader::GetAppCharEncoding), application);
    EXPECT_EQ(get(KovraSettingReader::GetDriverManagerEncoding), driverManager);
  }
  // The file loaded last still says "klingon", which would throw. A variable that is set but empty
  // takes precedence and gives None.
  setenv("KOVRA_APP_ANSI_ENCODING", "", 1);
  EXPECT_EQ(KovraSettingReader::GetAppCharEncoding(), EncodingType::None);
}

TEST_F(SettingsTest, DisablingTheOptimizedConverterSelectsIcu) {
  const auto convertInvalidText = [] {
    const auto converter =
        StreamConverterFactory::CreateStreamConverter(EncodingType::Utf8, EncodingType::Utf16LE, false);
    char16_t buffer[4];
    // The byte C0 can't occur in valid UTF-8, so it reveals which converter is in use: ICU
    // substitutes a character and the optimized one throws.
    converter->SetSource("\xC0", 1);
    converter->SetTarget(buffer, sizeof buffer);
    return converter->Convert(true);
  };
  Load("[Driver]\nDisableOptimizedEncodingConverter=true\n");
  // The key doesn't matter. The read forces the file to be loaded, which puts the converter option
  // into effect.
  ReadSetting("Any");
  EXPECT_EQ(convertInvalidText(), 2);  // ICU writes one substitution character.
  Load("[Driver]\n");
  ReadSetting("Any");
  EXPECT_THROW(convertInvalidText(), ProductException);
}

TEST_F(SettingsTest, NotifiesListenersOfChangedValues) {
  struct Listener : ISettingListener {
    std::string changes;
    void OnSettingChanged(const std::string& key, const std::string& oldValue,
                          const std::string& newValue) override {
      // A listener may read other settings.
      changes += key + ':' + oldValue + '>' + newValue + ' ' + ReadSetting("B") + ' ';
    }
  } listener;
  for (const char* key : {"A", "Missing"}) KovraSettingReader::RegisterListener(listener, key);
  // Nothing is loaded yet, so the listener finds "B" empty, which explains the two spaces after
  // "made" in the expected text.
  KovraSettingReader::SetSetting("a", "made");
  Load("[Driver]\na=1\nb=2\n");
  // Reading "b" loads the file and thereby reports "A" as changed from nothing to 1. The
  // registration has survived the Reset in Load.
  ReadSetting("b");
  ReadSetting("a");
  // Setting the current value again is no change and isn't reported.
  KovraSettingReader::SetSetting("a", "1");
  KovraSettingReader::SetSetting("a", "3");
  // The listener is a local object, so it must be unregistered before it goes out of scope.
  for (const char* key : {"A", "Missing"}) KovraSettingReader::UnregisterListener(listener, key);
  KovraSettingReader::SetSetting("a", "4");
  EXPECT_EQ(listener.changes, "A:>made  A:>1 2 A:1>3 2 ");
}

TEST_F(SettingsTest, SetSettingTakesPrecedenceOverTheFile) {
  Load("[Driver]\na=1\nb=2\n");
  // The value is set before the file is first read, so loading must not overwrite it.
  KovraSettingReader::SetSetting("A", "made");
  EXPECT_EQ(ReadSetting("a") + ReadSetting("b"), "made2");
}

TEST_F(SettingsTest, StoresSettingsInTheFileThatTheyAreReadFrom) {
  using KovraSettingReader::StoreSettings;
  Load("# mine\n[Driver]\nLogLevel = LOG_DEBUG ; loud\nOther=1\n\n[Else]\nLogLevel=9\n");
  EXPECT_EQ(ReadSetting("LogLevel"), "LOG_DEBUG");
  // Only the value is replaced: the spelling of the key and the comment stay. A new key goes to
  // the end of its section, and " /a" is quoted to keep its leading space.
  StoreSettings({{u"loglevel", u"4"}, {u"LogPath", u" /a"}});
  EXPECT_EQ(m_folder.Read("kovra.ini"),
            "# mine\n[Driver]\nLogLevel=4 ; loud\nOther=1\nLogPath=\" /a\"\n\n[Else]\nLogLevel=9\n");
  // Storing changes the file but not the settings in memory, while ReadStoredSettings sees the new
  // value.
  EXPECT_EQ(ReadSetting("LogLevel"), "LOG_DEBUG");
  EXPECT_EQ(KovraSettingReader::ReadStoredSettings().at(u"LogLevel").GetStringValue(), "4");

  // If the ini file can't be created, the settings go to the user's registry file. That file then stays in
  // use, even when the ini file could be created later.
  const std::string registry = ".config/kovra/registry.ini";
  KovraSettingReader::SetIniFileName(m_folder.GetPath("no folder/kovra.ini"));
  for (const char* level : {"1", "2"}) {
    StoreSettings({{u"LogLevel", level}});
    EXPECT_EQ(m_folder.Read(registry),
              "[SOFTWARE\\Kovra\\Test\\Driver]\nLogLevel=" + std::string(level) + "\n");
    KovraSettingReader::SetIniFileName(m_folder.GetPath("new.ini"));
  }
  // Once the registry file is gone, the ini file becomes the target again.
  std::filesystem::remove(m_folder.GetPath(registry));
  StoreSettings({{u"LogLevel", u"3"}});
  EXPECT_EQ(m_folder.Read("new.ini"), "[Driver]\nLogLevel=3\n");
}

TEST(VariantTest, Booleans) {
  // Only an empty string or a complete word for "no" counts as false, in any case. "fx" and "00"
  // merely begin like one and are true.
  for (const char* no : {"", "0", "f", "N", "No", "FALSE"}) EXPECT_FALSE(Variant(no).GetBoolValue()) << no;
  for (const char* yes : {"1", "fx", "ja", "00", " "}) EXPECT_TRUE(Variant(yes).GetBoolValue()) << yes;
  EXPECT_FALSE(Variant().GetBoolValue());
  EXPECT_FALSE(Variant(false).GetBoolValue());
  EXPECT_TRUE(Variant(std::int16_t{-1}).GetBoolValue());
}

}  // namespace
}  // namespace Kovra::Support
