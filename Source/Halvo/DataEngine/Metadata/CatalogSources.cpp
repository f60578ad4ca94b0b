/*
 * Answers a catalog function by fetching its records and wrapping them in a metadata source.
 * CreateCatalogSource chooses the list function, and MakeSource joins the sorted records with a
 * table of cells, each of which ties a column tag to the way its value is read from a record.
 * Tables, catalogs, schemas and table types share TablesSource, so they all get the same two extra
 * columns. Columns and type information have sources of their own.
 */
#include "Halvo/DataEngine/Metadata/CatalogSources.h"

#include <sqlext.h>

#include "Halvo/DataEngine/Metadata/CatalogListing.h"
#include "Halvo/DataEngine/Metadata/RecordMetadataSource.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::Halvo {
namespace {

using namespace DSI;
using namespace Drill::meta;

// The tags of TYPE and IS_MUTABLE, two Drill-specific columns that describe a schema.
constexpr MetadataColumnTag kSchemaType{999}, kIsMutable{998};

// The source for every form of SQLTables. It appends TYPE and IS_MUTABLE to ODBC's columns.
template <class Record>
class TablesSource final : public RecordMetadataSource<Record> {
 public:
  using RecordMetadataSource<Record>::RecordMetadataSource;

  // The tags given here are the ones that the cell tables below use, which links each extra column
  // to its reader. Both columns are nullable because only schema records carry values for them;
  // the cells for catalogs and tables read std::nullopt.
  void AddCustomColumns(std::vector<MetadataColumn>& columns) override {
    static constexpr std::size_t kLength = 1024;
    for (const auto& [tag, name] : {std::pair(kSchemaType, u"TYPE"), std::pair(kIsMutable, u"IS_MUTABLE")}) {
      auto type = Support::SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(SQL_WVARCHAR);
      // The type and the column metadata both state the length, so they are set from the same
      // constant.
      type->SetLengthOrIntervalPrecision(kLength);
      DSIColumnMetadata metadata;
      metadata.name = metadata.label = name;
      metadata.columnLength = kLength;
      metadata.nullable = SQL_NULLABLE;
      metadata.searchable = SQL_PRED_NONE;
      metadata.isUnnamed = false;
      columns.push_back({tag, false, {std::move(type), std::move(metadata)}});
    }
  }
};

constexpr MetadataCell<CatalogMetadata> kCatalogCells[] = {
    {MCT_TABLE_CAT, ReadValue<CatalogMetadata, &CatalogMetadata::catalogName>},
    {kSchemaType, ReadConstant<CatalogMetadata, std::nullopt>},
    {kIsMutable, ReadConstant<CatalogMetadata, std::nullopt>},
};
// There is no cell for the catalog: ListSchemas leaves catalogName empty when it queries SCHEMATA.
constexpr MetadataCell<SchemaMetadata> kSchemaCells[] = {
    {MCT_TABLE_SCHEM, ReadValue<SchemaMetadata, &SchemaMetadata::schemaName>},
    {kSchemaType, ReadValue<SchemaMetadata, &SchemaMetadata::type>},
    {kIsMutable, ReadValue<SchemaMetadata, &SchemaMetadata::mutability>},
};
// The type goes through GetTableType, so a server's "SYSTEM_TABLE" is reported as "SYSTEM TABLE",
// while an unknown type passes unchanged. ListTableTypes uses these cells too, with records that
// have only a type.
constexpr MetadataCell<TableMetadata> kTableCells[] = {
    {MCT_TABLE_CAT, ReadValue<TableMetadata, &TableMetadata::catalogName>},
    {MCT_TABLE_SCHEM, ReadValue<TableMetadata, &TableMetadata::schemaName>},
    {MCT_TABLE_NAME, ReadValue<TableMetadata, &TableMetadata::tableName>},
    {MCT_TABLE_TYPE, ReadValue<TableMetadata, CatalogListing::GetTableType>},
    {MCT_REMARKS, ReadConstant<TableMetadata, std::nullopt>},
    {kSchemaType, ReadConstant<TableMetadata, std::nullopt>},
    {kIsMutable, ReadConstant<TableMetadata, std::nullopt>},
};

// The cell tables are static, so the span stays valid as long as the source. Callers name Record
// explicitly, because it can't be deduced from an array passed as a span.
template <class Record>
std::unique_ptr<DSIMetadataSource> MakeSource(Records<Record> records,
                                              std::span<const MetadataCell<Record>> cells) {
  return std::make_unique<TablesSource<Record>>(std::move(records), cells);
}

}  // namespace

// The list functions wait for the whole response before a source exists, so a failed or canceled
// request throws from here.
std::unique_ptr<DSIMetadataSource> CreateCatalogSource(HVStatement& statement,
                                                       const MetadataRequest& request) {
  switch (request.function) {
    case CatalogFunction::Tables:
      return MakeSource<TableMetadata>(CatalogListing::ListTables(statement, request), kTableCells);
    case CatalogFunction::Catalogs:
      return MakeSource<CatalogMetadata>(CatalogListing::ListCatalogs(statement, request), kCatalogCells);
    case CatalogFunction::Schemas:
      return MakeSource<SchemaMetadata>(CatalogListing::ListSchemas(statement, request), kSchemaCells);
    case CatalogFunction::TableTypes:
      return MakeSource<TableMetadata>(CatalogListing::ListTableTypes(), kTableCells);
    case CatalogFunction::Columns:
      return CreateColumnsSource(statement, request);
    case CatalogFunction::TypeInfo:
      return CreateTypeInfoSource(request);
    // Any other function gives null instead of an error, so the caller has to check the result.
    default:
      return nullptr;
  }
}

}  // namespace Kovra::Halvo
