#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "DSI/Core/IConnection.h"
#include "DSI/Execution/CatalogFunction.h"
#include "DSI/Results/DSIColumn.h"

namespace Kovra::DSI {

// Identifies a column of a catalog result, independently of its name and position. Metadata sources return
// values by tag, and restrictions are keyed by tag. MCT_IDENTIFIER_TYPE to MCT_RESERVED identify arguments
// that correspond to no column. Data sources may use the values after MCT_COLUMN_USAGE for custom columns.
enum MetadataColumnTag : std::uint16_t {
  MCT_TABLE_CAT = 0,
  MCT_TABLE_SCHEM = 1,
  MCT_TABLE_NAME = 2,
  MCT_TABLE_TYPE = 3,
  MCT_REMARKS = 4,
  MCT_PROCEDURE_NAME = 5,
  MCT_NUM_INPUT_PARAMS = 6,
  MCT_NUM_OUTPUT_PARAMS = 7,
  MCT_NUM_RESULT_SETS = 8,
  MCT_PROCEDURE_TYPE = 9,
  MCT_COLUMN_NAME = 10,
  MCT_GRANTOR = 11,
  MCT_GRANTEE = 12,
  MCT_PRIVILEGE = 13,
  MCT_IS_GRANTABLE = 14,
  MCT_DATA_TYPE = 15,
  MCT_TYPE_NAME = 16,
  MCT_COLUMN_SIZE = 17,
  MCT_BUFFER_LENGTH = 18,
  MCT_DECIMAL_DIGITS = 19,
  MCT_NUM_PREC_RADIX = 20,
  MCT_NULLABLE = 21,
  MCT_COLUMN_DEF = 22,
  MCT_SQL_DATA_TYPE = 23,
  MCT_SQL_DATETIME_SUB = 24,
  MCT_CHAR_OCTET_LENGTH = 25,
  MCT_ORDINAL_POSITION = 26,
  MCT_IS_NULLABLE = 27,
  MCT_COLUMN_TYPE = 28,
  MCT_PKTABLE_CAT = 29,
  MCT_PKTABLE_SCHEM = 30,
  MCT_PKTABLE_NAME = 31,
  MCT_PKCOLUMN_NAME = 32,
  MCT_PK_NAME = 33,
  MCT_FKTABLE_CAT = 34,
  MCT_FKTABLE_SCHEM = 35,
  MCT_FKTABLE_NAME = 36,
  MCT_FKCOLUMN_NAME = 37,
  MCT_KEY_SEQ = 38,
  MCT_UPDATE_RULE = 39,
  MCT_DELETE_RULE = 40,
  MCT_FK_NAME = 41,
  MCT_DEFERRABILITY = 42,
  MCT_NON_UNIQUE = 43,
  MCT_INDEX_QUALIFIER = 44,
  MCT_INDEX_NAME = 45,
  MCT_TYPE = 46,
  MCT_ASC_OR_DESC = 47,
  MCT_CARDINALITY = 48,
  MCT_PAGES = 49,
  MCT_FILTER_CONDITION = 50,
  MCT_LITERAL_PREFIX = 53,
  MCT_LITERAL_SUFFIX = 54,
  MCT_CREATE_PARAMS = 55,
  MCT_CASE_SENSITIVE = 56,
  MCT_SEARCHABLE = 57,
  MCT_UNSIGNED_ATTRIBUTE = 58,
  MCT_FIXED_PREC_SCALE = 59,
  MCT_AUTO_UNIQUE_VALUE = 60,
  MCT_LOCAL_TYPE_NAME = 61,
  MCT_MINIMUM_SCALE = 62,
  MCT_MAXIMUM_SCALE = 63,
  MCT_INTERVAL_PRECISION = 64,
  MCT_SCOPE = 65,
  MCT_PSEUDO_COLUMN = 66,
  MCT_IDENTIFIER_TYPE = 67,
  MCT_SPECIAL_NULLABLE = 68,
  MCT_UNIQUE = 69,
  MCT_RESERVED = 70,
  MCT_IS_RESULT_SET_COLUMN = 71,
  MCT_USER_DATA_TYPE = 72,
  MCT_SPECIFIC_NAME = 73,
  MCT_DATE_CREATED = 75,
  MCT_DATE_MODIFIED = 76,
  MCT_COLUMN_HASDEFAULT = 77,
  MCT_COLUMN_FLAGS = 78,
  MCT_NUMERIC_PRECISION = 79,
  MCT_NUMERIC_SCALE = 80,
  MCT_DATETIME_PRECISION = 81,
  MCT_CHARACTER_SET_CATALOG = 82,
  MCT_CHARACTER_SET_SCHEMA = 83,
  MCT_COLLATION_CATALOG = 84,
  MCT_COLLATION_SCHEMA = 85,
  MCT_COLLATION_NAME = 86,
  MCT_DOMAIN_CATALOG = 87,
  MCT_DOMAIN_SCHEMA = 88,
  MCT_DOMAIN_NAME = 89,
  MCT_CHARACTER_SET_NAME = 90,
  MCT_PROCEDURE_DEFINITION = 91,
  MCT_SCHEMA_OWNER = 92,
  MCT_IS_LONG = 93,
  MCT_BEST_MATCH = 94,
  MCT_IS_FIXEDLENGTH = 95,
  MCT_PK_COLUMN_GUID = 96,
  MCT_FK_COLUMN_GUID = 97,
  MCT_TABLE_GUID = 98,
  MCT_TYPE_GUID = 99,
  MCT_COLUMN_PROPID = 100,
  MCT_ROWSET_NUMBER = 101,
  MCT_TYPELIB = 102,
  MCT_VERSION = 103,
  MCT_DEFAULT_CHARACTER_SET_CATALOG = 104,
  MCT_DEFAULT_CHARACTER_SET_SCHEMA = 105,
  MCT_DEFAULT_CHARACTER_SET_NAME = 106,
  MCT_CHARACTER_MAXIMUM_LENGTH = 107,
  MCT_PK_COLUMN_PROPID = 108,
  MCT_FK_COLUMN_PROPID = 109,
  MCT_IS_NULLABLE_BIT = 110,
  MCT_COLUMN_USAGE = 111,
};

class DSIMetadataSource;

// The kind of application that receives a catalog result, which determines the columns and their names.
struct CatalogClient {
  static constexpr std::int32_t kOleDb = 3;  // the value of DSI_ENV_CLIENT_KIND for OLE DB

  bool isOleDb = false;
  bool isOdbc3 = true;
};

struct MetadataColumn {
  MetadataColumnTag tag;
  bool isAlwaysNull;
  DSIColumn column;
};

// Creates the standard columns of a catalog function's result, with the overrides of `source` applied.
std::vector<MetadataColumn> CreateMetadataColumns(CatalogFunction function, CatalogClient client,
                                                  const IConnection& connection, DSIMetadataSource& source);

}  // namespace Kovra::DSI
