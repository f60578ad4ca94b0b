/*
 * Checks how ODBC {fn ...} escapes turn into native SQL. The expected texts are exact, down to the
 * spaces left where braces stood. A plain call loses its braces and the fn, while CONVERT becomes
 * CAST with a translated type name. Further tests go through the ODBC type names and nest escapes
 * 100,000 levels deep.
 */
#include "Halvo/DataEngine/FunctionEscapes.h"

#include <gtest/gtest.h>

namespace Kovra::Halvo {
namespace {

TEST(FunctionEscapes, AreRewritten) {
  // In a plain escape the text after fn is kept with its leading space, and the closing brace
  // becomes a space: {fn ABS(-5)} gives " ABS(-5) ". In CONVERT the comma becomes AS. Function
  // names must match as a whole, so CONVERTED and PIN are ordinary calls. A malformed escape
  // leaves the whole statement unchanged, even if an earlier escape in it was valid.
  const struct {
    const char16_t *sql, *native;
  } cases[] = {
      {u"SELECT {fn LTRIM(name)} FROM t", u"SELECT  LTRIM(name)  FROM t"},
      {u"SELECT a,{fn ABS(-5)},{fn CONVERT(b, sql_bigint)}", u"SELECT a,  ABS(-5) , CAST(b AS bigint )"},
      {u"{ \t\nfn f()} SELECT", u" f()  SELECT"},
      {u"SELECT {fn CONVERT ( price , SQL_DOUBLE ) }", u"SELECT CAST ( price  AS double )"},
      {u"SELECT {fn CONVERT(x, SQL_TYPE_DATE)}", u"SELECT CAST(x AS date )"},
      {u"SELECT {fn CONVERTED(x, SQL_BIT)}", u"SELECT  CONVERTED(x, SQL_BIT) "},
      {u"SELECT {fn CONVERT(f(x, 1), DECIMAL(9, 2))}", u"SELECT CAST(f(x, 1) AS DECIMAL(9, 2) )"},
      {u"SELECT {fn CONVERT(x, SQL_WVARCHAR(10))}", u"SELECT CAST(x AS varchar(10) )"},
      {u"SELECT a[{fn ABS(1)}]", u"SELECT a[ ABS(1) ]"},
      // Functions that exist only inside an escape.
      {u"SELECT {fn UCASE({fn f({ fn pi() })})}, {fn PIN()}",
       u"SELECT {fn UCASE( f({ fn PI() }) )},  PIN() "},
      // Nested function escapes, and other kinds of escape.
      {u"SELECT {fn f({fn g(1)}, {fn CONVERT({fn h(2, 3)}, SQL_CHAR)})}",
       u"SELECT  f( g(1) , CAST( h(2, 3)  AS char )) "},
      {u"SELECT {fn YEAR({d '2020-01-01'})}, {ts '2020-01-01 00:00:00'}",
       u"SELECT  YEAR({d '2020-01-01'}) , {ts '2020-01-01 00:00:00'}"},
      {u"SELECT {fn f({fn CONVERT(x,                'T')})}", u"SELECT  f(CAST(x AS 'T' )) "},
      {u"SELECT {fn CONVERT(x -- x\n, /* a */ SQL_BIT -- b\n)}", u"SELECT CAST(x -- x\n AS boolean -- b\n )"},
      // Text that only looks like a function escape.
      {u"SELECT '{fn x}', \"{fn x}\", `{fn x}` /* {fn x} */ -- {fn x}\n{FN x}",
       u"SELECT '{fn x}', \"{fn x}\", `{fn x}` /* {fn x} */ -- {fn x}\n{FN x}"},
      {u"SELECT {fn f('}', 'it''s }')}", u"SELECT  f('}', 'it''s }') "},
      {u"SELECT {fn f(1) -- one\n} + 1", u"SELECT  f(1) -- one\n  + 1"},
      {u"SELECT }{fn f()}", u"SELECT } f() "},
      // Statements that stay unchanged.
      {u"DELETE FROM t WHERE {fn f()}", u"DELETE FROM t WHERE {fn f()}"},
      {u"SELECT {fn f()}, {fn g(", u"SELECT {fn f()}, {fn g("},
      {u"SELECT {fn f()}, {fn CONVERT(x)}", u"SELECT {fn f()}, {fn CONVERT(x)}"},
      {u"SELECT {fn CONVERT(f(x, SQL_BIT))}", u"SELECT {fn CONVERT(f(x, SQL_BIT))}"},
      {u"SELECT {fn CONVERT(x, y, SQL_BIT)}", u"SELECT {fn CONVERT(x, y, SQL_BIT)}"},
      {u"SELECT {fn CONVERT(x, SQL_BIT) + 1}", u"SELECT {fn CONVERT(x, SQL_BIT) + 1}"},
      {u"SELECT {fn CONVERT(x, SQL_BIT) + f(1)}", u"SELECT {fn CONVERT(x, SQL_BIT) + f(1)}"},
      {u"", u""},
  };
  for (const auto& [sql, native] : cases) EXPECT_EQ(RewriteFunctionEscapes(sql), native);
  // With "[" as the second argument, brackets quote like other quotation marks: the escape inside
  // them stays, and the lone apostrophe doesn't open a string. Without it, a[{fn ABS(1)}] above is
  // rewritten inside its brackets.
  EXPECT_EQ(RewriteFunctionEscapes(u"SELECT [{fn x}'], {fn f()}", "["), u"SELECT [{fn x}'],  f() ");
}

// Several ODBC names share one native type: the wide and long character types become varchar or
// char, and SQL_BINARY becomes varbinary.
TEST(FunctionEscapes, TranslateOdbcTypeNames) {
  const std::pair<const char16_t*, const char16_t*> names[] = {
      {u"SQL_BIT", u"boolean"},
      {u"SQL_BIGINT", u"bigint"},
      {u"SQL_INTEGER", u"integer"},
      {u"SQL_SMALLINT", u"smallint"},
      {u"SQL_TINYINT", u"tinyint"},
      {u"SQL_DECIMAL", u"decimal"},
      {u"SQL_DOUBLE", u"double"},
      {u"SQL_FLOAT", u"float"},
      {u"SQL_DATE", u"date"},
      {u"SQL_TIME", u"time"},
      {u"SQL_TIMESTAMP", u"timestamp"},
      {u"SQL_INTERVAL_YEAR_TO_MONTH", u"interval year to month"},
      {u"SQL_INTERVAL_DAY_TO_SECOND", u"interval day to second"},
      {u"SQL_VARBINARY", u"varbinary"},
      {u"SQL_BINARY", u"varbinary"},
      {u"SQL_VARCHAR", u"varchar"},
      {u"SQL_WVARCHAR", u"varchar"},
      {u"SQL_LONGVARCHAR", u"varchar"},
      {u"SQL_WLONGVARCHAR", u"varchar"},
      {u"SQL_CHAR", u"char"},
      {u"SQL_WCHAR", u"char"},
  };
  using Support::kovra_wstring;
  for (const auto& [odbc, drill] : names)
    EXPECT_EQ(RewriteFunctionEscapes(u"SELECT {fn CONVERT(x, " + kovra_wstring(odbc) + u")}"),
              u"SELECT CAST(x AS " + kovra_wstring(drill) + u" )");
}

// This test would take quadratic time if the contents of each escape were copied at every level.
TEST(FunctionEscapes, MayBeNestedDeeply) {
  constexpr std::size_t kDepth = 100'000;
  // The | marks where the next level goes. The second pair nests in the value of CONVERT, the
  // third in its type.
  const std::pair<std::u16string, std::u16string> calls[] = {
      {u"{fn f(|)}", u" f(|) "},
      {u"{fn CONVERT(|, SQL_BIT)}", u"CAST(| AS boolean )"},
      {u"{fn CONVERT(1, |)}", u"CAST(1 AS | )"},
  };
  // Repeats the part before the |, adds x, then repeats the part after it. A depth of two would
  // turn the first escape into {fn f({fn f(x)})} and its native form into " f( f(x) ) ".
  const auto nest = [](const std::u16string& call) {
    std::u16string sql = u"SELECT ";
    for (std::size_t i = 0; i < kDepth; ++i) sql.append(call, 0, call.find(u'|'));
    sql += u'x';
    for (std::size_t i = 0; i < kDepth; ++i) sql.append(call, call.find(u'|') + 1);
    return Support::kovra_wstring(sql);
  };
  // EXPECT_TRUE keeps a failure from printing both statements, which have hundreds of thousands of
  // characters; the message names the short escape instead.
  for (const auto& [escape, native] : calls)
    EXPECT_TRUE(RewriteFunctionEscapes(nest(escape)) == nest(native))
        << Support::kovra_wstring(escape).GetAsUtf8();
}

}  // namespace
}  // namespace Kovra::Halvo
