#include "DSI/Client/ODBCIniWriter.h"

#include <odbcinst.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <string>

#include "DSI/Client/ODBCIniReader.h"
#include "Support/PlatformAbstraction/ConfigurationWriter.h"

namespace Kovra::DSI {
namespace {

using Support::kovra_wstring;
using Support::SettingMap;

constexpr auto kSyntax = Support::IniSyntax::OdbcIni;

bool UsesSystemFile() {
  UWORD mode = ODBC_USER_DSN;
  SQLGetConfigMode(&mode);
  return mode == ODBC_SYSTEM_DSN;
}

// libodbcinst caches what it has read for about 20 seconds. Only a write through the library clears the
// cache, so this function makes it write to a temporary in-memory file.
void ClearInstallerCache() {
  const int scratch = memfd_create("scratch.ini", MFD_CLOEXEC);
  if (scratch < 0) return;
  SQLWritePrivateProfileString("Section", "Key", "", ("/proc/self/fd/" + std::to_string(scratch)).c_str());
  close(scratch);
}

}  // namespace

bool ODBCIniWriter::IsValidName(const kovra_wstring& name) {
  // SQLValidDSNW corrupts non-ASCII characters, and neither form rejects control characters.
  const std::string text = name.GetAsUtf8();
  const auto isControl = [](unsigned char c) { return c < 0x20 || c == 0x7F; };
  return std::ranges::none_of(text, isControl) && SQLValidDSN(text.c_str());
}

ODBCIniWriter::ODBCIniWriter(const std::function<std::string(const std::string&)>& edit)
    // Users may add passwords to their own file. unixODBC has usually created it already, empty and readable
    // by all.
    : m_update(ODBCIniReader::GetPath(UsesSystemFile()), edit, !UsesSystemFile()) {}

ODBCIniWriter ODBCIniWriter::CreateSection(const kovra_wstring& name, const kovra_wstring& driver,
                                           const SettingMap& entries) {
  return ODBCIniWriter([&, section = name.GetAsUtf8()](std::string text) {
    text = Support::RemoveSection(text, section, kSyntax);
    text = Support::SetEntries(text, section, {{u"Driver", driver}}, kSyntax);
    return Support::SetEntries(text, section, entries, kSyntax);
  });
}

ODBCIniWriter ODBCIniWriter::WriteEntries(const kovra_wstring& name, const SettingMap& entries) {
  return ODBCIniWriter(
      [&](const std::string& text) { return Support::SetEntries(text, name.GetAsUtf8(), entries, kSyntax); });
}

ODBCIniWriter ODBCIniWriter::RemoveSection(const kovra_wstring& name) {
  return ODBCIniWriter(
      [&](const std::string& text) { return Support::RemoveSection(text, name.GetAsUtf8(), kSyntax); });
}

void ODBCIniWriter::Commit() {
  m_update.Commit();
  ClearInstallerCache();
}

}  // namespace Kovra::DSI
