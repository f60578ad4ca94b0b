#include <algorithm>
#include <map>

#include "MetadataFixture.h"

namespace Kovra::DSI {
namespace {

using Support::AttributeData;
using Support::Variant;

// Values by column; the others are NULL.
using Values = std::map<MetadataColumnTag, std::string>;

class ValuesSource : public DSIMetadataSource {
 public:
  explicit ValuesSource(std::vector<Values> rows) : m_rows(std::move(rows)) {}

  bool Move() override { return m_next < m_rows.size() && ++m_next; }
  void CloseCursor() override { m_next = 0; }
  void GetMetadata(MetadataColumnTag tag, Support::SqlData& cell) override {
    const Values& values = m_rows[m_next - 1];
    const auto found = values.find(tag);
    if (found == values.end()) return cell.SetNull(true);
    if (cell.GetMetadata().IsCharacterData()) return SetCell(cell, found->second);
    SetCell(cell, std::stoi(found->second));
  }

 private:
  const std::vector<Values> m_rows;
  std::size_t m_next = 0;
};

class OleDb : public MetadataFixture {
 protected:
  OleDb() { m_environment.Set(DSI_ENV_CLIENT_KIND, 3); }

  void SetRows(std::vector<Values> rows) {
    TestDataEngine::s_makeSource = [rows = std::move(rows)](const MetadataRequest&) {
      return std::make_unique<ValuesSource>(rows);
    };
  }
};

const Variant kNull = Support::kovra_wstring();
using enum CatalogFunction;

TEST_F(OleDb, CatalogResultsHaveItsValues) {
  const std::vector<Variant> none(6, kNull);
  const struct {
    CatalogFunction function;
    Values values;
    std::vector<std::uint16_t> columns;  // to look at
    std::string expected;                // name, type, nullable and value
  } cases[] = {
      {TablePrivileges, {{MCT_IS_GRANTABLE, "YES"}}, {6}, "IS_GRANTABLE -7 0: 1\n"},
      {ColumnPrivileges, {{MCT_IS_GRANTABLE, "yes"}}, {9}, "IS_GRANTABLE -7 0: 0\n"},
      {Columns,
       {{MCT_DATA_TYPE, "4"},
        {MCT_UNSIGNED_ATTRIBUTE, "1"},
        {MCT_IS_NULLABLE, "YES"},
        {MCT_ORDINAL_POSITION, "3"},
        {MCT_CHAR_OCTET_LENGTH, "70000"}},
       {6, 10, 11, 14, 15},
       "ORDINAL_POSITION 4 1: 3\nIS_NULLABLE -7 0: 1\nDATA_TYPE 5 0: 19\n"
       "CHARACTER_OCTET_LENGTH 4 1: 70000\nNUMERIC_PRECISION 5 1: NULL\n"},
      {Columns,
       {{MCT_DATA_TYPE, "4"}, {MCT_IS_NULLABLE, "NO"}},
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
       {{MCT_DATA_TYPE, "-5"}, {MCT_IS_NULLABLE_BIT, "1"}, {MCT_ORDINAL_POSITION, "1"}},
       {7, 8, 9, 12},
       "ORDINAL_POSITION 4 1: 1\nIS_NULLABLE -7 0: 1\nDATA_TYPE 5 0: 20\nCHARACTER_OCTET_LENGTH 4 0: NULL\n"},
      // Has no values of its own.
      {Statistics, {{MCT_TYPE, "3"}}, {6}, "TYPE 5 0: 3\n"},
  };
  for (const auto& one : cases) {
    SetRows({one.values});
    std::string text;
    std::vector<Variant> arguments = none;
    if (one.function == Statistics) arguments[3] = arguments[4] = std::uint16_t{0};
    Run({one.function, arguments, true}, [&](IResult& result) {
      for (const std::uint16_t i : one.columns) {
        const DSIColumn& column = result.GetSelectColumns()->GetColumn(i);
        text += column.GetColumnMetadata().name.GetAsUtf8() + " " +
                std::to_string(column.GetMetadata().GetConciseType()) + " " +
                std::to_string(column.GetColumnMetadata().nullable) + ": " + Read(result, i) + "\n";
      }
    });
    EXPECT_EQ(text, one.expected);
  }
}

TEST_F(OleDb, OnlyCallsWithIdentifiersGetThem) {
  SetRows({{{MCT_DATA_TYPE, "4"}}});
  std::string type;
  Run({Columns, std::vector<Variant>(4, kNull), false}, [&](IResult& result) { type = Read(result, 11); });
  EXPECT_EQ(type, "4");
}

TEST_F(OleDb, EachDataTypeHasOneBestMatch) {
  // Names by ODBC's codes
  std::map<std::string, std::string> types = {
      {"12", "VARCHAR"},       {"1", "CHAR"}, {"-1", "LONGVARCHAR"}, {"-3", "VARBINARY"},
      {"-4", "LONGVARBINARY"}, {"7", "REAL"}, {"101", "YEARS"}};
  std::vector<std::string> order = {"-1", "1", "12", "101", "-4", "-3", "7"};
  const auto list = [&](const Variant& dataType, const Variant& isBestMatch) {
    std::vector<std::string> names;
    Run({TypeInfo, {dataType, isBestMatch}, true}, [&](IResult& result) {
      names.push_back(Read(result, 1) + " " + Read(result, 0) + " " + Read(result, 19));
      EXPECT_TRUE(result.GetRowCount());
    });
    std::ranges::sort(names);
    return names;
  };
  std::ranges::sort(order);
  do {
    std::vector<Values> rows;
    for (const std::string& code : order)
      rows.push_back({{MCT_TYPE_NAME, types[code]}, {MCT_DATA_TYPE, code}});
    SetRows(rows);
    ASSERT_EQ(list(kNull, kNull),
              (std::vector<std::string>{"128 LONGVARBINARY 0", "128 VARBINARY 1", "129 CHAR 0",
                                        "129 LONGVARCHAR 0", "129 VARCHAR 1", "3 YEARS 0", "4 REAL 1"}));
  } while (std::ranges::next_permutation(order).found);

  using Names = std::vector<std::string>;
  const std::uint16_t text = 129;
  EXPECT_EQ(list(text, kNull), (Names{"129 CHAR 0", "129 LONGVARCHAR 0", "129 VARCHAR 1"}));
  EXPECT_EQ(list(text, true), Names{"129 VARCHAR 1"});
  EXPECT_EQ(list(text, false), (Names{"129 CHAR 0", "129 LONGVARCHAR 0"}));
  EXPECT_EQ(list(kNull, true), (Names{"128 VARBINARY 1", "129 VARCHAR 1", "4 REAL 1"}));
}

TEST_F(OleDb, DataTypesAreDescribedAsItCounts) {
  SetRows({{{MCT_DATA_TYPE, "4"},
            {MCT_UNSIGNED_ATTRIBUTE, "1"},
            {MCT_NULLABLE, "2"},
            {MCT_CASE_SENSITIVE, "1"},
            {MCT_SEARCHABLE, "3"},
            {MCT_FIXED_PREC_SCALE, "0"}}});
  std::string cells;
  Run({TypeInfo, {kNull, kNull}, true}, [&](IResult& result) {
    for (const std::uint16_t column : {1, 6, 7, 8, 9, 10, 11, 19}) cells += Read(result, column) + " ";
  });
  EXPECT_EQ(cells, "19 NULL 1 4 1 0 NULL 1 ");
}

}  // namespace
}  // namespace Kovra::DSI
