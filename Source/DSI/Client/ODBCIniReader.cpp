/*
 * Reads settings from unixODBC's files by two routes. Data source sections of odbc.ini are parsed
 * here line by line, with each entry flagged as counted or ignored, and ReadSection passes on only
 * the counted ones. Driver sections of odbcinst.ini go through the installer library, which first
 * lists the keys and then returns each value.
 */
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
std::string ReadFromOdbcInstIni(const std::string& section, const char* key) {
  std::string text(32768, '\0');
  const int length = SQLGetPrivateProfileString(section.c_str(), key, "", text.data(),
                                                static_cast<int>(text.size()), "odbcinst.ini");
  text.resize(std::clamp(length, 0, static_cast<int>(text.size())));
  return text;
}

}  // namespace

std::string GetPath(bool isSystemFile) {
  char path[2 * PATH_MAX] = "";
  (isSystemFile ? _odbcinst_SystemINI : _odbcinst_UserINI)(path, false);
  return path;
}

std::vector<Entry> ReadDataSource(const Support::kovra_wstring& name) {
  using Support::StringUtils::Trim;
  const auto readLines = [&](bool isSystemFile) {
    return Support::ReadSectionLines(GetPath(isSystemFile), name.GetAsUtf8(), Support::IniSyntax::OdbcIni);
  };
  UWORD mode = ODBC_BOTH_DSN;
  SQLGetConfigMode(&mode);
  std::vector<std::string> lines;
  if (mode != ODBC_SYSTEM_DSN) lines = readLines(false);
  if (lines.empty() && mode != ODBC_USER_DSN) lines = readLines(true);

  std::vector<Entry> entries;
  int sectionCount = 0;
  for (const std::string& line : lines) {
    const std::string_view text = Trim(line);
    // A second header means that the section occurs again; its entries are kept but marked as
    // ignored.
    if (text.starts_with('[')) {
      ++sectionCount;
      continue;
    }
    // Without an equals sign the whole line is the key and the value is empty: for the line Trace,
    // `equals` is 5 and the value starts at min(6, 5).
    const std::size_t equals = std::min(text.find('='), text.size());
    const Support::kovra_wstring key = Support::Utf8ToWString(Trim(text.substr(0, equals)));
    const bool isRepeated = std::ranges::any_of(
        entries, [&](const Entry& entry) { return !entry.isIgnored && entry.key.IsEqual(key, false); });
    entries.push_back({key, Support::Utf8ToWString(Trim(text.substr(std::min(equals + 1, text.size())))),
                       sectionCount > 1 || isRepeated || key.IsEmpty()});
  }
  return entries;
}

void ReadSection(const Support::kovra_wstring& section, DSIConnSettingRequestMap& entries) {
  for (const Entry& entry : ReadDataSource(section)) {
    // Ignored entries must be skipped, since insert_or_assign would let a repeated key replace the
    // first value, which is the one that counts.
    if (!entry.isIgnored) entries.insert_or_assign(entry.key, entry.value);
  }
}

void ReadDriverSection(const Support::kovra_wstring& section, DSIConnSettingRequestMap& entries) {
  const std::string name = section.GetAsUtf8();
  const std::string keys = ReadFromOdbcInstIni(name, nullptr);  // a list of null-terminated keys
  // Each step skips a key and its terminator. The empty string after the last key ends the loop,
  // as it does at once for an empty list.
  for (const char* key = keys.c_str(); *key; key += std::strlen(key) + 1)
    entries.insert_or_assign(Support::Utf8ToWString(key),
                             Support::Utf8ToWString(ReadFromOdbcInstIni(name, key)));
}

}  // namespace Kovra::DSI::ODBCIniReader
