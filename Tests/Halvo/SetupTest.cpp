/*
 * Plays scripted user input into the setup windows and checks the recorded output, the resulting
 * odbc.ini and the settings read back from it. The fixture directs the ODBC configuration to a
 * temporary folder. MakeNew, MakeExisting and MakePrompt prepare the configuration for the three
 * ways of opening the window, RunScript shows the window and edits that configuration, and the
 * test then calls Save or Remove itself. A test must create its Product before any configuration,
 * because the configurations take their log from the current driver.
 */
#include <gmock/gmock.h>
#include <odbcinst.h>

#include <fstream>

#include "DSI/Client/ConnectionString.h"
#include "DSI/Client/ODBCIniReader.h"
#include "Halvo/Setup/HVDialogUtils.h"
#include "Halvo/Setup/HVMainDialog.h"
#include "Halvo/Setup/HVSetupException.h"
#include "Halvo/Setup/HalvoExplorer.h"
#include "Product.h"
#include "ScriptedDesktop.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"

namespace Kovra::Halvo {
namespace {

using SetupWindow::ScriptedDesktop;
using testing::HasSubstr;
using testing::StartsWith;

// Runs the setup windows on a ScriptedDesktop, with a temporary odbc.ini.
class SetupTest : public testing::Test {
 protected:
  SetupTest() {
    // Both variables are replaced even if they are already set, which keeps the data sources of
    // the machine out of the tests. They must be in place before a test loads or saves anything.
    setenv("ODBCSYSINI", m_folder.GetPath("").c_str(), 1);
    setenv("ODBCINI", m_folder.GetPath("odbc.ini").c_str(), 1);
    WriteIni("");
  }
  ~SetupTest() override {
    unsetenv("ODBCSYSINI");
    unsetenv("ODBCINI");
  }

  void WriteIni(const std::string& text) { m_folder.Write("odbc.ini", text); }
  static std::string ReadFile(const std::string& path) {
    std::ostringstream text;
    // A file that doesn't exist gives an empty text, which the wait for the Explorer's output
    // relies on.
    text << std::ifstream(path).rdbuf();
    return text.str();
  }
  std::string ReadIni() const { return ReadFile(m_folder.GetPath("odbc.ini")); }

  // The result has default values but no name, so OK stays disabled until a script fills in the
  // field "Name".
  DSNConfiguration MakeNew() {
    DSNConfiguration configuration(u"Kovra Halvo ODBC Driver", DSI::GetCurrentDriver()->GetDriverLog());
    configuration.LoadDefaults();
    return configuration;
  }
  // Writes a data source with the given "Key=value" lines to odbc.ini and loads it.
  DSNConfiguration MakeExisting(const std::string& entries) {
    // Use a new name each time, because the installer library caches what it has read.
    m_name = "Sales" + std::to_string(++s_count);
    // This replaces the whole file, so only the newest data source exists. Its name stays in
    // m_name for ReadSection.
    WriteIni("[" + m_name + "]\nDriver=Kovra Halvo ODBC Driver\n" + entries);
    DSNConfiguration configuration(u"Kovra Halvo ODBC Driver", DSI::GetCurrentDriver()->GetDriverLog());
    configuration.Load("DSN=" + m_name);
    return configuration;
  }
  // Returns the configuration of a connection prompt. `settings` has the form "Key=value|Key=value".
  DSNConfiguration MakePrompt(const std::string& settings) {
    // Nothing is read from odbc.ini here; the values come only from the given settings.
    DSNConfiguration configuration({}, DSI::GetCurrentDriver()->GetDriverLog());
    configuration.LoadConnectionSettings(ParseSettings(settings));
    return configuration;
  }

  // Runs the script in the main window. Returns the record, followed by "OK" or "CANCEL".
  static std::string RunScript(DSNConfiguration& configuration, const std::string& script) {
    // The configuration is changed in place, so a second script on the same object can build on
    // what the first one confirmed.
    ScriptedDesktop desktop(script);
    const bool isConfirmed = HVMainDialog::Show(desktop, configuration);
    return desktop.GetRecord() + (isConfirmed ? "OK" : "CANCEL");
  }

  // Reads the section that MakeExisting wrote last, as it is in the file now. Call MakeExisting
  // first, since m_name is empty until then.
  DSI::DSIConnSettingRequestMap ReadSection() const {
    DSI::DSIConnSettingRequestMap entries;
    DSI::ODBCIniReader::ReadSection(m_name, entries);
    return entries;
  }

  const TemporaryFolder m_folder;
  std::string m_name;

 private:
  // Static because each test has its own fixture object, while the cache of the installer library
  // lasts as long as the process. A counter per object would produce "Sales1" again in the next
  // test.
  inline static int s_count = 0;
};

// The record is either the complete expected output or just a part of it, depending on the test
// that uses the table.
struct Case {
  const char* script;
  const char* record;
};

TEST_F(SetupTest, EnablesOnlyApplicableControls) {
  // A field is recorded as its name, " off" if it is disabled, a blank and its text, so an empty
  // disabled field gives "User off " with a blank at the end. A list adds its entries after bars,
  // and "off -" is a disabled box without a check mark. A host that consists only of blanks counts
  // as missing, and a disabled field such as Quorum keeps its text.
  const Case cases[] = {
      // Each authentication type enables the fields that it needs.
      {"?AuthenticationType\n?User\n?Password\n?DelegationUser\n?KrbServiceHost\n?UseOnlySspi",
       "AuthenticationType No Authentication|No Authentication|Username|Kerberos|Plain\nUser off \nPassword "
       "off \nDelegationUser off "
       "\nKrbServiceHost off \n"
       "UseOnlySspi off -\nCANCEL"},
      {"AuthenticationType=Username\n?User\n?Password\n?DelegationUser",
       "User \nPassword off \nDelegationUser \nCANCEL"},
      {"AuthenticationType=Plain\n?User\n?Password\n?KrbServiceHost",
       "User \nPassword \nKrbServiceHost off \nCANCEL"},
      {"AuthenticationType=Kerberos\n?User\n?KrbServiceHost\n?KrbServiceName\n?UseOnlySspi\n?SpnRequired",
       "User off \nKrbServiceHost \nKrbServiceName drill\nUseOnlySspi -\nSpnRequired -\nCANCEL"},
      // OK and Test are enabled only when the required fields are filled.
      {"?Ok\n?Test\nName=Sales\n?Ok\n?Test\nHost=  \n?Ok", "Ok off\nTest off\nOk\nTest\nOk off\nCANCEL"},
      {"Name=Sales\n!ZooKeeper\n?Ok\n?Host\n?ClusterIdLabel\nQuorum=zk:1\n?Ok\n!Direct\n?Quorum\n?Ok",
       "Ok off\nHost off localhost\nClusterIdLabel Cluster ID:\nOk\nQuorum off zk:1\nOk\nCANCEL"},
      {"?Title\n?Version\n?Explorer\n?SslOptions",
       "Title Kovra Halvo ODBC Driver DSN Setup\nVersion v1 (64 bit)\nExplorer\nSslOptions\nCANCEL"},
  };
  Product product;
  for (const Case& row : cases) {
    DSNConfiguration configuration = MakeNew();
    EXPECT_EQ(RunScript(configuration, row.script), row.record) << row.script;
  }
}

TEST_F(SetupTest, RejectsInvalidFields) {
  // Each script runs between "Name=Sales" and "!Ok", and a row about names simply types over the
  // first one. The limit for names counts bytes: the long name has 32 characters, but its last one
  // takes two bytes in UTF-8, which makes 33.
  const Case cases[] = {
      {"Host=-node", "Incorrect Hostname"},
      {"Port=0", "Incorrect Hostname"},
      {"!ZooKeeper\nQuorum=zk1,zk2", "Incorrect Zookeeper"},
      {"!ZooKeeper\nQuorum=zk:1\nClusterId=drill/bits",
       "Incorrect Cluster ID format.   Cluster ID cannot contain symbols "
       "except hyphens, periods and underscores. A path to the Cluster ID is "
       "optional (default path 'drill')."},
      {"AuthenticationType=Username", "Username cannot be empty."},
      {"AuthenticationType=Kerberos\n!SpnRequired", "Host FQDN cannot be empty"},
      {"AuthenticationType=Kerberos\n!SpnRequired\nKrbServiceHost=h\nKrbServiceName=",
       "Service name cannot be empty"},
      {"AdvancedProperties=a==1", "Incorrect Advanced Properties"},
      {"Name=Sales (EU)",
       "at most 32 bytes and must not contain tabs, line breaks or any of these characters"},
      {"Name=a234567890123456789012345678901é", "at most 32 bytes"},
      {"Name=a\tb", "must not contain tabs"},
      {"Catalog=a\x01", "The field \"Catalog\" contains a control character"},
      {"!SslOptions\n!EnableSsl\nTrustedCertificate=\x01\n!SslOk",
       "The field \"Trusted Certificate\" contains a control character"},
      {"!LoggingOptions\nLogLevel=LOG_INFO\nLogPath=/a#b\n!Ok",
       "The field \"Log Path\" contains \"#\" or \";\""},
  };
  Product product;
  for (const Case& row : cases) {
    DSNConfiguration configuration = MakeNew();
    const std::string record = RunScript(configuration, "Name=Sales\n" + std::string(row.script) + "\n!Ok");
    // Only the start and the end are fixed, because the steps after the first error still run and
    // may add lines. The final CANCEL shows that the main window was not confirmed.
    EXPECT_THAT(record, StartsWith("ERROR DSN Configuration Error: ")) << row.script;
    EXPECT_THAT(record, HasSubstr(row.record));
    EXPECT_THAT(record, testing::EndsWith("CANCEL"));
  }
  // Rejected input must not have reached the file.
  EXPECT_EQ(ReadIni(), "");
}

TEST_F(SetupTest, SavesTheChosenSettings) {
  Product product;
  DSNConfiguration configuration = MakeNew();
  // The steps after "!SslOptions" and "!LoggingOptions" apply to the windows these open. Hence the
  // two "!Ok" at the end: the first closes the logging window, the second the main window.
  EXPECT_EQ(
      RunScript(configuration,
                "Name=Größe\nDescription=  two\t lines \nAuthenticationType=Plain\nUser=u\nPassword= secret "
                "\nHost=h\nSchema=s\n"
                "!SslOptions\n!EnableSsl\nMinimumTlsVersion=1.1\n!SslOk\n!LoggingOptions\nLogLevel=LOG_"
                "DEBUG\nLogPath=/tmp/\n!Ok\n!Ok"),
      "OK");
  configuration.Save();
  const std::string ini = ReadIni();
  // The description loses its outer blanks and its tab becomes a blank, so the tab and the blank
  // after it give the two blanks in "two  lines".
  for (const char* entry :
       {"[Größe]\nDriver=Kovra Halvo ODBC Driver\n", "\nDescription=two  lines\n", "\nUID=u\n", "\nHost=h\n",
        "\nSchema=s\n", "\nSSL=1\n", "\nMin_TLS=1.1\n", "\nAuthenticationType=Plain\n"})
    EXPECT_THAT(ini, HasSubstr(entry));
  // The password must not be written to odbc.ini. The logging options don't belong there either:
  // they go to the driver's own settings, where LOG_DEBUG is stored as 5.
  EXPECT_EQ(ini.find("secret"), ini.npos);
  EXPECT_EQ(ini.find("LogLevel"), ini.npos);
  const Support::SettingMap stored = Support::KovraSettingReader::ReadStoredSettings();
  EXPECT_EQ(stored.at(u"LogLevel").GetStringValue(), "5");
  EXPECT_EQ(stored.at(u"LogPath").GetStringValue(), "/tmp/");
  // The script doesn't touch this entry, which must still be there beside the two logging options.
  EXPECT_TRUE(stored.contains(u"ErrorMessagesPath"));
}

TEST_F(SetupTest, AsksBeforeItReplacesADataSource) {
  Product product;
  constexpr char kTaken[] = "[Sales]\nDriver=Another\nX=1\n";
  WriteIni(kTaken);
  DSNConfiguration configuration = MakeNew();
  // After "no" the window stays open, so the script can choose another name and confirm that. The
  // line break before "OK" makes sure that something, here the question, was recorded.
  EXPECT_THAT(RunScript(configuration, "Name=Sales\n!Ok\nno\nName=New\n!Ok"), testing::EndsWith("\nOK"));
  EXPECT_EQ(configuration.GetDSN(), u"New");
  EXPECT_THAT(RunScript(configuration, "Name=Sales\n!Ok\nyes"),
              StartsWith("QUESTION A data source named \"Sales\""));
  configuration.Save();
  // After "yes", Save replaces the old section instead of merging with it, so its entry X is gone.
  EXPECT_EQ(ReadIni().find("X=1"), std::string::npos);
}

TEST_F(SetupTest, ChangesOnlyTheEditedEntriesOfOdbcIni) {
  Product product;
  // These lines must survive byte for byte: a comment, unusual spacing around a value with a tab
  // and a semicolon, and a very long value.
  const std::string hidden = "; a comment\nHidden = a\tb ; c\nLong=" + std::string(2000, 'x') + "\n";
  const std::string others = "\n# the next one\n [ Other ]\nHost=other\n";
  DSNConfiguration configuration = MakeExisting(hidden + "host = old\nSchema\n" + others);
  EXPECT_EQ(RunScript(configuration, "Host=new\nSchema=s\n!Ok"), "OK");
  configuration.Save();
  // Edited entries keep their place and the spelling of their key: "host = old" becomes
  // "host=new", and the bare "Schema" receives a value. The section that follows stays as it was,
  // including the comment above it.
  EXPECT_THAT(ReadIni(),
              testing::AllOf(HasSubstr(hidden + "host=new\nSchema=s\n"), testing::EndsWith(others)));
  // Neither the file nor the script names a port, so this value has to come from the defaults.
  EXPECT_EQ(ReadSection().at(u"Port").GetStringValue(), "31010");
  configuration.Remove();
  // Dropping the first character accounts for the empty line, which is removed with the section.
  // The comment after it belongs to the next section and stays.
  EXPECT_EQ(ReadIni(), others.substr(1));
}

TEST_F(SetupTest, ReadsAdvancedPropertiesInBraces) {
  Product product;
  DSNConfiguration configuration = MakeExisting(
      "ConnectionType=Direct\nHost=h\nPort=1\nAuthenticationType=No Authentication\n"
      "AdvancedProperties={QueryTimeout=7;ExcludedSchemas=sys}\n");
  // Checks the stored text as the driver reads it, before the window gets to show the same entry
  // without its braces.
  const HVConnectionSettings settings = ReadConnectionSettings(ReadSection(), configuration.GetLog());
  EXPECT_EQ(settings.queryTimeout, 7);
  EXPECT_EQ(settings.excludedSchemas, "sys");
  EXPECT_EQ(RunScript(configuration, "?AdvancedProperties\n!Ok"),
            "AdvancedProperties QueryTimeout=7; ExcludedSchemas=sys \nOK");
}

// The driver reads these properties, but the window wouldn't let the user type them.
TEST_F(SetupTest, KeepsUnusualAdvancedProperties) {
  Product product;
  // The blanks around "=", the empty part between the semicolons and the value that ends in "=="
  // must all come back unchanged, since the script edits only the host.
  const std::string properties = "AdvancedProperties=QueryTimeout = 7;;token=abc==; IncludedSchemas=cp\n";
  DSNConfiguration configuration = MakeExisting(properties + "Host=h\n");
  EXPECT_EQ(RunScript(configuration, "Host=other\n!Ok"), "OK");
  configuration.Save();
  EXPECT_THAT(ReadIni(), HasSubstr(properties + "Host=other\n"));
}

// The GTK module is not in the folder of this test program.
TEST_F(SetupTest, ReportsADriverThatWasBuiltWithoutGtk) {
  std::string reason;
  EXPECT_EQ(HVDialogUtils::OpenDesktop(nullptr, reason), nullptr);
  EXPECT_THAT(reason, HasSubstr("built without GTK"));
}

// Two sets of settings that are spelled differently give the same text if the driver reads them
// alike. That makes aliases, letter case and added defaults irrelevant to the comparison. A
// setting that isn't printed here isn't compared, so add new ones that the window can change.
std::string DescribeConnection(DSI::DSIConnSettingRequestMap settings) {
  const HVConnectionSettings s = PreviewConnectionSettings(settings);
  std::ostringstream text;
  text << int(s.connectionType) << ' ' << s.zkQuorum << ' ' << s.zkClusterId << ' ' << s.host << ' ' << s.port
       << ' ' << int(s.authenticationType) << ' ' << s.userName << ' ' << s.password << ' ' << s.delegationUid
       << ' ' << s.krbServiceHost << ' ' << s.krbServiceName << ' ' << s.isSpnRequired << s.useOnlySspi
       << s.isTlsEnabled << s.disableHostVerification << s.disableCertificateVerification
       << s.useSystemTrustStore << s.useExactTlsProtocolVersion << ' ' << s.tlsProtocol << ' '
       << int(s.minTls) << ' ' << s.trustedCerts << ' ' << s.enableErrorMessageStandardization << ' '
       << s.catalog << ' ' << s.schema << ' ' << s.castIntervalToVarchar;
  return text.str();
}

// Settings as users write them by hand, with aliases and varying case.
constexpr const char* kHandwrittenSettings[] = {
    "ConnectionType=Direct|Host=h|Port=1|AuthenticationType=Username|UID=u",
    "connectiontype=zookeeper|ZKQuorum=a:1,b:2|ZKClusterID=/a/b|AuthenticationType=basic "
    "authentication|UID=u|PWD= p ",
    "ConnectionType=direct|Server=s|Host=h|Port=1|AuthenticationType=No Authentication|SSL=true",
    "ConnectionType=ZooKeeper|Server=s:1|ZKClusterID=c|AuthenticationType=No Authentication|EnableTLS=yes|"
    "CertFilePath=/a",
    "ConnectionType=Direct|Host=h|Port=1|AuthenticationType=Kerberos|KrbServiceHost=k|SSL=1|Min_TLS=1.1|"
    "TLSProtocol=tlsv12",
    "ConnectionType=Direct|Host=h|Port=1|AuthenticationType=Plain|UID=u|PWD=p|SSL=1|TLSProtocol=tlsv13|"
    "EnableErrorMessageStandardization=no|CastIntervalToVarchar=1|AdvancedProperties=a=b;QueryTimeout=7",
};

TEST_F(SetupTest, PressingOkWithoutEditsPreservesTheSettings) {
  Product product;
  for (const char* written : kHandwrittenSettings) {
    // The second script also opens and confirms the SSL window, which must not alter the settings
    // either.
    for (const char* script : {"!Ok", "!SslOptions\n!SslOk\n!Ok"}) {
      const DSI::DSIConnSettingRequestMap before = ParseSettings(std::string(written));
      // Open the settings in a connection prompt.
      DSNConfiguration prompt = MakePrompt(written);
      EXPECT_EQ(RunScript(prompt, script), "OK") << written;
      // Starts from the original settings, because the update is applied to an existing map and
      // has to leave it with the same meaning.
      DSI::DSIConnSettingRequestMap after = before;
      prompt.UpdateConnectionSettings(after);
      EXPECT_EQ(DescribeConnection(after), DescribeConnection(before)) << written;

      // Open the settings as a stored data source.
      std::string entries = std::string(written) + "\n";
      std::ranges::replace(entries, '|', '\n');
      DSNConfiguration existing = MakeExisting(entries);
      // The reference is read from the file before Save, so both sides of the comparison have
      // passed through the same reader.
      const std::string stored = DescribeConnection(ReadSection());
      EXPECT_EQ(RunScript(existing, script), "OK") << written;
      existing.Save();
      EXPECT_EQ(DescribeConnection(ReadSection()), stored) << written;
    }
  }
}

TEST_F(SetupTest, TestsTheConnectionAndListsCatalogsAndSchemas) {
  // The log is directed to the temporary folder because the end of this test looks for lines in
  // it.
  Product product({}, "LogLevel=4\nLogPath=" + m_folder.GetPath("") + "\n");
  DSNConfiguration configuration = MakeNew();
  const std::string embedded = "Name=Sales\nHost=embedded\n";
  // "!Test" opens the result window, so the last "!Ok" closes that one. The main window is still
  // open when the script ends, hence CANCEL.
  EXPECT_EQ(RunScript(configuration, embedded + "!Test\n?TestResult\n!Ok"),
            "TestResult SUCCESS!   Successfully connected to data source!\nCANCEL");
  EXPECT_THAT(
      RunScript(configuration,
                embedded + "AdvancedProperties=connectStatus=7;connectError=no\n!Test\n?TestResult\n!Ok"),
      StartsWith("TestResult FAILED!  [Kovra][Drill] (40006) The Drill server refused the login"));
  // Opening the list of authentication types records nothing here but leads to a log line that is
  // checked below. The typed catalog "mine" stays selected although the server lists only DRILL.
  EXPECT_EQ(RunScript(configuration,
                      embedded + "vAuthenticationType\nCatalog=mine\nvCatalog\n?Catalog\nvSchema\n?Schema"),
            "Catalog mine|DRILL\nSchema |INFORMATION_SCHEMA|cp|sample\nCANCEL");
  EXPECT_THAT(RunScript(configuration,
                        embedded + "AdvancedProperties=IncludedSchemas=cp;failAfterBatches=0\nvSchema"),
              HasSubstr("The server's schemas can't be listed. Type the schema name instead. ([Kovra]"));
  // A failed attempt must not be remembered: once the property is cleared, opening the list again
  // in the same window fills it.
  EXPECT_THAT(
      RunScript(
          configuration,
          embedded + "AdvancedProperties=connectStatus=6\nvSchema\nAdvancedProperties=\nvSchema\n?Schema"),
      testing::AllOf(StartsWith("ERROR"), HasSubstr("\nSchema |")));
  const std::string log = ReadFile(m_folder.GetPath(DriverSupport::DSProductHelper::GetDriverLogFileName()));
  for (const char* line :
       {"Initialize authentication dropdown.", "Initialize catalog dropdown. Connection String Generated.",
        "Initialize schema dropdown. Connection String Generated."})
    EXPECT_THAT(log, HasSubstr(line));
}

TEST_F(SetupTest, QuotesValuesInTheExplorerConnectionString) {
  Product product;
  // The settings are separated by "|", so a user name may contain a semicolon. In the connection
  // string that semicolon would end the value unless it is quoted, and a closing brace would end
  // the quotes unless it is doubled.
  DSNConfiguration configuration = MakePrompt(
      "ConnectionType=Direct|Host=h|Port=1|AuthenticationType=Plain|UID=u;SSL=0|AdvancedProperties=a={b}}");
  configuration.SetPassword("a;SSL=0}");
  DSI::DSIConnSettingRequestMap values, rawValues;
  EXPECT_TRUE(
      DSI::ParseConnectionString(HalvoExplorer::BuildConnectionString(configuration), values, rawValues));
  EXPECT_EQ(values.at(u"PWD").GetStringValue(), "a;SSL=0}");
  EXPECT_EQ(values.at(u"UID").GetStringValue(), "u;SSL=0");
  EXPECT_EQ(values.at(u"AdvancedProperties").GetStringValue(), "a={b}}");
  EXPECT_EQ(values.at(u"SSL").GetStringValue(), "0");
}

// The password must reach the program through its standard input and never appear on its command line.
TEST_F(SetupTest, StartsTheExplorerOnlyOnce) {
  Product product;
  const std::string tool = Support::Platform::GetModuleFolder() + "HalvoExplorer";
  const std::string output = m_folder.GetPath("output");
  // A shell script takes the place of the real program. It saves its standard input, which ends
  // only when the driver closes the pipe, and appends its own command line. Renaming the file at
  // the end makes it appear under its final name only when it is complete. The sleep then keeps
  // the same process alive, so that the second click finds it running.
  std::ofstream(tool) << "#!/bin/sh\ncat > " << output << "\ntr '\\0' ' ' < /proc/$$/cmdline >> " << output
                      << "\nls /proc/$$/fd | wc -l >> " << output << "\nmv " << output << ' ' << output
                      << "2\nexec sleep 3 > /dev/null 2>&1\n";
  std::filesystem::permissions(tool, std::filesystem::perms::owner_all);
  DSNConfiguration configuration = MakeNew();
  const std::string record = RunScript(
      configuration, "Name=Sales\nAuthenticationType=Plain\nUser=u\nPassword=secret\n!Explorer\n!Explorer");
  // The first click records nothing. The second one brings the running program forward instead of
  // starting another.
  EXPECT_EQ(record, "FORWARD\nCANCEL");
  std::string text;
  // Waits for up to 3000 × 10 ms, which is 30 seconds, because the script runs in parallel with
  // the test.
  for (int i = 0; i < 3000 && text.empty(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    text = ReadFile(output + "2");
  }
  EXPECT_THAT(text, HasSubstr("UID=u;PWD=secret;"));
  // The first and the last occurrence are the same, so the password appears once, in the standard
  // input, and not again in the command line saved after it.
  EXPECT_EQ(text.rfind("secret"), text.find("secret"));
  // The script lies beside the test program and not in the temporary folder, so it has to be
  // removed here.
  std::filesystem::remove(tool);
}

}  // namespace
}  // namespace Kovra::Halvo
