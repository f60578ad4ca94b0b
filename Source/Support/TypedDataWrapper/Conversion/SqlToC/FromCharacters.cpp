#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCCreators.h"

namespace Kovra::Support {

// Instantiates the converters from the character SQL types.
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_CHAR>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_VARCHAR>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_LONGVARCHAR>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_WCHAR>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_WVARCHAR>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_WLONGVARCHAR>();

}  // namespace Kovra::Support
