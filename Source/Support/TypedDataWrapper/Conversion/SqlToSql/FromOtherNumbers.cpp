#include "Support/TypedDataWrapper/Conversion/SqlToSql/SqlToSqlCreators.h"

namespace Kovra::Support {

template const SqlToSqlCreators& GetSqlToSqlCreators<TDWExactNumericType>();
template const SqlToSqlCreators& GetSqlToSqlCreators<float>();
template const SqlToSqlCreators& GetSqlToSqlCreators<double>();

}  // namespace Kovra::Support
