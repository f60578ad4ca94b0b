#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCCreators.h"

namespace Kovra::Support {

// Instantiates the converters from the unsigned integer SQL types.
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_UTINYINT>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_USMALLINT>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_UINTEGER>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_UBIGINT>();

}  // namespace Kovra::Support
