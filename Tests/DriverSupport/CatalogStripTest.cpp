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
      // An alias or a table hides the catalog.
      {"SELECT DRILL.a.b FROM t `Drill` JOIN DRILL.a.c", "SELECT DRILL.a.b FROM t `Drill` JOIN DRILL.a.c"},
      {"SELECT DRILL.a.b FROM dfs.drill", "SELECT DRILL.a.b FROM dfs.drill"},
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
