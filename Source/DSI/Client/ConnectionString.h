#pragma once

#include "DSI/Core/DSIConnSetting.h"

// The text forms of connecting.
namespace Kovra::DSI {

// Reads "KEY=value;KEY={va;lue};". Each key gets its value in `values`, and in `texts` the same as it was
// written, braces included. Keys come out in capitals, the same in every locale; the first of equal keys
// counts. Throws HY000 for anything else.
//
// True when DRIVER comes before DSN: the string then says everything, and no DSN is read.
bool ParseConnectionString(const Support::kovra_wstring& text, DSIConnSettingRequestMap& values,
                           DSIConnSettingRequestMap& texts);

// The reverse: from such `texts`, DRIVER or DSN first.
Support::kovra_wstring BuildConnectionString(const DSIConnSettingRequestMap& texts, bool isDriverConnection);

// A value as it must be written, so that reading it gives the same.
Support::kovra_wstring QuoteConnectionStringValue(const Support::kovra_wstring& value);

// How SQLBrowseConnect asks for settings: "KEY:Label=?;*OPTIONAL={A,B};".
Support::kovra_wstring BuildBrowseConnectResult(const DSIConnSettingResponseMap& settings);

}  // namespace Kovra::DSI
