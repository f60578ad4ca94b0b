#pragma once

#include "DSI/DSIConnSetting.h"

namespace Kovra::DSI::ODBCIniReader {

// Adds the entries of a section of odbc.ini, as the ODBC installer library finds them: the user's file before
// the system's. A section that doesn't exist adds nothing. At most 32,768 bytes of keys, and as many of each
// value, are read.
void ReadSection(const Support::kovra_wstring& section, DSIConnSettingRequestMap& entries);

}  // namespace Kovra::DSI::ODBCIniReader
