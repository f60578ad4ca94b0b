#pragma once

#include <cstdint>

namespace Kovra::DSI {

// The catalog functions. SQLTables is four of them: it also lists catalogs, schemas and table types alone.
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
};

}  // namespace Kovra::DSI
