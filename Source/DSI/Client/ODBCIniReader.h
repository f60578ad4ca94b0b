#pragma once

#include "DSI/Core/DSIConnSetting.h"

namespace Kovra::DSI::ODBCIniReader {

inline constexpr const char* kOdbcIni = "odbc.ini";
inline constexpr const char* kOdbcInstIni = "odbcinst.ini";

// Reads a section of odbc.ini or odbcinst.ini into `entries`, overwriting existing keys. It uses the ODBC
// installer library, which prefers the user's file to the system's. A missing section adds nothing. The key
// list and each value are limited to 32,768 bytes.
void ReadSection(const Support::kovra_wstring& section, DSIConnSettingRequestMap& entries,
                 const char* file = kOdbcIni);

}  // namespace Kovra::DSI::ODBCIniReader
