#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCCreators.h"

namespace Kovra::Support {

template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_UTINYINT>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_USMALLINT>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_UINTEGER>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_UBIGINT>();

}  // namespace Kovra::Support
