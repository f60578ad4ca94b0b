#include "Support/TypedDataWrapper/Conversion/SqlToSql/SqlToSqlCreators.h"

namespace Kovra::Support {

// Instantiates the converters from BIT and the unsigned integer SQL types.
template const SqlToSqlCreators& GetSqlToSqlCreators<Bit>();
template const SqlToSqlCreators& GetSqlToSqlCreators<std::uint8_t>();
template const SqlToSqlCreators& GetSqlToSqlCreators<std::uint16_t>();
template const SqlToSqlCreators& GetSqlToSqlCreators<std::uint32_t>();
template const SqlToSqlCreators& GetSqlToSqlCreators<std::uint64_t>();

}  // namespace Kovra::Support
