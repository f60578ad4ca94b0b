/*
 * Makes the GetCToSqlCreators instances for the numeric, floating-point, datetime, interval and
 * GUID C types available to the linker, each of which may be explicitly instantiated only once in
 * the program.
 */
#include "Support/TypedDataWrapper/Conversion/CToSql/CToSqlCreators.h"

namespace Kovra::Support {

// Instantiates the converters from the decimal, floating-point, datetime, interval and GUID C types.
template const CToSqlCreators& GetCToSqlCreators<TDW_C_NUMERIC>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_FLOAT>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_DOUBLE>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_TYPE_DATE>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_TYPE_TIME>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_TYPE_TIMESTAMP>();
// In GetSqlTypesOf, the interval types with a single field also convert to the kExact types, while
// those that span several fields convert only to text and to intervals of their own family,
// kDayTime or kYearMonth.
template const CToSqlCreators& GetCToSqlCreators<TDW_C_INTERVAL_DAY>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_INTERVAL_DAY_TO_HOUR>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_INTERVAL_DAY_TO_MINUTE>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_INTERVAL_DAY_TO_SECOND>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_INTERVAL_HOUR>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_INTERVAL_HOUR_TO_MINUTE>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_INTERVAL_HOUR_TO_SECOND>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_INTERVAL_MINUTE>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_INTERVAL_MINUTE_TO_SECOND>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_INTERVAL_MONTH>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_INTERVAL_SECOND>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_INTERVAL_YEAR>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_INTERVAL_YEAR_TO_MONTH>();
// GetSqlTypesOf pairs this type only with the text types and TDW_SQL_GUID.
template const CToSqlCreators& GetCToSqlCreators<TDW_C_GUID>();

}  // namespace Kovra::Support
