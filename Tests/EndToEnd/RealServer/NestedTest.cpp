/*
 * Checks how columns with nested values, such as maps, lists and unions, reach an application as
 * JSON text, and which names the columns have. The tests put files into their own folder, run
 * queries directly and prepared, and compare the results with fixed text or with the server's own
 * conversion. Session options hold for the connection on which they are set, so they come before
 * the queries that need them. Further tests cover text that is cut at the column length,
 * conversion that is switched off, and lists that are refused with an error.
 */
#include <cstring>

#include "RealServer.h"

namespace Kovra {
namespace {

TEST_F(RealServer, EachColumnBesideAWildcardArrivesOnce) {
  WriteFile("t.json", R"({"a": 1, "b": {"c": 2}} {"a": 2, "b": {}})");
  const std::string table = GetTable("t.json"), view = GetTable("v");
  // The view computes a column of its own, so a wildcard over it must expand to three columns,
  // although the file has two. In the join below, v.* gives a, b and twice, and t.a is added once
  // as id.
  Query(application, "CREATE VIEW " + view + " AS SELECT *, a * 2 AS twice FROM " + table);
  const struct {
    std::string sql;
    Row names, firstRow;
  } cases[] = {
      {"SELECT *, a * 2 AS twice FROM " + table, {"a", "b", "twice"}, {"1", "{\n  \"c\" : 2\n}", "2"}},
      {"SELECT 'x' AS label, * FROM " + table, {"label", "a", "b"}, {"x", "1", "{\n  \"c\" : 2\n}"}},
      {"SELECT * FROM " + view, {"a", "b", "twice"}, {"1", "{\n  \"c\" : 2\n}", "2"}},
      {"SELECT v.*, t.a AS id FROM " + view + " v JOIN " + table + " t ON v.a = t.a",
       {"a", "b", "twice", "id"},
       {"1", "{\n  \"c\" : 2\n}", "2", "1"}},
      {"SELECT t.*, ROW_NUMBER() OVER (ORDER BY t.a) AS n FROM " + table + " t",
       {"a", "b", "n"},
       {"1", "{\n  \"c\" : 2\n}", "1"}},
  };
  for (const auto& [sql, names, firstRow] : cases) {
    for (const Execution execution : kExecutions) {
      const Table result = Query(application, sql, execution);
      EXPECT_EQ(result.names, names) << execution << ": " << sql;
      ASSERT_EQ(result.rows.size(), 2u) << sql;
      EXPECT_EQ(result.rows[0], firstRow) << execution << ": " << sql;
    }
  }
}

// The server's own text is the reference.
TEST_F(RealServer, NestedValuesEqualTheTextOfTheServer) {
  // The text grows by its own length: "[0" has 2 characters, so ", 2" follows, then ", 5", ", 8"
  // and ", 11", until it has at least 300,000 characters.
  std::string list = "[0";
  while (list.size() < 300'000) list += ", " + std::to_string(list.size());
  // Record 2 has a null and an empty list, and record 3 has no v at all, but the length check
  // below still demands text for both.
  WriteFile("t.json", R"({"id": 1, "v": {
      "d": {"$dateDay": "1969-12-31"}, "t": {"$time": "10:20:30.500Z"}, "s": {"$date": "1900-01-01T00:00:00.123Z"},
      "i": {"$interval": "P14M3DT14706S"}, "b": {"$binary": "AAH/QQ=="}, "text": "ü\"\\/\b\f\n\r\t\u0001\u2028😀",
      "numbers": [0.0, 100.0, 0.001, 0.000999, 9999999.999, 1e7, 123456789012.5, 3e18, -1.5e-9], "flags": [true, false],
      "lists": [[1, 2], [], [3]], "maps": [{"x": -1}, {}, {"x": 1, "y": {"z": "deep"}}], "none": {}}}
    {"id": 2, "v": {"d": null, "maps": []}}
    {"id": 3})");
  WriteFile("long.json", R"({"id": 1, "v": )" + list + "]}");
  // The column length has to exceed the long list, or its text would arrive cut, as the last check
  // shows with the default length.
  Application unlimited(RealServerConnectionString("AdvancedProperties={StringColumnLength=1000000}"));
  // With this option, the JSON reader takes {"$dateDay": ...} as a date and not as a map with one
  // key.
  Query(unlimited, "ALTER SESSION SET `store.json.extended_types` = true");
  std::vector<char> text(1'000'000), expected(text.size());
  for (const char* file : {"t.json", "long.json"}) {
    const std::string sql =
        "SELECT v, CONVERT_FROM(CONVERT_TO(v, 'JSON'), 'UTF8') FROM " + GetTable(file) + " ORDER BY id";
    for (const Execution execution : kExecutions) {
      ASSERT_EQ(Execute(unlimited, sql, execution), SQL_SUCCESS) << unlimited.GetError();
      while (SQLFetch(unlimited.statement) == SQL_SUCCESS) {
        SQLLEN length = 0;
        SQLGetData(unlimited.statement, 1, SQL_C_CHAR, text.data(), text.size(), &length);
        SQLGetData(unlimited.statement, 2, SQL_C_CHAR, expected.data(), expected.size(), nullptr);
        EXPECT_GT(length, 0);
        EXPECT_STREQ(text.data(), expected.data()) << execution;
      }
      unlimited.Close();
    }
  }
  // The buffer still holds the row that was read last, which is the one of long.json. This fails
  // if the loop ended before that row.
  EXPECT_GT(std::strlen(text.data()), 300'000u);

  ASSERT_EQ(application.Execute("SELECT v FROM " + GetTable("long.json")), SQL_SUCCESS);
  // The fetch itself reports the cut, with 01004, the ODBC state for truncated string data.
  EXPECT_EQ(SQLFetch(application.statement), SQL_SUCCESS_WITH_INFO);
  EXPECT_THAT(application.GetError(), testing::StartsWith("01004"));
}

// The server can't describe a query whose result has such a column.
TEST_F(RealServer, ParquetMapsAreListsOfKeysAndValues) {
  CopyFile("ParquetMaps.parquet");
  const std::string sql = "SELECT m FROM " + GetTable("ParquetMaps.parquet") + " ORDER BY id";
  ASSERT_EQ(SQLPrepare(application.statement, ToSql(sql), SQL_NTS), SQL_SUCCESS) << application.GetError();
  EXPECT_EQ(ReadNames(application), Row{"m"});
  for (const Execution execution : kExecutions) {
    EXPECT_EQ(Query(application, sql, execution).rows,
              (Rows{{"[ ]"},
                    {"[ {\n  \"key\" : \"k0\"\n} ]"},
                    {"[ {\n  \"key\" : \"k0\"\n}, {\n  \"key\" : \"k1\",\n  \"value\" : 1\n} ]"}}))
        << execution;
  }
}

// The server omits the fields of these results, whatever other columns they have.
TEST_F(RealServer, NestedColumnsAreDescribedWithoutRows) {
  WriteFile("t.json", R"({"id": 1, "s": "a b"})");
  WriteFile("empty.json", "");
  // No record has the id 2, so the result is empty. The line comment at the end would swallow text
  // that is added behind it on the same line.
  const std::string from = " FROM " + GetTable("t.json") + " WHERE id = 2 -- none";
  // "EXPR$1" stands for the unnamed second column, counted from 0, while "EXPR$3" is an alias that
  // looks like such a name and must be kept.
  const std::pair<std::string, Row> cases[] = {
      {"SELECT SPLIT(s, ' ') AS words" + from, {"words"}},
      {"SELECT id, PARSE_QUERY(s), s AS `EXPR$3`" + from, {"id", "EXPR$1", "EXPR$3"}},
      {"SELECT * FROM " + GetTable("empty.json"), {}},
  };
  for (const auto& [sql, names] : cases) {
    for (const Execution execution : kExecutions) {
      const Table result = Query(application, sql, execution);
      EXPECT_EQ(result.names, names) << execution << ": " << sql;
      EXPECT_EQ(result.rows, Rows()) << sql;
    }
  }
}

TEST_F(RealServer, UnionsArriveAsJson) {
  WriteFile("t.json",
            R"({"id": 1, "u": 1} {"id": 2, "u": "b"} {"id": 3, "u": null} {"id": 4, "u": {"x": [1, "y"]}})");
  Query(application, "ALTER SESSION SET `exec.enable_union_type` = true");
  Query(application, "ALTER SESSION SET `store.json.enable_v2_reader` = false");
  for (const Execution execution : kExecutions) {
    EXPECT_EQ(Query(application, "SELECT u FROM " + GetTable("t.json") + " ORDER BY id", execution).rows,
              (Rows{{"1"}, {"\"b\""}, {"NULL"}, {"{\n  \"x\" : [ 1, \"y\" ]\n}"}}))
        << execution;
  }
}

TEST_F(RealServer, WithoutJsonANestedColumnIsNullWithAWarning) {
  WriteFile("t.json", R"({"a": 1, "m": {"b": 2}})");
  Application withoutJson(RealServerConnectionString("AdvancedProperties={UseComplexTypeToJson=0}"));
  for (const Execution execution : kExecutions) {
    ASSERT_EQ(Execute(withoutJson, "SELECT * FROM " + GetTable("t.json"), execution), SQL_SUCCESS_WITH_INFO);
    // The warning has to be read first, since the calls in ReadTable use the same statement and
    // replace its diagnostics.
    EXPECT_THAT(withoutJson.GetError(),
                testing::HasSubstr("CONVERT_FROM(CONVERT_TO(column, 'JSON'), 'UTF8')"));
    EXPECT_EQ(ReadTable(withoutJson).rows, (Rows{{"1", "NULL"}}));
  }
}

// In the vector of an outer join, the server writes the lists of the matching rows over one another.
TEST_F(RealServer, ListsThatTheServerHasOverwrittenAreRefused) {
  WriteFile("a.json", R"({"id": 1} {"id": 2} {"id": 3} {"id": 4})");
  WriteFile("b.json", R"({"id": 1, "l": [1, 2]} {"id": 3, "l": [3]})");
  const auto join = [&](const std::string& right) {
    return "SELECT b.l FROM " + GetTable("a.json") + " a LEFT JOIN " + right + " b ON a.id = b.id";
  };
  for (const Execution execution : kExecutions) {
    EXPECT_EQ(Execute(application, join(GetTable("b.json")), execution), SQL_ERROR);
    EXPECT_THAT(application.GetError(), testing::HasSubstr("in a subquery before it"));
    // Converted to text before the join, the lists no longer pass through it as lists, and the
    // rows arrive. Ids 2 and 4 have no partner in b.json and give NULL.
    const std::string asJson =
        "(SELECT id, CONVERT_FROM(CONVERT_TO(l, 'JSON'), 'UTF8') AS l FROM " + GetTable("b.json") + ')';
    EXPECT_EQ(Query(application, join(asJson), execution).rows,
              (Rows{{"[ 1, 2 ]"}, {"NULL"}, {"[ 3 ]"}, {"NULL"}}));
  }
}

}  // namespace
}  // namespace Kovra
