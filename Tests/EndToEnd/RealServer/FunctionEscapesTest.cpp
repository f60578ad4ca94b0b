/*
 * Runs ODBC function escapes through the driver with ConvertToCast switched on, and compares the
 * text of the single value that comes back. The expressions read a JSON file with one record, so a
 * case is one expression and one string, run directly and prepared.
 */
#include "RealServer.h"

namespace Kovra {
namespace {

TEST_F(RealServer, RunsFunctionEscapesWithConvertToCast) {
  // For this record, IFNULL(n, 0) gives 123 and LOCATE('b', s) gives 2, hence the sum 125 below. A
  // carriage return ends a "--" comment, so in "-- note\r'\n{fn x}'" the quote opens a literal,
  // and the {fn x} in it must survive.
  WriteFile("t.json", R"({"s": "Abc", "n": 123, "a": ["x", "y"]})");
  const struct {
    std::string expression, value;
  } cases[] = {
      // The server supports these escapes without ConvertToCast.
      {"{fn UCASE(s)} || {fn LCASE({fn LTRIM(s)})}", "ABCabc"},
      {"{fn IFNULL(n, 0)} + {fn LOCATE('b', s)}", "125"},
      {"{fn FLOOR({fn PI()})} = 3", "1"},
      {"{fn CONCAT(missing, '!')}", "NULL"},
      {"{fn CURDATE()} IS NOT NULL AND {fn CURTIME()} IS NOT NULL", "1"},
      {"CAST({fn CONVERT('P1Y2M', SQL_INTERVAL_YEAR_TO_MONTH)} AS VARCHAR)", "1 year 2 months "},
      {"CAST({fn CONVERT('PT2H', SQL_INTERVAL_HOUR)} AS VARCHAR)", "0 days 2:0:0.0"},
      {"{fn CONVERT('true', SQL_BOOLEAN)}", "1"},
      {"{fn CONVERT(n, SQL_NUMERIC)}", "123"},
      {"// it's a comment\n'{fn x}'", "{fn x}"},
      {"-- note\r'\n{fn x}'", "\n{fn x}"},
      {"{fn ABS(n) // note\n} + 1", "124"},
      {"{fn CONVERT(n, /* note */ SQL_VARCHAR)}", "123"},
      {"{fn RTRIM('Zoé ')}", "Zoé"},
      // These escapes need ConvertToCast.
      {"{fn SUBSTRING('Zoé', 2)} || {fn REPEAT('-', 3)}", "oé---"},
      {"{fn SUBSTRING(s, 2, 1)} || {fn ucase(s)}", "bABC"},
      {"{fn CONVERT(n, VARCHAR(2))}", "12"},
      {"{fn CONVERT(n, SQL_DECIMAL(9, 2))}", "123.00"},
      {"t.a[{fn CONVERT(1, INTEGER)}] || t.a[{fn CHAR_LENGTH('')}]", "yx"},
  };
  Application rewriting(RealServerConnectionString("AdvancedProperties={ConvertToCast=1}"));
  for (const auto& [expression, value] : cases) {
    for (const Execution execution : kExecutions) {
      // Without the alias t, the last case could not name its array as t.a.
      const Table table =
          Query(rewriting, "SELECT " + expression + " FROM " + GetTable("t.json") + " t", execution);
      EXPECT_EQ(table.rows, Rows{{value}}) << expression << ", " << execution;
    }
  }
}

}  // namespace
}  // namespace Kovra
