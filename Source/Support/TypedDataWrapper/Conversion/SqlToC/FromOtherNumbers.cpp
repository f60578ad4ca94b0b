#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCCreators.h"

namespace Kovra::Support {

// Instantiates the converters from the decimal and floating-point SQL types.
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_NUMERIC>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_DECIMAL>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_REAL>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_FLOAT>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_DOUBLE>();

}  // namespace Kovra::Support
