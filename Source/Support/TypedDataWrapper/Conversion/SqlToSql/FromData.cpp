#include "Support/TypedDataWrapper/Conversion/SqlToSql/SqlToSqlCreators.h"

namespace Kovra::Support {

// Instantiates the converters from the character and binary SQL types.
template const SqlToSqlCreators& GetSqlToSqlCreators<Text>();
template const SqlToSqlCreators& GetSqlToSqlCreators<Bytes>();

}  // namespace Kovra::Support
