#include "Support/TypedDataWrapper/Conversion/CToSql/CToSqlCreators.h"

namespace Kovra::Support {

template const CToSqlCreators& GetCToSqlCreators<TDW_C_CHAR>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_WCHAR>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_BINARY>();

}  // namespace Kovra::Support
