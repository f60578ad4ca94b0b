#pragma once

#include "DSI/Core/DSIConnSetting.h"

namespace Kovra::DSI::ODBCIniReader {

inline constexpr const char* kOdbcIni = "odbc.ini";
inline constexpr const char* kOdbcInstIni = "odbcinst.ini";

// Adds the entries of a section of one of these files, as the ODBC installer library finds them: the user's
// file before the system's. The section "ODBC" of odbc.ini is for all data sources. A section that doesn't
// exist adds nothing. At most 32,768 bytes of keys, and as many of each value, are read.
void ReadSection(const Support::kovra_wstring& section, DSIConnSettingRequestMap& entries,
                 const char* file = kOdbcIni);

}  // namespace Kovra::DSI::ODBCIniReader
