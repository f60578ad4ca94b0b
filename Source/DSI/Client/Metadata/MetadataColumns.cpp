/*
 * Builds the column descriptions for the results of catalog functions, such as lists of tables or
 * foreign keys, out of constant tables. CreateMetadataColumns picks the column list for the
 * function and the kind of client, and CreateColumn then joins each listed tag with its row in
 * kRows, a name that suits the client, a length that may come from the connection, and the
 * overrides of the metadata source. The order of a list is the order of the result columns. kRows
 * is searched by tag and kLists is indexed by function, so the order of their entries matters.
 */
#include "DSI/Client/Metadata/MetadataColumns.h"

#include <sqlext.h>

#include <algorithm>
#include <span>

#include "DSI/Client/Metadata/DSIMetadataSource.h"
#include "DSI/Core/DSIException.h"
#include "DSI/Core/DSIProperties.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::DSI {
namespace {

// The SQL type of a column in the form in which CreateColumn hands it to the type factory.
// Signedness is separate because SQL_SMALLINT and SQL_INTEGER are used here both signed and
// unsigned.
struct ColumnType {
  std::int16_t code;
  bool isUnsigned = false;
};
// The codes do not depend on the client: kTimestamp is the ODBC 3 code SQL_TYPE_TIMESTAMP even
// when the client uses ODBC 2. Only names vary with the ODBC version in these tables.
constexpr ColumnType kWChar{SQL_WCHAR}, kWVarchar{SQL_WVARCHAR}, kBit{SQL_BIT}, kSmallInt{SQL_SMALLINT},
    kInteger{SQL_INTEGER}, kTimestamp{SQL_TYPE_TIMESTAMP}, kGuid{SQL_GUID},
    kUnsignedSmallInt{.code = SQL_SMALLINT, .isUnsigned = true},
    kUnsignedInteger{.code = SQL_INTEGER, .isUnsigned = true};

constexpr std::int16_t kNoNulls = SQL_NO_NULLS, kNullable = SQL_NULLABLE;

// The maximum length of a column: a constant, or the connection property that limits such names.
struct ColumnLength {
  // Both constructors are implicit so that a row of kRows can give either a plain number or a
  // property in the same place. The number leaves `limit` at id 0, which GetLength takes as the
  // sign of a constant.
  constexpr ColumnLength(std::uint16_t characters) : length(characters) {}
  // Leaves `length` at 0, which is never used in this case, because GetLength asks the connection
  // for the value.
  constexpr ColumnLength(UInt16Property property) : limit(property) {}

  std::uint16_t length = 0;
  UInt16Property limit{0};  // an id of 0 means that `length` applies
};

// The names of one column for the three kinds of client. Only the ODBC 3 name is required, since
// GetName falls back to it when a more specific name is null.
struct ColumnNames {
  const char16_t* odbc3;
  const char16_t* odbc2 = nullptr;  // null if the same as the ODBC 3 name
  const char16_t* oleDb = nullptr;  // null if the same as the ODBC name
};

// The properties of a column that hold in every catalog function unless kAliases, CreateColumn or
// the metadata source changes them. The tag is the search key.
struct ColumnRow {
  MetadataColumnTag tag;
  ColumnType type;
  // SQL_NO_NULLS or SQL_NULLABLE. CreateColumn makes one exception, for the table name in Tables.
  std::int16_t nullable;
  // A length of 0 is typical of numeric, date, bit and GUID columns. It always reaches the column
  // metadata, but the type itself takes it only for character or binary types.
  ColumnLength length;
  ColumnNames names;
};

// clang-format off
constexpr ColumnRow kRows[] = {
    {MCT_TABLE_CAT, kWVarchar, kNullable, DSI_CONN_MAX_CATALOG_NAME_LEN, {u"TABLE_CAT", u"TABLE_QUALIFIER", u"TABLE_CATALOG"}},
    {MCT_TABLE_SCHEM, kWVarchar, kNullable, DSI_CONN_MAX_SCHEMA_NAME_LEN, {u"TABLE_SCHEM", u"TABLE_OWNER", u"TABLE_SCHEMA"}},
    {MCT_TABLE_NAME, kWVarchar, kNoNulls, DSI_CONN_MAX_TABLE_NAME_LEN, {u"TABLE_NAME"}},
    {MCT_TABLE_TYPE, kWVarchar, kNullable, 32, {u"TABLE_TYPE"}},
    {MCT_REMARKS, kWVarchar, kNullable, 254, {u"REMARKS", nullptr, u"DESCRIPTION"}},
    {MCT_PROCEDURE_NAME, kWVarchar, kNoNulls, DSI_CONN_MAX_PROCEDURE_NAME_LEN, {u"PROCEDURE_NAME"}},
    {MCT_NUM_INPUT_PARAMS, kInteger, kNullable, 0, {u"NUM_INPUT_PARAMS"}},
    {MCT_NUM_OUTPUT_PARAMS, kInteger, kNullable, 0, {u"NUM_OUTPUT_PARAMS"}},
    {MCT_NUM_RESULT_SETS, kInteger, kNullable, 0, {u"NUM_RESULT_SETS"}},
    {MCT_PROCEDURE_TYPE, kSmallInt, kNullable, 0, {u"PROCEDURE_TYPE"}},
    {MCT_COLUMN_NAME, kWVarchar, kNoNulls, DSI_CONN_MAX_COLUMN_NAME_LEN, {u"COLUMN_NAME"}},
    {MCT_GRANTOR, kWVarchar, kNullable, DSI_CONN_MAX_USER_NAME_LEN, {u"GRANTOR"}},
    {MCT_GRANTEE, kWVarchar, kNoNulls, DSI_CONN_MAX_USER_NAME_LEN, {u"GRANTEE"}},
    {MCT_PRIVILEGE, kWVarchar, kNoNulls, 32, {u"PRIVILEGE", nullptr, u"PRIVILEGE_TYPE"}},
    {MCT_IS_GRANTABLE, kWVarchar, kNullable, 3, {u"IS_GRANTABLE"}},
    {MCT_DATA_TYPE, kSmallInt, kNoNulls, 0, {u"DATA_TYPE"}},
    {MCT_TYPE_NAME, kWVarchar, kNoNulls, 128, {u"TYPE_NAME"}},
    {MCT_COLUMN_SIZE, kInteger, kNullable, 0, {u"COLUMN_SIZE", u"PRECISION"}},
    {MCT_BUFFER_LENGTH, kInteger, kNullable, 0, {u"BUFFER_LENGTH", u"LENGTH"}},
    {MCT_DECIMAL_DIGITS, kSmallInt, kNullable, 0, {u"DECIMAL_DIGITS", u"SCALE"}},
    {MCT_NUM_PREC_RADIX, kInteger, kNullable, 0, {u"NUM_PREC_RADIX", u"RADIX"}},
    {MCT_NULLABLE, kSmallInt, kNoNulls, 0, {u"NULLABLE"}},
    {MCT_COLUMN_DEF, kWVarchar, kNullable, 4000, {u"COLUMN_DEF", nullptr, u"COLUMN_DEFAULT"}},
    {MCT_SQL_DATA_TYPE, kSmallInt, kNoNulls, 0, {u"SQL_DATA_TYPE"}},
    {MCT_SQL_DATETIME_SUB, kSmallInt, kNullable, 0, {u"SQL_DATETIME_SUB"}},
    {MCT_CHAR_OCTET_LENGTH, kInteger, kNullable, 0, {u"CHAR_OCTET_LENGTH", nullptr, u"CHARACTER_OCTET_LENGTH"}},
    {MCT_ORDINAL_POSITION, kInteger, kNoNulls, 0, {u"ORDINAL_POSITION", u"SEQ_IN_INDEX"}},
    {MCT_IS_NULLABLE, kWVarchar, kNullable, 254, {u"IS_NULLABLE"}},
    {MCT_COLUMN_TYPE, kSmallInt, kNoNulls, 0, {u"COLUMN_TYPE"}},
    {MCT_PKTABLE_CAT, kWVarchar, kNullable, DSI_CONN_MAX_CATALOG_NAME_LEN, {u"TABLE_CAT", u"TABLE_QUALIFIER", u"TABLE_CATALOG"}},
    {MCT_PKTABLE_SCHEM, kWVarchar, kNullable, DSI_CONN_MAX_SCHEMA_NAME_LEN, {u"TABLE_SCHEM", u"TABLE_OWNER", u"TABLE_SCHEMA"}},
    {MCT_PKTABLE_NAME, kWVarchar, kNoNulls, DSI_CONN_MAX_TABLE_NAME_LEN, {u"TABLE_NAME"}},
    {MCT_PKCOLUMN_NAME, kWVarchar, kNoNulls, DSI_CONN_MAX_COLUMN_NAME_LEN, {u"COLUMN_NAME"}},
    {MCT_PK_NAME, kWVarchar, kNullable, DSI_CONN_MAX_COLUMN_NAME_LEN, {u"PK_NAME"}},
    {MCT_FKTABLE_CAT, kWVarchar, kNullable, DSI_CONN_MAX_CATALOG_NAME_LEN, {u"FKTABLE_CAT", u"FKTABLE_QUALIFIER", u"FK_TABLE_CATALOG"}},
    {MCT_FKTABLE_SCHEM, kWVarchar, kNullable, DSI_CONN_MAX_SCHEMA_NAME_LEN, {u"FKTABLE_SCHEM", u"FKTABLE_OWNER", u"FK_TABLE_SCHEMA"}},
    {MCT_FKTABLE_NAME, kWVarchar, kNoNulls, DSI_CONN_MAX_TABLE_NAME_LEN, {u"FKTABLE_NAME", nullptr, u"FK_TABLE_NAME"}},
    {MCT_FKCOLUMN_NAME, kWVarchar, kNoNulls, DSI_CONN_MAX_COLUMN_NAME_LEN, {u"FKCOLUMN_NAME", nullptr, u"FK_COLUMN_NAME"}},
    {MCT_KEY_SEQ, kSmallInt, kNoNulls, 0, {u"KEY_SEQ", nullptr, u"ORDINAL"}},
    {MCT_UPDATE_RULE, kSmallInt, kNullable, 0, {u"UPDATE_RULE"}},
    {MCT_DELETE_RULE, kSmallInt, kNullable, 0, {u"DELETE_RULE"}},
    {MCT_FK_NAME, kWVarchar, kNullable, DSI_CONN_MAX_COLUMN_NAME_LEN, {u"FK_NAME"}},
    {MCT_DEFERRABILITY, kSmallInt, kNullable, 0, {u"DEFERRABILITY"}},
    {MCT_NON_UNIQUE, kSmallInt, kNullable, 0, {u"NON_UNIQUE"}},
    {MCT_INDEX_QUALIFIER, kWVarchar, kNullable, DSI_CONN_MAX_IDENTIFIER_LEN, {u"INDEX_QUALIFIER"}},
    {MCT_INDEX_NAME, kWVarchar, kNullable, DSI_CONN_MAX_COLUMN_NAME_LEN, {u"INDEX_NAME"}},
    {MCT_TYPE, kSmallInt, kNoNulls, 0, {u"TYPE"}},
    {MCT_ASC_OR_DESC, kWChar, kNullable, 1, {u"ASC_OR_DESC", u"COLLATION"}},
    {MCT_CARDINALITY, kInteger, kNullable, 0, {u"CARDINALITY"}},
    {MCT_PAGES, kInteger, kNullable, 0, {u"PAGES"}},
    {MCT_FILTER_CONDITION, kWVarchar, kNullable, DSI_CONN_MAX_COLUMN_NAME_LEN, {u"FILTER_CONDITION"}},
    {MCT_LITERAL_PREFIX, kWVarchar, kNullable, 32, {u"LITERAL_PREFIX"}},
    {MCT_LITERAL_SUFFIX, kWVarchar, kNullable, 32, {u"LITERAL_SUFFIX"}},
    {MCT_CREATE_PARAMS, kWVarchar, kNullable, 32, {u"CREATE_PARAMS"}},
    {MCT_CASE_SENSITIVE, kSmallInt, kNoNulls, 0, {u"CASE_SENSITIVE"}},
    {MCT_SEARCHABLE, kSmallInt, kNoNulls, 0, {u"SEARCHABLE"}},
    {MCT_UNSIGNED_ATTRIBUTE, kSmallInt, kNullable, 0, {u"UNSIGNED_ATTRIBUTE"}},
    {MCT_FIXED_PREC_SCALE, kSmallInt, kNoNulls, 0, {u"FIXED_PREC_SCALE", u"MONEY"}},
    {MCT_AUTO_UNIQUE_VALUE, kSmallInt, kNullable, 0, {u"AUTO_UNIQUE_VALUE", u"AUTO_INCREMENT"}},
    {MCT_LOCAL_TYPE_NAME, kWVarchar, kNullable, 128, {u"LOCAL_TYPE_NAME"}},
    {MCT_MINIMUM_SCALE, kSmallInt, kNullable, 0, {u"MINIMUM_SCALE"}},
    {MCT_MAXIMUM_SCALE, kSmallInt, kNullable, 0, {u"MAXIMUM_SCALE"}},
    {MCT_INTERVAL_PRECISION, kSmallInt, kNullable, 0, {u"INTERVAL_PRECISION"}},
    {MCT_SCOPE, kSmallInt, kNullable, 0, {u"SCOPE"}},
    {MCT_PSEUDO_COLUMN, kSmallInt, kNullable, 0, {u"PSEUDO_COLUMN"}},
    {MCT_IS_RESULT_SET_COLUMN, kUnsignedSmallInt, kNoNulls, 0, {u"IS RESULT SET COLUMN"}},
    {MCT_USER_DATA_TYPE, kUnsignedSmallInt, kNoNulls, 0, {u"USER_DATA_TYPE"}},
    {MCT_SPECIFIC_NAME, kWVarchar, kNullable, DSI_CONN_MAX_PROCEDURE_NAME_LEN, {u"SPECIFIC_NAME"}},
    {MCT_DATE_CREATED, kTimestamp, kNullable, 0, {u"DATE_CREATED"}},
    {MCT_DATE_MODIFIED, kTimestamp, kNullable, 0, {u"DATE_MODIFIED"}},
    {MCT_COLUMN_HASDEFAULT, kBit, kNoNulls, 0, {u"COLUMN_HASDEFAULT"}},
    {MCT_COLUMN_FLAGS, kUnsignedInteger, kNoNulls, 0, {u"COLUMN_FLAGS"}},
    {MCT_NUMERIC_PRECISION, kInteger, kNullable, 0, {u"NUMERIC_PRECISION"}},
    {MCT_NUMERIC_SCALE, kSmallInt, kNullable, 0, {u"NUMERIC_SCALE"}},
    {MCT_DATETIME_PRECISION, kUnsignedInteger, kNullable, 0, {u"DATETIME_PRECISION"}},
    {MCT_CHARACTER_SET_CATALOG, kWVarchar, kNullable, DSI_CONN_MAX_CATALOG_NAME_LEN, {u"CHARACTER_SET_CATALOG"}},
    {MCT_CHARACTER_SET_SCHEMA, kWVarchar, kNullable, DSI_CONN_MAX_SCHEMA_NAME_LEN, {u"CHARACTER_SET_SCHEMA"}},
    {MCT_COLLATION_CATALOG, kWVarchar, kNullable, DSI_CONN_MAX_CATALOG_NAME_LEN, {u"COLLATION_CATALOG"}},
    {MCT_COLLATION_SCHEMA, kWVarchar, kNullable, DSI_CONN_MAX_SCHEMA_NAME_LEN, {u"COLLATION_SCHEMA"}},
    {MCT_COLLATION_NAME, kWVarchar, kNullable, 128, {u"COLLATION_NAME"}},
    {MCT_DOMAIN_CATALOG, kWVarchar, kNullable, DSI_CONN_MAX_CATALOG_NAME_LEN, {u"DOMAIN_CATALOG"}},
    {MCT_DOMAIN_SCHEMA, kWVarchar, kNullable, DSI_CONN_MAX_SCHEMA_NAME_LEN, {u"DOMAIN_SCHEMA"}},
    {MCT_DOMAIN_NAME, kWVarchar, kNullable, 128, {u"DOMAIN_NAME"}},
    {MCT_CHARACTER_SET_NAME, kWVarchar, kNullable, 128, {u"CHARACTER_SET_NAME"}},
    {MCT_PROCEDURE_DEFINITION, kWVarchar, kNoNulls, 4000, {u"PROCEDURE_DEFINITION"}},
    {MCT_SCHEMA_OWNER, kWVarchar, kNoNulls, DSI_CONN_MAX_USER_NAME_LEN, {u"SCHEMA_OWNER"}},
    {MCT_IS_LONG, kBit, kNoNulls, 0, {u"IS_LONG"}},
    {MCT_BEST_MATCH, kBit, kNoNulls, 0, {u"BEST_MATCH"}},
    {MCT_IS_FIXEDLENGTH, kBit, kNoNulls, 0, {u"IS_FIXEDLENGTH"}},
    {MCT_PK_COLUMN_GUID, kGuid, kNoNulls, 0, {u"PK_COLUMN_GUID"}},
    {MCT_FK_COLUMN_GUID, kGuid, kNoNulls, 0, {u"FK_COLUMN_GUID"}},
    {MCT_TABLE_GUID, kGuid, kNoNulls, 0, {u"TABLE_GUID"}},
    {MCT_TYPE_GUID, kGuid, kNoNulls, 0, {u"TYPE_GUID"}},
    {MCT_COLUMN_PROPID, kUnsignedInteger, kNoNulls, 0, {u"COLUMN_PROPID"}},
    {MCT_ROWSET_NUMBER, kUnsignedInteger, kNoNulls, 0, {u"ROWSET_NUMBER"}},
    {MCT_TYPELIB, kWChar, kNoNulls, 128, {u"TYPELIB"}},
    {MCT_VERSION, kWChar, kNoNulls, 128, {u"VERSION"}},
    {MCT_DEFAULT_CHARACTER_SET_CATALOG, kWChar, kNoNulls, DSI_CONN_MAX_CATALOG_NAME_LEN, {u"DEFAULT_CHARACTER_SET_CATALOG"}},
    {MCT_DEFAULT_CHARACTER_SET_SCHEMA, kWChar, kNoNulls, DSI_CONN_MAX_SCHEMA_NAME_LEN, {u"DEFAULT_CHARACTER_SET_SCHEMA"}},
    {MCT_DEFAULT_CHARACTER_SET_NAME, kWChar, kNoNulls, 128, {u"DEFAULT_CHARACTER_SET_NAME"}},
    {MCT_CHARACTER_MAXIMUM_LENGTH, kUnsignedInteger, kNullable, 128, {u"CHARACTER_MAXIMUM_LENGTH"}},
    {MCT_PK_COLUMN_PROPID, kUnsignedInteger, kNoNulls, 0, {u"PK_COLUMN_PROPID"}},
    {MCT_FK_COLUMN_PROPID, kUnsignedInteger, kNoNulls, 0, {u"FK_COLUMN_PROPID"}},
    {MCT_IS_NULLABLE_BIT, kBit, kNullable, 254, {u"IS_NULLABLE"}},
    {MCT_COLUMN_USAGE, kWVarchar, kNoNulls, 254, {u"COLUMN_USAGE"}},
};
// CreateColumn finds rows by binary search, so a row out of order could make it return the wrong
// column. The count follows from the tags 0 to 111, which are 112 values, less 7 without a row:
// 51, 52 and 74 are not defined, and 67 to 70 identify arguments only. A new column needs a row at
// its sorted place and a higher count here.
static_assert(std::size(kRows) == 105 && std::ranges::is_sorted(kRows, {}, &ColumnRow::tag));

// Overrides the names of a column in one catalog function.
struct ColumnAlias {
  CatalogFunction function;
  MetadataColumnTag tag;
  // Replaces the whole set of names from kRows, not single ones. A null here therefore falls back
  // to the ODBC 3 name of the alias, never to a name in the row.
  ColumnNames names;
};
using enum CatalogFunction;
// Lets functions share a tag, and so a type and length, under different headings. For example,
// MCT_PKTABLE_CAT is TABLE_CAT in PrimaryKeys, which has no alias, but PKTABLE_CAT in ForeignKeys,
// where it must differ from FKTABLE_CAT. The order of the entries does not matter as long as each
// pair of function and tag occurs once, because GetName takes the first match.
constexpr ColumnAlias kAliases[] = {
    {Tables, MCT_COLUMN_PROPID, {u"TABLE_PROPID"}},
    {Catalogs, MCT_TABLE_CAT, {u"TABLE_CAT", u"TABLE_QUALIFIER", u"CATALOG_NAME"}},
    {ForeignKeys, MCT_PKTABLE_CAT, {u"PKTABLE_CAT", u"PKTABLE_QUALIFIER", u"PK_TABLE_CATALOG"}},
    {ForeignKeys, MCT_PKTABLE_SCHEM, {u"PKTABLE_SCHEM", u"PKTABLE_OWNER", u"PK_TABLE_SCHEMA"}},
    {ForeignKeys, MCT_PKTABLE_NAME, {u"PKTABLE_NAME", nullptr, u"PK_TABLE_NAME"}},
    {ForeignKeys, MCT_PKCOLUMN_NAME, {u"PKCOLUMN_NAME", nullptr, u"PK_COLUMN_NAME"}},
    {Procedures, MCT_TABLE_CAT, {u"PROCEDURE_CAT", u"PROCEDURE_QUALIFIER", u"PROCEDURE_CATALOG"}},
    {Procedures, MCT_TABLE_SCHEM, {u"PROCEDURE_SCHEM", u"PROCEDURE_OWNER", u"PROCEDURE_SCHEMA"}},
    {ProcedureColumns, MCT_TABLE_CAT, {u"PROCEDURE_CAT", u"PROCEDURE_QUALIFIER", u"PROCEDURE_CATALOG"}},
    {ProcedureColumns, MCT_TABLE_SCHEM, {u"PROCEDURE_SCHEM", u"PROCEDURE_OWNER", u"PROCEDURE_SCHEMA"}},
    {Schemata, MCT_TABLE_CAT, {u"TABLE_CAT", u"TABLE_QUALIFIER", u"CATALOG_NAME"}},
    {Schemata, MCT_TABLE_SCHEM, {u"TABLE_SCHEM", u"TABLE_OWNER", u"SCHEMA_NAME"}},
};
// clang-format on

struct ListedColumn {
  // Implicit, so that the lists below can name a bare tag for an ordinary column and need Null()
  // only for the others.
  constexpr ListedColumn(MetadataColumnTag columnTag, bool isNull = false)
      : tag(columnTag), isAlwaysNull(isNull) {}

  MetadataColumnTag tag;
  bool isAlwaysNull;  // the result must have the column, but its values are not read from the source
};
// Marks a column that keeps its place, name and type in the result although the source supplies no
// values for it. Leaving it out instead would shift the columns after it for clients that bind by
// number.
constexpr ListedColumn Null(MetadataColumnTag tag) { return {tag, true}; }

// The five columns of the ODBC function SQLTables. kCatalogs, kSchemas, kTableTypes and kSchemata
// repeat the same tags in the same order and differ only in which of them are always null.
constexpr ListedColumn kTables[] = {MCT_TABLE_CAT, MCT_TABLE_SCHEM, MCT_TABLE_NAME, MCT_TABLE_TYPE,
                                    MCT_REMARKS};
// Adds four columns to kTables that are always null. MCT_COLUMN_PROPID appears as TABLE_PROPID
// here because of its alias for Tables.
constexpr ListedColumn kTablesOleDb[] = {
    MCT_TABLE_CAT,           MCT_TABLE_SCHEM,        MCT_TABLE_NAME,
    MCT_TABLE_TYPE,          Null(MCT_TABLE_GUID),   MCT_REMARKS,
    Null(MCT_COLUMN_PROPID), Null(MCT_DATE_CREATED), Null(MCT_DATE_MODIFIED)};
// Keeps the full layout of kTables, since ODBC applications get the list of catalogs through
// SQLTables as well. Only the catalog name is read from the source.
constexpr ListedColumn kCatalogs[] = {MCT_TABLE_CAT, Null(MCT_TABLE_SCHEM), Null(MCT_TABLE_NAME),
                                      Null(MCT_TABLE_TYPE), Null(MCT_REMARKS)};
// Unlike kCatalogs, this reads the remarks from the source. An OLE DB client sees the two columns
// as CATALOG_NAME and DESCRIPTION.
constexpr ListedColumn kCatalogsOleDb[] = {MCT_TABLE_CAT, MCT_REMARKS};
constexpr ListedColumn kSchemas[] = {Null(MCT_TABLE_CAT), MCT_TABLE_SCHEM, Null(MCT_TABLE_NAME),
                                     Null(MCT_TABLE_TYPE), Null(MCT_REMARKS)};
// Has the same columns as kSchemataOleDb, but the catalog is always null here and is read from the
// source there.
constexpr ListedColumn kSchemasOleDb[] = {Null(MCT_TABLE_CAT),
                                          MCT_TABLE_SCHEM,
                                          Null(MCT_SCHEMA_OWNER),
                                          Null(MCT_DEFAULT_CHARACTER_SET_CATALOG),
                                          Null(MCT_DEFAULT_CHARACTER_SET_SCHEMA),
                                          Null(MCT_DEFAULT_CHARACTER_SET_NAME)};
// Has no OLE DB counterpart, so OLE DB clients get these five columns too, though still under OLE
// DB names where there are any, such as TABLE_CATALOG.
constexpr ListedColumn kTableTypes[] = {Null(MCT_TABLE_CAT), Null(MCT_TABLE_SCHEM), Null(MCT_TABLE_NAME),
                                        MCT_TABLE_TYPE, Null(MCT_REMARKS)};
constexpr ListedColumn kTablePrivileges[] = {MCT_TABLE_CAT, MCT_TABLE_SCHEM, MCT_TABLE_NAME,  MCT_GRANTOR,
                                             MCT_GRANTEE,   MCT_PRIVILEGE,   MCT_IS_GRANTABLE};
// The same seven columns as in kTablePrivileges, but with the grantor and grantee first. Code that
// reads by position cannot treat the two lists alike.
constexpr ListedColumn kTablePrivilegesOleDb[] = {MCT_GRANTOR,     MCT_GRANTEE,    MCT_TABLE_CAT,
                                                  MCT_TABLE_SCHEM, MCT_TABLE_NAME, MCT_PRIVILEGE,
                                                  MCT_IS_GRANTABLE};
// The first 18 columns are those that ODBC defines for SQLColumns. MCT_USER_DATA_TYPE is an
// addition and stays behind them, because applications may bind the standard columns by number.
constexpr ListedColumn kColumns[] = {
    MCT_TABLE_CAT,         MCT_TABLE_SCHEM,      MCT_TABLE_NAME,    MCT_COLUMN_NAME,    MCT_DATA_TYPE,
    MCT_TYPE_NAME,         MCT_COLUMN_SIZE,      MCT_BUFFER_LENGTH, MCT_DECIMAL_DIGITS, MCT_NUM_PREC_RADIX,
    MCT_NULLABLE,          MCT_REMARKS,          MCT_COLUMN_DEF,    MCT_SQL_DATA_TYPE,  MCT_SQL_DATETIME_SUB,
    MCT_CHAR_OCTET_LENGTH, MCT_ORDINAL_POSITION, MCT_IS_NULLABLE,   MCT_USER_DATA_TYPE};
// Of these 29 columns, 11 are read from the source and 18 are always null. The nullability is the
// text column MCT_IS_NULLABLE here, whereas kProcedureColumnsOleDb uses the bit column of the same
// name.
constexpr ListedColumn kColumnsOleDb[] = {MCT_TABLE_CAT,
                                          MCT_TABLE_SCHEM,
                                          MCT_TABLE_NAME,
                                          MCT_COLUMN_NAME,
                                          Null(MCT_TABLE_GUID),
                                          Null(MCT_COLUMN_PROPID),
                                          MCT_ORDINAL_POSITION,
                                          Null(MCT_COLUMN_HASDEFAULT),
                                          MCT_COLUMN_DEF,
                                          Null(MCT_COLUMN_FLAGS),
                                          MCT_IS_NULLABLE,
                                          MCT_DATA_TYPE,
                                          Null(MCT_TYPE_GUID),
                                          Null(MCT_CHARACTER_MAXIMUM_LENGTH),
                                          MCT_CHAR_OCTET_LENGTH,
                                          Null(MCT_NUMERIC_PRECISION),
                                          Null(MCT_NUMERIC_SCALE),
                                          Null(MCT_DATETIME_PRECISION),
                                          Null(MCT_CHARACTER_SET_CATALOG),
                                          Null(MCT_CHARACTER_SET_SCHEMA),
                                          Null(MCT_CHARACTER_SET_NAME),
                                          Null(MCT_COLLATION_CATALOG),
                                          Null(MCT_COLLATION_SCHEMA),
                                          Null(MCT_COLLATION_NAME),
                                          Null(MCT_DOMAIN_CATALOG),
                                          Null(MCT_DOMAIN_SCHEMA),
                                          Null(MCT_DOMAIN_NAME),
                                          MCT_REMARKS,
                                          MCT_UNSIGNED_ATTRIBUTE};
constexpr ListedColumn kColumnPrivileges[] = {MCT_TABLE_CAT,   MCT_TABLE_SCHEM, MCT_TABLE_NAME,
                                              MCT_COLUMN_NAME, MCT_GRANTOR,     MCT_GRANTEE,
                                              MCT_PRIVILEGE,   MCT_IS_GRANTABLE};
// The columns of kColumnPrivileges with the grantor and grantee moved to the front and two columns
// added that are always null.
constexpr ListedColumn kColumnPrivilegesOleDb[] = {
    MCT_GRANTOR,     MCT_GRANTEE,          MCT_TABLE_CAT,           MCT_TABLE_SCHEM, MCT_TABLE_NAME,
    MCT_COLUMN_NAME, Null(MCT_TABLE_GUID), Null(MCT_COLUMN_PROPID), MCT_PRIVILEGE,   MCT_IS_GRANTABLE};
// Ends with the foreign key name before the primary key name. kForeignKeysOleDb has these two the
// other way round, so the order must not be copied from one list to the other.
constexpr ListedColumn kForeignKeys[] = {
    MCT_PKTABLE_CAT,   MCT_PKTABLE_SCHEM, MCT_PKTABLE_NAME,  MCT_PKCOLUMN_NAME, MCT_FKTABLE_CAT,
    MCT_FKTABLE_SCHEM, MCT_FKTABLE_NAME,  MCT_FKCOLUMN_NAME, MCT_KEY_SEQ,       MCT_UPDATE_RULE,
    MCT_DELETE_RULE,   MCT_FK_NAME,       MCT_PK_NAME,       MCT_DEFERRABILITY};
// Adds a GUID and a property ID for each side of the key, all four always null, directly after the
// column name of that side.
constexpr ListedColumn kForeignKeysOleDb[] = {MCT_PKTABLE_CAT,
                                              MCT_PKTABLE_SCHEM,
                                              MCT_PKTABLE_NAME,
                                              MCT_PKCOLUMN_NAME,
                                              Null(MCT_PK_COLUMN_GUID),
                                              Null(MCT_PK_COLUMN_PROPID),
                                              MCT_FKTABLE_CAT,
                                              MCT_FKTABLE_SCHEM,
                                              MCT_FKTABLE_NAME,
                                              MCT_FKCOLUMN_NAME,
                                              Null(MCT_FK_COLUMN_GUID),
                                              Null(MCT_FK_COLUMN_PROPID),
                                              MCT_KEY_SEQ,
                                              MCT_UPDATE_RULE,
                                              MCT_DELETE_RULE,
                                              MCT_PK_NAME,
                                              MCT_FK_NAME,
                                              MCT_DEFERRABILITY};
// Uses the MCT_PK tags rather than MCT_TABLE_CAT and its neighbours, so the source is asked for
// its values under the same tags as in ForeignKeys. The client still sees plain names such as
// TABLE_NAME, which come from kRows.
constexpr ListedColumn kPrimaryKeys[] = {MCT_PKTABLE_CAT,   MCT_PKTABLE_SCHEM, MCT_PKTABLE_NAME,
                                         MCT_PKCOLUMN_NAME, MCT_KEY_SEQ,       MCT_PK_NAME};
constexpr ListedColumn kPrimaryKeysOleDb[] = {
    MCT_PKTABLE_CAT,      MCT_PKTABLE_SCHEM,       MCT_PKTABLE_NAME, MCT_PKCOLUMN_NAME,
    Null(MCT_TABLE_GUID), Null(MCT_COLUMN_PROPID), MCT_KEY_SEQ,      MCT_PK_NAME};
// Serves OLE DB clients as well. None of these tags has an OLE DB name, so such a client gets the
// ODBC 3 or ODBC 2 names, depending on its isOdbc3 flag.
constexpr ListedColumn kSpecialColumns[] = {MCT_SCOPE,          MCT_COLUMN_NAME,  MCT_DATA_TYPE,
                                            MCT_TYPE_NAME,      MCT_COLUMN_SIZE,  MCT_BUFFER_LENGTH,
                                            MCT_DECIMAL_DIGITS, MCT_PSEUDO_COLUMN};
// Here MCT_ORDINAL_POSITION is the position of a column within its index. An ODBC 2 client sees it
// as SEQ_IN_INDEX, and MCT_ASC_OR_DESC as COLLATION.
constexpr ListedColumn kStatistics[] = {
    MCT_TABLE_CAT,   MCT_TABLE_SCHEM, MCT_TABLE_NAME,       MCT_NON_UNIQUE,  MCT_INDEX_QUALIFIER,
    MCT_INDEX_NAME,  MCT_TYPE,        MCT_ORDINAL_POSITION, MCT_COLUMN_NAME, MCT_ASC_OR_DESC,
    MCT_CARDINALITY, MCT_PAGES,       MCT_FILTER_CONDITION};
constexpr ListedColumn kProcedures[] = {MCT_TABLE_CAT,        MCT_TABLE_SCHEM,       MCT_PROCEDURE_NAME,
                                        MCT_NUM_INPUT_PARAMS, MCT_NUM_OUTPUT_PARAMS, MCT_NUM_RESULT_SETS,
                                        MCT_REMARKS,          MCT_PROCEDURE_TYPE};
// Omits the three counts of parameters and result sets that kProcedures has, and puts the
// procedure type before the remarks.
constexpr ListedColumn kProceduresOleDb[] = {MCT_TABLE_CAT,
                                             MCT_TABLE_SCHEM,
                                             MCT_PROCEDURE_NAME,
                                             MCT_PROCEDURE_TYPE,
                                             Null(MCT_PROCEDURE_DEFINITION),
                                             MCT_REMARKS,
                                             Null(MCT_DATE_CREATED),
                                             Null(MCT_DATE_MODIFIED)};
// The 19 columns that ODBC defines for SQLProcedureColumns come first, followed by two additions,
// MCT_IS_RESULT_SET_COLUMN and MCT_USER_DATA_TYPE. Further additions belong at the end for the
// same reason as in kColumns.
constexpr ListedColumn kProcedureColumns[] = {
    MCT_TABLE_CAT,         MCT_TABLE_SCHEM,      MCT_PROCEDURE_NAME, MCT_COLUMN_NAME,
    MCT_COLUMN_TYPE,       MCT_DATA_TYPE,        MCT_TYPE_NAME,      MCT_COLUMN_SIZE,
    MCT_BUFFER_LENGTH,     MCT_DECIMAL_DIGITS,   MCT_NUM_PREC_RADIX, MCT_NULLABLE,
    MCT_REMARKS,           MCT_COLUMN_DEF,       MCT_SQL_DATA_TYPE,  MCT_SQL_DATETIME_SUB,
    MCT_CHAR_OCTET_LENGTH, MCT_ORDINAL_POSITION, MCT_IS_NULLABLE,    MCT_IS_RESULT_SET_COLUMN,
    MCT_USER_DATA_TYPE};
// MCT_IS_NULLABLE_BIT is also named IS_NULLABLE but has the type SQL_BIT instead of text. A source
// must supply its value under this separate tag.
constexpr ListedColumn kProcedureColumnsOleDb[] = {
    MCT_TABLE_CAT,           MCT_TABLE_SCHEM,
    MCT_PROCEDURE_NAME,      MCT_COLUMN_NAME,
    Null(MCT_TABLE_GUID),    Null(MCT_COLUMN_PROPID),
    Null(MCT_ROWSET_NUMBER), MCT_ORDINAL_POSITION,
    MCT_IS_NULLABLE_BIT,     MCT_DATA_TYPE,
    Null(MCT_TYPE_GUID),     Null(MCT_CHARACTER_MAXIMUM_LENGTH),
    MCT_CHAR_OCTET_LENGTH,   Null(MCT_NUMERIC_PRECISION),
    Null(MCT_NUMERIC_SCALE), MCT_REMARKS,
    MCT_UNSIGNED_ATTRIBUTE};
// MCT_USER_DATA_TYPE follows the 19 columns that ODBC defines for SQLGetTypeInfo.
constexpr ListedColumn kTypeInfo[] = {
    MCT_TYPE_NAME,        MCT_DATA_TYPE,          MCT_COLUMN_SIZE,        MCT_LITERAL_PREFIX,
    MCT_LITERAL_SUFFIX,   MCT_CREATE_PARAMS,      MCT_NULLABLE,           MCT_CASE_SENSITIVE,
    MCT_SEARCHABLE,       MCT_UNSIGNED_ATTRIBUTE, MCT_FIXED_PREC_SCALE,   MCT_AUTO_UNIQUE_VALUE,
    MCT_LOCAL_TYPE_NAME,  MCT_MINIMUM_SCALE,      MCT_MAXIMUM_SCALE,      MCT_SQL_DATA_TYPE,
    MCT_SQL_DATETIME_SUB, MCT_NUM_PREC_RADIX,     MCT_INTERVAL_PRECISION, MCT_USER_DATA_TYPE};
// The first 15 columns match kTypeInfo. After them the lists part: MCT_IS_LONG, MCT_BEST_MATCH and
// MCT_IS_FIXEDLENGTH are read from the source only for OLE DB clients.
constexpr ListedColumn kTypeInfoOleDb[] = {
    MCT_TYPE_NAME,       MCT_DATA_TYPE,          MCT_COLUMN_SIZE,      MCT_LITERAL_PREFIX,
    MCT_LITERAL_SUFFIX,  MCT_CREATE_PARAMS,      MCT_NULLABLE,         MCT_CASE_SENSITIVE,
    MCT_SEARCHABLE,      MCT_UNSIGNED_ATTRIBUTE, MCT_FIXED_PREC_SCALE, MCT_AUTO_UNIQUE_VALUE,
    MCT_LOCAL_TYPE_NAME, MCT_MINIMUM_SCALE,      MCT_MAXIMUM_SCALE,    Null(MCT_TABLE_GUID),
    Null(MCT_TYPELIB),   Null(MCT_VERSION),      MCT_IS_LONG,          MCT_BEST_MATCH,
    MCT_IS_FIXEDLENGTH};
// Reads both the catalog and the schema from the source, while kCatalogs and kSchemas each read
// only one of them.
constexpr ListedColumn kSchemata[] = {MCT_TABLE_CAT, MCT_TABLE_SCHEM, Null(MCT_TABLE_NAME),
                                      Null(MCT_TABLE_TYPE), Null(MCT_REMARKS)};
constexpr ListedColumn kSchemataOleDb[] = {MCT_TABLE_CAT,
                                           MCT_TABLE_SCHEM,
                                           Null(MCT_SCHEMA_OWNER),
                                           Null(MCT_DEFAULT_CHARACTER_SET_CATALOG),
                                           Null(MCT_DEFAULT_CHARACTER_SET_SCHEMA),
                                           Null(MCT_DEFAULT_CHARACTER_SET_NAME)};
// This list and the two after it have no OLE DB counterpart, and CreateMetadataColumns gives their
// columns ODBC 3 names for every client.
constexpr ListedColumn kSpecificProcedures[] = {MCT_TABLE_CAT, MCT_TABLE_SCHEM,    MCT_PROCEDURE_NAME,
                                                MCT_REMARKS,   MCT_PROCEDURE_TYPE, MCT_SPECIFIC_NAME};
// Close to kProcedureColumns, but without the default value, the two SQL type columns and
// MCT_IS_RESULT_SET_COLUMN, and with MCT_SPECIFIC_NAME added before the last column.
constexpr ListedColumn kSpecificProcedureColumns[] = {
    MCT_TABLE_CAT,      MCT_TABLE_SCHEM,   MCT_PROCEDURE_NAME, MCT_COLUMN_NAME,       MCT_COLUMN_TYPE,
    MCT_DATA_TYPE,      MCT_TYPE_NAME,     MCT_COLUMN_SIZE,    MCT_BUFFER_LENGTH,     MCT_DECIMAL_DIGITS,
    MCT_NUM_PREC_RADIX, MCT_NULLABLE,      MCT_REMARKS,        MCT_CHAR_OCTET_LENGTH, MCT_ORDINAL_POSITION,
    MCT_IS_NULLABLE,    MCT_SPECIFIC_NAME, MCT_USER_DATA_TYPE};
constexpr ListedColumn kColumnUsage[] = {MCT_TABLE_CAT,      MCT_TABLE_SCHEM,       MCT_TABLE_NAME,
                                         MCT_COLUMN_NAME,    MCT_DATA_TYPE,         MCT_COLUMN_SIZE,
                                         MCT_DECIMAL_DIGITS, MCT_NUM_PREC_RADIX,    MCT_COLUMN_USAGE,
                                         MCT_REMARKS,        MCT_CHAR_OCTET_LENGTH, MCT_IS_NULLABLE};

// The two layouts of one catalog function. The spans refer to the constant arrays above, which
// exist for the whole run of the program, so a span can be copied freely.
struct ColumnLists {
  std::span<const ListedColumn> odbc;
  std::span<const ListedColumn> oleDb;  // empty if OLE DB uses the ODBC columns
};
// Indexed by CatalogFunction.
constexpr ColumnLists kLists[] = {
    {kTables, kTablesOleDb},
    {kCatalogs, kCatalogsOleDb},
    {kSchemas, kSchemasOleDb},
    {kTableTypes, {}},
    {kTablePrivileges, kTablePrivilegesOleDb},
    {kColumns, kColumnsOleDb},
    {kColumnPrivileges, kColumnPrivilegesOleDb},
    {kForeignKeys, kForeignKeysOleDb},
    {kPrimaryKeys, kPrimaryKeysOleDb},
    {kSpecialColumns, {}},
    {kStatistics, {}},
    {kProcedures, kProceduresOleDb},
    {kProcedureColumns, kProcedureColumnsOleDb},
    {kTypeInfo, kTypeInfoOleDb},
    {kSchemata, kSchemataOleDb},
    {kSpecificProcedures, {}},
    {kSpecificProcedureColumns, {}},
    {kColumnUsage, {}},
};
// Checks only the number of entries. Two entries in the wrong order would still compile and give
// each function the columns of the other, so a new function needs its entry at the index of its
// enumerator.
static_assert(std::size(kLists) == kCatalogFunctionCount);

// Chooses the heading in two steps: first the set of names, from the alias of this function or
// else from the row, then the name for the client within that set. The result points to a string
// literal and is never null, provided that every set has an ODBC 3 name.
const char16_t* GetName(const ColumnRow& row, CatalogFunction function, CatalogClient client) {
  const ColumnAlias* alias = std::ranges::find_if(
      kAliases, [&](const ColumnAlias& entry) { return entry.function == function && entry.tag == row.tag; });
  const ColumnNames& names = alias == std::end(kAliases) ? row.names : alias->names;
  // An OLE DB client without a name of its own continues with the ODBC rule below. MCT_TABLE_SCHEM
  // in Schemata ends here with SCHEMA_NAME, while MCT_COLUMN_PROPID in Tables goes on and becomes
  // TABLE_PROPID.
  if (client.isOleDb && names.oleDb) return names.oleDb;
  // For an ODBC 2 client, MCT_DECIMAL_DIGITS gives SCALE, but MCT_DATA_TYPE has no ODBC 2 name and
  // gives DATA_TYPE.
  return client.isOdbc3 || !names.odbc2 ? names.odbc3 : names.odbc2;
}

// Resolves a length at the time of the call, so two connections with different name limits can get
// different lengths for the same column.
std::uint16_t GetLength(ColumnLength length, const IConnection& connection) {
  static constexpr std::uint16_t kLengthWithoutLimit = 1024;
  if (length.limit.id == 0) return length.length;
  const std::uint16_t limit = connection.Get(length.limit);
  // A connection reports 0 when it sets no limit or does not know it. Passing that on would
  // describe a name column of length 0, so 1024 is used instead. A limit of 128 is returned
  // unchanged.
  return limit ? limit : kLengthWithoutLimit;
}

// Combines the row of a tag with everything that depends on the function, the client, the
// connection and the source. The client must already be adjusted by CreateMetadataColumns, because
// the name is chosen from its flags.
DSIColumn CreateColumn(MetadataColumnTag tag, CatalogFunction function, CatalogClient client,
                       const IConnection& connection, DSIMetadataSource& source) {
  // The tag must have a row, since the result of the search is used without a comparison. A tag
  // such as MCT_IDENTIFIER_TYPE (67) would yield the next row, MCT_IS_RESULT_SET_COLUMN (71), and
  // a custom tag above 111 would yield the end of the table.
  const ColumnRow& row = *std::ranges::lower_bound(kRows, tag, {}, &ColumnRow::tag);
  DSIColumnMetadata metadata;
  metadata.name = metadata.label = GetName(row, function, client);
  metadata.columnLength = GetLength(row.length, connection);
  // Tables reports its table name as nullable although the row says kNoNulls. In every other
  // function the row decides.
  metadata.nullable = tag == MCT_TABLE_NAME && function == Tables ? kNullable : row.nullable;
  // Tells the client that the column cannot be used in a WHERE clause, as it belongs to a catalog
  // result and not to a table.
  metadata.searchable = SQL_PRED_NONE;
  metadata.isUnnamed = false;
  auto type = connection.GetTypeFactoryProvider().GetSqlTypeMetadataFactory().CreateNewSqlTypeMetadata(
      row.type.code, row.type.isUnsigned);
  // Other types keep the length that the factory gave them. MCT_CHARACTER_MAXIMUM_LENGTH, for
  // example, has 128 in its row but is an integer, so the 128 reaches only the metadata.
  if (type->IsCharacterOrBinaryType()) type->SetLengthOrIntervalPrecision(metadata.columnLength);
  // Comes last so that the source sees the finished defaults and has the final word on both
  // objects. Nothing is recomputed afterwards: a source that changes the column length in the
  // metadata must also change the length of the type if the two are to agree.
  source.OverrideColumn(tag, type, metadata);
  return {std::move(type), std::move(metadata)};
}

}  // namespace

// Takes the client by value because its flags are adjusted below, which leaves the caller's copy
// as it was. The source is called once for each listed column, including those that are always
// null.
std::vector<MetadataColumn> CreateMetadataColumns(CatalogFunction function, CatalogClient client,
                                                  const IConnection& connection, DSIMetadataSource& source) {
  const auto index = static_cast<std::size_t>(function);
  // Must precede the access to kLists, which has no bounds check of its own. A value cast from an
  // invalid number ends in this exception.
  if (index >= std::size(kLists))
    KOVRA_THROW(DSIException(u"InvalidMetadataTableID", {std::to_string(index)}));
  const ColumnLists& lists = kLists[index];
  // Must be known before the names are chosen, because an OLE DB client is treated differently
  // depending on whether the function has a list for it. It is true for Columns, for example, and
  // false for Statistics.
  const bool takesOleDbList = client.isOleDb && !lists.oleDb.empty();
  // SpecificProcedures and all later functions use the ODBC 3 names for every client.
  if (takesOleDbList || function >= SpecificProcedures) client.isOdbc3 = true;
  // Without this, GetName would still prefer OLE DB names, and MCT_TABLE_CAT in SpecificProcedures
  // would be TABLE_CATALOG instead of TABLE_CAT.
  if (function >= SpecificProcedures) client.isOleDb = false;

  const std::span<const ListedColumn> list = takesOleDbList ? lists.oleDb : lists.odbc;
  std::vector<MetadataColumn> columns;
  // The spare room only avoids a reallocation when a caller appends up to two columns. More than
  // two still work.
  columns.reserve(list.size() + 2);  // leaves room for custom columns
  // Keeps the order of the list, so the index of an element is the position of its column in the
  // result. The null mark is stored beside the column, which lets a reader of the result skip the
  // source for it.
  for (const auto& [tag, isAlwaysNull] : list)
    columns.push_back({tag, isAlwaysNull, CreateColumn(tag, function, client, connection, source)});
  return columns;
}

}  // namespace Kovra::DSI
