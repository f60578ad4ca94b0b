#include "Halvo/DataEngine/Metadata/CatalogListing.h"

#include <set>
#include <string_view>
#include <tuple>

#include "Halvo/DataEngine/Metadata/CatalogQuery.h"
#include "Halvo/DataEngine/QueryError.h"
#include "Halvo/DataEngine/SqlText.h"
#include "Support/StringUtils.h"

namespace Kovra::Halvo::CatalogListing {
namespace {

using namespace Drill::meta;
using namespace DSI;
using Support::kovra_wstring;

// These overloads sort records into the order that ODBC requires; the server doesn't guarantee any order.
Records<CatalogMetadata> Sort(Records<CatalogMetadata> records) {
  records.Sort([](const auto& catalog) { return std::string_view(catalog.catalogName); });
  return records;
}
Records<SchemaMetadata> Sort(Records<SchemaMetadata> records) {
  records.Sort([](const auto& schema) { return std::tie(schema.catalogName, schema.schemaName); });
  return records;
}
Records<TableMetadata> Sort(Records<TableMetadata> records) {
  records.Sort([](const auto& table) {
    return std::tie(table.type, table.catalogName, table.schemaName, table.tableName);
  });
  return records;
}
Records<ColumnMetadata> Sort(Records<ColumnMetadata> records) {
  records.Sort([](const auto& column) {
    return std::tie(column.catalogName, column.schemaName, column.tableName, column.ordinalPosition);
  });
  return records;
}

struct TableType {
  std::string_view name;
  std::string_view oldName = name;  // still used by some servers and applications
};
constexpr TableType kTableTypes[] = {
    {"SYSTEM TABLE", "SYSTEM_TABLE"}, {"SYSTEM VIEW", "SYSTEM_VIEW"}, {"TABLE"}, {"VIEW"}};

const TableType* FindTableType(std::string_view name) {
  const TableType* found = std::ranges::find_if(
      kTableTypes, [&](const TableType& type) { return type.name == name || type.oldName == name; });
  return found == std::end(kTableTypes) ? nullptr : found;
}

// Returns the name or pattern that the application passed for a column, if any.
std::optional<kovra_wstring> FindArgument(const MetadataRequest& request, MetadataColumnTag tag) {
  const auto found = request.restrictions.find(tag);
  if (found == request.restrictions.end()) return std::nullopt;
  kovra_wstring argument = found->second;
  // Queries may name the catalog in any case, but the server lists and compares it as "DRILL".
  if (tag == MCT_TABLE_CAT) argument.ToUpper();
  return argument;
}

// ---- Metadata requests ----

// Sends a metadata request and returns its sorted records. For `send`, see HalvoClient::SendAndWait.
template <class Record, class Send>
Records<Record> RequestRecords(HVStatement& statement, const MetadataRequest& request, Send send) {
  auto response = std::make_shared<DrillResponse<std::vector<Record>>>(
      statement.GetClient().SendAndWait<std::vector<Record>>(request.stop, statement.GetDeadline(), send));
  if (!*response)
    ThrowQueryError(response->GetStatus(), response->GetErrorText(), {}, statement,
                    HVErrors::kMetadataRequestFailed);
  const std::vector<Record>& records = **response;
  return Sort(Records<Record>(std::move(response), records));
}

// Returns an argument as a LIKE pattern. Metadata requests accept only patterns, so an identifier is escaped.
std::string GetPattern(const MetadataRequest& request, MetadataColumnTag tag) {
  const std::optional<kovra_wstring> argument = FindArgument(request, tag);
  if (!argument) return "%";
  return (request.argumentsAreIdentifiers ? EscapePattern(*argument, u"\\") : *argument).GetAsUtf8();
}

// ---- INFORMATION_SCHEMA queries ----

// Runs a query and returns its rows as sorted records.
template <class Record>
Records<Record> Select(HVStatement& statement, const MetadataRequest& request, const std::string& sql,
                       Record (*makeRecord)(CatalogQuery& row)) {
  auto records = std::make_shared<std::vector<Record>>();
  CatalogQuery rows(statement, Support::Utf8ToWString(sql), request.stop);
  while (rows.Move()) records->push_back(makeRecord(rows));
  return Sort(Records<Record>(records, *records));
}

std::string Quote(std::string text) {
  Support::StringUtils::ReplaceAll(text, "'", "''");
  return "'" + text + "'";
}

using Strings = std::set<std::string>;

// Returns a schema name as given, in lower case and in upper case. Schema names are case-insensitive, and
// Drill stores them in lower case, except for INFORMATION_SCHEMA in older versions. Comparing with
// LOWER(TABLE_SCHEMA) would be simpler, but Drill would not push that filter down and would read the tables
// of every storage plugin.
Strings GetSchemaSpellings(const kovra_wstring& name) {
  kovra_wstring copy = name;
  return {name.GetAsUtf8(), copy.ToLower().GetAsUtf8(), copy.ToUpper().GetAsUtf8()};
}

// Returns all spellings of the schemas in a setting such as "dfs.tmp, sys".
Strings ParseSchemaList(std::string_view list) {
  Strings schemas;
  while (!list.empty()) {
    const std::size_t end = std::min(list.find(','), list.size());
    schemas.merge(
        GetSchemaSpellings(Support::Utf8ToWString(Support::StringUtils::Trim(list.substr(0, end)))));
    list.remove_prefix(std::min(end + 1, list.size()));
  }
  return schemas;
}

// Builds the WHERE clause of a query from conditions that must all hold.
class Conditions {
 public:
  void Add(const std::string& condition) { m_text += (m_text.empty() ? " WHERE " : " AND ") + condition; }
  // Requires the column to match one of the values. Adds nothing if there are none.
  void AddAnyOf(const std::string& column, const Strings& values, bool arePatterns = false) {
    std::string list;
    for (const std::string& value : values) {
      list += (list.empty() ? "" : " OR ") + column;
      list += arePatterns ? " LIKE " + Quote(value) + " ESCAPE '\\'" : " = " + Quote(value);
    }
    if (!list.empty()) Add("( " + list + " )");
  }
  // Adds a condition for each name or pattern that the application passed to the catalog function.
  void AddNames(const MetadataRequest& request) {
    for (const auto& [tag, column] :
         {std::pair(MCT_TABLE_CAT, "TABLE_CATALOG"), std::pair(MCT_TABLE_SCHEM, "TABLE_SCHEMA"),
          std::pair(MCT_TABLE_NAME, "TABLE_NAME"), std::pair(MCT_COLUMN_NAME, "COLUMN_NAME")}) {
      if (const std::optional<kovra_wstring> name = FindArgument(request, tag))
        AddAnyOf(column, tag == MCT_TABLE_SCHEM ? GetSchemaSpellings(*name) : Strings{name->GetAsUtf8()},
                 !request.argumentsAreIdentifiers);
    }
  }
  // Adds the conditions for IncludedSchemas or, if that setting is empty, for ExcludedSchemas.
  void AddSchemas(const std::string& column, const HVConnectionSettings& settings) {
    if (!settings.includedSchemas.empty()) return AddAnyOf(column, ParseSchemaList(settings.includedSchemas));
    for (const std::string& schema : ParseSchemaList(settings.excludedSchemas))
      Add(column + " <> " + Quote(schema));
  }

  const std::string& GetText() const { return m_text; }

 private:
  std::string m_text;
};

bool HasSchemaLists(const HVConnectionSettings& settings) {
  return !settings.includedSchemas.empty() || !settings.excludedSchemas.empty();
}

// Returns the table types that the application requested, in every spelling. An empty set means all types.
Strings GetTableTypes(const MetadataRequest& request, const HVConnectionSettings& settings) {
  Strings types;
  const std::optional<kovra_wstring> list = FindArgument(request, MCT_TABLE_TYPE);
  if (!list || *list == u"%") return types;
  for (kovra_wstring& item : ParseValueList(*list, Support::Utf8ToWString(settings.identifierQuote))) {
    const std::string name = item.ToUpper().GetAsUtf8();
    types.insert(name);
    if (const TableType* type = FindTableType(name))
      types.insert({std::string(type->name), std::string(type->oldName)});
  }
  return types;
}

}  // namespace

Records<CatalogMetadata> ListCatalogs(HVStatement& statement, const MetadataRequest& request) {
  HalvoClient& client = statement.GetClient();
  if (client.HasServerMetadataSupport())
    return RequestRecords<CatalogMetadata>(
        statement, request, [&](auto... arguments) { client.GetMetadata()->getCatalogs("%", arguments...); });
  return Select<CatalogMetadata>(
      statement, request, "select * from INFORMATION_SCHEMA.CATALOGS WHERE CATALOG_NAME LIKE '%' ESCAPE '\\'",
      [](CatalogQuery& row) -> CatalogMetadata {
        return {row.GetText(0).value_or(""), {}, {}};
      });
}

Records<SchemaMetadata> ListSchemas(HVStatement& statement, const MetadataRequest& request) {
  HalvoClient& client = statement.GetClient();
  const HVConnectionSettings& settings = statement.GetSettings();
  if (client.HasServerMetadataSupport() && !HasSchemaLists(settings))
    return RequestRecords<SchemaMetadata>(statement, request, [&](auto... arguments) {
      client.GetMetadata()->getSchemas("%", "%", arguments...);
    });
  Conditions conditions;
  conditions.Add("SCHEMA_NAME LIKE '%' ESCAPE '\\'");
  conditions.AddSchemas("SCHEMA_NAME", settings);
  return Select<SchemaMetadata>(
      statement, request, "select * from INFORMATION_SCHEMA.SCHEMATA" + conditions.GetText(),
      [](CatalogQuery& row) -> SchemaMetadata {
        return {{}, row.GetText(1).value_or(""), {}, row.GetText(3), row.GetText(4)};
      });
}

Records<TableMetadata> ListTables(HVStatement& statement, const MetadataRequest& request) {
  HalvoClient& client = statement.GetClient();
  const HVConnectionSettings& settings = statement.GetSettings();
  const Strings types = GetTableTypes(request, settings);
  if (client.HasServerMetadataSupport() && !HasSchemaLists(settings))
    return RequestRecords<TableMetadata>(statement, request, [&](auto... arguments) {
      const std::vector<std::string> list(types.begin(), types.end());
      client.GetMetadata()->getTables(
          GetPattern(request, MCT_TABLE_CAT), GetPattern(request, MCT_TABLE_SCHEM),
          GetPattern(request, MCT_TABLE_NAME), list.empty() ? nullptr : &list, arguments...);
    });
  Conditions conditions;
  conditions.AddNames(request);
  conditions.AddAnyOf("TABLE_TYPE", types);
  conditions.AddSchemas("TABLE_SCHEMA", settings);
  return Select<TableMetadata>(
      statement, request,
      "select TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, TABLE_TYPE from INFORMATION_SCHEMA." +
          QuoteIdentifier(u"TABLES", settings.identifierQuote).GetAsUtf8() + conditions.GetText() +
          " ORDER BY TABLE_TYPE, TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME",
      [](CatalogQuery& row) -> TableMetadata {
        return {row.GetText(0).value_or(""), row.GetText(1).value_or(""), row.GetText(2).value_or(""),
                row.GetText(3)};
      });
}

Records<ColumnMetadata> ListColumns(HVStatement& statement, const MetadataRequest& request) {
  HalvoClient& client = statement.GetClient();
  if (client.HasServerMetadataSupport())
    return RequestRecords<ColumnMetadata>(statement, request, [&](auto... arguments) {
      client.GetMetadata()->getColumns(
          GetPattern(request, MCT_TABLE_CAT), GetPattern(request, MCT_TABLE_SCHEM),
          GetPattern(request, MCT_TABLE_NAME), GetPattern(request, MCT_COLUMN_NAME), arguments...);
    });
  Conditions conditions;
  conditions.AddNames(request);
  return Select<ColumnMetadata>(
      statement, request,
      "SELECT TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, COLUMN_NAME, DATA_TYPE, CHARACTER_MAXIMUM_LENGTH, "
      "INTERVAL_PRECISION, NUMERIC_PRECISION, NUMERIC_SCALE, INTERVAL_TYPE, IS_NULLABLE, "
      "ORDINAL_POSITION FROM INFORMATION_SCHEMA.COLUMNS" +
          conditions.GetText() +
          " ORDER BY TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, ORDINAL_POSITION, COLUMN_NAME",
      [](CatalogQuery& row) {
        ColumnMetadata column;
        column.catalogName = row.GetText(0).value_or("");
        column.schemaName = row.GetText(1).value_or("");
        column.tableName = row.GetText(2).value_or("");
        column.columnName = row.GetText(3).value_or("");
        column.dataType = row.GetText(4).value_or("");
        column.charMaxLength = row.GetNumber(5);
        column.intervalPrecision = row.GetNumber(6);
        column.numericPrecision = row.GetNumber(7);
        column.numericScale = row.GetNumber(8);
        column.intervalType = row.GetText(9);
        const std::optional<std::string> isNullable = row.GetText(10);
        if (isNullable == "YES" || isNullable == "NO") column.isNullable = isNullable == "YES";
        column.ordinalPosition = row.GetNumber(11);
        return column;
      });
}

Records<TableMetadata> ListTableTypes() {
  auto types = std::make_shared<std::vector<TableMetadata>>();
  for (const TableType& type : kTableTypes) types->push_back({{}, {}, {}, std::string(type.name)});
  return {types, *types};
}

std::optional<std::string_view> GetTableType(const TableMetadata& table) {
  if (!table.type) return std::nullopt;
  const TableType* type = FindTableType(*table.type);
  return type ? type->name : *table.type;
}

}  // namespace Kovra::Halvo::CatalogListing
