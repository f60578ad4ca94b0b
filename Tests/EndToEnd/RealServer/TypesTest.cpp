// Reads every type that a Drill server sends, at its limits and as NULL.

#include <charconv>
#include <iomanip>
#include <sstream>

#include "RealServer.h"

namespace Kovra {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

// Reads a floating-point value in binary, and returns the shortest string that identifies it.
template <class T>
std::string GetFloatingPoint(Application& application, SQLSMALLINT cType) {
  T value{};
  SQLLEN length = 0;
  // ODBC ignores the buffer length for fixed-length C types, so 0 is enough. A NULL is reported
  // through `length`, and `value` isn't formatted then.
  EXPECT_EQ(SQLGetData(application.statement, 1, cType, &value, 0, &length), SQL_SUCCESS);
  // The longest doubles need 24 characters, such as -1.7976931348623157e+308. std::to_chars writes
  // no terminator, so the string is built from two pointers.
  char text[32];
  return length == SQL_NULL_DATA ? "NULL" : std::string(text, std::to_chars(text, std::end(text), value).ptr);
}

// Checks the type and the values of a query's only column.
void ExpectColumn(Application& application, const std::string& sql, SQLLEN expectedType,
                  const Row& expected) {
  for (const Execution execution : kExecutions) {
    SCOPED_TRACE(testing::Message() << execution << ": " << sql);
    ASSERT_EQ(Execute(application, sql, execution), SQL_SUCCESS) << application.GetError();
    SQLLEN type = 0;
    SQLColAttribute(application.statement, 1, SQL_DESC_CONCISE_TYPE, nullptr, 0, nullptr, &type);
    EXPECT_EQ(type, expectedType);
    Row values;
    // An error or a warning ends this loop just as the end of the result does. The missing rows
    // then show up in the comparison with `expected`.
    while (SQLFetch(application.statement) == SQL_SUCCESS) {
      // The shortest string depends on the width, so a REAL is read as a float. The smallest float
      // gives 1e-45, but 1.401298464324817e-45 once it is widened to a double.
      values.push_back(type == SQL_REAL     ? GetFloatingPoint<float>(application, SQL_C_FLOAT)
                       : type == SQL_DOUBLE ? GetFloatingPoint<double>(application, SQL_C_DOUBLE)
                                            : application.GetText(1));
    }
    EXPECT_EQ(values, expected);
    application.Close();
  }
}

struct TypeCase {
  const char* expression;  // converts the string column `v` to the type
  SQLSMALLINT type;
  Row inputs;
  // Members are initialized in the order of their declaration, so a case without outputs copies
  // the inputs it has just received. This member must stay after `inputs`.
  Row outputs = inputs;
};

// This must stay above kTypeCases, because both are initialized at run time in the order of the
// file, and the table copies the finished string.
const std::string kNines(38, '9');

// Where the outputs differ from the inputs, they show a conversion. 2147483647 months are
// 178956970 years and 7 months, and the sign stands before the whole interval, as in -0-01 for one
// month less than nothing. Both AGE cases count a year as 365 days, even the one that spans the
// leap year 2020, before the hour is subtracted. In UTF-16, the byte order mark FE FF disappears,
// D83C DF0D is one character, and an odd last byte becomes U+FFFD.
const TypeCase kTypeCases[] = {
    {"CAST(v AS BOOLEAN)", SQL_BIT, {"false", "true"}, {"0", "1"}},
    {"CONVERT_FROM(BINARY_STRING(v), 'TINYINT')", SQL_TINYINT, {R"(\x80)", R"(\x7F)"}, {"-128", "127"}},
    {"CONVERT_FROM(BINARY_STRING(v), 'SMALLINT_BE')",
     SQL_SMALLINT,
     {R"(\x80\x00)", R"(\x7F\xFF)"},
     {"-32768", "32767"}},
    {"CAST(v AS INT)", SQL_INTEGER, {"-2147483648", "2147483647"}},
    {"CAST(v AS BIGINT)", SQL_BIGINT, {"-9223372036854775808", "9223372036854775807"}},
    {"CAST(v AS FLOAT)",
     SQL_REAL,
     {"-3.4028235e+38", "1e-45", "-0", "NaN", "Infinity"},
     {"-3.4028235e+38", "1e-45", "-0", "nan", "inf"}},
    {"CAST(v AS DOUBLE)",
     SQL_DOUBLE,
     {"1.7976931348623157e+308", "5e-324", "-0", "NaN", "-Infinity"},
     {"1.7976931348623157e+308", "5e-324", "-0", "nan", "-inf"}},
    {"CAST(v AS DECIMAL(38, 0))", SQL_DECIMAL, {'-' + kNines, "0", kNines}},
    {"CAST(v AS DECIMAL(38, 38))", SQL_DECIMAL, {"-." + kNines, '.' + std::string(37, '0') + '1'}},
    {"TO_DATE(v, 'yyyy-MM-dd')", SQL_TYPE_DATE, {"0001-01-01", "1582-10-10", "1969-12-31", "9999-12-31"}},
    {"CAST(v AS TIME)", SQL_TYPE_TIME, {"00:00:00", "23:59:59.999"}},
    {"CAST(v AS TIMESTAMP)",
     SQL_TYPE_TIMESTAMP,
     {"0001-01-01 00:00:00", "1969-12-31 23:59:59.999", "9999-12-31 23:59:59.999"}},
    {"CAST(v AS INTERVAL YEAR)",
     SQL_INTERVAL_YEAR_TO_MONTH,
     {"P-2147483648M", "P-1M", "P2147483647M"},
     {"-178956970-08", "-0-01", "178956970-07"}},
    {"CAST(v AS INTERVAL DAY)",
     SQL_INTERVAL_DAY_TO_SECOND,
     {"P-999999999DT-86399.999S", "PT-0.001S", "P999999999DT86399.999S"},
     {"-999999999 23:59:59.999000", "-0 00:00:00.001000", "999999999 23:59:59.999000"}},
    // Drill's INTERVAL has months as well as days. ODBC has no such type, so the months become days.
    {"CAST(v AS INTERVAL DAY) * 2",
     SQL_INTERVAL_DAY_TO_SECOND,
     {"P-1DT-0.001S", "P20D"},
     {"-2 00:00:00.002000", "40 00:00:00.000000"}},
    {"AGE(CAST(v AS DATE), DATE '2020-01-01') - INTERVAL '1' HOUR",
     SQL_INTERVAL_DAY_TO_SECOND,
     {"2021-01-01", "2019-01-01"},
     {"364 23:00:00.000000", "-365 01:00:00.000000"}},
    {"v", SQL_VARCHAR, {"", "Grüße, 世界 🌍"}},
    {"CONVERT_FROM(BINARY_STRING(v), 'UTF16')",
     SQL_WVARCHAR,
     {"", R"(\xFE\xFF\x00\xFC\xD8\x3C\xDF\x0D)", R"(\x00A\x00B\x00)"},
     {"", "ü🌍", "AB\uFFFD"}},
    {"TO_VAR16CHAR(v, CAST(100 AS BIGINT))", SQL_WVARCHAR, {"", "Grüße 🌍"}},
    {"BINARY_STRING(v)", SQL_VARBINARY, {"", R"(\x00\xFF)"}, {"", "00FF"}},
};

// Drill lays out nullable and required columns differently. JSON gives the first kind, and CSV the second.
TEST_F(RealServer, ReadsEveryTypeAtItsLimits) {
  int number = 0;
  for (const auto& [expression, type, inputs, outputs] : kTypeCases) {
    // std::ios::ate puts the write position behind the header. Without it, the first row would
    // overwrite "id,v".
    std::ostringstream json, csv("id,v\n", std::ios::ate);
    for (const std::string& input : inputs) {
      // std::quoted doubles each backslash, which JSON undoes. An input such as \x80 thus reaches
      // BINARY_STRING with its single backslash.
      json << R"({"v": )" << std::quoted(input) << "}\n";
      // CSV needs no escape for a backslash, and the quotes keep the comma of an input inside its
      // field.
      csv << "1,\"" << input << "\"\n";
    }
    const std::string name = std::to_string(++number);
    // The null comes last, to match the "NULL" that is appended to the expected rows below. The
    // CSV file has no such row, so its query expects `outputs` alone.
    WriteFile(name + ".json", json.str() + R"({"v": null})");
    WriteFile(name + ".csvh", csv.str());
    const std::string select = std::string("SELECT ") + expression + " FROM ";
    Row withNull = outputs;
    withNull.push_back("NULL");
    ExpectColumn(application, select + GetTable(name + ".json"), type, withNull);
    ExpectColumn(application, select + GetTable(name + ".csvh"), type, outputs);
  }
}

TEST_F(RealServer, ReadsMapsAndListsAsJson) {
  // The second record has a null map and two empty lists. They are expected as "{ }" and "[ ]",
  // not as NULL.
  WriteFile("t.json", R"({"m": {"a": 1}, "l": [1, 2], "ll": [["x"], []]} {"m": null, "l": [], "ll": []})");
  const std::string from = " FROM " + GetTable("t.json");
  ExpectColumn(application, "SELECT m" + from, SQL_VARCHAR, {"{\n  \"a\" : 1\n}", "{ }"});
  ExpectColumn(application, "SELECT l" + from, SQL_VARCHAR, {"[ 1, 2 ]", "[ ]"});
  ExpectColumn(application, "SELECT ll" + from, SQL_VARCHAR, {R"([ [ "x" ], [ ] ])", "[ ]"});
}

// ForeignTypes.py describes the file.
class ForeignTypes : public RealServer {
 protected:
  ForeignTypes() { CopyFile("ForeignTypes.parquet"); }
  std::string Select(const std::string& column) const {
    return "SELECT " + column + " FROM " + GetTable("ForeignTypes.parquet");
  }
};

TEST_F(ForeignTypes, UnsignedIntegersAndLongDecimalsArriveExactly) {
  ExpectColumn(application, Select("uint32"), SQL_BIGINT, {"0", "4294967295", "NULL"});
  // The greatest value is 2^64 - 1, which a signed BIGINT can't hold. The type is still
  // SQL_BIGINT, but the text must keep all 20 digits.
  ExpectColumn(application, Select("uint64"), SQL_BIGINT, {"0", "18446744073709551615", "NULL"});
  // Both values have 76 digits, 70 before the point and 6 after it, which is twice the length of
  // kNines.
  ExpectColumn(application, Select("decimal76"), SQL_DECIMAL,
               {'-' + std::string(70, '9') + ".999999", '1' + std::string(69, '0') + ".000001", "NULL"});
}

TEST_F(ForeignTypes, AValueThatOdbcCannotRepresentSuggestsACast) {
  const struct {
    const char *column, *state;
  } cases[] = {{"far_date", "22008"},
               {"far_timestamp", "22008"},
               {"CAST('P1000000000D' AS INTERVAL DAY)", "22015"},
               {"INTERVALTYPE(3000000, 0, 0, 0, 0, 0, 0)", "22015"}};
  for (const auto& [column, state] : cases) {
    for (const Execution execution : kExecutions) {
      SCOPED_TRACE(testing::Message() << execution << ": " << column);
      ASSERT_EQ(Execute(application, Select(column), execution), SQL_SUCCESS) << application.GetError();
      // The query and the fetch succeed, and the error comes from reading the cell. The second row
      // shows that the cursor can still be used afterwards.
      for (int row = 0; row < 2; ++row) {
        char text[100];
        ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS);
        EXPECT_EQ(SQLGetData(application.statement, 1, SQL_C_CHAR, text, sizeof text, nullptr), SQL_ERROR);
        EXPECT_THAT(application.GetError(), AllOf(StartsWith(state), HasSubstr("CAST(... AS VARCHAR)")));
      }
      application.Close();
    }
  }
}

// The server overwrites INT96 timestamps around a NULL, unless it converts them.
TEST_F(RealServer, OverwrittenTimestampsFailOnlyTheirQuery) {
  CopyFile("OldTimestamps.parquet");
  const std::string from = " FROM " + GetTable("OldTimestamps.parquet");
  for (const Execution execution : kExecutions) {
    EXPECT_EQ(Execute(application, "SELECT *" + from, execution), SQL_ERROR);
    EXPECT_THAT(application.GetError(),
                AllOf(StartsWith("HY000"), HasSubstr("\"time\""), HasSubstr("int96_as_timestamp")));
  }
  // The option holds for the session, so the queries below must run on the same connection. They
  // also show that the connection outlives the failed queries.
  Query(application, "ALTER SESSION SET `store.parquet.reader.int96_as_timestamp` = true");
  for (const Execution execution : kExecutions) {
    EXPECT_EQ(Query(application, "SELECT EXTRACT(YEAR FROM `time`)" + from, execution).rows,
              (Rows{{"2021"}, {"NULL"}, {"2022"}}));
  }
}

// The server doesn't validate the bytes of a text file. In UTF-8, the first three values end inside a
// character.
TEST_F(RealServer, TextInAnotherEncodingIsRejected) {
  // In UTF-8, E9 starts a character of three bytes and DF one of two, but the line ends right
  // after them. In the fourth value, a space follows E9 where a continuation byte is needed.
  WriteFile("latin1.csv", "caf\xE9\nGro\xDF\n\xE9\ncaf\xE9 au lait\nplain\n");
  for (const Execution execution : kExecutions) {
    const std::string sql = "SELECT columns[0] FROM " + GetTable("latin1.csv");
    ASSERT_EQ(Execute(application, sql, execution), SQL_SUCCESS) << application.GetError();
    SQLWCHAR text[20];
    for (int row = 1; row <= 4; ++row) {
      ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS);
      EXPECT_EQ(SQLGetData(application.statement, 1, SQL_C_WCHAR, text, sizeof text, nullptr), SQL_ERROR)
          << row;
      EXPECT_THAT(application.GetError(), StartsWith("HY000"));
    }
    // The fifth value is plain ASCII, so it must arrive in spite of the four errors before it.
    ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS);
    EXPECT_EQ(SQLGetData(application.statement, 1, SQL_C_WCHAR, text, sizeof text, nullptr), SQL_SUCCESS);
    application.Close();
  }
}

TEST_F(RealServer, ADashIsNotANumber) {
  WriteFile("t.csvh", "amount\n-\n");
  ASSERT_EQ(application.Execute("SELECT amount FROM " + GetTable("t.csvh")), SQL_SUCCESS);
  ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS);
  SQLINTEGER amount = 0;
  // A sign without digits must give the error for an invalid character value, and not the number
  // 0.
  EXPECT_EQ(SQLGetData(application.statement, 1, SQL_C_SLONG, &amount, 0, nullptr), SQL_ERROR);
  EXPECT_THAT(application.GetError(), StartsWith("22018"));
}

TEST_F(RealServer, ABufferOfTheReportedSizeHoldsEveryString) {
  for (const Execution execution : kExecutions) {
    for (const SQLUSMALLINT field : {SQL_DESC_OCTET_LENGTH, SQL_DESC_DISPLAY_SIZE}) {
      // VARCHAR(5) counts characters, but each of these takes 4 bytes in UTF-8. The reported size
      // must be at least 20, because a buffer for 5 bytes would cut the string.
      ASSERT_EQ(Execute(application, "SELECT CAST('🌍🌍🌍🌍🌍' AS VARCHAR(5))", execution), SQL_SUCCESS);
      SQLLEN size = 0;
      SQLColAttribute(application.statement, 1, field, nullptr, 0, nullptr, &size);
      // The extra byte is for the terminator, which the reported size doesn't include.
      std::string buffer(size + 1, '\0');
      ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS);
      EXPECT_EQ(SQLGetData(application.statement, 1, SQL_C_CHAR, buffer.data(), size + 1, nullptr),
                SQL_SUCCESS);
      EXPECT_STREQ(buffer.c_str(), "🌍🌍🌍🌍🌍") << field;
      application.Close();
    }
  }
}

TEST_F(RealServer, ThePartsOfAWideStringAreFull) {
  ASSERT_EQ(application.Execute("SELECT REPEAT('😀', 1500)"), SQL_SUCCESS);
  ASSERT_EQ(SQLFetch(application.statement), SQL_SUCCESS);
  std::u16string read, expected;
  while (expected.size() < 3000) expected += u"😀";
  char16_t part[2048];  // An odd number of code units fits before the terminator.
  SQLLEN length = 0;
  // The string has 3000 code units, two for each character. The first part must hold 2047 of them,
  // although this splits a surrogate pair, and the last part holds the other 953. If the driver
  // stopped at 2046 to keep the pair whole, the append below would add a terminator to the text.
  while (SQLGetData(application.statement, 1, SQL_C_WCHAR, part, sizeof part, &length) ==
         SQL_SUCCESS_WITH_INFO)
    read.append(part, std::size(part) - 1);
  EXPECT_EQ(read.append(part, length / sizeof(char16_t)), expected);
}

}  // namespace
}  // namespace Kovra
