#include "Support/TypedDataWrapper/Conversion/SqlToSql/SqlToSqlCreators.h"

namespace Kovra::Support {

// Instantiates the converters from the datetime, interval and GUID SQL types.
template const SqlToSqlCreators& GetSqlToSqlCreators<TDWDate>();
template const SqlToSqlCreators& GetSqlToSqlCreators<TDWTime>();
template const SqlToSqlCreators& GetSqlToSqlCreators<TDWTimestamp>();
template const SqlToSqlCreators& GetSqlToSqlCreators<IntervalFields>();
template const SqlToSqlCreators& GetSqlToSqlCreators<TDWGuid>();

}  // namespace Kovra::Support
