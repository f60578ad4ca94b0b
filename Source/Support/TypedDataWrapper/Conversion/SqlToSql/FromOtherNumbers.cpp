#include "Support/TypedDataWrapper/Conversion/SqlToSql/SqlToSqlCreators.h"

namespace Kovra::Support {

// Instantiates the converters from the decimal and floating-point SQL types.
template const SqlToSqlCreators& GetSqlToSqlCreators<TDWExactNumericType>();
template const SqlToSqlCreators& GetSqlToSqlCreators<float>();
template const SqlToSqlCreators& GetSqlToSqlCreators<double>();

}  // namespace Kovra::Support
