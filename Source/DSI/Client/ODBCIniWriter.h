#pragma once

#include <cstddef>

#include "Support/kovra_wstring.h"

// Changes data sources in odbc.ini, in the user's file or the system's, as the installer library's mode says.
// Each answers whether it worked; the library then has its own reasons, until it is called again.
namespace Kovra::DSI::ODBCIniWriter {

// The library cuts what is longer, "key=value" in bytes, and makes an entry of the rest.
inline constexpr std::size_t kMaxLineLength = 999;

bool IsValidName(const Support::kovra_wstring& name);
// Takes the place of a section with that name, and all its entries.
bool CreateSection(const Support::kovra_wstring& name, const Support::kovra_wstring& driver);
bool WriteEntry(const Support::kovra_wstring& section, const Support::kovra_wstring& key,
                const Support::kovra_wstring& value);
bool RemoveSection(const Support::kovra_wstring& name);

}  // namespace Kovra::DSI::ODBCIniWriter
