#pragma once

#include "DSI/Core/DSIConnSetting.h"

// Parses and builds ODBC connection strings.
namespace Kovra::DSI {

// Parses "KEY=value;KEY={va;lue};". It stores the unescaped values in `values`, and the values as written,
// with their braces, in `rawValues`. Keys are converted to upper case independently of the locale. If a key
// is repeated, its first value is used. Throws HY000 if the string is malformed.
//
// Returns true if the string has a DRIVER key that no DSN key precedes. Such a connection reads no DSN.
bool ParseConnectionString(const Support::kovra_wstring& text, DSIConnSettingRequestMap& values,
                           DSIConnSettingRequestMap& rawValues);

// Builds a connection string from values that are already quoted. The DRIVER or DSN key comes first.
Support::kovra_wstring BuildConnectionString(const DSIConnSettingRequestMap& rawValues,
                                             bool isDriverConnection);

// Returns the value, enclosed in braces if necessary, so that parsing it yields the original.
Support::kovra_wstring QuoteConnectionStringValue(const Support::kovra_wstring& value);

// Builds the string in which SQLBrowseConnect requests settings: "KEY:Label=?;*OPTIONAL={A,B};".
Support::kovra_wstring BuildBrowseConnectResult(const DSIConnSettingResponseMap& settings);

}  // namespace Kovra::DSI
