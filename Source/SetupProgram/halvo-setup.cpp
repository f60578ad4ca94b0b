// halvo-setup opens the driver's setup window from the command line, for systems that have no graphical ODBC
// administrator.

#include <dlfcn.h>
#include <odbcinst.h>

#include <clocale>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

namespace {

constexpr char kDriver[] = "Kovra Halvo ODBC Driver";
constexpr char kLibrary[] = "libHalvoODBC.so";
constexpr WORD kMaxInstallerErrors = 8;  // the size of the ODBC installer's error queue
constexpr char kUsage[] =
    "Usage: halvo-setup [--system] [NAME]\n"
    "Opens a window to add a data source for Apache Drill, or to edit the data source NAME.\n"
    "Prints the name of the data source that was saved.\n"
    "  --system   add or edit a system data source, which all users share\n";

// Returns the keys of a section of odbc.ini, or the names of all sections if `section` is null, in the order
// of the file.
std::vector<std::string> ListKeys(const char* section) {
  static char names[1 << 18];
  const int length = SQLGetPrivateProfileString(section, nullptr, "", names, sizeof names, "odbc.ini");
  std::vector<std::string> list;
  for (const char* name = names; name < names + length && *name; name += std::strlen(name) + 1)
    list.push_back(name);
  return list;
}

std::string ReadEntry(const char* section, const char* key, const char* file) {
  char value[1000] = "";
  SQLGetPrivateProfileString(section, key, "", value, sizeof value, file);
  return value;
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
  const std::string driver = ReadEntry(name, "Driver", "odbc.ini");
  return strcasecmp(driver.c_str(), kDriver) == 0 || driver.ends_with(std::string("/") + kLibrary);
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

// After a successful request, returns whether the user canceled it.
bool IsCanceled() {
  DWORD code = 0;
  char text[SQL_MAX_MESSAGE_LENGTH];
  return SQLInstallerError(1, &code, text, sizeof text, nullptr) == SQL_SUCCESS &&
         code == ODBC_ERROR_USER_CANCELED;
}

}  // namespace

int main(int count, char** arguments) {
  std::setlocale(LC_ALL, "");  // GTK needs the locale for its translations and input methods
  bool isSystem = false;
  const char* name = nullptr;
  for (int i = 1; i < count; ++i) {
    const std::string argument = arguments[i];
    if (argument == "--system") {
      isSystem = true;
    } else if (argument == "--help" || argument == "-h") {
      std::printf("%s", kUsage);
      return 0;
    } else if (name || argument.empty() || argument[0] == '-') {
      return Fail("%s", kUsage);
    } else {
      name = arguments[i];
    }
  }

  // For a driver that can't be loaded, the installer library reports only a "general installer error".
  const std::string library = ReadEntry(kDriver, "Setup", "odbcinst.ini");
  if (library.empty()) {
    return Fail(
        "The driver \"%s\" isn't registered. To register it, run \"odbcinst -i -d -f FILE\" as root, where "
        "FILE "
        "is the odbcinst.ini in the driver's folder.\n",
        kDriver);
  }
  if (!dlopen(library.c_str(), RTLD_NOW)) return Fail("The driver can't be loaded: %s\n", dlerror());

  if (name && !SelectConfigMode(name, isSystem))
    return Fail("The data source \"%s\" doesn't exist. To add one, run halvo-setup without a name.\n", name);
  if (name && !UsesThisDriver(name)) return Fail("The data source \"%s\" belongs to another driver.\n", name);
  UWORD mode = isSystem ? ODBC_SYSTEM_DSN : ODBC_USER_DSN;
  if (name) SQLGetConfigMode(&mode);

  const bool usesSystemFile = mode == ODBC_SYSTEM_DSN;
  const WORD request = name ? (usesSystemFile ? ODBC_CONFIG_SYS_DSN : ODBC_CONFIG_DSN)
                            : (usesSystemFile ? ODBC_ADD_SYS_DSN : ODBC_ADD_DSN);
  const std::string attributes = name ? std::string("DSN=") + name + '\0' : "";
  if (!SQLConfigDataSource(nullptr, request, kDriver, attributes.c_str())) return FailWithInstallerErrors();
  if (IsCanceled()) return 0;
  SQLSetConfigMode(mode);
  // The driver appends a new data source to the file, even if it replaces one.
  std::printf("%s\n", name ? name : ListKeys(nullptr).back().c_str());
  return 0;
}
