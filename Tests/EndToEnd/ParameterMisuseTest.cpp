/*
 * Makes long pseudo-random sequences of parameter calls on one ODBC statement and stops at the
 * first unexpected return code or error without a diagnostic record. For each seed, the test
 * builds a ParameterFuzzer, which loads the driver library itself instead of going through a
 * driver manager, connects, and then makes up to 2,000 calls. Bindings, set size and operations
 * stay on the statement between calls, so each call meets the state that earlier ones left. The
 * bound buffers are members, because the driver may use them long after the call that bound them.
 */
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <deque>
#include <random>
#include <vector>

#include "MisuseFuzzer.h"

// A fuzz test for parameters. It uses the test driver, whose data source reads and writes them. Lengths never
// exceed their buffers; everything else is random, as in MisuseTest.cpp.
namespace Kovra::Misuse {
namespace {

// The set size is drawn from 0 to this number, and the value, length, status and operation arrays
// have room for this many sets. A larger set size would make the driver leave them.
constexpr SQLLEN kSets = 5;
constexpr int kInvalidLength = -7, kInvalidDirection = 77;

constexpr std::string_view kScripts[] = {"?",
                                         "? ?",
                                         "? ? ? streaming",
                                         "? ? late",
                                         "? ? ? fail=2; warn=3;",
                                         "? stop=2;",
                                         "? ? describe 4 12l5;",
                                         "? ? ? describe 93p3 3p5s2 -3l3; streaming late count",
                                         "? strict",
                                         "nothing"};
constexpr SQLSMALLINT kSqlTypes[] = {
    SQL_VARCHAR, SQL_WVARCHAR, SQL_VARBINARY, SQL_INTEGER,        SQL_BIGINT,
    SQL_DOUBLE,  SQL_NUMERIC,  SQL_TYPE_DATE, SQL_TYPE_TIMESTAMP, SQL_INTERVAL_DAY_TO_SECOND,
    SQL_GUID,    SQL_BIT,      4711};

// Makes random calls that concern parameters on one statement, and checks that every error has a diagnostic.
class ParameterFuzzer {
  int Number(int min, int max) { return std::uniform_int_distribution(min, max)(m_random); }
  bool OneIn(int count) { return Number(1, count) == 1; }
  // Number includes both ends, hence the - 1. The list must not be empty, because a range from 0
  // to -1 is undefined.
  auto OneOf(const auto& list) { return list[Number(0, static_cast<int>(std::size(list)) - 1)]; }

 public:
  explicit ParameterFuzzer(unsigned seed) : m_random(seed) {
    Get<decltype(SQLAllocHandle)>("SQLAllocHandle")(SQL_HANDLE_ENV, nullptr, &m_environment);
    Get<decltype(SQLSetEnvAttr)>("SQLSetEnvAttr")(
        m_environment, SQL_ATTR_ODBC_VERSION,
        SQLPOINTER(OneOf(std::array{SQL_OV_ODBC2, SQL_OV_ODBC3, SQL_OV_ODBC3_80})), 0);
    Get<decltype(SQLAllocHandle)>("SQLAllocHandle")(SQL_HANDLE_DBC, m_environment, &m_connection);
    char text[] = "DRIVER=x";
    Get<decltype(SQLDriverConnect)>("SQLDriverConnect")(m_connection, nullptr,
                                                        reinterpret_cast<SQLCHAR*>(text), SQL_NTS, nullptr, 0,
                                                        nullptr, SQL_DRIVER_NOPROMPT);
    Get<decltype(SQLAllocHandle)>("SQLAllocHandle")(SQL_HANDLE_STMT, m_connection, &m_statement);
    Call<decltype(SQLSetStmtAttr)>("SQLSetStmtAttr", SQL_ATTR_PARAM_STATUS_PTR, m_status, 0);
    Call<decltype(SQLSetStmtAttr)>("SQLSetStmtAttr", SQL_ATTR_PARAMS_PROCESSED_PTR, &m_processed, 0);
  }
  // The body runs before the members are destroyed, so the bound buffers still exist while the
  // driver frees its handle.
  ~ParameterFuzzer() { Get<decltype(SQLFreeHandle)>("SQLFreeHandle")(SQL_HANDLE_ENV, m_environment); }

  void MakeRandomCall() {
    SQLLEN length = 0;
    SQLSMALLINT small;
    SQLULEN size;
    SQLPOINTER token;
    // The script, buffer size and number are drawn in every step, even if the chosen call doesn't
    // use them. Adding or moving a draw therefore changes the calls that a given seed produces.
    std::string script(OneOf(kScripts));
    auto* const sql = reinterpret_cast<SQLCHAR*>(script.data());
    std::vector<char> buffer(Number(0, 70));  // The exact size lets AddressSanitizer detect an overrun.
    const auto number = static_cast<SQLUSMALLINT>(Number(0, 4));
    switch (Number(0, 16)) {
      case 0:
      case 1:
      case 2:
      case 3:
        return Bind();
      case 4:
        return Call<decltype(SQLPrepare)>("SQLPrepare", sql, SQL_NTS);
      case 5:
        return Call<decltype(SQLExecDirect)>("SQLExecDirect", sql, SQL_NTS);
      case 6:
        return Call<decltype(SQLExecute)>("SQLExecute");
      case 7:
      case 8:
        return Call<decltype(SQLParamData)>("SQLParamData", OneIn(9) ? nullptr : &token);
      case 9:
      case 10:
        // For a fixed-size C type, SQLPutData ignores the length and reads a whole value, so the
        // buffer must be able to hold one even if the drawn size is 0.
        buffer.resize(std::max<std::size_t>(buffer.size(), 64));
        length = OneIn(5) ? OneOf(std::array{SQL_NULL_DATA, SQL_DEFAULT_PARAM, kInvalidLength})
                          : Number(0, static_cast<int>(buffer.size()));
        return Call<decltype(SQLPutData)>("SQLPutData", OneIn(9) ? nullptr : buffer.data(), length);
      case 11:
        return OneIn(3) ? Call<decltype(SQLCancel)>("SQLCancel") : Call<decltype(SQLFetch)>("SQLFetch");
      case 12:
        return Call<decltype(SQLGetData)>("SQLGetData", number, SQL_C_CHAR, buffer.data(), buffer.size(),
                                          &length);
      case 13:
        return Call<decltype(SQLMoreResults)>("SQLMoreResults");
      case 14:
        return Call<decltype(SQLDescribeParam)>("SQLDescribeParam", number, &small, &size, &small, &small);
      case 15:
        return Call<decltype(SQLFreeStmt)>("SQLFreeStmt", OneIn(9) ? SQL_RESET_PARAMS : SQL_CLOSE);
      case 16:
        // The array changes in place, so a pointer that the driver got in an earlier step sees the
        // new operations too.
        for (SQLUSMALLINT& operation : m_operations)
          operation = OneIn(4) ? SQL_PARAM_IGNORE : SQL_PARAM_PROCEED;
        Call<decltype(SQLSetStmtAttr)>("SQLSetStmtAttr", SQL_ATTR_PARAM_OPERATION_PTR,
                                       OneIn(2) ? m_operations : nullptr, 0);
        return Call<decltype(SQLSetStmtAttr)>("SQLSetStmtAttr", SQL_ATTR_PARAMSET_SIZE,
                                              SQLPOINTER(SQLLEN{Number(0, kSets)}), 0);
    }
  }

 private:
  template <class F>
  static F* Get(const char* name) {
    // Each function type has its own static variable, but dlopen returns the same handle for a
    // loaded library. RTLD_LOCAL keeps the driver's functions apart from the driver manager's
    // functions of the same names.
    static void* const driver = dlopen(DRIVER_FOLDER "/libTestDriver.so", RTLD_NOW | RTLD_LOCAL);
    return reinterpret_cast<F*>(dlsym(driver, name));
  }

  template <class F, class... Arguments>
  void Call(const char* name, Arguments... arguments) {
    SCOPED_TRACE(name);
    const SQLRETURN result = Get<F>(name)(m_statement, arguments...);
    // Other codes, such as SQL_INVALID_HANDLE or SQL_STILL_EXECUTING, count as failures.
    EXPECT_TRUE(SQL_SUCCEEDED(result) || result == SQL_ERROR || result == SQL_NO_DATA ||
                result == SQL_NEED_DATA)
        << result;
    if (result != SQL_ERROR) return;
    // The state starts empty, so a missing record leaves a length of 0 instead of 5.
    SQLCHAR state[6] = "", text[500] = "";
    Get<decltype(SQLGetDiagRec)>("SQLGetDiagRec")(SQL_HANDLE_STMT, m_statement, 1, state, nullptr, text,
                                                  sizeof text, nullptr);
    EXPECT_EQ(std::strlen(reinterpret_cast<char*>(state)), 5u) << "The error has no diagnostic record.";
    EXPECT_EQ(std::strstr(reinterpret_cast<char*>(text), "%1%"), nullptr) << text;
  }

  // Binds a random parameter. Its buffers are never freed during the round, because they may still be bound.
  void Bind() {
    const SQLSMALLINT cType = static_cast<SQLSMALLINT>(OneOf(kTypes.at(Kind::Plain)));
    const SQLLEN capacity = cType == SQL_C_DEFAULT ? 64 : Number(2, 64);
    // Fixed-size values are spaced by the size of their type and not by the capacity, so a set
    // gets at least 64 bytes even if the capacity is 2.
    auto& value = m_values.emplace_back(std::max<SQLLEN>(capacity, 64) * kSets);
    // Two thirds of the bytes are digits, '-', '.' or '/', so that some texts resemble numbers or
    // dates and get past the first conversion checks.
    for (char& byte : value) byte = static_cast<char>(OneIn(3) ? Number(0, 255) : Number('-', '9'));
    auto& lengths = m_lengths.emplace_back();
    for (SQLLEN i = 0; i < kSets; ++i) {
      // Zeros end each set's text, because SQL_NTS or a null length pointer makes the driver
      // search for a terminator. With a capacity of 8, bytes 6 and 7 are cleared. With 5, these
      // are bytes 3 and 4, and byte 2 follows below, because bytes 2 and 3 form the last whole
      // wide unit.
      value[(i + 1) * capacity - 1] = value[(i + 1) * capacity - 2] = 0;
      // Terminate wide strings too.
      if (capacity % 2 == 1) value[(i + 1) * capacity - 3 + (capacity == 3)] = 0;
      lengths[i] = OneIn(3) ? OneOf(std::array{SQL_NULL_DATA, SQL_DATA_AT_EXEC, SQL_NTS, SQL_DEFAULT_PARAM,
                                               kInvalidLength, SQL_LEN_DATA_AT_EXEC(5)})
                            : Number(0, int(capacity));
    }
    const int direction = OneIn(3) ? OneOf(std::array{SQL_PARAM_INPUT_OUTPUT, SQL_PARAM_OUTPUT,
                                                      SQL_PARAM_INPUT_OUTPUT_STREAM, kInvalidDirection})
                                   : SQL_PARAM_INPUT;
    // The last size, 2^40, doesn't fit in 32 bits.
    const SQLULEN size = OneOf(std::array<SQLULEN, 6>{0, 1, 10, 38, 100, SQLULEN{1} << 40});
    Call<decltype(SQLBindParameter)>(
        "SQLBindParameter", static_cast<SQLUSMALLINT>(OneIn(20) ? Number(0, 40000) : Number(1, 3)), direction,
        cType, OneOf(kSqlTypes), size, OneOf(std::array{-1, 0, 2, 6, 9, 40}),
        OneIn(9) ? nullptr : value.data(), capacity, OneIn(5) ? nullptr : lengths.data());
  }

  std::mt19937 m_random;
  SQLHANDLE m_environment = nullptr, m_connection = nullptr, m_statement = nullptr;
  // A deque doesn't move its elements when it grows at the end, so pointers into earlier entries
  // stay valid. In a vector, the arrays of lengths would move.
  std::deque<std::vector<char>> m_values;
  std::deque<std::array<SQLLEN, kSets>> m_lengths;
  SQLUSMALLINT m_status[kSets], m_operations[kSets]{};
  SQLULEN m_processed = 0;
};

TEST(ParameterMisuse, RandomCallsAreHandledSafely) {
  const char* const first = std::getenv("MISUSE_SEED");
  const char* const rounds = std::getenv("MISUSE_ROUNDS");
  int seed = first ? std::atoi(first) : 1;
  // Seed 7 with three rounds runs the seeds 7, 8 and 9. The loop ends after a failure, whose trace
  // names the seed to repeat.
  for (int last = seed + (rounds ? std::atoi(rounds) : 20); seed < last && !testing::Test::HasFailure();
       ++seed) {
    SCOPED_TRACE(seed);
    ParameterFuzzer fuzzer(seed);
    for (int step = 0; step < 2'000 && !testing::Test::HasFailure(); ++step) fuzzer.MakeRandomCall();
  }
}

}  // namespace
}  // namespace Kovra::Misuse
