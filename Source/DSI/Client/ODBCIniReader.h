#pragma once

#include <string>
#include <vector>

#include "DSI/Core/DSIConnSetting.h"

namespace Kovra::DSI::ODBCIniReader {

// Returns the path of the user's or the system's odbc.ini.
std::string GetPath(bool isSystemFile);

// An entry as it is written in odbc.ini.
struct Entry {
  Support::kovra_wstring key, value;
  bool isIgnored;  // unixODBC doesn't read the entry, for instance because it is repeated.
};

// Returns the entries of a data source in the order of odbc.ini. If the user's file has the data source, the
// system's file is not read. The same entries count as when unixODBC looks for the data source's driver.
// However, unixODBC ignores a user's file that is read-only, splits long lines, and returns old values for up
// to 20 seconds.
std::vector<Entry> ReadDataSource(const Support::kovra_wstring& name);

// These functions read a section of odbc.ini or of odbcinst.ini into `entries`, overwriting existing keys. A
// missing section adds nothing.
void ReadSection(const Support::kovra_wstring& section, DSIConnSettingRequestMap& entries);
void ReadDriverSection(const Support::kovra_wstring& section, DSIConnSettingRequestMap& entries);

}  // namespace Kovra::DSI::ODBCIniReader
