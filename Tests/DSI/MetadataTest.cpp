/*
 * Tests catalog functions from the arguments of the call to the rows of the result, and the hashes
 * that belong to a collation. For the catalog tests a static factory in the data engine supplies a
 * source with chosen rows, or records the restrictions that the source would get. A driver
 * property decides whether the rows are filtered after they leave the source, so several tests run
 * with both settings. The collation tests at the end need no data source and compare the results
 * of comparers and hashers directly.
 */
#include <gtest/gtest.h>
#include <sqlext.h>

#include <algorithm>

#include "DSI/Client/Metadata/DSIMetadataSource.h"
#include "MetadataFixture.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"
#include "Support/TypedDataWrapper/SqlValueTypes.h"

namespace Kovra::DSI {
namespace {

using Support::AttributeData;
using Support::kovra_wstring;
using Support::SqlData;
using Support::Variant;

using Value = std::optional<std::string>;

// A metadata source that has one value for each row and returns it in every column.
class TestSource : public DSIMetadataSource {
 public:
  explicit TestSource(std::vector<Value> values) : m_values(std::move(values)) {}

  // `m_next` is the number of the current row, counted from 1, and 0 means before the first row.
  // At the end it stays where it is, so further calls return false too.
  bool Move() override { return m_next < m_values.size() && ++m_next; }
  void CloseCursor() override { m_next = 0; }
  void GetMetadata(MetadataColumnTag, SqlData& cell) override {
    // Needs a call of Move that returned true; before that there is no current row.
    const Value& value = m_values[m_next - 1];
    // Null fits any type. Other cells get the text as an integer, so they need a value such as
    // "7"; stoi throws for "Sales".
    if (!value || cell.GetMetadata().IsCharacterData()) return SetCell(cell, value);
    SetCell(cell, std::stoi(*value));
  }
  std::optional<std::uint64_t> GetRowCount() const override { return m_values.size(); }

  void AddCustomColumns(std::vector<MetadataColumn>& columns) override {
    // Reuses the description of the first standard column, so the standard columns must already be
    // in the list.
    columns.push_back({MetadataColumnTag(200), false, columns[0].column});
  }
  void OverrideColumn(MetadataColumnTag tag, std::unique_ptr<Support::SqlTypeMetadata>& type,
                      DSIColumnMetadata& metadata) override {
    // Only REMARKS changes. As it becomes an integer column, GetMetadata then converts its value
    // to a number.
    if (tag != MCT_REMARKS) return;
    type = Support::SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(SQL_INTEGER);
    metadata.name = u"NUMBER";
  }

 private:
  const std::vector<Value> m_values;
  std::size_t m_next = 0;
};

class Metadata : public MetadataFixture {
 protected:
  void FilterRows(bool filtersRows) {
    // The setting lasts until the next call, so a test that needs both settings has to switch in
    // each round.
    static_cast<DSIDriver*>(GetCurrentDriver())->Set(DSI_DRIVER_FILTER_CATALOG_RESULTS, filtersRows);
  }

  // Runs the call on a source that has `values`, and returns the values of one result column, separated by
  // "|".
  std::string List(const std::vector<Value>& values, CatalogCall call, std::uint16_t column) {
    // The factory refers to `values`, so it may only run while List does. The next List replaces
    // it, and the destructor of the fixture clears it.
    TestDataEngine::s_makeSource = [&](const MetadataRequest&) {
      return std::make_unique<TestSource>(values);
    };
    // Each row adds its value and a bar: no rows give "|", and a null followed by an empty string
    // gives "|NULL||".
    std::string list = "|";
    Run(std::move(call), [&](IResult& result) { list += Read(result, column) + '|'; });
    return list;
  }
};

TEST_F(Metadata, FiltersKeepTheRightRows) {
  // The names differ in case, in a trailing space, and in characters that patterns or quoted
  // identifiers treat specially, so each kind of argument keeps a different set.
  const std::vector<Value> names = {std::nullopt, "", "Sales", "sales", "Sales ", "a%", "a\"b"};
  const std::vector<Value> numbers = {std::nullopt, "0", "1", "2"};
  const Variant null = kovra_wstring();
  using enum CatalogFunction;
  // Ordinary arguments compare exactly, while patterns ignore trailing spaces in the value. An
  // empty argument keeps null as well as "". As an identifier, "SALES  " loses its spaces and
  // ignores case, but a quoted one is taken literally, with a doubled quote standing for one.
  // Value lists drop their quotes and ignore case, and a lone "%" keeps all rows. For numbers, the
  // scope 1 keeps 1 and 2, so it is a minimum, whereas a type must be equal; null is kept for a
  // scope but not for a type.
  const struct {
    std::vector<Value> values;
    CatalogCall call;
    std::uint16_t column;
    std::string expected;
  } cases[] = {
      // Ordinary arguments: the catalog
      {names, {Columns, {null, null, null, null}}, 0, "|NULL||Sales|sales|Sales |a%|a\"b|"},
      {names, {Columns, {u"Sales", null, null, null}}, 0, "|Sales|"},
      {names, {Columns, {u"a%", null, null, null}}, 0, "|a%|"},
      {names, {Columns, {u"", null, null, null}}, 0, "|NULL||"},
      // Patterns
      {names, {Columns, {null, u"Sal%", null, null}}, 0, "|Sales|Sales |"},
      {names, {Columns, {null, null, u"_ales", null}}, 0, "|Sales|sales|Sales |"},
      {names, {Columns, {null, null, null, u"a\\%"}}, 0, "|a%|"},
      {names, {Columns, {null, null, null, u""}}, 0, "|NULL||"},
      {names, {Tables, {u"a%", null, null, null}}, 0, "|a%|a\"b|"},
      // Identifiers
      {names, {Columns, {u"SALES  ", null, null, null}, true}, 0, "|Sales|sales|"},
      {names, {Columns, {null, u"\"Sales \"", null, null}, true}, 0, "|Sales |"},
      {names, {Tables, {null, null, u"\"a\"\"b\"", null}, true}, 0, "|a\"b|"},
      {names, {Tables, {null, null, u"a%", null}, true}, 0, "|a%|"},
      {{"b", "a\"b\"c", "\"b\"c"}, {Tables, {null, null, u"a\"b\"c", null}, true}, 0, "|a\"b\"c|"},
      {{"b", "a\"b\"c", "\"b\"c"}, {Tables, {null, null, u"\"b\"c", null}, true}, 0, "|\"b\"c|"},
      // Value lists
      {names, {Tables, {null, null, null, u"'SALES', \"a%\","}}, 0, "|Sales|sales|a%|"},
      {names, {Tables, {null, null, null, u"%"}}, 0, "|NULL||Sales|sales|Sales |a%|a\"b|"},
      {names, {Tables, {null, null, null, u" "}}, 0, "|"},
      // Numbers
      {numbers,
       {SpecialColumns,
        {std::uint16_t{SQL_BEST_ROWID}, null, null, null, std::uint16_t{SQL_SCOPE_TRANSACTION},
         std::uint16_t{SQL_NO_NULLS}}},
       0,
       "|NULL|1|2|"},
      {numbers, {TypeInfo, {std::int16_t{SQL_NUMERIC}}}, 1, "|2|"},
      {numbers, {TypeInfo, {std::int16_t{SQL_ALL_TYPES}}}, 1, "|NULL|0|1|2|"},
  };
  for (const auto& row : cases) {
    FilterRows(true);
    EXPECT_EQ(List(row.values, row.call, row.column), row.expected) << &row - cases;
    FilterRows(false);
    // Without the filter all rows must arrive: 7 names give 8 bars.
    EXPECT_EQ(std::ranges::count(List(row.values, row.call, row.column), '|'), row.values.size() + 1);
  }
}

TEST_F(Metadata, PassesRestrictionsToTheDataSource) {
  const Variant null = kovra_wstring();
  using enum CatalogFunction;
  const std::uint16_t one = 1, zero = 0;
  // If the rows are filtered later, arguments that act as patterns and lists of table types aren't
  // passed on: of a%, b, c\_d and TABLE only 1=b is left. The "c%" of ColumnPrivileges stays,
  // because its table is no pattern. Identifiers arrive without their quotes, and a quoted "b "
  // keeps its space, hence the two spaces after "1=b". A null argument gives no pair, except for
  // the catalog of Schemas, which gives "0=". The type SQL_TIMESTAMP, 11, arrives as the ODBC 3
  // code 93.
  const struct {
    CatalogCall call;
    const char *expected, *expectedIfFiltered;  // "tag=value" pairs
  } cases[] = {
      {{Tables, {null, u"sales", null, null}}, "1=sales", "1=sales"},
      {{Tables, {u"a%", u"b", u"c\\_d", u"TABLE"}}, "0=a% 1=b 2=c\\_d 3=TABLE", "1=b"},
      {{Tables, {u"a%", u"\"b \"", u"c  ", u"TABLE"}, true}, "0=a% 1=b  2=c 3=TABLE", "0=a% 1=b  2=c"},
      {{Catalogs, {u"%", u"", u"", null}}, "0=%", ""},
      {{Schemas, {u"now", u"%", u"", null}}, "0=now", "0=now"},
      {{Schemas, {null, u"%", u"", null}}, "0=", "0="},
      {{TableTypes, {u"", u"", u"", u"%"}}, "", ""},
      {{TablePrivileges, {u"a", u"b", u"c"}}, "0=a 1=b 2=c", "0=a 1=b 2=c"},
      {{Columns, {u"", u"b", u"c", u"d%"}}, "0= 1=b 2=c 10=d%", "0= 1=b 2=c"},
      {{ColumnPrivileges, {u"a", u"b", u"c%", u"d"}}, "0=a 1=b 2=c% 10=d", "0=a 1=b 2=c% 10=d"},
      {{ForeignKeys, {u"a", u"b", u"c", u"d", u"e", null}},
       "29=a 30=b 31=c 34=d 35=e",
       "29=a 30=b 31=c 34=d 35=e"},
      {{PrimaryKeys, {u"a", u"b", u"c"}}, "29=a 30=b 31=c", "29=a 30=b 31=c"},
      {{SpecialColumns, {one, null, null, u"c", zero, one}}, "2=c 65=0 67=1 68=1", "2=c 65=0 67=1 68=1"},
      {{Statistics, {null, null, u"c", one, zero}}, "2=c 69=1 70=0", "2=c 69=1 70=0"},
      {{Procedures, {u"a", u"b", u"c"}}, "0=a 1=b 5=c", "0=a 1=b 5=c"},
      {{SpecificProcedureColumns, {u"a", u"b", u"c", u"_"}}, "0=a 1=b 5=c 10=_", "0=a 1=b 5=c"},
      {{TypeInfo, {std::int16_t{SQL_TIMESTAMP}}}, "15=93", "15=93"},
      {{TypeInfo, {std::int16_t{SQL_ALL_TYPES}}}, "", ""},
      {{Schemata, {u"a", null}}, "0=a", "0=a"},
      {{ColumnUsage, {u"a", u"b", u"c", u"d"}}, "0=a 1=b 2=c 10=d", "0=a 1=b 2=c 10=d"},
  };
  for (const bool filtersRows : {false, true}) {
    FilterRows(filtersRows);
    for (const auto& [call, expected, expectedIfFiltered] : cases) {
      std::string restrictions;
      // Only the restrictions matter here, so the factory returns no source, and the call must
      // still execute.
      TestDataEngine::s_makeSource = [&](const MetadataRequest& request) {
        for (const auto& [tag, text] : request.restrictions)
          restrictions += (restrictions.empty() ? "" : " ") + std::to_string(tag) + "=" + text.GetAsUtf8();
        return nullptr;
      };
      const auto engine = m_statement.CreateDataEngine();
      engine->PrepareCatalogFunction(call)->Execute({});
      EXPECT_EQ(restrictions, filtersRows ? expectedIfFiltered : expected);
    }
  }
}

TEST_F(Metadata, Odbc2UsesItsOwnDateCodesAndNoCatalogPatterns) {
  // The version must be set before the engine of the call is created, which happens in List.
  m_environment.Set(DSI_ENV_ODBC_VERSION, SQL_OV_ODBC2);
  const std::vector<Value> types = {"9", "91", "93", "11"};
  // The caller asks for 93, but ODBC 2 knows the timestamp as 11, so that row is kept and the row
  // with 93 is not. The test relies on filtering being on by default.
  EXPECT_EQ(List(types, {CatalogFunction::TypeInfo, {std::int16_t{SQL_TYPE_TIMESTAMP}}}, 1), "|11|");
  const Variant null = kovra_wstring();
  // In ODBC 2 the catalog is an ordinary argument. As a pattern, "a%" would also keep "ab".
  EXPECT_EQ(List({"a%", "ab"}, {CatalogFunction::Tables, {u"a%", null, null, null}}, 0), "|a%|");
}

TEST_F(Metadata, SourcesCanAddAndOverrideColumns) {
  const Variant null = kovra_wstring();
  const CatalogCall call{CatalogFunction::Tables, {null, null, null, null}};
  EXPECT_EQ(List({"7"}, call, 5), "|7|");  // the custom column, which follows the standard ones
  const auto engine = m_statement.CreateDataEngine();
  // With a filter, the source's count could include rows that are dropped later. Without one, its
  // count of 1 can be the count of the result.
  FilterRows(false);
  TestDataEngine::s_makeSource = [](const MetadataRequest&) {
    return std::make_unique<TestSource>(std::vector<Value>{"7"});
  };
  const auto executor = engine->PrepareCatalogFunction(call);
  executor->Execute({});
  const IResult& result = *executor->GetResults().GetCurrentResult();
  EXPECT_EQ(result.GetRowCount(), 1u);
  // The five standard columns of Tables and the custom one; REMARKS is the last standard column,
  // at index 4.
  EXPECT_EQ(result.GetSelectColumns()->GetColumnCount(), 6);
  const DSIColumn& remarks = result.GetSelectColumns()->GetColumn(4);
  EXPECT_EQ(remarks.GetColumnMetadata().name, u"NUMBER");
  EXPECT_EQ(remarks.GetMetadata().GetConciseType(), SQL_INTEGER);
}

// ---- Collation and hashes ----

DSIColumn MakeColumn(std::int16_t type) {
  // The metadata keeps its defaults, so the hasher uses the default collation.
  return {Support::SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(type), DSIColumnMetadata()};
}

TEST(Collation, EqualValuesHaveEqualHashes) {
  const ICollation& collation = GetBinaryCollation();
  // The hasher below gets its collation from a column and the comparer gets it directly, so they
  // can only be compared if both collations are the same.
  EXPECT_TRUE(collation.IsEqual(DSIColumnMetadata().collation));
  const std::vector<std::string> texts = {"",   "  ",  "\t",    "a", "a \t",    " a",
                                          "ab", "abc", "abc  ", "A", "\xC3\xA9"};
  const auto comparer = collation.CreateComparer(Support::EncodingType::Utf8);
  // Hashes can only be compared if they have the same seed, so one hasher serves all texts.
  const auto hasher = MakeColumn(SQL_VARCHAR).CreateValueHasher(7);
  for (const std::string& a : texts) {
    for (const std::string& b : texts) {
      // Checks both directions: equal texts need equal hashes, and these different texts must have
      // different ones. Pairs such as "abc" and "abc  " show whether both sides treat trailing
      // spaces alike.
      EXPECT_EQ(comparer->Compare(a, b) == 0,
                hasher->Hash(a.data(), a.size()) == hasher->Hash(b.data(), b.size()))
          << '<' << a << "> and <" << b << '>';
      EXPECT_EQ(comparer->Compare(a, b) > 0, comparer->Compare(b, a) < 0);
    }
  }
  EXPECT_LT(comparer->Compare("ab", "abc"), 0);
  // Bytes must compare as unsigned: as a signed char, 0xC3 would be negative and come before "A".
  EXPECT_GT(comparer->Compare("\xC3\xA9", "A"), 0);

  // Hashes the bytes of the object itself, so the C++ type of `value` must be the one that belongs
  // to the SQL type.
  const auto hash = [](std::int16_t type, const auto& value, std::uint32_t seed = 0) {
    return MakeColumn(type).CreateValueHasher(seed)->Hash(&value, sizeof value);
  };
  using Support::TDWExactNumericType;
  // The same number with another scale must have the same hash, but the position of the decimal
  // point must still count.
  EXPECT_EQ(hash(SQL_DECIMAL, TDWExactNumericType("1.5")), hash(SQL_DECIMAL, TDWExactNumericType("1.50")));
  EXPECT_NE(hash(SQL_DECIMAL, TDWExactNumericType("1.5")), hash(SQL_DECIMAL, TDWExactNumericType("15")));
  // The fourth field of the time doesn't count for this column, while a change of the third one
  // does.
  EXPECT_EQ(hash(SQL_TYPE_TIME, Support::TDWTime{1, 2, 3, 4}),
            hash(SQL_TYPE_TIME, Support::TDWTime{1, 2, 3, 5}));
  EXPECT_NE(hash(SQL_TYPE_TIME, Support::TDWTime{1, 2, 3, 4}),
            hash(SQL_TYPE_TIME, Support::TDWTime{1, 2, 4, 4}));
  EXPECT_NE(hash(SQL_INTEGER, 1), hash(SQL_INTEGER, 1, 1));
}

}  // namespace
}  // namespace Kovra::DSI
