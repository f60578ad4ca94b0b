#pragma once

#include "Support/kovra_wstring.h"

namespace Kovra::Halvo {

// Drill doesn't know the escapes around ODBC's functions: takes them off, {fn ABS(x)} leaves ABS(x), and
// makes a cast of {fn CONVERT(x, SQL_DOUBLE)}. A text without a SELECT stays as it is, and so does one in
// which an escape isn't closed or a CONVERT names no type.
Support::kovra_wstring RewriteFunctionEscapes(const Support::kovra_wstring& sql);

}  // namespace Kovra::Halvo
