// Opens the window for setting up a data source. Desktops without a tool for that have no other way to it.

#include <odbcinst.h>

#include <clocale>
#include <cstdio>
#include <cstring>
#include <set>
#include <string>

namespace {

constexpr char kDriver[] = "Kovra Halvo ODBC Driver";
constexpr char kLibrary[] = "libHalvoODBC.so";
constexpr char kUsage[] =
    "Usage: halvo-setup [--system] [NAME]\n"
    "Adds a data source for Apache Drill, or changes the one with that name. Prints its name.\n"
    "  --system   one for all users, not just for you\n";

// The names of the sections, or of the entries of one.
std::set<std::string> List(const char* section) {
  static char names[1 << 18];
  const int length = SQLGetPrivateProfileString(section, nullptr, "", names, sizeof names, "odbc.ini");
  std::set<std::string> list;
  for (const char* name = names; name < names + length && *name; name += std::strlen(name) + 1)
    list.insert(name);
  return list;
}

// Chooses the file that has the data source: the user's before the system's, as connecting does.
bool Find(const char* name, bool isSystem) {
  for (const UWORD mode : {ODBC_USER_DSN, ODBC_SYSTEM_DSN}) {
    if (isSystem && mode == ODBC_USER_DSN) continue;
    SQLSetConfigMode(mode);
    if (!List(name).empty()) return true;
  }
  return false;
}

bool IsOurs(const char* name) {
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
  for (WORD i = 1; i <= 8; ++i) {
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
  std::setlocale(LC_ALL, "");  // for the texts and the keyboards of GTK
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
    if (!Find(name, isSystem))
      return Fail("There is no data source \"%s\". Without a name, one is added.\n", name);
    if (!IsOurs(name)) return Fail("The data source \"%s\" belongs to another driver.\n", name);
    UWORD mode = ODBC_USER_DSN;
    SQLGetConfigMode(&mode);
    const std::string attributes = std::string("DSN=") + name + '\0';
    const WORD request = mode == ODBC_SYSTEM_DSN ? ODBC_CONFIG_SYS_DSN : ODBC_CONFIG_DSN;
    if (!SQLConfigDataSource(nullptr, request, kDriver, attributes.c_str())) return FailWithInstallerErrors();
    std::printf("%s\n", name);
    return 0;
  }

  SQLSetConfigMode(isSystem ? ODBC_SYSTEM_DSN : ODBC_USER_DSN);
  const std::set<std::string> before = List(nullptr);
  if (!SQLConfigDataSource(nullptr, isSystem ? ODBC_ADD_SYS_DSN : ODBC_ADD_DSN, kDriver, ""))
    return FailWithInstallerErrors();
  SQLSetConfigMode(isSystem ? ODBC_SYSTEM_DSN : ODBC_USER_DSN);
  for (const std::string& added : List(nullptr)) {
    if (!before.contains(added)) std::printf("%s\n", added.c_str());
  }
  return 0;
}
