#pragma once

#include <string_view>

#include "Support/kovra_wstring.h"

namespace Kovra::Halvo {

// Rewrites ODBC's function escapes for ConvertToCast: {fn ABS(x)} becomes ABS(x), and
// {fn CONVERT(x, SQL_DOUBLE)} a CAST. Drill accepts more functions and types in that form. The functions that
// it knows only inside an escape, such as UCASE, keep their escape. A statement stays unchanged if it has no
// SELECT, if an escape isn't closed, or if a CONVERT names no type.
//
// Square brackets enclose a name if `identifierQuote` is "[", and otherwise an index, which may hold escapes.
Support::kovra_wstring RewriteFunctionEscapes(const Support::kovra_wstring& sql,
                                              std::string_view identifierQuote = "`");

}  // namespace Kovra::Halvo
