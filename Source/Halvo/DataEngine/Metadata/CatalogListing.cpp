#include "Halvo/DataEngine/Metadata/CatalogListing.h"

#include <string_view>
#include <tuple>

#include "Halvo/DataEngine/Metadata/CatalogQuery.h"
#include "Halvo/DataEngine/QueryError.h"
#include "Support/StringUtils.h"

namespace Kovra::Halvo::CatalogListing {
namespace {

using namespace Drill::meta;
using namespace DSI;
using Support::kovra_wstring;

// Records in the order that ODBC wants, which servers needn't keep.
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

// ---- Metadata calls ----

// `send` makes the call; see HalvoClient::Ask.
template <class Record, class Send>
Records<Record> Ask(HVStatement& statement, const MetadataRequest& request, Send send) {
  auto answer = std::make_shared<DrillAnswer<std::vector<Record>>>(
      statement.GetClient().Ask<std::vector<Record>>(request.stop, send));
  if (!*answer)
    ThrowQueryError(answer->GetStatus(), answer->GetErrorText(), {}, statement, u"HVMetadataAPIFailure");
  const std::vector<Record>& records = **answer;
  return Sort(Records<Record>(std::move(answer), records));
}

// What Drill compares a column with. It takes names as patterns, too.
std::string GetPattern(const MetadataRequest& request, MetadataColumnTag tag) {
  const auto found = request.restrictions.find(tag);
  if (found == request.restrictions.end()) return "%";
  return (request.takesIdentifiers ? EscapePattern(found->second, u"\\") : found->second).GetAsUtf8();
}

// ---- Queries ----

// The rows of a query as records.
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

// The conditions of a query, of which all have to hold.
class Conditions {
 public:
  void Add(const std::string& condition) { m_text += (m_text.empty() ? " WHERE " : " AND ") + condition; }
  void AddAnyOf(const char* column, const std::vector<std::string>& values) {
    std::string list;
    for (const std::string& value : values)
      list += (list.empty() ? "" : " OR ") + std::string(column) + " = " + Quote(value);
    if (!list.empty()) Add("( " + list + " )");
  }
  // The names that the application gave.
  void AddNames(const MetadataRequest& request) {
    for (const auto& [tag, column] :
         {std::pair(MCT_TABLE_CAT, "TABLE_CATALOG"), std::pair(MCT_TABLE_SCHEM, "TABLE_SCHEMA"),
          std::pair(MCT_TABLE_NAME, "TABLE_NAME"), std::pair(MCT_COLUMN_NAME, "COLUMN_NAME")}) {
      const auto found = request.restrictions.find(tag);
      if (found == request.restrictions.end()) continue;
      const std::string value = Quote(found->second.GetAsUtf8());
      Add(column + (request.takesIdentifiers ? " = " + value : " LIKE " + value + " ESCAPE '\\'"));
    }
  }
  // Those schemas that the settings let users see.
  void AddSchemas(const char* column, const HVConnectionSettings& settings) {
    if (!settings.includedSchemas.empty()) return AddAnyOf(column, Split(settings.includedSchemas));
    for (const std::string& schema : Split(settings.excludedSchemas))
      Add(std::string(column) + " <> " + Quote(schema));
  }

  const std::string& GetText() const { return m_text; }

 private:
  static std::vector<std::string> Split(std::string_view list) {
    std::vector<std::string> items;
    while (!list.empty()) {
      const std::size_t end = std::min(list.find(','), list.size());
      items.emplace_back(Support::StringUtils::Trim(list.substr(0, end)));
      list.remove_prefix(std::min(end + 1, list.size()));
    }
    return items;
  }

  std::string m_text;
};

bool HasSchemaLists(const HVConnectionSettings& settings) {
  return !settings.includedSchemas.empty() || !settings.excludedSchemas.empty();
}

// In the form that Drill knows them by. None: all.
std::vector<std::string> GetTableTypes(const MetadataRequest& request, const HVConnectionSettings& settings) {
  std::vector<std::string> types;
  const auto found = request.restrictions.find(MCT_TABLE_TYPE);
  if (found == request.restrictions.end() || found->second == u"%") return types;
  for (kovra_wstring& type : ParseValueList(found->second, Support::Utf8ToWString(settings.identifierQuote)))
    types.push_back(type.ToUpper().GetAsUtf8());
  return types;
}

}  // namespace

Records<CatalogMetadata> ListCatalogs(HVStatement& statement, const MetadataRequest& request) {
  HalvoClient& client = statement.GetClient();
  if (client.HasServerMetadataSupport())
    return Ask<CatalogMetadata>(statement, request,
                                [&](auto... end) { client.GetMetadata()->getCatalogs("%", end...); });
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
    return Ask<SchemaMetadata>(statement, request,
                               [&](auto... end) { client.GetMetadata()->getSchemas("%", "%", end...); });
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
  const std::vector<std::string> types = GetTableTypes(request, settings);
  if (client.HasServerMetadataSupport() && !HasSchemaLists(settings))
    return Ask<TableMetadata>(statement, request, [&](auto... end) {
      client.GetMetadata()->getTables(
          GetPattern(request, MCT_TABLE_CAT), GetPattern(request, MCT_TABLE_SCHEM),
          GetPattern(request, MCT_TABLE_NAME), types.empty() ? nullptr : &types, end...);
    });
  Conditions conditions;
  conditions.AddNames(request);
  conditions.AddAnyOf("TABLE_TYPE", types);
  conditions.AddSchemas("TABLE_SCHEMA", settings);
  return Select<TableMetadata>(
      statement, request,
      "select TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, TABLE_TYPE from INFORMATION_SCHEMA.`TABLES`" +
          conditions.GetText() + " ORDER BY TABLE_TYPE, TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME",
      [](CatalogQuery& row) -> TableMetadata {
        return {row.GetText(0).value_or(""), row.GetText(1).value_or(""), row.GetText(2).value_or(""),
                row.GetText(3)};
      });
}

Records<ColumnMetadata> ListColumns(HVStatement& statement, const MetadataRequest& request) {
  HalvoClient& client = statement.GetClient();
  if (client.HasServerMetadataSupport())
    return Ask<ColumnMetadata>(statement, request, [&](auto... end) {
      client.GetMetadata()->getColumns(
          GetPattern(request, MCT_TABLE_CAT), GetPattern(request, MCT_TABLE_SCHEM),
          GetPattern(request, MCT_TABLE_NAME), GetPattern(request, MCT_COLUMN_NAME), end...);
    });
  Conditions conditions;
  conditions.AddNames(request);
  return Select<ColumnMetadata>(
      statement, request,
      "SELECT TABLE_CATALOG, TABLE_SCHEMA, TABLE_NAME, COLUMN_NAME, DATA_TYPE, CHARACTER_MAXIMUM_LENGTH, "
      "INTERVAL_PRECISION, NUMERIC_PRECISION, NUMERIC_SCALE, NUMERIC_PRECISION_RADIX, IS_NULLABLE, "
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
        column.numericRadix = row.GetNumber(9);
        const std::optional<std::string> isNullable = row.GetText(10);
        if (isNullable == "YES" || isNullable == "NO") column.isNullable = isNullable == "YES";
        column.ordinalPosition = row.GetNumber(11);
        return column;
      });
}

}  // namespace Kovra::Halvo::CatalogListing
