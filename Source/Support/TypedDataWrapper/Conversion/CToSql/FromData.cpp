#include "Support/TypedDataWrapper/Conversion/CToSql/CToSqlCreators.h"

namespace Kovra::Support {

// Instantiates the converters from the character and binary C types.
template const CToSqlCreators& GetCToSqlCreators<TDW_C_CHAR>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_WCHAR>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_BINARY>();

}  // namespace Kovra::Support
