#include "DSI/Client/ODBCIniReader.h"

#include <odbcinst.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <string>

#include "Support/PlatformAbstraction/ConfigurationWriter.h"
#include "Support/StringUtils.h"

// libodbcinst exports these, but its header declares them only for unixODBC's own programs.
extern "C" BOOL _odbcinst_UserINI(char* path, BOOL verify);
extern "C" BOOL _odbcinst_SystemINI(char* path, BOOL verify);

namespace Kovra::DSI::ODBCIniReader {

namespace {

// Uses the narrow function, which returns the file's UTF-8 bytes. The wide function corrupts non-ASCII
// characters.
std::string Read(const std::string& section, const char* key, const char* file) {
  std::string text(32768, '\0');
  const int length =
      SQLGetPrivateProfileString(section.c_str(), key, "", text.data(), static_cast<int>(text.size()), file);
  text.resize(std::clamp(length, 0, static_cast<int>(text.size())));
  return text;
}

// Returns the lines of a data source. If the user's file has it, the system's file is ignored.
std::vector<std::string> ReadLines(const std::string& dataSource) {
  UWORD mode = ODBC_BOTH_DSN;
  SQLGetConfigMode(&mode);
  std::vector<std::string> lines;
  for (const UWORD file : {ODBC_USER_DSN, ODBC_SYSTEM_DSN}) {
    if (!lines.empty() || (mode != ODBC_BOTH_DSN && mode != file)) continue;
    lines =
        Support::ReadSectionLines(GetPath(file == ODBC_SYSTEM_DSN), dataSource, Support::IniSyntax::OdbcIni);
  }
  return lines;
}

}  // namespace

std::string GetPath(bool isSystemFile) {
  char path[2 * PATH_MAX] = "";
  (isSystemFile ? _odbcinst_SystemINI : _odbcinst_UserINI)(path, false);
  return path;
}

void ReadSection(const Support::kovra_wstring& section, DSIConnSettingRequestMap& entries, const char* file) {
  const std::string name = section.GetAsUtf8();
  const std::string keys = Read(name, nullptr, file);  // a list of null-terminated keys
  for (const char* key = keys.c_str(); *key; key += std::strlen(key) + 1)
    entries.insert_or_assign(Support::Utf8ToWString(key), Support::Utf8ToWString(Read(name, key, file)));
}

std::vector<WrittenEntry> ReadWrittenEntries(const Support::kovra_wstring& dataSource,
                                             const DSIConnSettingRequestMap& entries) {
  using Support::StringUtils::Trim;
  std::vector<WrittenEntry> result;
  int sectionCount = 0;
  for (const std::string& line : ReadLines(dataSource.GetAsUtf8())) {
    const std::string_view text = Trim(line);
    if (text.starts_with('[')) {
      ++sectionCount;
      continue;
    }
    const std::size_t equals = std::min(text.find('='), text.size());
    const Support::kovra_wstring key = Support::Utf8ToWString(Trim(text.substr(0, equals)));
    const std::size_t length = text.data() + text.size() - line.data();
    // The library reads only the first section of this name, and the first entry of each name. It skips
    // indented entries in the system's file, unless the user's file can't be opened. It reads nothing from a
    // file that the user may not write.
    const bool isRepeated =
        std::ranges::any_of(result, [&](const WrittenEntry& entry) { return entry.key.IsEqual(key, false); });
    const bool isSkipped = entries.empty() || (text.data() > line.data() && !entries.contains(key));
    result.push_back({key, Support::Utf8ToWString(Trim(text.substr(std::min(equals + 1, text.size())))),
                      length > kMaxLineLength, sectionCount > 1 || isRepeated || isSkipped});
  }
  return result;
}

}  // namespace Kovra::DSI::ODBCIniReader
