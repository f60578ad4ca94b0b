/*
 * Tests the driver's setup functions, connection dialog and setup program on configuration files
 * in a temporary folder. Run is the common path: it forks, points the environment at that folder,
 * applies the limits a test asks for, and returns what the scripted windows recorded followed by
 * the body's result. Configure wraps an installer request in it, while Connect and RunSetupProgram
 * are bodies that a test passes to it. State passes from one run to the next only through the
 * files, which the tests read or rewrite in between.
 */
#include <gmock/gmock.h>
#include <linux/capability.h>
#include <odbcinst.h>
#include <sql.h>
#include <sqlext.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <functional>

#include "TemporaryFolder.h"

namespace Kovra {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// Root may write any file. This takes that right away from the calling thread, and leaves the right to read
// any file.
bool ObeyWriteProtection() {
  if (geteuid() != 0) return true;
  __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
  __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3] = {};
  // Replaces all rights with this one. Without the right to override permissions, root is refused
  // when it writes to a file with mode 0444. The permitted set is reduced as well, so the right
  // can't be raised again.
  rights[0].effective = rights[0].permitted = 1U << CAP_DAC_READ_SEARCH;
  return syscall(SYS_capset, &header, rights) == 0;
}

// Runs installer requests and connection attempts against the driver, with scripted windows. Each one runs in
// a child process, because the installer library caches the files that it has read.
class Installer : public testing::Test {
 protected:
  // Registers the driver as "Halvo" and gives the user one data source, "Old". Run makes user.ini
  // the user's file, while odbc.ini serves as the system's file.
  Installer() {
    m_folder.Write("odbcinst.ini", "[Halvo]\nDriver=" SETUP_FOLDER "/libHalvoODBC.so\nSetup=" SETUP_FOLDER
                                   "/libHalvoODBC.so\n");
    m_folder.Write("odbc.ini", "");
    m_folder.Write("user.ini", "[Old]\nDriver=Halvo\nHost=h\n");
  }

  // Runs `body` in a child process. Returns the record of the scripted windows, followed by the result of
  // `body`.
  std::string Run(const char* script, const std::function<std::string()>& body) {
    // The child has its own copy of memory, so its results come back through these two files. Both
    // are emptied for each run.
    const std::string record = m_folder.Write("record", ""), answer = m_folder.Write("answer", "");
    const pid_t child = fork();
    if (child == 0) {
      setenv("ODBCSYSINI", m_folder.GetPath("").c_str(), 1);
      setenv("ODBCINI", m_folder.GetPath("user.ini").c_str(), 1);
      // Fixes the mode of new files regardless of the caller's mask: 0666 becomes 0644, which the
      // permission checks rely on.
      umask(022);
      setenv("HOME", m_folder.GetPath("").c_str(), 1);
      setenv("SETUP_RECORD", record.c_str(), 1);
      // Without a script the variable stays unset, and the tests then expect that a window can't
      // be shown.
      if (script) setenv("SETUP_SCRIPT", script, 1);
      // Exceeding the file size limit raises this signal, which would kill the child by default.
      // When it is ignored, the write fails with "File too large" instead.
      std::signal(SIGXFSZ, SIG_IGN);
      // The limit holds for every file that the child writes, including the record and the answer.
      const rlimit limit = {m_maxFileSize, m_maxFileSize};
      if (m_maxFileSize != 0 && setrlimit(RLIMIT_FSIZE, &limit) != 0) _exit(1);
      if (!ObeyWriteProtection()) _exit(1);
      // The temporary stream is destroyed at the end of this statement, which writes out its
      // buffer. That must happen before _exit, which runs no destructors.
      std::ofstream(answer) << body();
      // Leaves without the exit handlers and destructors that the child has inherited from the
      // test program.
      _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    // Zero means a normal exit with code 0, so a crash or a failed preparation fails the test.
    EXPECT_EQ(status, 0);
    return m_folder.Read("record") + m_folder.Read("answer");
  }

  // Returns "TRUE", or "FALSE" followed by the number and text of each installer error, such as
  // "FALSE 8 Invalid keyword-value pairs." What the windows recorded comes before it.
  std::string Configure(WORD request, const std::string& attributes, const char* script) {
    return Run(script, [&] {
      // The attribute list ends with two null characters. One is appended here and c_str()
      // supplies the other, so "DSN=Old" is passed as "DSN=Old\0\0".
      if (SQLConfigDataSource(nullptr, request, "Halvo", (attributes + '\0').c_str()))
        return std::string("TRUE");
      std::string errors = "FALSE";
      // The installer library keeps at most eight errors, numbered from 1.
      for (WORD i = 1; i <= 8; ++i) {
        DWORD code = 0;
        char text[500];
        if (SQLInstallerError(i, &code, text, sizeof text, nullptr) != SQL_SUCCESS) break;
        errors += " " + std::to_string(code) + " " + text;
      }
      return errors;
    });
  }

  std::string GetUserFile() const { return m_folder.Read("user.ini"); }

  const TemporaryFolder m_folder;
  rlim_t m_maxFileSize = 0;  // if set, writes beyond it fail as they do on a full disk
};

TEST_F(Installer, AddsChangesAndRemovesDataSources) {
  EXPECT_EQ(Configure(ODBC_ADD_DSN, "", "Name=Größe\nHost=embedded\nDescription=Überall\n!Ok"), "TRUE");
  EXPECT_THAT(GetUserFile(),
              AllOf(StartsWith("[Old]\nDriver=Halvo\nHost=h\n"), HasSubstr("\n[Größe]\nDriver=Halvo\n"),
                    HasSubstr("\nDescription=Überall\n"), HasSubstr("\nHost=embedded\n")));
  EXPECT_EQ(Configure(ODBC_CONFIG_DSN, "DSN=Größe", "?Name\n?Host\nHost=other\n!Ok"),
            "Name off Größe\nHost embedded\nTRUE");
  EXPECT_THAT(GetUserFile(), HasSubstr("\nHost=other\n"));
  // Canceling counts as success, but the host typed before it must not be saved.
  EXPECT_EQ(Configure(ODBC_CONFIG_DSN, "DSN=Größe", "Host=x\n!Cancel"), "TRUE");
  EXPECT_THAT(GetUserFile(), HasSubstr("\nHost=other\n"));
  EXPECT_EQ(Configure(ODBC_REMOVE_DSN, "DSN=Größe", nullptr), "TRUE");
  EXPECT_EQ(GetUserFile().find("Größe"), std::string::npos);

  EXPECT_EQ(Configure(ODBC_ADD_SYS_DSN, "", "Name=Shared\n!Ok"), "TRUE");
  EXPECT_THAT(m_folder.Read("odbc.ini"), HasSubstr("[Shared]\n"));

  // Users may add passwords to their own file. All users need the system's file.
  const auto getPermissions = [&](const char* file) {
    return std::filesystem::status(m_folder.GetPath(file)).permissions();
  };
  // The files are removed so that the requests must create them, because an existing file would
  // keep its mode.
  for (const char* file : {"user.ini", "odbc.ini"}) std::filesystem::remove(m_folder.GetPath(file));
  EXPECT_EQ(Configure(ODBC_ADD_DSN, "", "Name=New\n!Ok"), "TRUE");
  // Stricter than the umask alone would give, which is 0644.
  EXPECT_EQ(getPermissions("user.ini"), std::filesystem::perms(0600));
  EXPECT_EQ(Configure(ODBC_ADD_SYS_DSN, "", "Name=New\n!Ok"), "TRUE");
  EXPECT_EQ(getPermissions("odbc.ini"), std::filesystem::perms(0644));
}

// In these results, 8 is ODBC_ERROR_INVALID_KEYWORD_VALUE and 11 is ODBC_ERROR_REQUEST_FAILED.
TEST_F(Installer, ReportsFailuresAndChangesNothing) {
  const std::string before = GetUserFile();
  EXPECT_THAT(Configure(ODBC_ADD_DSN, "", nullptr),
              HasSubstr("11 Request failed. The window can't be shown, because the test has no desktop."));
  EXPECT_THAT(Configure(ODBC_CONFIG_DSN, "", ""),
              AllOf(StartsWith("ERROR DSN Configuration Error: Invalid keyword"),
                    HasSubstr("FALSE 8 Invalid keyword-value pairs.")));
  EXPECT_THAT(Configure(ODBC_REMOVE_DSN, "DSN=a[b]", ""),
              HasSubstr("FALSE 11 Request failed. A data source name"));
  // Run takes root's right to override this mode away, so the test also works for root.
  std::filesystem::permissions(m_folder.GetPath("user.ini"), std::filesystem::perms(0444));
  // The window stays open with what the user has typed.
  for (const std::string& record : {Configure(ODBC_ADD_DSN, "", "Name=Sales\nHost=x\n!Ok\n?Host"),
                                    Configure(ODBC_CONFIG_DSN, "DSN=Old", "Host=x\n!Ok\n?Host")})
    EXPECT_THAT(record,
                AllOf(HasSubstr("Request failed. odbc.ini can't be written"), HasSubstr("\nHost x\n")));
  // Covers all the failed requests above, not only those on the protected file.
  EXPECT_EQ(GetUserFile(), before);
}

TEST_F(Installer, ChangesNeitherFileWhenOneCannotGrow) {
  constexpr char kRegistry[] = ".config/kovra/registry.ini";
  // These answers change both files: the host belongs to the data source and the logging options
  // to the registry file. The first !Ok closes the logging options and the second the main window.
  constexpr char kChanges[] =
      "Host=x\n!DisableAsync\n!LoggingOptions\nLogLevel=LOG_FATAL\nLogPath=/tmp/a/long/path\n!Ok\n!Ok";
  // Makes one file much larger than the other, so that a limit on file size stops only that one.
  // The padding is 1830 characters long.
  const std::string padding =
      "[Other]\nDescription=" + std::string(900, 'x') + "\nComment=" + std::string(900, 'x') + "\n";
  std::filesystem::create_directories(m_folder.GetPath(".config/kovra"));
  for (const std::string fullFile : {"user.ini", kRegistry}) {
    const std::string dataSources = "[Old]\nDriver=Halvo\nHost=h\n" + (fullFile == "user.ini" ? padding : "");
    const std::string settings =
        "[SOFTWARE\\Kovra\\Kovra Halvo ODBC Driver\\Driver]\n" + (fullFile == kRegistry ? padding : "");
    m_folder.Write("user.ini", dataSources);
    m_folder.Write(kRegistry, settings);
    // Leaves room for 10 more bytes in the full file. For user.ini that is 26 + 1830 = 1856 bytes
    // and a limit of 1866, while the registry file is far below it and could still be written.
    m_maxFileSize = m_folder.Read(fullFile).size() + 10;
    for (const std::string& answer :
         {Configure(ODBC_ADD_DSN, "", ("Name=New\n" + std::string(kChanges)).c_str()),
          Configure(ODBC_CONFIG_DSN, "DSN=Old", kChanges)})
      EXPECT_THAT(answer, AllOf(StartsWith("ERROR"), HasSubstr("/" + fullFile + ": File too large")));
    // Both files are compared, since the one with room must not keep its half of the change.
    EXPECT_EQ(GetUserFile(), dataSources);
    EXPECT_EQ(m_folder.Read(kRegistry), settings);
  }
}

// Returns the result code and a text: the completed connection string after success, such as "0
// DRIVER=Halvo;...", or the diagnostic message and its state after an error. It runs inside Run,
// so that the driver manager sees the test's files.
std::string Connect(const std::string& connectionString, SQLUSMALLINT completion) {
  SQLHENV environment = nullptr;
  SQLHDBC connection = nullptr;
  SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment);
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
  SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
  // The initial text shows whether a canceled call has written to the output buffer.
  SQLCHAR output[1000] = "untouched", state[6] = "", text[1000] = "";
  const SQLRETURN result = SQLDriverConnect(
      connection, SQLHWND(1), reinterpret_cast<SQLCHAR*>(const_cast<char*>(connectionString.c_str())),
      SQL_NTS, output, sizeof output, nullptr, completion);
  SQLGetDiagRec(SQL_HANDLE_DBC, connection, 1, state, nullptr, text, sizeof text, nullptr);
  const bool isConnected = SQL_SUCCEEDED(result);
  return std::to_string(result) + " " +
         reinterpret_cast<char*>(isConnected || result == SQL_NO_DATA ? output : text) +
         (isConnected || result == SQL_NO_DATA ? "" : " " + std::string(reinterpret_cast<char*>(state)));
}

TEST_F(Installer, CompletesAConnection) {
  const std::string incomplete =
      "DRIVER=Halvo;ConnectionType=Direct;Port=1;AuthenticationType=No Authentication";
  const std::string given = incomplete + ";Host=embedded";
  const auto connect = [&](const char* script, const std::string& text, SQLUSMALLINT completion) {
    return Run(script, [&] { return Connect(text, completion); });
  };
  // The host is missing, so SQL_DRIVER_COMPLETE has to open the window, and the script supplies
  // it.
  const std::string answer = connect("?Title\n?Test\nHost=embedded\n!Ok", incomplete, SQL_DRIVER_COMPLETE);
  EXPECT_THAT(
      answer,
      AllOf(StartsWith("Title Kovra Halvo ODBC Driver Connection Dialog\nTest hidden\n0 DRIVER=Halvo;"),
            HasSubstr("Host=embedded;")));
  // Skips the window's record and the "0 " of the result, so the text starts at "DRIVER=". The
  // completed string must then connect without a window.
  const std::string completed = answer.substr(answer.rfind("0 DRIVER") + 2);
  EXPECT_THAT(connect(nullptr, completed, SQL_DRIVER_NOPROMPT), StartsWith("0 DRIVER=Halvo;"));

  // 100 is SQL_NO_DATA, followed by the initial content of the output buffer.
  EXPECT_EQ(connect("!Cancel", given, SQL_DRIVER_PROMPT), "100 untouched");
  // The settings are complete, but SQL_DRIVER_PROMPT asks for the window anyway, so the call fails
  // without one.
  EXPECT_THAT(connect(nullptr, given, SQL_DRIVER_PROMPT),
              AllOf(HasSubstr("can't be shown, because the test has no desktop."), EndsWith(" IM008")));
  EXPECT_THAT(connect(nullptr, incomplete, SQL_DRIVER_COMPLETE),
              AllOf(HasSubstr("These settings are missing: Host."), EndsWith(" IM008")));
}

// Returns the output of halvo-setup, which is in this program's folder, and its exit code.
std::string RunSetupProgram(const std::string& arguments) {
  const std::string folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  // The quotes allow spaces in the folder's name. Error output is merged into the pipe, so
  // messages from both streams are returned.
  FILE* const program = popen(('"' + folder + "/halvo-setup\" " + arguments + " 2>&1").c_str(), "r");
  std::string output;
  for (int c; (c = std::fgetc(program)) != EOF;) output += static_cast<char>(c);
  // The exit code follows the output directly: printing "B" and a newline and then exiting with 0
  // gives "B\n0".
  return output + std::to_string(WEXITSTATUS(pclose(program)));
}

TEST_F(Installer, SetupProgramPrintsWhatWasSaved) {
  const auto run = [&](const char* script, const std::string& arguments = "") {
    return Run(script, [&] { return RunSetupProgram(arguments); });
  };
  // So far the driver is registered only as "Halvo", not under the name that the program looks
  // for.
  EXPECT_THAT(run(""), StartsWith("The driver \"Kovra Halvo ODBC Driver\" isn't registered."));
  m_folder.Write("odbc.ini", "[Shared]\nDriver=Halvo\n");  // the program must read the user's file instead
  m_folder.Write("odbcinst.ini", "[Kovra Halvo ODBC Driver]\nSetup=" SETUP_FOLDER "/libHalvoODBC.so\n");
  EXPECT_EQ(run("Name=B\n!Ok"), "B\n0");
  EXPECT_EQ(run("Name=A\n!Ok"), "A\n0");
  EXPECT_EQ(run("!Cancel", "A"), "0");
  EXPECT_EQ(run("!Ok", "A"), "A\n0");
  // B exists since the first successful run, so the program asks before it replaces it. The
  // script's last line is the answer.
  EXPECT_THAT(run("Name=B\n!Ok\nyes"), EndsWith("replace it?\nB\n0"));
  std::filesystem::create_directories(m_folder.GetPath(".config/kovra"));
  m_folder.Write(".config/kovra/registry.ini", "neither a header nor an entry\n");
  EXPECT_THAT(run("!Ok", "A"), AllOf(HasSubstr("registry.ini' is not valid in line 1"), EndsWith("\n1")));
}

TEST_F(Installer, NeverSavesOrLogsPasswords) {
  std::filesystem::create_directories(m_folder.GetPath(".config/kovra"));
  std::filesystem::create_directories(m_folder.GetPath("logs"));
  // Turns logging on, so that the search below has log files to examine.
  m_folder.Write(".config/kovra/registry.ini",
                 "[SOFTWARE\\Kovra\\Kovra Halvo ODBC Driver\\Driver]\nLogLevel=6\nLogPath=" +
                     m_folder.GetPath("logs") + "\n");
  EXPECT_THAT(Run("AuthenticationType=Plain\nUser=ada\nPassword=hush\n!Ok",
                  [] { return Connect("DRIVER=Halvo;Host=embedded;Port=1", SQL_DRIVER_PROMPT); }),
              StartsWith("0 DRIVER=Halvo;"));
  Configure(ODBC_ADD_DSN, "",
            "Name=Sales\nHost=embedded\nAuthenticationType=Plain\nUser=ada\nPassword=hush\n!Test\n!Ok\n!Ok");
  // Shows that the data source was saved with its user, so a missing password isn't just the
  // result of a failed request.
  EXPECT_THAT(m_folder.Read("user.ini"), HasSubstr("UID=ada"));
  int logs = 0;
  for (const auto& file : std::filesystem::recursive_directory_iterator(m_folder.GetPath(""))) {
    const std::string name = std::filesystem::relative(file.path(), m_folder.GetPath(""));
    logs += name.starts_with("logs/");
    if (name == "answer") continue;  // the completed connection string, which must contain the password
    EXPECT_EQ(m_folder.Read(name).find("hush"), std::string::npos) << name;
  }
  // Without any logs, the search would say nothing about what is logged.
  EXPECT_GT(logs, 1);
}

}  // namespace
}  // namespace Kovra
