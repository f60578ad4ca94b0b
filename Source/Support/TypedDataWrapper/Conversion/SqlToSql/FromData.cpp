#include "Support/TypedDataWrapper/Conversion/SqlToSql/SqlToSqlCreators.h"

namespace Kovra::Support {

template const SqlToSqlCreators& GetSqlToSqlCreators<Text>();
template const SqlToSqlCreators& GetSqlToSqlCreators<Bytes>();

}  // namespace Kovra::Support
