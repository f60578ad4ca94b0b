#include "ODBC/CatalogFunctions/CatalogCalls.h"

#include <algorithm>

#include "DSI/Client/DSIConnection.h"
#include "DSI/Core/IEnvironment.h"
#include "ODBC/ODBCDiagnostics/DiagCondition.h"
#include "ODBC/ODBCTypes.h"

namespace Kovra::ODBC {
namespace {

using DSI::CatalogFunction;
using Support::kovra_wstring;
using Support::Variant;

// One kind of name argument, with its length limit and its errors.
struct Name {
  DSI::UInt16Property maxLength;  // the connection property that holds the limit
  DiagCondition missingError, tooLongError;
};
constexpr Name kCatalog{DSI::DSI_CONN_MAX_CATALOG_NAME_LEN, kErrors.catalogNameMissing,
                        kErrors.catalogNameTooLong},
    kSchema{DSI::DSI_CONN_MAX_SCHEMA_NAME_LEN, kErrors.schemaNameMissing, kErrors.schemaNameTooLong},
    kTable{DSI::DSI_CONN_MAX_TABLE_NAME_LEN, kErrors.tableNameMissing, kErrors.tableNameTooLong},
    kColumn{DSI::DSI_CONN_MAX_COLUMN_NAME_LEN, kErrors.columnNameMissing, kErrors.columnNameTooLong},
    kProcedure{DSI::DSI_CONN_MAX_PROCEDURE_NAME_LEN, kErrors.procedureNameMissing,
               kErrors.procedureNameTooLong};

enum NameFlags {
  kHasColumn = 1,         // a column name follows the table or procedure name
  kNeedsObject = 2,       // the table or procedure name must not be null, even if SQL_ATTR_METADATA_ID is off
  kObjectIsPattern = 4,   // the table name is a search pattern, so "%" does not count toward its length
  kNoCurrentCatalog = 8,  // a null catalog is not replaced with the current catalog
};

// Describes the consecutive name arguments of a catalog function: a catalog, a schema, an object (a table or
// procedure), and optionally a column.
struct NameArguments {
  CatalogFunction function;
  std::uint8_t first;  // the index of the catalog argument
  const Name& object;
  int flags = 0;
  bool Has(NameFlags flag) const { return (flags & flag) != 0; }
};
constexpr NameArguments kNameArguments[] = {
    {CatalogFunction::Tables, 0, kTable, kObjectIsPattern},
    {CatalogFunction::TablePrivileges, 0, kTable, kObjectIsPattern},
    {CatalogFunction::Columns, 0, kTable, kHasColumn | kObjectIsPattern},
    {CatalogFunction::ColumnPrivileges, 0, kTable, kHasColumn | kNeedsObject},
    {CatalogFunction::ForeignKeys, 0, kTable, kNoCurrentCatalog},
    {CatalogFunction::ForeignKeys, 3, kTable, kNoCurrentCatalog},
    {CatalogFunction::PrimaryKeys, 0, kTable, kNeedsObject},
    {CatalogFunction::SpecialColumns, 1, kTable, kNeedsObject},
    {CatalogFunction::Statistics, 0, kTable, kNeedsObject},
    {CatalogFunction::Procedures, 0, kProcedure},
    {CatalogFunction::ProcedureColumns, 0, kProcedure, kHasColumn},
};

// The connection properties that determine which names are valid.
struct NameRules {
  explicit NameRules(const DSI::IConnection& dsiConnection)
      : connection(dsiConnection),
        hasCatalogs(connection.Get(DSI::DSI_CONN_CATALOG_NAME) != u"N"),
        hasSchemas(DSI::HasSchemaSupport(connection)),
        escape(connection.Get(DSI::DSI_CONN_SEARCH_PATTERN_ESCAPE)) {}

  const DSI::IConnection& connection;
  const bool hasCatalogs, hasSchemas;
  const kovra_wstring escape;
};

// Returns the length of the shortest name that can match the pattern.
std::int64_t GetPatternLength(const kovra_wstring& pattern, const kovra_wstring& escape) {
  if (escape.GetLength() > 1) kErrors.escapeTooLong.Throw();
  const auto isEscape = [&](std::size_t i) { return !escape.IsEmpty() && pattern[i] == escape[0]; };
  std::int64_t length = 0;
  for (std::size_t i = 0; i < pattern.GetView().size(); ++i) {
    const bool isEscaping =
        isEscape(i) && (isEscape(i + 1) || pattern[i + 1] == u'%' || pattern[i + 1] == u'_');
    if (isEscaping) ++i;
    if (isEscaping || pattern[i] != u'%') ++length;
  }
  return length;
}

// Throws if a required name is null, if a name is too long, or if the call names a catalog or schema although
// the data source has none.
void CheckNames(const NameArguments& layout, const NameRules& rules, const DSI::CatalogCall& call) {
  const struct {
    const Name& name;
    bool isRequired;
  } names[] = {{kCatalog, call.argumentsAreIdentifiers && rules.hasCatalogs},
               {kSchema, call.argumentsAreIdentifiers && rules.hasSchemas},
               {layout.object, call.argumentsAreIdentifiers || layout.Has(kNeedsObject)},
               {kColumn, call.argumentsAreIdentifiers}};
  const auto getText = [&](std::size_t i) -> const kovra_wstring& {
    return call.arguments[layout.first + i].GetWStringValue();
  };
  const std::size_t count = layout.Has(kHasColumn) ? 4 : 3;
  for (std::size_t i = 0; i < count; ++i) {
    if (names[i].isRequired && getText(i).IsNull()) names[i].name.missingError.Throw();
  }
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint16_t maxLength = rules.connection.Get(names[i].name.maxLength);
    if (maxLength == 0) continue;
    const bool isPattern =
        &names[i].name == &layout.object && layout.Has(kObjectIsPattern) && !call.argumentsAreIdentifiers;
    const std::int64_t length =
        isPattern ? GetPatternLength(getText(i), rules.escape) : getText(i).GetLength();
    if (length > maxLength) names[i].name.tooLongError.Throw();
  }
  const auto isGiven = [&](std::size_t i) { return !getText(i).IsEmpty() && getText(i) != u"%"; };
  if (!rules.hasCatalogs && isGiven(0)) kErrors.catalogsUnsupported.Throw();
  if (!rules.hasSchemas && isGiven(1)) kErrors.schemasUnsupported.Throw();
}

// Recognizes the special forms of SQLTables, which list only catalogs, schemas or table types. In these
// forms, the catalog, schema or table type argument is "%", and the other names are empty strings.
CatalogFunction FindSpecialForm(const std::vector<Variant>& arguments) {
  const auto is = [&](const char16_t* catalog, const char16_t* schema, const char16_t* table) {
    return arguments[0].GetWStringValue() == catalog && arguments[1].GetWStringValue() == schema &&
           arguments[2].GetWStringValue() == table;
  };
  if (is(u"%", u"", u"")) return CatalogFunction::Catalogs;
  if (is(u"", u"%", u"")) return CatalogFunction::Schemas;
  if (is(u"", u"", u"") && arguments[3].GetWStringValue() == u"%") return CatalogFunction::TableTypes;
  return CatalogFunction::Tables;
}

}  // namespace

DSI::CatalogCall MakeCatalogCall(DSI::IStatement& statement, DSI::ODBCSemantics& semantics,
                                 CatalogFunction function, std::vector<Variant> arguments,
                                 bool argumentsAreIdentifiers) {
  DSI::CatalogCall call{function, std::move(arguments), argumentsAreIdentifiers};
  DSI::IConnection& connection = statement.GetParentConnection();
  const NameRules rules(connection);
  const auto isNull = [&](std::size_t i) { return call.arguments[i].GetWStringValue().IsNull(); };
  if (function == CatalogFunction::ForeignKeys && isNull(2) && isNull(5)) kTable.missingError.Throw();

  for (const NameArguments& layout : kNameArguments) {
    if (layout.function != function) continue;
    CheckNames(layout, rules, call);
    if (!isNull(layout.first) || layout.Has(kNoCurrentCatalog) || !rules.hasCatalogs ||
        argumentsAreIdentifiers)
      continue;
    kovra_wstring catalog = semantics.GetCurrentCatalog(statement, function);
    const bool isOdbc3 = connection.GetEnvironment().Get(DSI::DSI_ENV_ODBC_VERSION) != SQL_OV_ODBC2;
    // The catalog is a search pattern only in SQLTables, and only for ODBC 3 applications.
    if (function == CatalogFunction::Tables && isOdbc3)
      catalog = DSI::EscapePattern(std::move(catalog), rules.escape);
    if (!catalog.IsEmpty()) call.arguments[layout.first] = std::move(catalog);
  }

  if (function == CatalogFunction::Tables && !argumentsAreIdentifiers)
    call.function = FindSpecialForm(call.arguments);
  if (call.function == CatalogFunction::Schemas)
    call.arguments[0] = semantics.GetCurrentCatalog(statement, function);
  return call;
}

}  // namespace Kovra::ODBC
