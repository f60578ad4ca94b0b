#pragma once

#include <string_view>

#include "ODBC/ODBCTypes.h"

namespace Kovra::ODBC {

// Writes the result of SQLGetFunctions: SQL_TRUE or SQL_FALSE for a single function, an array of 100 such
// values for SQL_API_ALL_FUNCTIONS, or a bitmap of 250 words for SQL_API_ODBC3_ALL_FUNCTIONS.
void WriteSupportedFunctions(SQLUSMALLINT function, SQLUSMALLINT* supported);

// Returns the SQL_API number of a function name such as "SQLGetInfoW", or zero if the name is not in the list
// of supported functions.
SQLUSMALLINT GetFunctionId(std::string_view name);

}  // namespace Kovra::ODBC
