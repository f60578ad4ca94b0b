#pragma once

#include <string_view>

#include "ODBC/ODBCTypes.h"

namespace Kovra::ODBC {

// Answers SQLGetFunctions: for one function SQL_TRUE or SQL_FALSE; for SQL_API_ALL_FUNCTIONS 100 of these,
// and for SQL_API_ODBC3_ALL_FUNCTIONS a bit for each in 250 words.
void WriteSupportedFunctions(SQLUSMALLINT function, SQLUSMALLINT* supported);

// The SQL_API number of an exported function, such as "SQLGetInfoW".
SQLUSMALLINT GetFunctionId(std::string_view name);

}  // namespace Kovra::ODBC
