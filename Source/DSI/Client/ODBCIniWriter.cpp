#include "DSI/Client/ODBCIniWriter.h"

#include <odbcinst.h>

#include <algorithm>
#include <string>

namespace Kovra::DSI::ODBCIniWriter {

using Support::kovra_wstring;

// The library's wide functions destroy everything but ASCII.

bool IsValidName(const kovra_wstring& name) {
  const std::string text = name.GetAsUtf8();
  const auto isControl = [](unsigned char c) { return c < 0x20 || c == 0x7F; };  // which the library takes
  return std::ranges::none_of(text, isControl) && SQLValidDSN(text.c_str());
}

bool CreateSection(const kovra_wstring& name, const kovra_wstring& driver) {
  return SQLWriteDSNToIni(name.GetAsUtf8().c_str(), driver.GetAsUtf8().c_str());
}

bool WriteEntry(const kovra_wstring& section, const kovra_wstring& key, const kovra_wstring& value) {
  return SQLWritePrivateProfileString(section.GetAsUtf8().c_str(), key.GetAsUtf8().c_str(),
                                      value.GetAsUtf8().c_str(), "odbc.ini");
}

bool RemoveSection(const kovra_wstring& name) { return SQLRemoveDSNFromIni(name.GetAsUtf8().c_str()); }

}  // namespace Kovra::DSI::ODBCIniWriter
