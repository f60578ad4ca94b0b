#include "DSI/Client/ODBCIniReader.h"

#include <odbcinst.h>

#include <algorithm>
#include <cstring>
#include <string>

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

}  // namespace

void ReadSection(const Support::kovra_wstring& section, DSIConnSettingRequestMap& entries, const char* file) {
  const std::string name = section.GetAsUtf8();
  const std::string keys = Read(name, nullptr, file);  // a list of null-terminated keys
  for (const char* key = keys.c_str(); *key; key += std::strlen(key) + 1)
    entries.insert_or_assign(Support::Utf8ToWString(key), Support::Utf8ToWString(Read(name, key, file)));
}

}  // namespace Kovra::DSI::ODBCIniReader
