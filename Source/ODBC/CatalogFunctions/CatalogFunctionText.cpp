/*
 * Turns a catalog function and its arguments into one line of text, taking the name from a table
 * indexed by the enumeration value and appending the arguments in order.
 */
#include "ODBC/CatalogFunctions/CatalogFunctionText.h"

#include <iterator>

namespace Kovra::ODBC {

namespace {

// The names in the order of DSI::CatalogFunction, whose first four values are all forms of SQLTables.
constexpr const char* kNames[] = {
    "SQLTables",     "SQLTables",           "SQLTables",           "SQLTables",      "SQLTablePrivileges",
    "SQLColumns",    "SQLColumnPrivileges", "SQLForeignKeys",      "SQLPrimaryKeys", "SQLSpecialColumns",
    "SQLStatistics", "SQLProcedures",       "SQLProcedureColumns", "SQLGetTypeInfo"};
// Breaks the build if a function is added before TypeInfo without a name here, which would shift
// the later names.
static_assert(std::size(kNames) == static_cast<int>(DSI::CatalogFunction::TypeInfo) + 1);

}  // namespace

std::string FormatCatalogFunction(DSI::CatalogFunction function,
                                  const std::vector<Support::Variant>& arguments) {
  std::string text = kNames[static_cast<int>(function)];
  const char* separator = "(";
  for (const Support::Variant& argument : arguments) {
    text += separator;
    separator = ", ";
    if (argument.GetWStringValue().IsNull()) {
      text += "NULL";
    } else {
      // Only strings are quoted, so the text "1" and the number 1 look different.
      const char* quote = argument.GetType() == Support::Variant::Type::WString ? "\"" : "";
      text += quote + argument.GetStringValue() + quote;
    }
  }
  return text + ")";
}

}  // namespace Kovra::ODBC
