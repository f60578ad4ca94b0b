// halvo-setup opens the driver's setup window from the command line, for systems that have no graphical ODBC
// administrator.

#include <odbcinst.h>

#include <clocale>
#include <cstdio>
#include <cstring>
#include <set>
#include <string>

namespace {

constexpr char kDriver[] = "Kovra Halvo ODBC Driver";
constexpr char kLibrary[] = "libHalvoODBC.so";
constexpr WORD kMaxInstallerErrors = 8;  // the size of the ODBC installer's error queue
constexpr char kUsage[] =
    "Usage: halvo-setup [--system] [NAME]\n"
    "Opens a window to add a data source for Apache Drill, or to edit the data source NAME.\n"
    "Prints the name of the data source that was added or edited.\n"
    "  --system   add or edit a system data source, which all users share\n";

// Returns the keys of a section of odbc.ini, or the names of all sections if `section` is null.
std::set<std::string> ListKeys(const char* section) {
  static char names[1 << 18];
  const int length = SQLGetPrivateProfileString(section, nullptr, "", names, sizeof names, "odbc.ini");
  std::set<std::string> list;
  for (const char* name = names; name < names + length && *name; name += std::strlen(name) + 1)
    list.insert(name);
  return list;
}

// Sets the configuration mode to the file that contains the data source, trying the user's file before the
// system's, as connecting does. Returns false if the data source isn't found.
bool SelectConfigMode(const char* name, bool isSystem) {
  for (const UWORD mode : {ODBC_USER_DSN, ODBC_SYSTEM_DSN}) {
    if (isSystem && mode == ODBC_USER_DSN) continue;
    SQLSetConfigMode(mode);
    if (!ListKeys(name).empty()) return true;
  }
  return false;
}

bool UsesThisDriver(const char* name) {
  char driver[1000] = "";
  SQLGetPrivateProfileString(name, "Driver", "", driver, sizeof driver, "odbc.ini");
  const char* const file = std::strrchr(driver, '/');
  return strcasecmp(driver, kDriver) == 0 || (file && std::strcmp(file + 1, kLibrary) == 0);
}

int Fail(const char* format, const char* name) {
  std::fprintf(stderr, format, name);
  return 1;
}

int FailWithInstallerErrors() {
  for (WORD i = 1; i <= kMaxInstallerErrors; ++i) {
    char text[SQL_MAX_MESSAGE_LENGTH] = "";
    DWORD code = 0;
    const RETCODE result = SQLInstallerError(i, &code, text, sizeof text, nullptr);
    if (result != SQL_SUCCESS && result != SQL_SUCCESS_WITH_INFO) break;
    std::fprintf(stderr, "%s\n", text);
  }
  return 1;
}

}  // namespace

int main(int count, char** arguments) {
  std::setlocale(LC_ALL, "");  // GTK needs the locale for its translations and input methods
  bool isSystem = false;
  const char* name = nullptr;
  for (int i = 1; i < count; ++i) {
    if (std::strcmp(arguments[i], "--system") == 0) {
      isSystem = true;
    } else if (name || arguments[i][0] == '-' || !arguments[i][0]) {
      return Fail("%s", kUsage);
    } else {
      name = arguments[i];
    }
  }

  if (name) {
    if (!SelectConfigMode(name, isSystem))
      return Fail("The data source \"%s\" doesn't exist. To add one, run halvo-setup without a name.\n",
                  name);
    if (!UsesThisDriver(name)) return Fail("The data source \"%s\" belongs to another driver.\n", name);
    UWORD mode = ODBC_USER_DSN;
    SQLGetConfigMode(&mode);
    const std::string attributes = std::string("DSN=") + name + '\0';
    const WORD request = mode == ODBC_SYSTEM_DSN ? ODBC_CONFIG_SYS_DSN : ODBC_CONFIG_DSN;
    if (!SQLConfigDataSource(nullptr, request, kDriver, attributes.c_str())) return FailWithInstallerErrors();
    std::printf("%s\n", name);
    return 0;
  }

  SQLSetConfigMode(isSystem ? ODBC_SYSTEM_DSN : ODBC_USER_DSN);
  const std::set<std::string> before = ListKeys(nullptr);
  if (!SQLConfigDataSource(nullptr, isSystem ? ODBC_ADD_SYS_DSN : ODBC_ADD_DSN, kDriver, ""))
    return FailWithInstallerErrors();
  SQLSetConfigMode(isSystem ? ODBC_SYSTEM_DSN : ODBC_USER_DSN);
  for (const std::string& added : ListKeys(nullptr)) {
    if (!before.contains(added)) std::printf("%s\n", added.c_str());
  }
  return 0;
}
