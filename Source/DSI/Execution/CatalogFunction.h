#pragma once

#include <cstdint>
#include <vector>

#include "Support/Variant.h"

namespace Kovra::DSI {

// The catalog queries. The values from Tables to TypeInfo are ODBC's catalog functions, and the later ones
// exist only in OLE DB. SQLTables maps to the first four, because it has special forms that list only
// catalogs, schemas or table types.
enum class CatalogFunction : std::int32_t {
  Tables = 0,
  Catalogs = 1,
  Schemas = 2,
  TableTypes = 3,
  TablePrivileges = 4,
  Columns = 5,
  ColumnPrivileges = 6,
  ForeignKeys = 7,
  PrimaryKeys = 8,
  SpecialColumns = 9,
  Statistics = 10,
  Procedures = 11,
  ProcedureColumns = 12,
  TypeInfo = 13,
  Schemata = 14,
  SpecificProcedures = 15,
  SpecificProcedureColumns = 16,
  ColumnUsage = 17,
};
inline constexpr std::int32_t kCatalogFunctionCount = 18;

// One call of a catalog function, with its arguments.
struct CatalogCall {
  CatalogFunction function;
  // The arguments of the ODBC function, in order, without the string lengths. An omitted string is a null
  // kovra_wstring. Catalogs, Schemas and TableTypes take the arguments of SQLTables, for example
  // CatalogCall{CatalogFunction::Schemas, {u"", u"%", u"", u""}}.
  std::vector<Support::Variant> arguments;
  // If true, names are identifiers instead of search patterns (SQL_ATTR_METADATA_ID).
  bool argumentsAreIdentifiers = false;
};

// Returns a search pattern that matches exactly this name. If `escape` is empty, returns the name unchanged.
Support::kovra_wstring EscapePattern(Support::kovra_wstring name, const Support::kovra_wstring& escape);

}  // namespace Kovra::DSI
