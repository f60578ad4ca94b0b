/*
 * Binds parameters, executes small scripts, and compares the returned rows, diagnostics, status
 * arrays and output buffers with the expected ones. The fixture Parameters owns one connection
 * with one statement; tests bind and set attributes on it, call Execute, look at GetDiagnostics,
 * and then call Read, which also closes the cursor. That order matters, because the calls in Read
 * discard the diagnostic records. Bindings and attributes outlive an execution, so the loops reuse
 * or replace them. DataAtExecution adds Send, which answers the driver's requests for values that
 * were not bound. Two tests outside the fixtures open their own connections, also to Drill.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <set>
#include <string>
#include <vector>

#include "Application.h"

// Tests parameters through the driver manager. The test driver returns the values that its data source
// received. DSI/ParameterExecutor.h describes the statements that it accepts.
namespace Kovra {
namespace {

using namespace std::string_literals;

// GoogleTest creates a new fixture object for each test, so attributes and bindings never pass
// from one test to another. Within a test they stay until they are replaced or reset.
class Parameters : public testing::Test {
 protected:
  SQLHSTMT GetStatement() const { return m_application.statement; }

  // The order differs from SQLBindParameter: the rarely needed arguments come last, so that they
  // can have defaults. A capacity of 0 suits fixed-size types, whose size is known from the type.
  // For arrays of text, the capacity is also the distance between two values.
  SQLRETURN Bind(SQLUSMALLINT number, SQLSMALLINT cType, SQLSMALLINT sqlType, SQLULEN size, void* value,
                 SQLLEN* length, SQLLEN capacity = 0, SQLSMALLINT direction = SQL_PARAM_INPUT,
                 SQLSMALLINT digits = 0) {
    return SQLBindParameter(GetStatement(), number, direction, cType, sqlType, size, digits, value, capacity,
                            length);
  }
  SQLRETURN Set(SQLINTEGER attribute, void* value) {
    return SQLSetStmtAttr(GetStatement(), attribute, value, 0);
  }
  // ODBC passes integer attributes in the pointer argument itself. A literal 0 would be ambiguous
  // between the two overloads, whereas nullptr selects the one for pointers.
  SQLRETURN Set(SQLINTEGER attribute, SQLULEN value) {
    return Set(attribute, reinterpret_cast<void*>(value));
  }

  // Returns a short name for a return code, or the SQLSTATE for an error.
  std::string Outcome(SQLRETURN result) {
    switch (result) {
      case SQL_SUCCESS:
        return "OK";
      case SQL_SUCCESS_WITH_INFO:
        return "info";
      case SQL_NO_DATA:
        return "no data";
      case SQL_NEED_DATA:
        return "need data";
      default:
        // The error text starts with the SQLSTATE, so five characters of it are enough, such as
        // "22018". Any return code that isn't listed above ends up here too.
        return m_application.GetError().substr(0, 5);
    }
  }
  std::string Execute(const std::string& sql) { return Outcome(m_application.Execute(sql)); }

  // Returns all rows of the result as a string, such as "1 a, 2 b", and closes the cursor.
  std::string Read() {
    // Without a result set, the count stays 0. The loop then makes no fetch, which would be an
    // error without a cursor, and the result is an empty string.
    SQLSMALLINT columns = 0;
    SQLNumResultCols(GetStatement(), &columns);
    std::string rows;
    while (columns > 0 && SQL_SUCCEEDED(SQLFetch(GetStatement()))) {
      if (!rows.empty()) rows += ", ";
      for (SQLSMALLINT i = 1; i <= columns; ++i)
        rows += (i > 1 ? " " : "") + m_application.GetText(static_cast<SQLUSMALLINT>(i));
    }
    // Unlike SQLCloseCursor, this call is no error if no cursor is open, so Read also works after
    // a failed execution.
    SQLFreeStmt(GetStatement(), SQL_CLOSE);
    return rows;
  }

  // Returns the SQLSTATE and position of each diagnostic record, such as "23000 2/1" for row 2 and column 1.
  std::string GetDiagnostics() {
    std::string diagnostics;
    SQLCHAR state[6];
    // Records are numbered from 1, and the first number without a record ends the loop. The
    // diagnostic functions don't clear the records, so this method can be called repeatedly.
    for (SQLSMALLINT i = 1; SQL_SUCCEEDED(
             SQLGetDiagRec(SQL_HANDLE_STMT, GetStatement(), i, state, nullptr, nullptr, 0, nullptr));
         ++i) {
      // The types must match the fields: ODBC writes the row number as SQLLEN but the column
      // number as SQLINTEGER.
      SQLLEN row = 0;
      SQLINTEGER column = 0;
      SQLGetDiagField(SQL_HANDLE_STMT, GetStatement(), i, SQL_DIAG_ROW_NUMBER, &row, 0, nullptr);
      SQLGetDiagField(SQL_HANDLE_STMT, GetStatement(), i, SQL_DIAG_COLUMN_NUMBER, &column, 0, nullptr);
      diagnostics += (i > 1 ? ", " : "") + std::string(reinterpret_cast<char*>(state)) + " " +
                     std::to_string(row) + "/" + std::to_string(column);
    }
    return diagnostics;
  }

  Application m_application{"DRIVER=TestDriver"};
};

TEST_F(Parameters, CanBeBoundBeforeAndAfterPreparing) {
  SQLINTEGER number = -42;
  // The text has five characters but seven bytes in UTF-8. It is bound with a column size of 5, so
  // the driver has to count characters.
  char text[] = "Gr\u00fc\u00dfe";
  SQLLEN length = SQL_NTS;
  const auto bind = [&] {
    EXPECT_EQ(Bind(1, SQL_C_SLONG, SQL_INTEGER, 0, &number, nullptr), SQL_SUCCESS);
    EXPECT_EQ(Bind(2, SQL_C_CHAR, SQL_VARCHAR, 5, text, &length), SQL_SUCCESS);
  };
  for (const SQLULEN isAutomatic : {SQL_TRUE, SQL_FALSE}) {
    for (const bool bindsFirst : {true, false}) {
      for (const char* sql : {"? ?", "? ? describe 5 12l10;"}) {
        SCOPED_TRACE(testing::Message() << isAutomatic << bindsFirst << sql);
        // Without the reset, the bindings of the previous turn would still be there, and binding
        // after preparing would not be tested.
        SQLFreeStmt(GetStatement(), SQL_RESET_PARAMS);
        EXPECT_EQ(Set(SQL_ATTR_ENABLE_AUTO_IPD, isAutomatic), SQL_SUCCESS);
        if (bindsFirst) bind();
        EXPECT_EQ(SQLPrepare(GetStatement(), ToSql(sql), SQL_NTS), SQL_SUCCESS);
        SQLSMALLINT count = 0;
        EXPECT_EQ(SQLNumParams(GetStatement(), &count), SQL_SUCCESS);
        EXPECT_EQ(count, 2);
        if (!bindsFirst) bind();
        // The second turn executes the same prepared statement with the same bindings, after Read
        // has closed the first cursor.
        for (int i = 0; i < 2; ++i) {
          EXPECT_EQ(Outcome(SQLExecute(GetStatement())), "OK") << GetDiagnostics();
          EXPECT_EQ(Read(), "-42 Gr\u00fc\u00dfe");
        }
      }
    }
  }
}

TEST_F(Parameters, AreDescribed) {
  SQLSMALLINT type, digits, nullable;
  SQLULEN size;
  // Gives "type:size:digits", or the SQLSTATE if the call fails.
  const auto describe = [&](SQLUSMALLINT number) {
    const SQLRETURN result = SQLDescribeParam(GetStatement(), number, &type, &size, &digits, &nullable);
    if (result != SQL_SUCCESS) return Outcome(result);
    return std::to_string(type) + ":" + std::to_string(size) + ":" + std::to_string(digits);
  };
  // Each description starts with the number of an SQL type: 4 is SQL_INTEGER, 3 SQL_DECIMAL, 12
  // SQL_VARCHAR and 93 SQL_TYPE_TIMESTAMP. Thus 3p10s2 comes back as type 3 with size 10 and 2
  // digits.
  ASSERT_EQ(SQLPrepare(GetStatement(), ToSql("? ? ? ? describe 4 3p10s2 12l20 93p3;"), SQL_NTS), SQL_SUCCESS);
  EXPECT_EQ(describe(1), "4:10:0");
  EXPECT_EQ(describe(2), "3:10:2");
  EXPECT_EQ(describe(3), "12:20:0");
  // The size of a timestamp is its length as text: 19 characters up to the seconds, the point, and
  // 3 digits make 23.
  EXPECT_EQ(describe(4), "93:23:3");
  // There is no fifth marker, so its number is invalid.
  EXPECT_EQ(describe(5), "07009");
  // A later binding takes precedence over the data source's description.
  char text[] = "1.5";
  EXPECT_EQ(Bind(1, SQL_C_CHAR, SQL_NUMERIC, 5, text, nullptr, 0, SQL_PARAM_INPUT, 1), SQL_SUCCESS);
  EXPECT_EQ(describe(1), "2:5:1");
}

// One set for binding by row. The driver steps from one set to the next by the size of this
// struct, which includes any padding.
struct ParameterSet {
  SQLINTEGER number;
  SQLLEN numberLength;
  char text[6];
  SQLLEN textLength;
};

TEST_F(Parameters, CanBeBoundAsArrays) {
  for (const SQLULEN size : {1, 3, 1000}) {
    for (const bool isByRow : {false, true}) {
      SCOPED_TRACE(testing::Message() << size << (isByRow ? " by row" : " by column"));
      // Row 0 is bound but stays empty, and the data starts in row 1. Only a driver that adds the
      // bind offset finds it.
      std::vector<ParameterSet> rows(size + 1);
      std::vector<SQLINTEGER> numbers(size);
      std::vector<char> texts(size * 6);
      std::vector<SQLLEN> numberLengths(size), textLengths(size);
      // The value 77 is no parameter status, so an element that the driver doesn't write is
      // noticed.
      std::vector<SQLUSMALLINT> operations(size, SQL_PARAM_PROCEED), status(size, 77);
      std::string expected;
      // The driver gets a pointer to the offset. One struct size moves each bound address, of
      // values and lengths alike, from row 0 to row 1.
      SQLLEN offset = isByRow ? sizeof(ParameterSet) : 0;
      for (SQLULEN i = 0; i < size; ++i) {
        const std::string text = std::to_string(i);
        // The index modulo 5 selects the kind of length: 1 is NULL, 2 the default, 3
        // null-terminated, and 0 and 4 give the real length.
        const SQLLEN length = i % 5 == 1   ? SQL_NULL_DATA
                              : i % 5 == 2 ? SQL_DEFAULT_PARAM
                              : i % 5 == 3 ? SQL_NTS
                                           : SQLLEN(text.size());
        rows[i + 1].number = numbers[i] = static_cast<SQLINTEGER>(i);
        rows[i + 1].textLength = textLengths[i] = length;
        // std::string::copy adds no terminator. The buffers are filled with zeros and have six
        // bytes for each text, so the last byte still ends it, as SQL_NTS requires.
        text.copy(rows[i + 1].text, 5);
        text.copy(&texts[i * 6], 5);
        // The sets 1, 8, 15 and so on are ignored and must not appear in the result. With three
        // sets, the expected rows are "0 0, 2 default".
        if (i % 7 == 1) {
          operations[i] = SQL_PARAM_IGNORE;
          continue;
        }
        expected += (expected.empty() ? "" : ", ") + text + " " +
                    (i % 5 == 1   ? "NULL"
                     : i % 5 == 2 ? "default"
                                  : text);
      }
      SQLULEN processed = 77;
      Set(SQL_ATTR_PARAMSET_SIZE, size);
      Set(SQL_ATTR_PARAM_BIND_TYPE, isByRow ? sizeof(ParameterSet) : SQL_PARAM_BIND_BY_COLUMN);
      Set(SQL_ATTR_PARAM_BIND_OFFSET_PTR, &offset);
      Set(SQL_ATTR_PARAM_OPERATION_PTR, operations.data());
      Set(SQL_ATTR_PARAM_STATUS_PTR, status.data());
      Set(SQL_ATTR_PARAMS_PROCESSED_PTR, &processed);
      if (isByRow) {
        Bind(1, SQL_C_SLONG, SQL_INTEGER, 0, &rows[0].number, &rows[0].numberLength);
        Bind(2, SQL_C_CHAR, SQL_VARCHAR, 7, rows[0].text, &rows[0].textLength, sizeof rows[0].text);
      } else {
        // With SQL_C_DEFAULT, the driver derives the C type from the SQL type, here a 32-bit
        // integer and a character string. The lengths of the numbers are 0, which doesn't matter
        // for a fixed-size type.
        Bind(1, SQL_C_DEFAULT, SQL_INTEGER, 0, numbers.data(), numberLengths.data());
        Bind(2, SQL_C_DEFAULT, SQL_VARCHAR, 7, texts.data(), textLengths.data(), 6);
      }
      ASSERT_EQ(Execute("? ?"), "OK") << GetDiagnostics();
      EXPECT_EQ(Read(), expected);
      // The ignored sets count as processed too.
      EXPECT_EQ(processed, size);
      for (SQLULEN i = 0; i < size; ++i)
        EXPECT_EQ(status[i], operations[i] == SQL_PARAM_IGNORE ? SQL_PARAM_UNUSED : SQL_PARAM_SUCCESS) << i;
    }
  }
}

// The second of five sets is ignored. Other sets fail in one of three ways: a value can't be converted, the
// data source rejects the set, or the data source stops executing.
TEST_F(Parameters, ReportWhichSetFailed) {
  constexpr SQLUSMALLINT kOk = SQL_PARAM_SUCCESS, kInfo = SQL_PARAM_SUCCESS_WITH_INFO,
                         kError = SQL_PARAM_ERROR, kUnused = SQL_PARAM_UNUSED;
  // With the second set ignored, set 2 of a script is row 3 of the application and set 3 is row 4.
  // So "fail=2; warn=3;" is reported as 3/1 and 4/1. After a failed set, the data source goes on,
  // and the call gives "info" as long as one set succeeds. A failed conversion or a stop ends the
  // execution and makes the call fail.
  const struct {
    const char* sql;  // The set numbers in the script don't count the ignored set.
    int badValue;     // the index of the invalid value, or -1
    const char *outcome, *diagnostics, *rows;
    std::array<SQLUSMALLINT, 5> status;
    // A set whose value can't be converted is counted: the bad index 2 gives 3. With "stop=2;",
    // only the set before the stop is counted, which gives 1.
    SQLULEN processed;
  } cases[] = {
      {"?", -1, "OK", "", "0, 2, 3, 4", {kOk, kUnused, kOk, kOk, kOk}, 5},
      {"?", 0, "22018", "22018 1/1", "", {kError, kUnused, kUnused, kUnused, kUnused}, 1},
      {"?", 2, "22018", "22018 3/1", "", {kOk, kUnused, kError, kUnused, kUnused}, 3},
      {"?", 4, "22018", "22018 5/1", "", {kOk, kUnused, kOk, kOk, kError}, 5},
      {"? post", 2, "22018", "22018 3/1, 22018 3/1", "", {kOk, kUnused, kError, kUnused, kUnused}, 3},
      {"? replace", 2, "23000", "23000 3/1", "", {kOk, kUnused, kError, kUnused, kUnused}, 3},
      {"? fail=1;", -1, "info", "23000 1/1", "0, 2, 3, 4", {kError, kUnused, kOk, kOk, kOk}, 5},
      {"? fail=2; warn=3;",
       -1,
       "info",
       "23000 3/1, 01000 4/1",
       "0, 2, 3, 4",
       {kOk, kUnused, kError, kInfo, kOk},
       5},
      {"? fail=4;", -1, "info", "23000 5/1", "0, 2, 3, 4", {kOk, kUnused, kOk, kOk, kError}, 5},
      {"? stop=2;", -1, "23000", "23000 3/1", "", {kOk, kUnused, kUnused, kUnused, kUnused}, 1},
      {"? fail=1; fail=2; fail=3; fail=4;",
       -1,
       "23000",
       "23000 1/1, 23000 3/1, 23000 4/1, 23000 5/1",
       "",
       {kError, kUnused, kError, kError, kError},
       5},
  };
  // The elements without an initializer are 0, which is SQL_PARAM_PROCEED.
  std::array<SQLUSMALLINT, 5> operations{SQL_PARAM_PROCEED, SQL_PARAM_IGNORE}, status;
  SQLULEN processed;
  // Each value is one character and a terminator. The terminator is needed because the test binds
  // no lengths.
  char values[5][2] = {};
  Set(SQL_ATTR_PARAMSET_SIZE, 5);
  Set(SQL_ATTR_PARAM_OPERATION_PTR, operations.data());
  Bind(1, SQL_C_CHAR, SQL_INTEGER, 0, values, nullptr, 2);
  for (const auto& test : cases) {
    for (const bool hasStatus : {true, false}) {
      SCOPED_TRACE(testing::Message() << test.sql << test.badValue << hasStatus);
      // The values are "0" to "4", except that an 'x' replaces the bad one, which can't become an
      // integer.
      for (int i = 0; i < 5; ++i) values[i][0] = static_cast<char>(i == test.badValue ? 'x' : '0' + i);
      status.fill(77);
      // Both pointers are optional in ODBC. Without them, the outcome, diagnostics and rows must
      // stay the same.
      Set(SQL_ATTR_PARAM_STATUS_PTR, hasStatus ? status.data() : nullptr);
      Set(SQL_ATTR_PARAMS_PROCESSED_PTR, hasStatus ? &processed : nullptr);
      EXPECT_EQ(Execute(test.sql), test.outcome);
      EXPECT_EQ(GetDiagnostics(), test.diagnostics);
      EXPECT_EQ(Read(), test.rows);
      if (!hasStatus) continue;
      EXPECT_EQ(status, test.status);
      EXPECT_EQ(processed, test.processed);
    }
  }
}

TEST_F(Parameters, OfAllSetsMayBeIgnored) {
  SQLINTEGER values[3] = {};
  SQLUSMALLINT operations[3] = {SQL_PARAM_IGNORE, SQL_PARAM_IGNORE, SQL_PARAM_IGNORE};
  SQLULEN processed = 77;
  Set(SQL_ATTR_PARAMSET_SIZE, 3);
  Set(SQL_ATTR_PARAM_OPERATION_PTR, operations);
  Set(SQL_ATTR_PARAMS_PROCESSED_PTR, &processed);
  Bind(1, SQL_C_SLONG, SQL_INTEGER, 0, values, nullptr);
  // No set reaches the data source, so the call returns SQL_NO_DATA, yet all three sets count as
  // processed.
  EXPECT_EQ(Execute("?"), "no data");
  EXPECT_EQ(processed, 3u);
}

// The row number in a message is the position in the application's array, so it counts ignored sets too.
TEST_F(Parameters, NameTheSetInMessages) {
  // The third value, 2^40, is too large for SQL_INTEGER. The second is ignored, so a driver that
  // counted only executed sets would name row 2.
  SQLBIGINT values[3] = {1, 2, SQLBIGINT{1} << 40};
  SQLUSMALLINT operations[3] = {SQL_PARAM_PROCEED, SQL_PARAM_IGNORE, SQL_PARAM_PROCEED};
  Set(SQL_ATTR_PARAMSET_SIZE, 3);
  Set(SQL_ATTR_PARAM_OPERATION_PTR, operations);
  Bind(1, SQL_C_SBIGINT, SQL_INTEGER, 0, values, nullptr);
  // Checks the position twice: in the fields of the diagnostic record and in the text of the
  // message.
  const auto expectPosition = [&](const std::string& column) {
    EXPECT_EQ(GetDiagnostics(), "22003 3/" + column);
    EXPECT_NE(m_application.GetError().find("column " + column + " of row 3"), std::string::npos)
        << m_application.GetError();
  };
  EXPECT_EQ(Execute("?"), "22003");
  expectPosition("1");

  // Now only the third value is sent during execution, so the same error has to come from
  // SQLPutData.
  SQLLEN lengths[3] = {0, 0, SQL_DATA_AT_EXEC};
  SQLPOINTER token;
  Bind(1, SQL_C_SBIGINT, SQL_INTEGER, 0, values, lengths);
  EXPECT_EQ(Execute("?"), "need data");
  EXPECT_EQ(Outcome(SQLParamData(GetStatement(), &token)), "need data");
  // The length of 0 is ignored, because SQL_C_SBIGINT has a fixed size.
  EXPECT_EQ(Outcome(SQLPutData(GetStatement(), &values[2], 0)), "22003");
  expectPosition("1");

  SQLINTEGER numbers[3] = {1, 2, 1000};
  Bind(1, SQL_C_SLONG, SQL_INTEGER, 0, numbers, nullptr);
  // The output buffer takes signed bytes, up to 127, so the 1000 of the third set doesn't fit when
  // it comes back. The statement has already run by then, so this is only a warning, and it names
  // column 2.
  Bind(2, SQL_C_STINYINT, SQL_INTEGER, 0, values, nullptr, 0, SQL_PARAM_OUTPUT);
  EXPECT_EQ(Execute("? ?"), "info");
  expectPosition("2");
}

TEST_F(Parameters, ReturnOutputValues) {
  for (const char* sql : {"? ? ?", "? ? ? late", "? ? ? late count"}) {
    SCOPED_TRACE(sql);
    // An output element has five bytes, room for four characters and the terminator. "second" is
    // therefore cut to "seco", while its length is reported as the full 6.
    char input[2][8] = {"first", "second"}, both[2][8] = {"one", "two"}, output[2][5] = {};
    // The second value of the first parameter is NULL in spite of the text in its buffer, and must
    // come back as NULL.
    SQLLEN inputLengths[2] = {SQL_NTS, SQL_NTS}, bothLengths[2] = {SQL_NTS, SQL_NULL_DATA}, outputLengths[2];
    SQLUSMALLINT status[2];
    Set(SQL_ATTR_PARAMSET_SIZE, 2);
    Set(SQL_ATTR_PARAM_STATUS_PTR, status);
    Bind(1, SQL_C_CHAR, SQL_VARCHAR, 10, both, bothLengths, 8, SQL_PARAM_INPUT_OUTPUT);
    Bind(2, SQL_C_CHAR, SQL_VARCHAR, 10, input, inputLengths, 8);
    Bind(3, SQL_C_CHAR, SQL_VARCHAR, 10, output, outputLengths, 5, SQL_PARAM_OUTPUT);
    // With "late", the output arrives only with the call of SQLMoreResults. Until then there is
    // nothing to truncate, so the execution gives no warning.
    const bool isLate = std::string(sql).find("late") != std::string::npos;
    EXPECT_EQ(Execute(sql), isLate ? "OK" : "info");
    if (isLate) {
      // The buffer must still be untouched at this point.
      EXPECT_STREQ(output[0], "");
      EXPECT_EQ(Outcome(SQLMoreResults(GetStatement())), "no data");
    } else {
      EXPECT_EQ(GetDiagnostics(), "01004 1/3, 01004 2/3");
    }
    EXPECT_STREQ(output[0], "firs");
    EXPECT_STREQ(output[1], "seco");
    EXPECT_EQ(outputLengths[1], 6);
    EXPECT_STREQ(both[0], "one");
    EXPECT_EQ(bothLengths[1], SQL_NULL_DATA);
    // The truncation warning also shows in the status of the set, even if the output came late.
    EXPECT_EQ(status[0], SQL_PARAM_SUCCESS_WITH_INFO);
    SQLFreeStmt(GetStatement(), SQL_CLOSE);
  }
}

// The last of three sets fails, which ends the execution.
TEST_F(Parameters, ReturnTheOutputOfEarlierSetsAfterAFailure) {
  const struct {
    const char* sql;
    // Selects how the third value, "3x", fails. A length of 2 includes the 'x', which is no
    // number. A length of 1 leaves "3", which converts, so only the script's stop can end the
    // execution.
    SQLLEN thirdLength;
    const char* diagnostics;
    SQLUSMALLINT thirdStatus;
  } cases[] = {{"? ?", 2, "22018 3/1", SQL_PARAM_ERROR},
               {"? ? strict", SQL_DEFAULT_PARAM, "07S01 3/1", SQL_PARAM_ERROR},
               {"? ? stop=3;", 1, "23000 3/1", SQL_PARAM_UNUSED}};
  for (const auto& [sql, thirdLength, diagnostics, thirdStatus] : cases) {
    SCOPED_TRACE(sql);
    char inputs[3][3] = {"1", "2", "3x"};
    SQLLEN inputLengths[3] = {1, 1, thirdLength};
    // A 77 that is still there after the call shows that the driver wrote nothing for that set.
    std::array<SQLINTEGER, 3> outputs{77, 77, 77};
    std::array<SQLLEN, 3> outputLengths{77, 77, 77};
    std::array<SQLUSMALLINT, 3> status;
    Set(SQL_ATTR_PARAMSET_SIZE, 3);
    Set(SQL_ATTR_PARAM_STATUS_PTR, status.data());
    Bind(1, SQL_C_CHAR, SQL_INTEGER, 0, inputs, inputLengths, 3);
    Bind(2, SQL_C_SLONG, SQL_INTEGER, 0, outputs.data(), outputLengths.data(), 0, SQL_PARAM_OUTPUT);
    EXPECT_EQ(m_application.Execute(sql), SQL_ERROR);
    EXPECT_EQ(GetDiagnostics(), diagnostics);
    EXPECT_EQ(status, (std::array<SQLUSMALLINT, 3>{SQL_PARAM_SUCCESS, SQL_PARAM_SUCCESS, thirdStatus}));
    // The first two sets ran before the failure, so their output must be delivered although the
    // call returns an error.
    EXPECT_EQ(outputs, (std::array<SQLINTEGER, 3>{1, 2, 77}));
    // The length of an SQLINTEGER is 4 bytes.
    EXPECT_EQ(outputLengths, (std::array<SQLLEN, 3>{4, 4, 77}));
  }
}

TEST_F(Parameters, LateOutputStaysWithinTheCurrentArrays) {
  SQLINTEGER inputs[3] = {1, 2, 3}, oldOutputs[3];
  SQLUSMALLINT operations[3] = {SQL_PARAM_PROCEED, SQL_PARAM_IGNORE, SQL_PARAM_PROCEED};
  // The first turn executes all three sets, the second only the first and third.
  for (SQLUSMALLINT* const operationArray : {static_cast<SQLUSMALLINT*>(nullptr), operations}) {
    Set(SQL_ATTR_PARAMSET_SIZE, 3);
    Set(SQL_ATTR_PARAM_OPERATION_PTR, operationArray);
    Bind(1, SQL_C_SLONG, SQL_INTEGER, 0, inputs, nullptr);
    Bind(2, SQL_C_SLONG, SQL_INTEGER, 0, oldOutputs, nullptr, 0, SQL_PARAM_OUTPUT);
    ASSERT_EQ(Execute("? ? late count"), "OK");

    std::array<SQLINTEGER, 3> outputs{77, 77, 77};
    std::array<SQLUSMALLINT, 3> status{77, 77, 77};
    // The application now has smaller arrays than at execution. The driver must use the set size
    // and bindings that apply when the output arrives, not the earlier ones.
    Set(SQL_ATTR_PARAMSET_SIZE, 2);
    Set(SQL_ATTR_PARAM_STATUS_PTR, status.data());
    Bind(2, SQL_C_SLONG, SQL_INTEGER, 0, outputs.data(), nullptr, 0, SQL_PARAM_OUTPUT);
    EXPECT_EQ(Outcome(SQLMoreResults(GetStatement())), "no data");
    // The third output lies outside the two current sets, so its element stays 77. In the second
    // turn, the ignored set leaves its element alone too.
    EXPECT_EQ(outputs, (std::array<SQLINTEGER, 3>{1, operationArray ? 77 : 2, 77}));
    EXPECT_EQ(status[0], SQL_PARAM_SUCCESS);
    EXPECT_EQ(status[2], 77);
    // The status array ends with this turn of the loop. The driver must forget it before the next
    // execution, which would write to it.
    Set(SQL_ATTR_PARAM_STATUS_PTR, nullptr);
  }
}

TEST_F(Parameters, ALateFailureFailsTheCall) {
  // The outcome must be reported once, by the first call that can know it. With an output
  // parameter or a row count, that is the execution. One failure is an error if there is one set,
  // but only "info" if there are two.
  const struct {
    const char* sql;
    SQLSMALLINT direction;
    SQLULEN sets;
    const char *execution, *moreResults;
  } cases[] = {{"? late", SQL_PARAM_OUTPUT, 1, "no data", "no data"},
               {"? late fail=1;", SQL_PARAM_OUTPUT, 1, "23000", "no data"},
               {"? late fail=1;", SQL_PARAM_OUTPUT, 2, "info", "no data"},
               {"? late count fail=1;", SQL_PARAM_INPUT, 1, "23000", "no data"},
               {"? late fail=1;", SQL_PARAM_INPUT, 1, "OK", "23000"}};  // This case has a result set.
  SQLINTEGER values[2] = {};
  SQLLEN lengths[2] = {};
  for (const auto& [sql, direction, sets, execution, moreResults] : cases) {
    SCOPED_TRACE(testing::Message() << sql << ", direction " << direction << ", sets " << sets);
    Set(SQL_ATTR_PARAMSET_SIZE, sets);
    Bind(1, SQL_C_SLONG, SQL_INTEGER, 0, values, lengths, 0, direction);
    EXPECT_EQ(Execute(sql), execution);
    EXPECT_EQ(Outcome(SQLMoreResults(GetStatement())), moreResults);
    // The suffix s makes this a comparison of texts instead of pointers. Only the case whose
    // execution is "OK" may leave a record after SQLMoreResults.
    EXPECT_TRUE(execution == "OK"s || GetDiagnostics().empty()) << "The outcome was reported twice.";
    SQLFreeStmt(GetStatement(), SQL_CLOSE);
  }
}

// The second value loses its fraction. The warning shows in the status only if the set is executed.
TEST_F(Parameters, AWarningAppearsInTheStatusOfItsSet) {
  double values[2] = {1, 1.5};
  SQLLEN lengths[2] = {};
  using Statuses = std::array<SQLUSMALLINT, 2>;
  Statuses status;
  Set(SQL_ATTR_PARAMSET_SIZE, 2);
  Set(SQL_ATTR_PARAM_STATUS_PTR, status.data());
  Bind(1, SQL_C_DOUBLE, SQL_BIT, 0, values, lengths);
  // The data source stops at the second set, so its status is "unused" and the warning of its
  // conversion doesn't show.
  EXPECT_EQ(Execute("? stop=2;"), "23000");
  EXPECT_EQ(status, (Statuses{SQL_PARAM_SUCCESS, SQL_PARAM_UNUSED}));
  EXPECT_EQ(Execute("? count"), "info");
  EXPECT_EQ(GetDiagnostics(), "01S07 2/1");
  EXPECT_EQ(status, (Statuses{SQL_PARAM_SUCCESS, SQL_PARAM_SUCCESS_WITH_INFO}));

  lengths[0] = SQL_DATA_AT_EXEC;
  // 0 converts to a bit without loss, so this time only the value that is sent can cause a
  // warning.
  values[1] = 0;
  double sent = 0.5;
  SQLPOINTER token;
  EXPECT_EQ(Execute("? count"), "need data");
  EXPECT_EQ(Outcome(SQLParamData(GetStatement(), &token)), "need data");
  EXPECT_EQ(Outcome(SQLPutData(GetStatement(), &sent, 0)), "info");
  // SQLPutData has already returned the warning, so the last call returns plain success, but the
  // status of the set must still show it.
  EXPECT_EQ(Outcome(SQLParamData(GetStatement(), &token)), "OK");
  EXPECT_EQ(status, (Statuses{SQL_PARAM_SUCCESS_WITH_INFO, SQL_PARAM_SUCCESS}));
}

TEST_F(Parameters, SettingTheTypeAndThenTheCodeGivesTheConciseType) {
  SQLHDESC ipd = nullptr;
  // This descriptor belongs to the statement, so the test doesn't free it.
  SQLGetStmtAttr(GetStatement(), SQL_ATTR_IMP_PARAM_DESC, &ipd, 0, nullptr);
  // The type and the code together give the concise type: 9 and 3 give 93 for a timestamp, and 10
  // and 10 give 110 for an interval from day to second. Record 2 appears twice, to check that the
  // interval's code doesn't affect the later datetime type.
  const struct {
    SQLSMALLINT record;
    SQLLEN type, code, conciseType;
  } cases[] = {{1, SQL_DATETIME, SQL_CODE_TIMESTAMP, SQL_TYPE_TIMESTAMP},
               {2, SQL_INTERVAL, SQL_CODE_DAY_TO_SECOND, SQL_INTERVAL_DAY_TO_SECOND},
               {2, SQL_DATETIME, SQL_CODE_TIME, SQL_TYPE_TIME}};
  for (const auto& [record, type, code, conciseType] : cases) {
    EXPECT_EQ(SQLSetDescField(ipd, record, SQL_DESC_TYPE, SQLPOINTER(type), 0), SQL_SUCCESS);
    EXPECT_EQ(SQLSetDescField(ipd, record, SQL_DESC_DATETIME_INTERVAL_CODE, SQLPOINTER(code), 0),
              SQL_SUCCESS);
    // The driver writes this field as an SQLSMALLINT, so a wider variable would be filled only in
    // part.
    SQLSMALLINT actual = 0;
    EXPECT_EQ(SQLGetDescField(ipd, record, SQL_DESC_CONCISE_TYPE, &actual, 0, nullptr), SQL_SUCCESS);
    EXPECT_EQ(actual, conciseType);
  }
}

// Lists the SQL types to which each C type converts. SQL_C_DEFAULT is compatible with every SQL type.
TEST(ParameterTypes, CanBeBoundOnlyIfTheyConvert) {
  using Types = std::vector<SQLSMALLINT>;
  const Types text = {SQL_CHAR, SQL_VARCHAR, SQL_LONGVARCHAR, SQL_WCHAR, SQL_WVARCHAR, SQL_WLONGVARCHAR},
              bytes = {SQL_BINARY, SQL_VARBINARY, SQL_LONGVARBINARY},
              exact = {SQL_NUMERIC, SQL_DECIMAL, SQL_TINYINT, SQL_SMALLINT, SQL_INTEGER, SQL_BIGINT},
              others = {SQL_BIT, SQL_REAL, SQL_FLOAT, SQL_DOUBLE},
              dates = {SQL_TYPE_DATE, SQL_TYPE_TIMESTAMP}, times = {SQL_TYPE_TIME, SQL_TYPE_TIMESTAMP},
              months = {SQL_INTERVAL_YEAR, SQL_INTERVAL_MONTH, SQL_INTERVAL_YEAR_TO_MONTH},
              days = {SQL_INTERVAL_DAY,
                      SQL_INTERVAL_HOUR,
                      SQL_INTERVAL_MINUTE,
                      SQL_INTERVAL_SECOND,
                      SQL_INTERVAL_DAY_TO_HOUR,
                      SQL_INTERVAL_DAY_TO_MINUTE,
                      SQL_INTERVAL_DAY_TO_SECOND,
                      SQL_INTERVAL_HOUR_TO_MINUTE,
                      SQL_INTERVAL_HOUR_TO_SECOND,
                      SQL_INTERVAL_MINUTE_TO_SECOND},
              fields = {SQL_INTERVAL_YEAR, SQL_INTERVAL_MONTH,  SQL_INTERVAL_DAY,
                        SQL_INTERVAL_HOUR, SQL_INTERVAL_MINUTE, SQL_INTERVAL_SECOND},
              guid = {SQL_GUID};
  // The set removes duplicates, such as SQL_TYPE_TIMESTAMP, which is in both dates and times.
  const auto join = [](std::initializer_list<Types> sets) {
    std::set<SQLSMALLINT> all;
    for (const Types& types : sets) all.insert(types.begin(), types.end());
    return all;
  };
  // The list named fields is left out, because months and days already contain its types.
  const auto all = join({text, bytes, exact, others, dates, times, months, days, guid});
  // Numbers convert only to intervals with a single field, since one number can't fill several.
  const auto number = join({text, exact, others, fields});
  const struct {
    Types cTypes;
    std::set<SQLSMALLINT> sqlTypes;
  } rows[] = {
      {{SQL_C_CHAR, SQL_C_WCHAR, SQL_C_BINARY, SQL_C_DEFAULT}, all},
      {{SQL_C_BIT, SQL_C_NUMERIC, SQL_C_TINYINT, SQL_C_STINYINT, SQL_C_UTINYINT, SQL_C_SHORT, SQL_C_SSHORT,
        SQL_C_USHORT, SQL_C_LONG, SQL_C_SLONG, SQL_C_ULONG, SQL_C_SBIGINT, SQL_C_UBIGINT, SQL_C_FLOAT,
        SQL_C_DOUBLE},
       number},
      {{SQL_C_TYPE_DATE}, join({text, dates})},
      {{SQL_C_TYPE_TIME}, join({text, times})},
      {{SQL_C_TYPE_TIMESTAMP}, join({text, dates, times})},
      {{SQL_C_INTERVAL_YEAR, SQL_C_INTERVAL_MONTH}, join({text, exact, months})},
      {{SQL_C_INTERVAL_YEAR_TO_MONTH}, join({text, months})},
      {{SQL_C_INTERVAL_DAY, SQL_C_INTERVAL_HOUR, SQL_C_INTERVAL_MINUTE, SQL_C_INTERVAL_SECOND},
       join({text, exact, days})},
      {{SQL_C_INTERVAL_DAY_TO_HOUR, SQL_C_INTERVAL_DAY_TO_MINUTE, SQL_C_INTERVAL_DAY_TO_SECOND,
        SQL_C_INTERVAL_HOUR_TO_MINUTE, SQL_C_INTERVAL_HOUR_TO_SECOND, SQL_C_INTERVAL_MINUTE_TO_SECOND},
       join({text, days})},
      {{SQL_C_GUID}, join({text, guid})}};
  for (const char* driver : {"DRIVER=TestDriver", "DSN=Drill Sample"}) {
    Application application(driver);
    // The statement is never executed here, so only the types matter and not the content.
    char buffer[100] = "";
    int pairs = 0;
    for (const auto& [cTypes, sqlTypes] : rows) {
      for (const SQLSMALLINT cType : cTypes) {
        for (const SQLSMALLINT sqlType : all) {
          // Each call replaces the binding of parameter 1, so no reset is needed between the
          // pairs.
          const SQLRETURN result = SQLBindParameter(application.statement, 1, SQL_PARAM_INPUT, cType, sqlType,
                                                    5, 0, buffer, sizeof buffer, nullptr);
          const std::string state = result == SQL_SUCCESS ? "" : application.GetError().substr(0, 5);
          EXPECT_EQ(state, sqlTypes.contains(sqlType) ? "" : "07006") << cType << " to " << sqlType;
          ++pairs;
        }
      }
    }
    // The rows list 4 + 15 + 1 + 1 + 1 + 2 + 1 + 4 + 6 + 1 = 36 C types, and there are 36 SQL
    // types. The count catches a type that is lost from a list.
    EXPECT_EQ(pairs, 36 * 36);
  }
}

TEST(ParametersOfDrill, MarkersAreRejectedAndUnusedBindingsAreIgnored) {
  Application application;
  SQLHSTMT const statement = application.statement;
  // Starts at 7 so that a count of 0 must come from the driver.
  SQLSMALLINT count = 7;
  for (const char* marker : {"?", "?1", ":a", "@a", "$a"}) {
    const std::string sql = std::string("SELECT ") + marker + " AS v";
    SQLRETURN result = SQLPrepare(statement, ToSql(sql), SQL_NTS);
    // A marker may be rejected when the statement is prepared or only when it is executed. If
    // preparing succeeds, the statement must report no parameters and then fail.
    if (result == SQL_SUCCESS) {
      EXPECT_EQ(SQLNumParams(statement, &count), SQL_SUCCESS);
      EXPECT_EQ(count, 0);
      result = SQLExecute(statement);
    }
    EXPECT_EQ(result, SQL_ERROR) << marker;
    const char* const reason = IsRealServer() ? " ERROR: " : "Drill takes no parameters";
    EXPECT_NE(application.GetError().find(reason), std::string::npos) << application.GetError();
  }
  // If the driver used this binding, the execution would ask for data instead of returning a row.
  std::vector<SQLLEN> lengths(1000, SQL_DATA_AT_EXEC);
  std::vector<SQLUSMALLINT> status(1000, 77);
  SQLULEN processed = 0;
  SQLSetStmtAttr(statement, SQL_ATTR_PARAMSET_SIZE, SQLPOINTER(lengths.size()), 0);
  SQLSetStmtAttr(statement, SQL_ATTR_PARAM_STATUS_PTR, status.data(), 0);
  SQLSetStmtAttr(statement, SQL_ATTR_PARAMS_PROCESSED_PTR, &processed, 0);
  EXPECT_EQ(SQLBindParameter(statement, 1, SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR, 5, 0, nullptr, 5,
                             lengths.data()),
            SQL_SUCCESS);
  // The question marks are inside a string literal and a comment, so they are no markers.
  EXPECT_EQ(application.QueryValue("SELECT '?, :a' AS v -- ?"), "?, :a");
  // The application asked for 1000 sets, so the driver reports them as processed and successful,
  // although the query has no parameters.
  EXPECT_EQ(processed, 1000u);
  EXPECT_EQ(std::ranges::count(status, SQL_PARAM_SUCCESS), 1000);
}

// A fixture for data-at-execution parameters.
class DataAtExecution : public Parameters {
 protected:
  // Sends every value that the driver requests, in parts of `partSize` bytes. A parameter's token is its
  // index in `values`.
  std::string Send(const std::vector<std::string>& values, std::size_t partSize) {
    SQLPOINTER token = nullptr;
    SQLRETURN result;
    // Each call of SQLParamData ends the previous value and requests the next one. The call after
    // the last value executes the statement, so its return code is the outcome.
    while ((result = SQLParamData(GetStatement(), &token)) == SQL_NEED_DATA) {
      // A test that binds a null pointer gets a null token, which is index 0. An index outside the
      // list throws and so fails the test.
      const std::string& value = values.at(reinterpret_cast<std::uintptr_t>(token));
      // One digit stands for one token, so this works for tokens up to 9.
      m_order += static_cast<char>('0' + reinterpret_cast<std::uintptr_t>(token));
      // The check for 0 sends an empty value with one call of length 0. The part size must be
      // positive, or the loop would never end.
      for (std::size_t i = 0; i == 0 || i < value.size(); i += partSize) {
        const std::string part = value.substr(i, partSize);
        result = SQLPutData(GetStatement(), const_cast<char*>(part.data()), SQLLEN(part.size()));
        // Even a warning ends the sending here and leaves the later values unsent. The records of
        // this call are then still available to GetDiagnostics.
        if (result != SQL_SUCCESS) return Outcome(result);
      }
    }
    return Outcome(result);
  }

  std::string ReadLong() {
    // The buffer is larger than the longest test value, so SQL_SUCCESS below also proves that
    // nothing was cut off.
    std::string text(30'000'000, '\0');
    SQLLEN length = 0;
    EXPECT_EQ(SQLFetch(GetStatement()), SQL_SUCCESS);
    EXPECT_EQ(SQLGetData(GetStatement(), 1, SQL_C_CHAR, text.data(), SQLLEN(text.size()), &length),
              SQL_SUCCESS);
    text.resize(length);
    SQLFreeStmt(GetStatement(), SQL_CLOSE);
    return text;
  }

  std::string m_order;  // the tokens, in the order in which the driver requested them
};

// Returns the UTF-16 code units as bytes, the lower byte first, in the form in which SQL_C_WCHAR
// values are sent on little-endian machines.
std::string ToUtf16(const std::string& utf8) {
  std::string wide;
  for (std::size_t i = 0; i < utf8.size();) {  // Three-byte characters are not supported.
    // Without the cast, bytes from 0x80 would be negative where char is signed, and the
    // comparisons below would fail.
    const auto at = [&](std::size_t j) { return static_cast<unsigned char>(utf8[i + j]); };
    const auto add = [&](unsigned unit) { wide += {char(unit & 0xFF), char(unit >> 8)}; };
    if (at(0) < 0x80) {
      add(at(0));
      i += 1;
    } else if (at(0) < 0xE0) {
      add((at(0) & 0x1F) << 6 | (at(1) & 0x3F));
      i += 2;
    } else {
      // Characters above U+FFFF need two units. U+1F30D minus 0x10000 is 0xF30D. Its upper ten
      // bits, 0x3C, give the unit D83C, and its lower ten, 0x30D, give DF0D.
      const unsigned code =
          ((at(0) & 7) << 18 | (at(1) & 0x3F) << 12 | (at(2) & 0x3F) << 6 | (at(3) & 0x3F)) - 0x10000;
      add(0xD800 + (code >> 10));
      add(0xDC00 + (code & 0x3FF));
      i += 4;
    }
  }
  return wide;
}

TEST_F(DataAtExecution, LongValuesArriveComplete) {
  std::string text, digits;
  while (text.size() < 10'000'000) text += "plain, Gr\u00fc\u00dfe, \U0001F30D; ";
  // 7 and 16 have no common factor, so the digits 0, 7, E, 5 and so on go through all sixteen
  // before they repeat.
  for (int i = 0; digits.size() < 2'000'000; ++i) digits += "0123456789ABCDEF"[i * 7 % 16];
  std::string bytes;
  // Two digits make one byte, so "E5" becomes 0xE5, and two million digits become a million bytes.
  for (std::size_t i = 0; i < digits.size(); i += 2)
    bytes += static_cast<char>(std::stoi(digits.substr(i, 2), nullptr, 16));
  // The expected value is a reference to one of the long strings above, which avoids another copy.
  // Binary values come back as hexadecimal digits.
  const struct {
    SQLSMALLINT cType, sqlType;
    std::string sent;
    const std::string& expected;
  } cases[] = {{SQL_C_CHAR, SQL_LONGVARCHAR, text, text},
               {SQL_C_WCHAR, SQL_WLONGVARCHAR, ToUtf16(text), text},
               {SQL_C_BINARY, SQL_LONGVARBINARY, bytes, digits},
               {SQL_C_CHAR, SQL_LONGVARBINARY, "0x" + digits, digits},
               {SQL_C_WCHAR, SQL_LONGVARBINARY, ToUtf16(digits), digits}};
  SQLLEN length = SQL_DATA_AT_EXEC;
  for (const char* sql : {"?", "? streaming"}) {
    for (const auto& test : cases) {
      // The first two sizes are odd, so parts end inside UTF-16 units and between the two digits
      // of a byte. The last size sends the value in one part.
      for (const std::size_t partSize : {std::size_t{9'973}, std::size_t{1'000'001}, test.sent.size()}) {
        SCOPED_TRACE(testing::Message() << sql << test.cType << " to " << test.sqlType << ", " << partSize);
        ASSERT_EQ(Bind(1, test.cType, test.sqlType, 0, nullptr, &length), SQL_SUCCESS);
        ASSERT_EQ(Execute(sql), "need data");
        ASSERT_EQ(Send({test.sent}, partSize), "OK") << GetDiagnostics();
        // EXPECT_EQ would print both strings on a failure, which are megabytes long.
        EXPECT_TRUE(ReadLong() == test.expected);
      }
    }
  }
}

TEST_F(DataAtExecution, ValuesOfSeveralSetsAreRequestedInOrder) {
  const auto token = [](std::uintptr_t value) { return reinterpret_cast<void*>(value); };
  // No parameter has the token 0, so "zero" in a result would mean that a token was lost.
  const std::vector<std::string> values = {"zero", "one", "two"};
  SQLINTEGER numbers[3] = {7, 8, 9};
  // The first parameter is sent for the sets 1 and 3 and is NULL in set 2. The third parameter is
  // sent for each set.
  SQLLEN first[3] = {SQL_LEN_DATA_AT_EXEC(4), SQL_NULL_DATA, SQL_DATA_AT_EXEC},
         second[3] = {SQL_DATA_AT_EXEC, SQL_DATA_AT_EXEC, SQL_LEN_DATA_AT_EXEC(0)};
  SQLUSMALLINT status[3];
  SQLULEN processed = 0;
  Set(SQL_ATTR_PARAMSET_SIZE, 3);
  Set(SQL_ATTR_PARAM_STATUS_PTR, status);
  Set(SQL_ATTR_PARAMS_PROCESSED_PTR, &processed);
  Bind(1, SQL_C_CHAR, SQL_VARCHAR, 4, token(1), first, 10);
  Bind(2, SQL_C_SLONG, SQL_INTEGER, 0, numbers, nullptr);
  Bind(3, SQL_C_CHAR, SQL_VARCHAR, 4, token(2), second, 10);
  for (const bool isStreaming : {false, true}) {
    m_order.clear();
    EXPECT_EQ(Execute(isStreaming ? "? ? ? streaming" : "? ? ?"), "need data");
    EXPECT_EQ(Send(values, 2), "OK") << GetDiagnostics();
    // By set, the order is 1 2, then 2, then 1 2. With streaming, the third parameter is requested
    // before the first: 2 1, then 2, then 2 1.
    EXPECT_EQ(m_order, isStreaming ? "21221" : "12212");
    EXPECT_EQ(Read(), "one 7 two, NULL 8 two, one 9 two");
    EXPECT_EQ(processed, 3u);
  }
}

// The data source reports the failures before the values have been sent. They must show in the last call,
// which returns the outcome.
TEST_F(DataAtExecution, ReportsTheFailuresOfEarlierCalls) {
  SQLLEN lengths[2] = {SQL_DATA_AT_EXEC, SQL_DATA_AT_EXEC};
  Bind(1, SQL_C_CHAR, SQL_VARCHAR, 4, nullptr, lengths);
  for (const SQLULEN sets : {1, 2}) {
    Set(SQL_ATTR_PARAMSET_SIZE, sets);
    EXPECT_EQ(Execute("? streaming fail=1;"), "need data");
    // If the only set fails, the call fails. If one of two sets fails, the call succeeds with
    // information.
    EXPECT_EQ(Send({"a"}, 1), sets == 1 ? "23000" : "info");
    EXPECT_EQ(GetDiagnostics(), "23000 1/1");
    SQLFreeStmt(GetStatement(), SQL_CLOSE);
  }
}

TEST_F(DataAtExecution, ReportsWhichSetFailed) {
  std::array<SQLLEN, 4> lengths;
  lengths.fill(SQL_DATA_AT_EXEC);
  std::array<SQLUSMALLINT, 4> operations{SQL_PARAM_PROCEED, SQL_PARAM_IGNORE}, status;
  SQLULEN processed = 0;
  Set(SQL_ATTR_PARAMSET_SIZE, 4);
  Set(SQL_ATTR_PARAM_OPERATION_PTR, operations.data());
  Set(SQL_ATTR_PARAM_STATUS_PTR, status.data());
  Set(SQL_ATTR_PARAMS_PROCESSED_PTR, &processed);
  // "12" is valid both as an integer and as hexadecimal digits, and "xy" as neither, so both types
  // fail at the same step.
  for (const SQLSMALLINT type : {SQL_INTEGER, SQL_VARBINARY}) {
    SCOPED_TRACE(type);
    status.fill(77);
    Bind(1, SQL_C_CHAR, type, 10, nullptr, lengths.data());
    EXPECT_EQ(Execute("?"), "need data");
    SQLPOINTER token;
    EXPECT_EQ(Outcome(SQLParamData(GetStatement(), &token)), "need data");
    EXPECT_EQ(Outcome(SQLPutData(GetStatement(), const_cast<char*>("12"), 2)), "OK");
    // The second set is ignored, so this request is for the third.
    EXPECT_EQ(Outcome(SQLParamData(GetStatement(), &token)), "need data");
    EXPECT_EQ(Outcome(SQLPutData(GetStatement(), const_cast<char*>("xy"), 2)), "22018");
    EXPECT_EQ(GetDiagnostics(), "22018 3/1");
    // The first value was accepted, but its set was not executed before the third failed, so its
    // status is "unused" instead of "success".
    EXPECT_EQ(status, (std::array<SQLUSMALLINT, 4>{SQL_PARAM_UNUSED, SQL_PARAM_UNUSED, SQL_PARAM_ERROR,
                                                   SQL_PARAM_UNUSED}));
    EXPECT_EQ(processed, 3u);
  }
}

TEST_F(DataAtExecution, ValuesAreValidatedLikeBoundValues) {
  const auto repeat = [](const std::string& bytes, int count) {
    std::string all;
    while (count-- > 0) all += bytes;
    return all;
  };
  // The size counts characters. U+1F30D fits, although it takes four bytes in UTF-8 and two units
  // in UTF-16, while "abcd" is two UTF-16 characters and too long.
  const struct {
    SQLSMALLINT cType, sqlType;  // The column size is 1. SQL_WVARCHAR is UTF-16.
    std::string value;
    const char* diagnostics;
  } cases[] = {{SQL_C_CHAR, SQL_VARCHAR, "\U0001F30D", ""},
               {SQL_C_BINARY, SQL_WVARCHAR, ToUtf16("\U0001F30D"), ""},
               {SQL_C_BINARY, SQL_WVARCHAR, "abcd", "22001 1/1"},
               {SQL_C_CHAR, SQL_VARCHAR, "a" + repeat("\x80", 100), "22001 1/1"},
               {SQL_C_WCHAR, SQL_WVARCHAR, ToUtf16("a") + repeat("\x01\xDC", 100), "22001 1/1"},
               {SQL_C_CHAR, SQL_WVARCHAR, "\u00e9", ""},
               // These values end inside a character.
               {SQL_C_CHAR, SQL_WVARCHAR, "\xC3", "HY000 1/1"},
               {SQL_C_WCHAR, SQL_VARCHAR, "\x3C\xD8", "HY000 1/1"},
               {SQL_C_WCHAR, SQL_WVARCHAR, "a", "HY000 1/1"},
               {SQL_C_CHAR, SQL_WVARCHAR, "\xFF", "HY000 1/1"}};
  for (const auto& [cType, sqlType, value, diagnostics] : cases) {
    // Parts of 1 and 3 bytes split characters, so the driver has to carry the rest over to the
    // next part.
    for (const std::size_t partSize : {0, 1, 3, 1000}) {  // With 0, the value is bound instead.
      SCOPED_TRACE(testing::Message() << cType << " to " << sqlType << ", " << value.size()
                                      << " bytes in parts of " << partSize);
      SQLLEN length = partSize == 0 ? SQLLEN(value.size()) : SQL_DATA_AT_EXEC;
      Bind(1, cType, sqlType, 1, partSize == 0 ? ToSql(value) : nullptr, &length);
      // The error may come from the execution or from any part, so only the final records are
      // compared. Send stops at the error, which preserves them.
      if (Execute("? count") == "need data") Send({value}, partSize);
      EXPECT_EQ(GetDiagnostics(), diagnostics);
    }
  }
}

TEST_F(DataAtExecution, CanBeAbandonedAtEveryStep) {
  SQLLEN length = SQL_DATA_AT_EXEC;
  SQLPOINTER token;
  char text[] = "old";
  Bind(1, SQL_C_CHAR, SQL_VARCHAR, 5, nullptr, &length);
  for (const char* sql : {"?", "? streaming"}) {
    for (const bool isPrepared : {true, false}) {
      // Step 0 gives up right after the execution, step 1 after the request for the value, and
      // steps 2 and 3 after one and two parts. Step 4 ends with an error instead of SQLCancel.
      for (int step = 0; step < 5; ++step) {
        SCOPED_TRACE(testing::Message() << sql << isPrepared << step);
        const auto execute = [&] { return isPrepared ? Outcome(SQLExecute(GetStatement())) : Execute(sql); };
        if (isPrepared) {
          ASSERT_EQ(SQLPrepare(GetStatement(), ToSql(sql), SQL_NTS), SQL_SUCCESS);
        }
        EXPECT_EQ(execute(), "need data");
        if (step > 0) {
          EXPECT_EQ(Outcome(SQLParamData(GetStatement(), &token)), "need data");
        }
        // The parts have 3, 1 and 1 bytes. In step 4 they fill the column size of 5 exactly, so
        // the further byte sent below is one too many and gives 22001.
        for (int i = 1; i < std::min(step, 4); ++i)
          EXPECT_EQ(Outcome(SQLPutData(GetStatement(), text, i == 1 ? 3 : 1)), "OK") << i;
        if (step < 4) {
          EXPECT_EQ(Outcome(SQLCancel(GetStatement())), "OK");
        } else {
          EXPECT_EQ(Outcome(SQLPutData(GetStatement(), text, 1)), "22001");
        }
        // Cancelling and failing must both leave the statement ready for a new execution, without
        // resetting or binding again.
        EXPECT_EQ(execute(), "need data") << GetDiagnostics();
        EXPECT_EQ(Send({"new"}, 1), "OK") << GetDiagnostics();
        // Nothing of the abandoned "old" may be left in the value.
        EXPECT_EQ(Read(), "new");
      }
    }
  }
}

}  // namespace
}  // namespace Kovra
