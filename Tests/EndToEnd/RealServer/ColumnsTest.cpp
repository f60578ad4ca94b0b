/*
 * Checks that values arrive in the right column and with the right type when files of one table
 * differ in their columns, or when the server's prediction for a prepared query differs from what
 * it sends. Most tests write small files, query them both directly and prepared, and compare the
 * text of the results. RandomFolders goes further: it writes random files, records each row under
 * its unique key "k", and compares the fetched rows with that record.
 */
#include <algorithm>
#include <map>
#include <random>

#include "RealServer.h"

namespace Kovra {
namespace {

TEST_F(RealServer, PreparedColumnsKeepTheirPositionsAndTheirOwnValues) {
  WriteParquet("t/0", "SELECT 'A' a, 'B' b, 'C' c");
  WriteParquet("t/1", "SELECT 'D' d, 'B' B, 'A' a");
  // The expected values are ordered by column letter, a to d, whatever order the server sends.
  // Folder 1 holds D, B and A, which becomes {"A", "B", "NULL", "D"}.
  const std::map<std::string, Row> kValues = {{"0", {"A", "B", "C", "NULL"}}, {"1", {"A", "B", "NULL", "D"}}};
  for (const auto& [folder, values] : kValues) {
    const std::string sql = "SELECT * FROM " + GetTable("t") + " WHERE dir0 = '" + folder + "'";
    ASSERT_EQ(SQLPrepare(application.statement, ToSql(sql), SQL_NTS), SQL_SUCCESS) << application.GetError();
    const Row prepared = ReadNames(application);
    ASSERT_EQ(SQLExecute(application.statement), SQL_SUCCESS) << application.GetError();
    const Table table = ReadTable(application);
    // The executed query may reveal more columns than the prepared one announced. They must follow
    // the announced ones, because an application may already have bound columns by position.
    ASSERT_GE(table.names.size(), prepared.size());
    EXPECT_TRUE(std::equal(prepared.begin(), prepared.end(), table.names.begin()));
    ASSERT_EQ(table.rows.size(), 1u);
    Row found(values.size(), "NULL");
    // Puts each value at the index of its column letter. The letter is lowered because the second
    // folder spells one column "B", and dir0 is skipped because it is the folder name that the
    // server adds.
    for (std::size_t i = 0; i < table.names.size(); ++i)
      if (table.names[i] != "dir0") found.at(std::tolower(table.names[i][0]) - 'a') = table.rows[0][i];
    EXPECT_EQ(found, values) << sql;
  }
}

TEST_F(RealServer, AColumnThatAFileLacksIsNull) {
  WriteFile("t/0.json", R"({"k": 1, "a": "same"})");
  WriteFile("t/1.json", R"({"k": 2, "b": "same"})");
  for (const Execution execution : kExecutions) {
    const Table table = Query(application, "SELECT * FROM " + GetTable("t"), execution);
    ASSERT_EQ(table.rows.size(), 2u) << execution;
    for (const Row& row : table.rows) {
      // Column 0 is k and tells which file the row came from. In the row with k = 1, column a must
      // be "same" and column b must be NULL.
      for (std::size_t i = 1; i < row.size(); ++i)
        EXPECT_EQ(row[i], table.names[i] == (row[0] == "1" ? "a" : "b") ? "same" : "NULL") << execution;
    }
  }
}

TEST_F(RealServer, ARowWithoutFieldsIsNotLost) {
  // The server decides which file it reads first, so both get each content once.
  for (const auto& [empty, full] : {std::pair("t/0.json", "t/1.json"), std::pair("t/1.json", "t/0.json")}) {
    // The file holds two objects without fields, which must appear as two rows of NULL beside the
    // row of the other file. The second round overwrites both files with swapped contents.
    WriteFile(empty, "{} {}");
    WriteFile(full, R"({"a": 1})");
    for (const Execution execution : kExecutions) {
      EXPECT_THAT(Query(application, "SELECT * FROM " + GetTable("t"), execution).rows,
                  testing::UnorderedElementsAre(Row{"1"}, Row{"NULL"}, Row{"NULL"}))
          << empty << ", " << execution;
    }
  }
}

TEST_F(RealServer, APreparedQueryReturnsWhatADirectOneReturns) {
  WriteParquet("t",
               "SELECT employee_id AS a, CAST(birth_date AS DATE) AS aDate, full_name FROM "
               "cp.`employee.json` ORDER BY a LIMIT 3");
  Application casting(RealServerConnectionString("CastIntervalToVarchar=1"));
  for (const char* columns :
       {"{fn LENGTH(full_name)}", "TIMESTAMPADD(DAY, 1, aDate)", "a, split(full_name, ' '), full_name",
        "SUM(a), AVG(a), STDDEV(a)", "a, a", "full_name, *"}) {
    const std::string sql = std::string("SELECT ") + columns + " FROM " + GetTable("t");
    const Table direct = Query(application, sql);
    ASSERT_FALSE(direct.rows.empty()) << sql;
    // The comparisons below would also pass if all the queries lost the same value, so the first
    // result must contain no NULL.
    EXPECT_THAT(direct.rows[0], testing::Not(testing::Contains("NULL"))) << sql;
    for (const Table& other : {Query(application, sql, Execution::Prepared), Query(casting, sql),
                               Query(casting, sql, Execution::Prepared)}) {
      EXPECT_EQ(other.names, direct.names) << sql;
      EXPECT_EQ(other.rows, direct.rows) << sql;
    }
  }
}

TEST_F(RealServer, TheDefaultCTypeFollowsTheReportedSqlType) {
  const SQLHSTMT statement = application.statement;
  const auto describe = [&] {
    SQLSMALLINT type = 0;
    SQLDescribeCol(statement, 1, nullptr, 0, nullptr, &type, nullptr, nullptr, nullptr);
    return type;
  };
  // The server predicts an INTEGER and sends a BIGINT.
  const std::string sql = "SELECT {fn LENGTH(full_name)} FROM cp.`employee.json` WHERE employee_id = 1";
  ASSERT_EQ(SQLPrepare(statement, ToSql(sql), SQL_NTS), SQL_SUCCESS);
  ASSERT_EQ(describe(), SQL_INTEGER);
  // Two halves reveal how many bytes the driver wrote. An INTEGER of 12 leaves the second half at
  // -1, while a BIGINT of 12 fills it with 0 on a little-endian machine.
  std::int32_t buffer[2];
  const auto fetch = [&](bool usesGetData) {
    buffer[0] = buffer[1] = -1;
    EXPECT_EQ(SQLFetch(statement), SQL_SUCCESS) << application.GetError();
    if (usesGetData) SQLGetData(statement, 1, SQL_C_DEFAULT, buffer, 0, nullptr);
    // Closes the cursor but keeps the prepared query and the binding, so that SQLExecute can run
    // again.
    application.Close();
    return std::pair(buffer[0], buffer[1]);
  };
  const std::pair kInteger(12, -1), kBigint(12, 0);

  // The type has not been described since the preparation, so the application still knows the
  // column as INTEGER.
  SQLExecute(statement);
  EXPECT_EQ(fetch(true), kInteger);

  // Bound while the column is described as INTEGER. The binding must keep that type when execution
  // changes the description to BIGINT, or the driver would write 8 bytes where the application
  // expects 4.
  SQLBindCol(statement, 1, SQL_C_DEFAULT, buffer, 0, nullptr);
  for (int i = 0; i < 2; ++i) {
    SQLExecute(statement);
    EXPECT_EQ(describe(), SQL_BIGINT);
    EXPECT_EQ(fetch(false), kInteger);
  }

  // Bound after execution, the same default means BIGINT. The binding keeps this type for the next
  // execution too, although the description returns to INTEGER once the cursor is closed.
  SQLExecute(statement);
  SQLBindCol(statement, 1, SQL_C_DEFAULT, buffer, 0, nullptr);
  EXPECT_EQ(fetch(false), kBigint);
  EXPECT_EQ(describe(), SQL_INTEGER);
  SQLExecute(statement);
  EXPECT_EQ(fetch(false), kBigint);
}

TEST_F(RealServer, StringsAreTruncatedOnlyAtTheConfiguredLength) {
  Application limited(RealServerConnectionString("AdvancedProperties={StringColumnLength=4}"));
  // UPPER turns "ß" into "SS", so the result has 7 characters although the cast allows only 6. An
  // unlimited connection must return all of them.
  const std::string sql = "SELECT UPPER(CAST(a AS VARCHAR(6))) FROM " + GetTable("t.json");
  WriteFile("t.json", R"({"a": "straße"} {"a": "weg"})");
  for (const Execution execution : kExecutions) {
    EXPECT_EQ(Query(application, sql, execution).rows, (Rows{{"STRASSE"}, {"WEG"}})) << execution;
    ASSERT_EQ(Execute(limited, sql, execution), SQL_SUCCESS);
    // Only the long value is cut, to "STRA", and reported with 01004. "WEG" fits into 4 characters
    // and must come without a warning.
    EXPECT_EQ(SQLFetch(limited.statement), SQL_SUCCESS_WITH_INFO);
    EXPECT_THAT(limited.GetError(), testing::StartsWith("01004"));
    EXPECT_EQ(limited.GetText(1), "STRA");
    EXPECT_EQ(SQLFetch(limited.statement), SQL_SUCCESS);
    limited.Close();
  }
}

// Writes folders of files whose columns are shuffled, missing and of different types.
class RandomFolders : public RealServer {
 protected:
  // The order matters: WriteRandomFile assigns these types to the columns a to d by number, draws
  // from the first three to exclude String, and uses the number as an index into kTypeNames.
  enum class Type { Integer, Bigint, Double, String };
  // A row's values as the driver returns them, by column name.
  using Values = std::map<std::string, std::string>;

  // Returns a number from 0 to count - 1, so count must be at least 1.
  int Draw(int count) { return std::uniform_int_distribution(0, count - 1)(m_random); }

  // Every value is unique, so that the test detects a value in the wrong row or column.
  std::string DrawValue(Type type) {
    const std::string number = std::to_string(++m_lastNumber);
    // About half of the values are plain integers whatever their type, so some of them fit into a
    // narrower column and others do not. For number 7 the alternatives are 7000000000, 7.5 and s7.
    if (type == Type::Integer || Draw(2) == 0) return number;
    return type == Type::Bigint ? number + "000000000" : type == Type::Double ? number + ".5" : "s" + number;
  }

  static std::string ToJson(const std::string& value, Type type) {
    if (type == Type::String) return '"' + value + '"';
    // A whole number gets ".0" so that the server reads it as a double. The recorded value stays
    // "7", which is the text that the driver returns for 7.0.
    return type == Type::Double && value.find('.') == value.npos ? value + ".0" : value;
  }

  void WriteRandomFile(const std::string& name, bool isJson, std::map<std::string, Values>& written) {
    std::vector<std::pair<std::string, Type>> columns = {{"k", Type::String}};
    // Columns a to d start as Integer, Bigint, Double and String. A third of them draw a new type
    // where that is allowed, and a quarter are left out of the file. Column k is always present
    // because it identifies the row.
    for (int i = 0; i < 4; ++i) {
      auto type = static_cast<Type>(i);
      // The server's planner may fail on a Parquet column that has both strings and numbers.
      if (Draw(3) == 0 && (isJson || type != Type::String)) type = static_cast<Type>(Draw(isJson ? 4 : 3));
      if (Draw(4) > 0) columns.emplace_back(std::string(1, static_cast<char>('a' + i)), type);
    }
    std::ranges::shuffle(columns, m_random);
    std::string json;
    for (int rows = 1 + Draw(3); rows > 0; --rows) {
      Values values;
      for (const auto& [column, type] : columns) {
        // The map is still empty at the first column, which therefore opens the object, while
        // later columns add a comma. The value must be stored only after this check.
        json += (values.empty() ? "{\"" : ", \"") + column + "\": ";
        json += ToJson(values[column] = DrawValue(type), type);
      }
      json += "}\n";
      written[values["k"]] = values;
    }
    if (isJson) return WriteFile(name + ".json", json);

    // The columns are copied from JSON so that they are nullable. If a Parquet file lacks a required column,
    // the server sends arbitrary values, which no client can distinguish from real ones.
    static constexpr const char* kTypeNames[] = {"INTEGER", "BIGINT", "DOUBLE", "VARCHAR"};
    std::string list;
    for (const auto& [column, type] : columns)
      list += ", CAST(" + column + " AS " + kTypeNames[static_cast<int>(type)] + ") AS " + column;
    // Lies outside the folder under test, so its rows are not read a second time. Each Parquet
    // file overwrites it.
    WriteFile("source.json", json);
    WriteParquet(name, "SELECT " + list.substr(2) + " FROM " + GetTable("source.json"));
  }

  static bool CanHold(SQLLEN sqlType, const std::string& value) {
    if (sqlType == SQL_VARCHAR) return true;
    // Judges by the text and not by the type that was written, so the string "7" fits into a
    // number column. "3000000000" fits into BIGINT but exceeds the INTEGER limit of 2147483647,
    // and "7.5" needs DOUBLE or VARCHAR.
    if (value[0] == 's') return false;
    if (sqlType == SQL_DOUBLE) return true;
    return value.find('.') == value.npos && (sqlType == SQL_BIGINT || std::stoll(value) <= INT32_MAX);
  }

  std::string GetWarnings() {
    std::string warnings;
    // Diagnostic records are numbered from 1, and the first empty one ends the list.
    for (SQLSMALLINT i = 1; !GetDiagnostic(SQL_HANDLE_STMT, application.statement, i).empty(); ++i)
      warnings += GetDiagnostic(SQL_HANDLE_STMT, application.statement, i);
    return warnings;
  }

  // Checks that each value arrives in its own column if the column's type can hold it, and that every other
  // value causes a warning.
  void Compare(const std::string& sql, Execution execution, std::map<std::string, Values> written) {
    ASSERT_TRUE(SQL_SUCCEEDED(Execute(application, sql, execution))) << application.GetError();
    std::string warnings = GetWarnings();
    const Row names = ReadNames(application);
    SQLRETURN result;
    while (SQL_SUCCEEDED(result = SQLFetch(application.statement))) {
      // Must come before GetText, because the next ODBC call on the statement discards the
      // diagnostics of the fetch.
      warnings += GetWarnings();
      Values read;
      // Reads the whole row first, since k can be at any position and is needed to find the
      // expected values.
      for (SQLUSMALLINT i = 1; i <= names.size(); ++i) read[names[i - 1]] = application.GetText(i);
      // Removes the row from this function's own copy of the record. A row that arrives twice is
      // thus not found the second time, and a row that never arrives is left over at the end.
      auto row = written.extract(read["k"]);
      ASSERT_TRUE(row) << read["k"];
      for (SQLUSMALLINT i = 1; i <= names.size(); ++i) {
        const std::string& name = names[i - 1];
        SQLLEN type = 0;
        SQLColAttribute(application.statement, i, SQL_DESC_CONCISE_TYPE, nullptr, 0, nullptr, &type);
        // Removes the column from the expected row, so that only columns missing from the result
        // remain after the loop.
        const auto value = row.mapped().extract(name);
        const bool arrives = value && CanHold(type, value.mapped());
        if (name == "dir0") continue;
        EXPECT_EQ(read[name], arrives ? value.mapped() : "NULL") << name << " of type " << type;
        // The warnings accumulate over the whole result, so one that was given at execution or for
        // an earlier row counts as well.
        if (value && !arrives) {
          EXPECT_THAT(warnings, testing::HasSubstr(name + " changed its type"));
        }
      }
      // What is left was written but has no column in the result. This can happen only with "*",
      // because the other query names all the columns.
      if (!row.mapped().empty()) {
        EXPECT_THAT(warnings, testing::HasSubstr("Late-appearing"));
      }
    }
    EXPECT_EQ(result, SQL_NO_DATA) << application.GetError();
    EXPECT_THAT(written, testing::IsEmpty());
  }

  // Seeded only by the flag, so the same seed repeats the same draws.
  std::mt19937 m_random{static_cast<unsigned>(GTEST_FLAG_GET(random_seed))};
  int m_lastNumber = 0;
};

// Run with --gtest_random_seed=N to generate other folders.
TEST_F(RandomFolders, AreReadAsTheyWereWritten) {
  // The remainder of i by 4 covers each pair of format and slice target: even folders are JSON and
  // odd ones Parquet, and the first two of each four use a target of 1.
  for (int i = 0; i < 16; ++i) {
    const std::string folder = "t" + std::to_string(i);
    std::map<std::string, Values> written;
    for (int file = 2 + Draw(3); file > 0; --file)
      WriteRandomFile(folder + '/' + std::to_string(file), i % 2 == 0, written);
    // With a slice target of 1, several fragments read the files, and their batches alternate.
    Query(application,
          std::string("ALTER SESSION SET `planner.slice_target` = ") + (i % 4 < 2 ? "1" : "100000"));
    for (const char* columns : {"*", "d, k, c, b, a"}) {
      for (const Execution execution : kExecutions) {
        const std::string sql = std::string("SELECT ") + columns + " FROM " + GetTable(folder);
        SCOPED_TRACE(testing::Message() << execution << ": " << sql);
        Compare(sql, execution, written);
        // Closed here and not in Compare, which returns early when an assertion fails and would
        // leave the cursor open for the next query.
        application.Close();
      }
    }
  }
}

}  // namespace
}  // namespace Kovra
