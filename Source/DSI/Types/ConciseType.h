#pragma once

#include <sqlext.h>

namespace Kovra::DSI {

// Returns the code that an application of ODBC 3 or ODBC 2 uses for a type. Only the codes of dates, times
// and timestamps differ; `type` may be that of either version.
constexpr SQLSMALLINT AdaptConciseTypeWithOdbcVersion(SQLSMALLINT type, bool isOdbc3) {
  constexpr SQLSMALLINT kDistance = SQL_TYPE_DATE - SQL_DATE;
  if (isOdbc3) return type >= SQL_DATE && type <= SQL_TIMESTAMP ? type + kDistance : type;
  return type >= SQL_TYPE_DATE && type <= SQL_TYPE_TIMESTAMP ? type - kDistance : type;
}

}  // namespace Kovra::DSI
