#pragma once

#include <sqlext.h>

namespace Kovra::DSI {

// Returns the ODBC 3 or ODBC 2 code of a type. `type` may be a code of either version. The versions differ
// only in the codes of dates, times and timestamps.
constexpr SQLSMALLINT AdaptConciseTypeWithOdbcVersion(SQLSMALLINT type, bool isOdbc3) {
  constexpr SQLSMALLINT kDistance = SQL_TYPE_DATE - SQL_DATE;
  if (isOdbc3) return type >= SQL_DATE && type <= SQL_TIMESTAMP ? type + kDistance : type;
  return type >= SQL_TYPE_DATE && type <= SQL_TYPE_TIMESTAMP ? type - kDistance : type;
}

}  // namespace Kovra::DSI
