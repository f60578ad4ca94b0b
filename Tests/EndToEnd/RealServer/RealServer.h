#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "EndToEnd/Application.h"

namespace Kovra {

// Returns a variable that ./drill-server sets for the command that it runs.
inline std::string GetServerVariable(const char* name) {
  if (const char* value = std::getenv(name)) return value;
  throw std::runtime_error(std::string(name) + " is not set. Run this program with ./drill-server.");
}

// Returns the connection string of the real server. `settings` take precedence over the defaults.
inline std::string RealServerConnectionString(const std::string& settings = "") {
  return MakeConnectionString(GetServerVariable("DRILL_SERVER"),
                              settings + ';' + GetServerVariable("DRILL_LOGIN"));
}

enum class Execution { Direct, Prepared };
inline constexpr Execution kExecutions[] = {Execution::Direct, Execution::Prepared};

inline std::ostream& operator<<(std::ostream& stream, Execution execution) {
  return stream << (execution == Execution::Direct ? "direct" : "prepared");
}

inline SQLRETURN Execute(Application& application, const std::string& sql, Execution execution) {
  if (execution == Execution::Direct) return application.Execute(sql);
  const SQLRETURN result = SQLPrepare(application.statement, ToSql(sql), SQL_NTS);
  return SQL_SUCCEEDED(result) ? SQLExecute(application.statement) : result;
}

using Row = std::vector<std::string>;
using Rows = std::vector<Row>;

// A whole result, with every value as a string and NULL as "NULL".
struct Table {
  Row names;
  Rows rows;
};

// Returns the column names of the prepared or executed statement.
inline Row ReadNames(Application& application) {
  Row names;
  SQLSMALLINT columns = 0;
  SQLNumResultCols(application.statement, &columns);
  for (SQLSMALLINT i = 1; i <= columns; ++i) {
    char name[300] = "";
    SQLColAttribute(application.statement, i, SQL_DESC_NAME, name, sizeof name, nullptr, nullptr);
    names.push_back(name);
  }
  return names;
}

// Reads the rest of the open result and closes the cursor. An error fails the test.
inline Table ReadTable(Application& application) {
  Table table{ReadNames(application), {}};
  const auto columns = static_cast<SQLSMALLINT>(table.names.size());
  SQLRETURN result = SQL_NO_DATA;
  while (columns > 0 && SQL_SUCCEEDED(result = SQLFetch(application.statement))) {
    Row& row = table.rows.emplace_back();
    for (SQLSMALLINT i = 1; i <= columns; ++i) row.push_back(application.GetText(i));
  }
  EXPECT_EQ(result, SQL_NO_DATA) << application.GetError();
  application.Close();
  return table;
}

// Executes a statement and reads its result. An error fails the test.
inline Table Query(Application& application, const std::string& sql,
                   Execution execution = Execution::Direct) {
  if (SQL_SUCCEEDED(Execute(application, sql, execution))) return ReadTable(application);
  ADD_FAILURE() << execution << ": " << sql << '\n' << application.GetError();
  return {};
}

// Gives each test a connection to the real server, and a folder of its own in the schema dfs.tmp.
class RealServer : public testing::Test {
 protected:
  // Returns the SQL name of a file or folder in the test's folder, for FROM or CREATE TABLE.
  std::string GetTable(const std::string& name) const {
    return "dfs.tmp.`" + std::filesystem::relative(m_folder.GetPath(name), m_workspace).string() + '`';
  }

  // Writes a file, such as "t/0.json", into the test's folder.
  void WriteFile(const std::string& name, const std::string& content) const {
    std::filesystem::create_directories(std::filesystem::path(m_folder.GetPath(name)).parent_path());
    m_folder.Write(name, content);
  }

  // Copies a file from the folder of this header into the test's folder.
  void CopyFile(const std::string& name) const {
    std::filesystem::copy(PROJECT_FOLDER "/Tests/EndToEnd/RealServer/" + name, m_folder.GetPath(name));
  }

  // Lets the server write the result of a query as a folder of Parquet files, such as "t/0".
  void WriteParquet(const std::string& name, const std::string& query) {
    Query(application, "CREATE TABLE " + GetTable(name) + " AS " + query);
  }

  Application application{RealServerConnectionString()};

 private:
  const std::string m_workspace = GetServerVariable("DRILL_WORKSPACE");
  const TemporaryFolder m_folder{m_workspace};
};

}  // namespace Kovra
