#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "DSI/Core/DSIConnSetting.h"

namespace Kovra::DSI::ODBCIniReader {

inline constexpr const char* kOdbcIni = "odbc.ini";
inline constexpr const char* kOdbcInstIni = "odbcinst.ini";

// The maximum length of a line in odbc.ini, in bytes. The installer library reads the rest of a longer line
// as another entry.
inline constexpr std::size_t kMaxLineLength = 999;

// Returns the path of the user's or the system's odbc.ini.
std::string GetPath(bool isSystemFile);

// Reads a section of odbc.ini or odbcinst.ini into `entries`, overwriting existing keys. It uses the ODBC
// installer library, which prefers the user's file to the system's. A missing section adds nothing. The key
// list and each value are limited to 32,768 bytes.
void ReadSection(const Support::kovra_wstring& section, DSIConnSettingRequestMap& entries,
                 const char* file = kOdbcIni);

// An entry as it is written in odbc.ini.
struct WrittenEntry {
  Support::kovra_wstring key, value;
  bool isTooLong;  // The line is longer than kMaxLineLength.
  bool isIgnored;  // The installer library doesn't read the entry, for instance because it is repeated.
};

// Returns the entries of a data source in the order of odbc.ini. `entries` is the result of ReadSection.
std::vector<WrittenEntry> ReadWrittenEntries(const Support::kovra_wstring& dataSource,
                                             const DSIConnSettingRequestMap& entries);

}  // namespace Kovra::DSI::ODBCIniReader
