/*
 * Makes the GetCToSqlCreators instances for the bit type and the eight integer C types available
 * to the linker. A program may hold only one explicit instantiation of each, so a type listed here
 * must not be instantiated in another source file.
 */
#include "Support/TypedDataWrapper/Conversion/CToSql/CToSqlCreators.h"

namespace Kovra::Support {

// Instantiates the converters from SQL_C_BIT and the integer C types.
template const CToSqlCreators& GetCToSqlCreators<TDW_C_BIT>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_STINYINT>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_UTINYINT>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_SSHORT>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_USHORT>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_SLONG>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_ULONG>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_SBIGINT>();
template const CToSqlCreators& GetCToSqlCreators<TDW_C_UBIGINT>();

}  // namespace Kovra::Support
