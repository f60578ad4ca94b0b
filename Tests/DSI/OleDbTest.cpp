/*
 * Feeds made-up catalog rows through the metadata path for an OLE DB client and checks the
 * numbers, types and values of the resulting columns. SetRows replaces the static source factory
 * of TestDataEngine, Run then carries out a catalog function, and its callback reads the cells of
 * a row as text. The source holds ODBC codes as strings, so a difference between them and the
 * expected text comes from the conversion under test. SetRows must come before Run.
 */
#include <sqlext.h>

#include <algorithm>
#include <map>

#include "MetadataFixture.h"

namespace Kovra::DSI {
namespace {

using Support::AttributeData;
using Support::Variant;

// The values of one row, by column. Columns without an entry are NULL.
using Values = std::map<MetadataColumnTag, std::string>;

class ValuesSource : public DSIMetadataSource {
 public:
  explicit ValuesSource(std::vector<Values> rows) : m_rows(std::move(rows)) {}

  // m_next is the one-based number of the current row, and 0 means before the first. With two rows
  // it goes 1, 2, and the third call returns false and leaves it at 2, because && skips the
  // increment.
  bool Move() override { return m_next < m_rows.size() && ++m_next; }
  void CloseCursor() override { m_next = 0; }
  void GetMetadata(MetadataColumnTag tag, Support::SqlData& cell) override {
    // Needs a successful Move first: with m_next at 0 the index would wrap around.
    const Values& values = m_rows[m_next - 1];
    const auto found = values.find(tag);
    if (found == values.end()) return cell.SetNull(true);
    // The type of the target cell decides the form: a character cell gets the text as it is, any
    // other a number. There std::stoi throws if the text doesn't start with a number.
    if (cell.GetMetadata().IsCharacterData()) return SetCell(cell, found->second);
    SetCell(cell, std::stoi(found->second));
  }

 private:
  const std::vector<Values> m_rows;
  std::size_t m_next = 0;
};

class OleDb : public MetadataFixture {
 protected:
  OleDb() { m_environment.Set(DSI_ENV_CLIENT_KIND, CatalogClient::kOleDb); }

  void SetRows(std::vector<Values> rows) {
    // The lambda owns the rows and gives each source its own copy, so the factory can be called
    // repeatedly and each source starts before its first row.
    TestDataEngine::s_makeSource = [rows = std::move(rows)](const MetadataRequest&) {
      return std::make_unique<ValuesSource>(rows);
    };
  }
};

// Stands for an argument that the caller leaves out, so it restricts nothing.
const Variant kNull = Support::kovra_wstring();
using enum CatalogFunction;

TEST_F(OleDb, ConvertsCatalogValues) {
  const std::vector<Variant> none(6, kNull);
  // SQL_INTEGER becomes 19 with the unsigned attribute "1", but 3 without it. Only the exact text
  // "YES" counts as grantable, as "yes" gives 0. Rule "3" becomes NO ACTION and "4" SET DEFAULT,
  // while "1" and "-1" give NULL.
  const struct {
    CatalogFunction function;
    Values values;
    std::vector<std::uint16_t> columns;  // the indexes of the columns to check
    std::string expected;                // name, type, nullable and value
  } cases[] = {
      {TablePrivileges, {{MCT_IS_GRANTABLE, "YES"}}, {6}, "IS_GRANTABLE -7 0: 1\n"},
      {ColumnPrivileges, {{MCT_IS_GRANTABLE, "yes"}}, {9}, "IS_GRANTABLE -7 0: 0\n"},
      {Columns,
       {{MCT_DATA_TYPE, std::to_string(SQL_INTEGER)},
        {MCT_UNSIGNED_ATTRIBUTE, "1"},
        {MCT_IS_NULLABLE, "YES"},
        {MCT_ORDINAL_POSITION, "3"},
        {MCT_CHAR_OCTET_LENGTH, "70000"}},
       {6, 10, 11, 14, 15},
       "ORDINAL_POSITION 4 1: 3\nIS_NULLABLE -7 0: 1\nDATA_TYPE 5 0: 19\n"
       "CHARACTER_OCTET_LENGTH 4 1: 70000\nNUMERIC_PRECISION 5 1: NULL\n"},
      {Columns,
       {{MCT_DATA_TYPE, std::to_string(SQL_INTEGER)}, {MCT_IS_NULLABLE, "NO"}},
       {10, 11},
       "IS_NULLABLE -7 0: 0\nDATA_TYPE 5 0: 3\n"},
      {ForeignKeys,
       {{MCT_KEY_SEQ, "2"}, {MCT_UPDATE_RULE, "3"}, {MCT_DELETE_RULE, "1"}},
       {12, 13, 14},
       "ORDINAL 4 0: 2\nUPDATE_RULE -9 1: NO ACTION\nDELETE_RULE -9 1: NULL\n"},
      {ForeignKeys,
       {{MCT_UPDATE_RULE, "4"}, {MCT_DELETE_RULE, "-1"}},
       {13, 14},
       "UPDATE_RULE -9 1: SET DEFAULT\nDELETE_RULE -9 1: NULL\n"},
      {PrimaryKeys, {{MCT_KEY_SEQ, "7"}}, {6}, "ORDINAL 4 0: 7\n"},
      {Procedures, {{MCT_PROCEDURE_TYPE, "2"}}, {3}, "PROCEDURE_TYPE 5 1: 3\n"},
      {ProcedureColumns,
       {{MCT_DATA_TYPE, std::to_string(SQL_BIGINT)}, {MCT_IS_NULLABLE_BIT, "1"}, {MCT_ORDINAL_POSITION, "1"}},
       {7, 8, 9, 12},
       "ORDINAL_POSITION 4 1: 1\nIS_NULLABLE -7 0: 1\nDATA_TYPE 5 0: 20\nCHARACTER_OCTET_LENGTH 4 0: NULL\n"},
      // The result of SQLStatistics needs no conversion.
      {Statistics, {{MCT_TYPE, "3"}}, {6}, "TYPE 5 0: 3\n"},
  };
  for (const auto& row : cases) {
    SetRows({row.values});
    std::string text;
    std::vector<Variant> arguments = none;
    // SQLStatistics takes numbers in these two positions, so the shared list of null strings is
    // copied and changed for this case.
    if (row.function == Statistics) arguments[3] = arguments[4] = std::uint16_t{0};
    Run({row.function, arguments, true}, [&](IResult& result) {
      for (const std::uint16_t i : row.columns) {
        const DSIColumn& column = result.GetSelectColumns()->GetColumn(i);
        // Name, type and nullability come from the column's description, only the last part from
        // the row. A wrong declaration therefore fails the case even if the value is right.
        text += column.GetColumnMetadata().name.GetAsUtf8() + " " +
                std::to_string(column.GetMetadata().GetConciseType()) + " " +
                std::to_string(column.GetColumnMetadata().nullable) + ": " + Read(result, i) + "\n";
      }
    });
    EXPECT_EQ(text, row.expected);
  }
}

// The false in the request turns the conversion off: column 11 keeps the ODBC code, where the same
// row gives 3 in the test above.
TEST_F(OleDb, ConvertsValuesOnlyIfArgumentsAreIdentifiers) {
  SetRows({{{MCT_DATA_TYPE, std::to_string(SQL_INTEGER)}}});
  std::string type;
  Run({Columns, std::vector<Variant>(4, kNull), false}, [&](IResult& result) { type = Read(result, 11); });
  EXPECT_EQ(type, std::to_string(SQL_INTEGER));
}

TEST_F(OleDb, EachDataTypeHasOneBestMatch) {
  // Maps ODBC type codes to type names.
  std::map<int, std::string> types = {{SQL_VARCHAR, "VARCHAR"},
                                      {SQL_CHAR, "CHAR"},
                                      {SQL_LONGVARCHAR, "LONGVARCHAR"},
                                      {SQL_VARBINARY, "VARBINARY"},
                                      {SQL_LONGVARBINARY, "LONGVARBINARY"},
                                      {SQL_REAL, "REAL"},
                                      {SQL_INTERVAL_YEAR, "YEARS"}};
  // A map iterates in ascending key order, and next_permutation has to start from there to visit
  // all 7! = 5040 orders.
  std::vector<int> order;
  for (const auto& [code, name] : types) order.push_back(code);
  const auto list = [&](const Variant& dataType, const Variant& isBestMatch) {
    std::vector<std::string> names;
    Run({TypeInfo, {dataType, isBestMatch}, true}, [&](IResult& result) {
      names.push_back(Read(result, 1) + " " + Read(result, 0) + " " + Read(result, 19));
      EXPECT_TRUE(result.GetRowCount());
    });
    // Makes the comparison independent of the order of the result rows. The strings sort as text,
    // so "129 CHAR 0" comes before "3 YEARS 0".
    std::ranges::sort(names);
    return names;
  };
  // The best match must not depend on the order in which the data source lists the types.
  do {
    std::vector<Values> rows;
    for (const int code : order)
      rows.push_back({{MCT_TYPE_NAME, types[code]}, {MCT_DATA_TYPE, std::to_string(code)}});
    SetRows(rows);
    // ASSERT stops at the first bad order instead of reporting thousands. YEARS shows that a type
    // may have no best match at all: it is the only one with 3 and still gets 0.
    ASSERT_EQ(list(kNull, kNull),
              (std::vector<std::string>{"128 LONGVARBINARY 0", "128 VARBINARY 1", "129 CHAR 0",
                                        "129 LONGVARCHAR 0", "129 VARCHAR 1", "3 YEARS 0", "4 REAL 1"}));
  } while (std::ranges::next_permutation(order).found);

  using Names = std::vector<std::string>;
  const std::uint16_t kOleDbString = 129;  // DBTYPE_STR
  // The factory still holds the rows of the last permutation. Both arguments act as filters and
  // combine: 129 leaves three types, and adding true leaves only VARCHAR.
  EXPECT_EQ(list(kOleDbString, kNull), (Names{"129 CHAR 0", "129 LONGVARCHAR 0", "129 VARCHAR 1"}));
  EXPECT_EQ(list(kOleDbString, true), Names{"129 VARCHAR 1"});
  EXPECT_EQ(list(kOleDbString, false), (Names{"129 CHAR 0", "129 LONGVARCHAR 0"}));
  EXPECT_EQ(list(kNull, true), (Names{"128 VARBINARY 1", "129 VARCHAR 1", "4 REAL 1"}));
}

TEST_F(OleDb, ConvertsTypeInfoValues) {
  SetRows({{{MCT_DATA_TYPE, std::to_string(SQL_INTEGER)},
            {MCT_UNSIGNED_ATTRIBUTE, "1"},
            {MCT_NULLABLE, "2"},
            {MCT_CASE_SENSITIVE, "1"},
            {MCT_SEARCHABLE, "3"},
            {MCT_FIXED_PREC_SCALE, "0"}}});
  std::string cells;
  Run({TypeInfo, {kNull, kNull}, true}, [&](IResult& result) {
    // Nullability "2" reads as NULL in column 6 and searchable "3" as 4 in column 8. Column 19 is
    // 1, since the only type in the list is its own best match.
    for (const std::uint16_t column : {1, 6, 7, 8, 9, 10, 11, 19}) cells += Read(result, column) + " ";
  });
  EXPECT_EQ(cells, "19 NULL 1 4 1 0 NULL 1 ");
}

}  // namespace
}  // namespace Kovra::DSI
