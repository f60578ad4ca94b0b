#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCCreators.h"

namespace Kovra::Support {

// Instantiates the converters from BIT and the signed integer SQL types.
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_BIT>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_STINYINT>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_SSMALLINT>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_SINTEGER>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_SBIGINT>();

}  // namespace Kovra::Support
