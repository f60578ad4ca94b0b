#include <gtest/gtest.h>

#include "DriverSupport/GeneralUtils/DSCatalogStripUtil.h"

namespace Kovra::DriverSupport {
namespace {

TEST(CatalogStrip, RemovesTheCatalogFromThreePartNames) {
  struct Case {
    const char *query, *expected;
  };
  const Case cases[] = {
      {"SELECT * FROM DRILL.dfs.tbl", "SELECT * FROM dfs.tbl"},
      {"SELECT * FROM drill.dfs.tbl,`DRILL`.a.b,\"Drill\".a.b", "SELECT * FROM dfs.tbl,a.b,a.b"},
      {"DRILL.`dfs.tmp`.`t b`", "`dfs.tmp`.`t b`"},
      {"(DRILL.a.b<DRILL.a.c)", "(a.b<a.c)"},
      {"DRILL.a.b", "a.b"},
      // Names that aren't catalog.schema.table, literals and comments are left unchanged.
      {"dfs.tmp.tbl DRILL.tbl DRILL.a.b.c", "dfs.tmp.tbl DRILL.tbl DRILL.a.b.c"},
      {"a.`x DRILL.y`.b", "a.`x DRILL.y`.b"},
      {"'DRILL.a.b' 'it''s DRILL.a.b' DRILL.a.b", "'DRILL.a.b' 'it''s DRILL.a.b' a.b"},
      {"-- it's\n'see DRILL.a.b now' DRILL.a.b", "-- it's\n'see DRILL.a.b now' a.b"},
      {"/* it's */DRILL.a.b--DRILL.a.b", "/* it's */a.b--DRILL.a.b"},
      {"// it's\r'see DRILL.a.b now' DRILL.a.b", "// it's\r'see DRILL.a.b now' a.b"},
      {"E'it\\'s DRILL.a.b now' LIKE'\\'+DRILL.a.b", "E'it\\'s DRILL.a.b now' LIKE'\\'+a.b"},
      {"DRILL.a.b 'DRILL.a.b ", "a.b 'DRILL.a.b "},
      {"`DRILL.a.b ", "`DRILL.a.b "},
      {"DRILL . a /**/ . b", "a /**/ . b"},
      {"", ""},
      {"[.] DRILL.a.", "[.] a."},
      // Square brackets enclose a subscript, which may contain a string literal.
      {"t.m['x]'], 'DRILL.a.b', DRILL.a.b", "t.m['x]'], 'DRILL.a.b', a.b"},
      {"DRILL.a.b[0] DRILL.a.b /**/ [0] DRILL.a[0].b [", "DRILL.a.b[0] DRILL.a.b /**/ [0] DRILL.a[0].b ["},
      // Other brackets enclose a name.
      {"FROM [DRILL].a.b, ([drill].a.b)", "FROM a.b, (a.b)"},
      {"t.a[0].DRILL.a.b, t.a [0].DRILL.a.b", "t.a[0].DRILL.a.b, t.a [0].DRILL.a.b"},
      {"m[DRILL].a.b f(x)[DRILL].a.b", "m[DRILL].a.b f(x)[DRILL].a.b"},
      {"FROM\"DRILL\".a.b", "FROM a.b"},
      // The alias of a table hides the catalog, except in the names of tables.
      {"SELECT DRILL.a.b FROM t `Drill` JOIN DRILL.a.c", "SELECT DRILL.a.b FROM t `Drill` JOIN a.c"},
      {"SELECT x AS drill FROM DRILL.a.b, DRILL.a.c d, (SELECT 1 FROM DRILL.a.d), DRILL.a.e ORDER BY 1, "
       "DRILL.x.y",
       "SELECT x AS drill FROM a.b, a.c d, (SELECT 1 FROM a.d), a.e ORDER BY 1, DRILL.x.y"},
      {"CREATE TABLE DRILL.a.b AS SELECT EXTRACT(YEAR FROM DRILL.x.y) FROM DRILL.a.c drill",
       "CREATE TABLE a.b AS SELECT EXTRACT(YEAR FROM DRILL.x.y) FROM a.c drill"},
      {"SELECT 1 drill FROM ((DRILL.a.b JOIN DRILL.a.c) JOIN TABLE(DRILL.a.d(x => 1)))",
       "SELECT 1 drill FROM ((a.b JOIN a.c) JOIN TABLE(a.d(x => 1)))"},
      {"SELECT DISTINCT x IS DISTINCT FROM drill.a.b, drill.a.c FROM DRILL.a.b drill",
       "SELECT DISTINCT x IS DISTINCT FROM drill.a.b, drill.a.c FROM a.b drill"},
      {"SELECT .5 * drill.x.y, m['a'].b, f(1).c FROM DRILL.a.b drill, DRILL.a.c WHERE ARRAY[1, drill.x.y] = "
       "z",
       "SELECT .5 * drill.x.y, m['a'].b, f(1).c FROM a.b drill, a.c WHERE ARRAY[1, drill.x.y] = z"},
      {"SELECT OVERLAY(x PLACING LISTAGG(y) WITHIN GROUP (ORDER BY 1) FROM drill.x.y) FROM DRILL.a.b drill",
       "SELECT OVERLAY(x PLACING LISTAGG(y) WITHIN GROUP (ORDER BY 1) FROM drill.x.y) FROM a.b drill"},
      // A table without an alias has the last part of its own name as its alias.
      {"SELECT drill.map.field FROM DRILL.dfs.drill", "SELECT drill.map.field FROM dfs.drill"},
      {"DESCRIBE DRILL.dfs.drill", "DESCRIBE dfs.drill"},
      {"DROP VIEW IF EXISTS DRILL.dfs.drill", "DROP VIEW IF EXISTS dfs.drill"},
  };
  const auto isCatalog = [](const Support::kovra_wstring& name) { return name.IsEqual(u"DRILL", false); };
  for (const Case& row : cases)
    EXPECT_EQ(DSCatalogStripUtil::StripCatalog(row.query, "`", isCatalog).GetAsUtf8(), row.expected)
        << row.query;
  EXPECT_EQ(DSCatalogStripUtil::StripCatalog("[DRILL].a.b [it's] DRILL.a.b", "[", isCatalog).GetAsUtf8(),
            "a.b [it's] a.b");
}

}  // namespace
}  // namespace Kovra::DriverSupport
