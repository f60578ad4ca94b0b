#include <gmock/gmock.h>
#include <odbcinst.h>

#include <fstream>

#include "DSI/Client/ConnectionString.h"
#include "DSI/Client/ODBCIniReader.h"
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

// The driver with an odbc.ini of its own.
class SetupTest : public testing::Test {
 protected:
  SetupTest() {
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
    text << std::ifstream(path).rdbuf();
    return text.str();
  }
  std::string ReadIni() const { return ReadFile(m_folder.GetPath("odbc.ini")); }

  DSNConfiguration MakeNew() {
    DSNConfiguration configuration(u"Kovra Halvo ODBC Driver", DSI::GetCurrentDriver()->GetDriverLog());
    configuration.LoadDefaults();
    return configuration;
  }
  // "Key=value\n..." as a data source has it.
  DSNConfiguration MakeExisting(const std::string& entries) {
    m_name = "Sales" + std::to_string(++m_count);  // the installer library remembers what it read for a while
    WriteIni("[" + m_name + "]\nDriver=Kovra Halvo ODBC Driver\n" + entries);
    DSNConfiguration configuration(u"Kovra Halvo ODBC Driver", DSI::GetCurrentDriver()->GetDriverLog());
    configuration.Load("DSN=" + m_name);
    return configuration;
  }
  // "Key=value|..." as a connection has it.
  DSNConfiguration MakePrompt(const std::string& settings) {
    DSNConfiguration configuration({}, DSI::GetCurrentDriver()->GetDriverLog());
    configuration.LoadConnectionSettings(ParseSettings(settings));
    return configuration;
  }

  // What the user saw, and how the window ended.
  static std::string Play(DSNConfiguration& configuration, const std::string& script) {
    ScriptedDesktop desktop(script);
    const bool isConfirmed = HVMainDialog::Show(desktop, configuration);
    return desktop.GetRecord() + (isConfirmed ? "OK" : "CANCEL");
  }

  DSI::DSIConnSettingRequestMap ReadSection() const {
    DSI::DSIConnSettingRequestMap entries;
    DSI::ODBCIniReader::ReadSection(m_name, entries);
    return entries;
  }

  const TemporaryFolder m_folder;
  std::string m_name;

 private:
  int m_count = 0;
};

struct Case {
  const char* script;
  const char* record;
};

TEST_F(SetupTest, ShowsWhatIsPossible) {
  const Case cases[] = {
      // Which fields a type of authentication needs.
      {"?1054\n?1055\n?1056\n?1059\n?1057\n?1061",
       "1054 No Authentication|No Authentication|Username|Kerberos|Plain\n1055 off \n1056 off \n1059 off "
       "\n1057 off \n"
       "1061 off -\nCANCEL"},
      {"1054=Username\n?1055\n?1056\n?1059", "1055 \n1056 off \n1059 \nCANCEL"},
      {"1054=Plain\n?1055\n?1056\n?1057", "1055 \n1056 \n1057 off \nCANCEL"},
      {"1054=Kerberos\n?1055\n?1057\n?1058\n?1061\n?1062",
       "1055 off \n1057 \n1058 drill\n1061 -\n1062 -\nCANCEL"},
      // When it is complete.
      {"?1\n?1028\n1031=Sales\n?1\n?1028\n1022=  \n?1", "1 off\n1028 off\n1\n1028\n1 off\nCANCEL"},
      {"1031=Sales\n!1019\n?1\n?1022\n?1053\n1026=zk:1\n?1\n!1021\n?1026\n?1",
       "1 off\n1022 off localhost\n1053 Cluster ID:\n1\n1026 off zk:1\n1\nCANCEL"},
      {"?3\n?1020\n?1033\n?1063",
       "3 Kovra Halvo ODBC Driver DSN Setup\n1020 v1 (64 bit)\n1033\n1063\nCANCEL"},
  };
  Product product;
  for (const Case& row : cases) {
    DSNConfiguration configuration = MakeNew();
    EXPECT_EQ(Play(configuration, row.script), row.record) << row.script;
  }
}

TEST_F(SetupTest, RefusesWhatCannotWork) {
  const Case cases[] = {
      {"1022=-node", "Incorrect Hostname"},
      {"1025=0", "Incorrect Hostname"},
      {"!1019\n1026=zk1,zk2", "Incorrect Zookeeper"},
      {"!1019\n1026=zk:1\n1052=drill/bits",
       "Incorrect Cluster ID format.   Cluster ID cannot not contain symbols "
       "except hyphens, periods and underscores. A path to the Cluster ID is "
       "optional (default path 'drill')."},
      {"1054=Username", "Username cannot be empty."},
      {"1054=Kerberos\n!1062", "Host FQDN cannot be empty"},
      {"1054=Kerberos\n!1062\n1057=h\n1058=", "Service name cannot be empty"},
      {"1030=a==1", "Incorrect Advanced Properties"},
      {"1031=Sales (EU)", "at most 32 bytes and none of these characters"},
      {"1031=a234567890123456789012345678901é", "at most 32 bytes"},
      {"1031=a\tb", "nor tabs"},
      {"1023=a\x01", "The field \"Catalog\" has a control character"},
      {"!1063\n!1064\n1068=\x01\n!1073", "The field \"Trusted Certificate\" has a control character"},
      {"!1029\n1014=LOG_INFO\n1013=/a#b\n!1", "The field \"Log Path\" has a \"#\" or \";\""},
  };
  Product product;
  for (const Case& row : cases) {
    DSNConfiguration configuration = MakeNew();
    const std::string record = Play(configuration, "1031=Sales\n" + std::string(row.script) + "\n!1");
    EXPECT_THAT(record, StartsWith("ERROR DSN Configuration Error: ")) << row.script;
    EXPECT_THAT(record, HasSubstr(row.record));
    EXPECT_THAT(record, testing::EndsWith("CANCEL"));
  }
  DSNConfiguration configuration = MakeNew();
  EXPECT_THAT(Play(configuration, "1031=Sales\n1032=" + std::string(1000, 'x') + "\n!1"),
              HasSubstr("The field \"Description\" is too long for odbc.ini; shorten it by 13 bytes."));
  EXPECT_EQ(ReadIni(), "");
}

TEST_F(SetupTest, StoresWhatWasChosen) {
  Product product;
  DSNConfiguration configuration = MakeNew();
  EXPECT_EQ(Play(configuration,
                 "1031=Größe\n1032=  two\t lines \n1054=Plain\n1055=u\n1056= secret "
                 "\n1022=h\n1024=s\n"
                 "!1063\n!1064\n1082=1.1\n!1073\n!1029\n1014=LOG_DEBUG\n1013=/tmp/\n!1\n!1"),
            "OK");
  configuration.Save();
  const std::string ini = ReadIni();
  for (const char* entry :
       {"[Größe]\nDriver=Kovra Halvo ODBC Driver\n", "\nDescription=two  lines\n", "\nUID=u\n", "\nHost=h\n",
        "\nSchema=s\n", "\nSSL=1\n", "\nMin_TLS=1.1\n", "\nAuthenticationType=Plain\n"})
    EXPECT_THAT(ini, HasSubstr(entry));
  EXPECT_EQ(ini.find("secret"), ini.npos);
  EXPECT_EQ(ini.find("LogLevel"), ini.npos);
  const Support::SettingMap stored = Support::KovraSettingReader::ReadStoredSettings();
  EXPECT_EQ(stored.at(u"LogLevel").GetStringValue(), "5");
  EXPECT_EQ(stored.at(u"LogPath").GetStringValue(), "/tmp/");
  EXPECT_TRUE(stored.contains(u"ErrorMessagesPath"));
}

TEST_F(SetupTest, AsksBeforeItReplacesADataSource) {
  Product product;
  constexpr char kTaken[] = "[Sales]\nDriver=Another\nX=1\n";
  WriteIni(kTaken);
  DSNConfiguration configuration = MakeNew();
  EXPECT_THAT(Play(configuration, "1031=Sales\n!1\nno\n1031=New\n!1"), testing::EndsWith("\nOK"));
  EXPECT_EQ(configuration.GetDSN(), u"New");
  EXPECT_THAT(Play(configuration, "1031=Sales\n!1\nyes"),
              StartsWith("QUESTION There is a data source \"Sales\""));
  configuration.Save();
  EXPECT_EQ(ReadIni().find("X=1"), std::string::npos);
}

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

// As users write them.
constexpr const char* kWritten[] = {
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

TEST_F(SetupTest, ChangesNothingByLookingAtIt) {
  Product product;
  for (const char* written : kWritten) {
    for (const char* script : {"!1", "!1063\n!1073\n!1"}) {
      const DSI::DSIConnSettingRequestMap before = ParseSettings(std::string(written));
      // A prompt.
      DSNConfiguration prompt = MakePrompt(written);
      EXPECT_EQ(Play(prompt, script), "OK") << written;
      DSI::DSIConnSettingRequestMap after = before;
      prompt.UpdateConnectionSettings(after);
      EXPECT_EQ(DescribeConnection(after), DescribeConnection(before)) << written;

      // A data source.
      std::string entries = std::string(written) + "\n";
      std::ranges::replace(entries, '|', '\n');
      DSNConfiguration existing = MakeExisting(entries);
      const std::string stored = DescribeConnection(ReadSection());
      EXPECT_EQ(Play(existing, script), "OK") << written;
      existing.Save();
      EXPECT_EQ(DescribeConnection(ReadSection()), stored) << written;
    }
  }
}

TEST_F(SetupTest, TestsTheConnectionAndListsWhatTheServerHas) {
  Product product;
  DSNConfiguration configuration = MakeNew();
  const std::string embedded = "1031=Sales\n1022=embedded\n";
  EXPECT_EQ(Play(configuration, embedded + "!1028\n?1018\n!1"),
            "1018 SUCCESS!   Successfully connected to data source!\nCANCEL");
  EXPECT_THAT(Play(configuration, embedded + "1030=connectStatus=7;connectError=no\n!1028\n?1018\n!1"),
              StartsWith("1018 FAILED!  [Kovra][Drill] (40006) The Drill server refused the login"));
  EXPECT_EQ(Play(configuration, embedded + "1023=mine\nv1023\n?1023\nv1024\n?1024"),
            "1023 mine|DRILL\n1024 |INFORMATION_SCHEMA|cp|sample\nCANCEL");
  EXPECT_THAT(Play(configuration, embedded + "1030=IncludedSchemas=cp;failAfterBatches=0\nv1024"),
              HasSubstr("The server's schemas can't be listed; type the name instead. ([Kovra]"));
  EXPECT_THAT(Play(configuration, embedded + "1030=connectStatus=6\nv1024\n1030=\nv1024\n?1024"),
              testing::AllOf(StartsWith("ERROR"), HasSubstr("\n1024 |")));
}

TEST_F(SetupTest, DescribesConnectionsForOtherPrograms) {
  Product product;
  DSNConfiguration configuration = MakePrompt(
      "ConnectionType=Direct|Host=h|Port=1|AuthenticationType=Plain|UID=u;SSL=0|AdvancedProperties=a={b}}");
  configuration.SetPassword("a;SSL=0}");
  DSI::DSIConnSettingRequestMap values, texts;
  EXPECT_TRUE(DSI::ParseConnectionString(HalvoExplorer::BuildConnectionString(configuration), values, texts));
  EXPECT_EQ(values.at(u"PWD").GetStringValue(), "a;SSL=0}");
  EXPECT_EQ(values.at(u"UID").GetStringValue(), "u;SSL=0");
  EXPECT_EQ(values.at(u"AdvancedProperties").GetStringValue(), "a={b}}");
  EXPECT_EQ(values.at(u"SSL").GetStringValue(), "0");
}

// It gets everything through its standard input, which nobody else can read.
TEST_F(SetupTest, StartsTheCompanionToolOnce) {
  Product product;
  const std::string tool = Support::Platform::GetModuleFolder() + "HalvoExplorer";
  const std::string output = m_folder.GetPath("output");
  std::ofstream(tool) << "#!/bin/sh\ncat > " << output << "\ntr '\\0' ' ' < /proc/$$/cmdline >> " << output
                      << "\nls /proc/$$/fd | wc -l >> " << output << "\nmv " << output << ' ' << output
                      << "2\nexec sleep 3 > /dev/null 2>&1\n";
  std::filesystem::permissions(tool, std::filesystem::perms::owner_all);
  DSNConfiguration configuration = MakeNew();
  const std::string record = Play(configuration, "1031=Sales\n1054=Plain\n1055=u\n1056=secret\n!1033\n!1033");
  EXPECT_EQ(record, "FORWARD\nCANCEL");
  std::string text;
  for (int i = 0; i < 500 && text.empty(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    text = ReadFile(output + "2");
  }
  EXPECT_THAT(text, HasSubstr("UID=u;PWD=secret;"));
  EXPECT_EQ(text.rfind("secret"), text.find("secret"));
  std::filesystem::remove(tool);
}

}  // namespace
}  // namespace Kovra::Halvo
