#include "DSI/Client/Metadata/MetadataArguments.h"

namespace Kovra::DSI {
namespace {

using enum MetadataArgument::Use;

constexpr MetadataArgument kTables[] = {{0, MCT_TABLE_CAT, PatternInOdbc3},
                                        {1, MCT_TABLE_SCHEM, Pattern},
                                        {2, MCT_TABLE_NAME, Pattern},
                                        {3, MCT_TABLE_TYPE, ValueList}};
constexpr MetadataArgument kCatalogs[] = {{0, MCT_TABLE_CAT, Pattern}};
constexpr MetadataArgument kSchemas[] = {{0, MCT_TABLE_CAT, Restriction}};
constexpr MetadataArgument kTablePrivileges[] = {
    {0, MCT_TABLE_CAT, Ordinary}, {1, MCT_TABLE_SCHEM, Pattern}, {2, MCT_TABLE_NAME, Pattern}};
constexpr MetadataArgument kColumns[] = {{0, MCT_TABLE_CAT, Ordinary},
                                         {1, MCT_TABLE_SCHEM, Pattern},
                                         {2, MCT_TABLE_NAME, Pattern},
                                         {3, MCT_COLUMN_NAME, Pattern}};
constexpr MetadataArgument kColumnPrivileges[] = {{0, MCT_TABLE_CAT, Ordinary},
                                                  {1, MCT_TABLE_SCHEM, Ordinary},
                                                  {2, MCT_TABLE_NAME, Ordinary},
                                                  {3, MCT_COLUMN_NAME, Pattern}};
constexpr MetadataArgument kForeignKeys[] = {
    {0, MCT_PKTABLE_CAT, Ordinary}, {1, MCT_PKTABLE_SCHEM, Ordinary}, {2, MCT_PKTABLE_NAME, Ordinary},
    {3, MCT_FKTABLE_CAT, Ordinary}, {4, MCT_FKTABLE_SCHEM, Ordinary}, {5, MCT_FKTABLE_NAME, Ordinary}};
constexpr MetadataArgument kPrimaryKeys[] = {
    {0, MCT_PKTABLE_CAT, Ordinary}, {1, MCT_PKTABLE_SCHEM, Ordinary}, {2, MCT_PKTABLE_NAME, Ordinary}};
constexpr MetadataArgument kSpecialColumns[] = {
    {1, MCT_TABLE_CAT, Ordinary},          {2, MCT_TABLE_SCHEM, Ordinary},
    {3, MCT_TABLE_NAME, Ordinary},         {4, MCT_SCOPE, SmallInteger},
    {0, MCT_IDENTIFIER_TYPE, Restriction}, {5, MCT_SPECIAL_NULLABLE, Restriction}};
constexpr MetadataArgument kStatistics[] = {{0, MCT_TABLE_CAT, Ordinary},
                                            {1, MCT_TABLE_SCHEM, Ordinary},
                                            {2, MCT_TABLE_NAME, Ordinary},
                                            {3, MCT_UNIQUE, Restriction},
                                            {4, MCT_RESERVED, Restriction}};
constexpr MetadataArgument kProcedures[] = {
    {0, MCT_TABLE_CAT, Ordinary}, {1, MCT_TABLE_SCHEM, Pattern}, {2, MCT_PROCEDURE_NAME, Pattern}};
constexpr MetadataArgument kProcedureColumns[] = {{0, MCT_TABLE_CAT, Ordinary},
                                                  {1, MCT_TABLE_SCHEM, Pattern},
                                                  {2, MCT_PROCEDURE_NAME, Pattern},
                                                  {3, MCT_COLUMN_NAME, Pattern}};
constexpr MetadataArgument kTypeInfo[] = {{0, MCT_DATA_TYPE, TypeCode}};
constexpr MetadataArgument kSchemata[] = {{0, MCT_TABLE_CAT, Pattern}, {1, MCT_TABLE_SCHEM, Pattern}};

}  // namespace

std::span<const MetadataArgument> GetMetadataArguments(CatalogFunction function) {
  switch (function) {
    case CatalogFunction::Tables:
      return kTables;
    case CatalogFunction::Catalogs:
      return kCatalogs;
    case CatalogFunction::Schemas:
      return kSchemas;
    case CatalogFunction::TableTypes:
      return {};
    case CatalogFunction::TablePrivileges:
      return kTablePrivileges;
    case CatalogFunction::Columns:
    case CatalogFunction::ColumnUsage:
      return kColumns;
    case CatalogFunction::ColumnPrivileges:
      return kColumnPrivileges;
    case CatalogFunction::ForeignKeys:
      return kForeignKeys;
    case CatalogFunction::PrimaryKeys:
      return kPrimaryKeys;
    case CatalogFunction::SpecialColumns:
      return kSpecialColumns;
    case CatalogFunction::Statistics:
      return kStatistics;
    case CatalogFunction::Procedures:
    case CatalogFunction::SpecificProcedures:
      return kProcedures;
    case CatalogFunction::ProcedureColumns:
    case CatalogFunction::SpecificProcedureColumns:
      return kProcedureColumns;
    case CatalogFunction::TypeInfo:
      return kTypeInfo;
    case CatalogFunction::Schemata:
      return kSchemata;
  }
  return {};
}

}  // namespace Kovra::DSI
