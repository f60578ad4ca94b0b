#pragma once

#include <string_view>

#include "Support/kovra_wstring.h"

namespace Kovra::Halvo {

// Rewrites ODBC's function escapes for ConvertToCast: {fn ABS(x)} becomes ABS(x), and {fn CONVERT(x,
// SQL_DOUBLE)} becomes a CAST. Drill accepts more functions and types in the rewritten form. Functions that
// Drill knows only inside an escape, such as UCASE, keep their escape. The statement is returned unchanged if
// it has no SELECT, if an escape isn't closed, or if a CONVERT names no type.
//
// Square brackets enclose an identifier if `identifierQuote` is "[". Otherwise they enclose an array index,
// which may contain escapes.
Support::kovra_wstring RewriteFunctionEscapes(const Support::kovra_wstring& sql,
                                              std::string_view identifierQuote = "`");

}  // namespace Kovra::Halvo
