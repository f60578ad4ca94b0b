#pragma once

#include <cstdint>
#include <vector>

#include "Support/Variant.h"

namespace Kovra::DSI {

// What a catalog can be asked for: ODBC's catalog functions and, from Schemata on, lists that only OLE DB
// knows. SQLTables is four of them: it also lists catalogs, schemas and table types alone.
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

struct CatalogCall {
  CatalogFunction function;
  // All arguments of the ODBC function in its order, without the lengths of texts. A text that is left out is
  // NULL. Which of them restrict the rows, and how, depends on the function; Catalogs, Schemas and TableTypes
  // have those of Tables: CatalogCall{CatalogFunction::Schemas, {u"", u"%", u"", u""}}.
  std::vector<Support::Variant> arguments;
  bool argumentsAreIdentifiers = false;  // the names are identifiers, not patterns (SQL_ATTR_METADATA_ID)
};

// The pattern that matches just this name. Without an escape character it is the name.
Support::kovra_wstring EscapePattern(Support::kovra_wstring name, const Support::kovra_wstring& escape);

}  // namespace Kovra::DSI
