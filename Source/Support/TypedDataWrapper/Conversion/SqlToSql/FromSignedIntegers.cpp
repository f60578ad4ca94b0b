#include "Support/TypedDataWrapper/Conversion/SqlToSql/SqlToSqlCreators.h"

namespace Kovra::Support {

// Instantiates the converters from the signed integer SQL types.
template const SqlToSqlCreators& GetSqlToSqlCreators<std::int8_t>();
template const SqlToSqlCreators& GetSqlToSqlCreators<std::int16_t>();
template const SqlToSqlCreators& GetSqlToSqlCreators<std::int32_t>();
template const SqlToSqlCreators& GetSqlToSqlCreators<std::int64_t>();

}  // namespace Kovra::Support
