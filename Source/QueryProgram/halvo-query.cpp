// halvo-query executes statements on one connection, and prints each result as a table with one line per row.
// ./run calls it:   halvo-query CONNECTION_STRING STATEMENT...

#include <sql.h>
#include <sqlext.h>
#include <strings.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <set>
#include <string>
#include <string_view>

#include "Sql/Scanner.h"

namespace {

constexpr char kSeparator = '\x1f';
constexpr char kPrintTable[] = "LC_ALL=C.UTF-8 column -L -t -s '\x1f' -o ' | '";

SQLCHAR* ToSql(char* text) { return reinterpret_cast<SQLCHAR*>(text); }

// Prints the errors and warnings of a call, each different message once. Returns false if the call failed.
bool Check(SQLRETURN result, SQLSMALLINT type, SQLHANDLE handle) {
  static std::set<std::string> printed;
  if (result == SQL_SUCCESS || result == SQL_NO_DATA) return true;
  char state[6], text[INT16_MAX];
  for (SQLSMALLINT i = 1; SQL_SUCCEEDED(
           SQLGetDiagRec(type, handle, i, ToSql(state), nullptr, ToSql(text), sizeof text, nullptr));
       ++i) {
    const auto [message, isNew] = printed.insert(std::string("[") + state + "]" + text);
    if (isNew) std::fprintf(stderr, "%s\n", message->c_str());
  }
  return result == SQL_SUCCESS_WITH_INFO;
}

// Appends a cell to a line of the table. A line break and the blanks after it become one blank.
void AppendCell(std::string& line, std::string_view text) {
  constexpr std::string_view kBreaks("\n\r\x1f\0", 4), kBreaksAndBlanks("\n\r\x1f\0 ", 5);
  for (std::size_t end; (end = text.find_first_of(kBreaks)) != text.npos;) {
    line.append(text.substr(0, end)) += ' ';
    text.remove_prefix(std::min(text.find_first_not_of(kBreaksAndBlanks, end), text.size()));
  }
  line.append(text) += kSeparator;
}

// Reads a column of the current row as text. A NULL is empty.
bool ReadValue(SQLHSTMT statement, SQLUSMALLINT column, std::string& value) {
  value.clear();
  for (char part[INT16_MAX];;) {
    SQLLEN length = 0;  // of the rest of the value
    const SQLRETURN result = SQLGetData(statement, column, SQL_C_CHAR, part, sizeof part, &length);
    const bool hasMore =
        result == SQL_SUCCESS_WITH_INFO && (length == SQL_NO_TOTAL || length >= SQLLEN(sizeof part));
    if (!hasMore && !Check(result, SQL_HANDLE_STMT, statement)) return false;
    if (length != SQL_NULL_DATA) value.append(part, hasMore ? sizeof part - 1 : length);
    if (!hasMore) return true;
  }
}

// Prints the rows, and returns false if they are incomplete. The first column of a query plan keeps its
// lines.
bool PrintRows(SQLHSTMT statement, SQLUSMALLINT columns, bool isPlan, std::FILE* table) {
  std::string line, value;
  for (SQLUSMALLINT column = 1; column <= columns; ++column) {
    char name[INT16_MAX] = "";
    SQLColAttribute(statement, column, SQL_DESC_LABEL, name, sizeof name, nullptr, nullptr);
    AppendCell(line, name);
  }
  for (;;) {
    line.back() = '\n';
    std::fwrite(line.data(), 1, line.size(), table);
    line.clear();
    const SQLRETURN result = SQLFetch(statement);
    if (!Check(result, SQL_HANDLE_STMT, statement)) return false;
    if (result == SQL_NO_DATA) return true;
    for (SQLUSMALLINT column = 1; column <= columns; ++column) {
      if (!ReadValue(statement, column, value)) return false;
      if (isPlan && column == 1) {
        line.append(value) += kSeparator;
      } else {
        AppendCell(line, value);
      }
    }
  }
}

bool Execute(SQLHSTMT statement, char* sql) {
  SQLSMALLINT columns = 0;
  if (!Check(SQLExecDirect(statement, ToSql(sql), SQL_NTS), SQL_HANDLE_STMT, statement)) return false;
  if (!Check(SQLNumResultCols(statement, &columns), SQL_HANDLE_STMT, statement)) return false;
  if (columns == 0) return true;
  std::FILE* const table = popen(kPrintTable, "w");
  if (!table) return std::perror("The table can't be printed"), false;
  const auto tokens = Kovra::Sql::Tokenize<char>(sql, {});
  const bool isPlan = strncasecmp(tokens[0].text.data(), "EXPLAIN", 7) == 0;
  const bool isComplete = PrintRows(statement, columns, isPlan, table);
  SQLFreeStmt(statement, SQL_CLOSE);
  return pclose(table) == 0 && isComplete;
}

}  // namespace

int main(int count, char** arguments) {
  SQLHENV environment;
  SQLHDBC connection;
  SQLHSTMT statement;
  SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment);
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
  SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
  const SQLRETURN result = SQLDriverConnect(connection, nullptr, ToSql(arguments[1]), SQL_NTS, nullptr, 0,
                                            nullptr, SQL_DRIVER_NOPROMPT);
  if (!Check(result, SQL_HANDLE_DBC, connection)) return 1;
  SQLAllocHandle(SQL_HANDLE_STMT, connection, &statement);
  const bool hasSucceeded =
      std::all_of(arguments + 2, arguments + count, [&](char* sql) { return Execute(statement, sql); });
  SQLFreeHandle(SQL_HANDLE_STMT, statement);
  SQLDisconnect(connection);
  SQLFreeHandle(SQL_HANDLE_DBC, connection);
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
  return hasSucceeded ? 0 : 1;
}
