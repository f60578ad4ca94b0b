#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCCreators.h"

namespace Kovra::Support {

// Instantiates the converters from the binary, datetime, interval and GUID SQL types.
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_BINARY>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_VARBINARY>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_LONGVARBINARY>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_TYPE_DATE>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_TYPE_TIME>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_TYPE_TIMESTAMP>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_GUID>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_INTERVAL_DAY>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_INTERVAL_DAY_TO_HOUR>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_INTERVAL_DAY_TO_MINUTE>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_INTERVAL_DAY_TO_SECOND>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_INTERVAL_HOUR>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_INTERVAL_HOUR_TO_MINUTE>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_INTERVAL_HOUR_TO_SECOND>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_INTERVAL_MINUTE>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_INTERVAL_MINUTE_TO_SECOND>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_INTERVAL_MONTH>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_INTERVAL_SECOND>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_INTERVAL_YEAR>();
template const SqlToCCreators& GetSqlToCCreators<TDW_SQL_INTERVAL_YEAR_TO_MONTH>();

}  // namespace Kovra::Support
