#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "MisuseFuzzer.h"
#include "PrivateConfiguration.h"

// Fuzz tests that call every function of the driver in random order with random arguments. They look for
// crashes, hangs, writes outside a buffer and errors without a diagnostic. They never pass wild pointers or
// lengths that exceed a buffer, because no C function can detect those.
//
// The environment variable MISUSE_ROUNDS sets the number of rounds, and MISUSE_SEED the seed of the first
// round. With MISUSE_ROUNDS=1, the single-threaded test prints every call.

namespace Kovra::Misuse {
namespace {

// clang-format off
// ONE makes a row of the table from a function's name and the further members of Function, starting with
// handleType. BOTH also adds a row for the function's W variant.
#define ONE(name, ...) {#name, &Fuzzer::CallFunction<decltype(name)>, __VA_ARGS__}
#define BOTH(name, ...) ONE(name, __VA_ARGS__), ONE(name##W, __VA_ARGS__)
constexpr SQLSMALLINT kEnv = SQL_HANDLE_ENV, kDbc = SQL_HANDLE_DBC, kStmt = SQL_HANDLE_STMT,
                      kDesc = SQL_HANDLE_DESC;

const Function kFunctions[] = {
    ONE(SQLAllocHandle, 0, 4), ONE(SQLFreeHandle, 0), ONE(SQLEndTran, 0),
    BOTH(SQLGetDiagRec, 0), BOTH(SQLGetDiagField, 0, 1, kNames, &kFields),

    ONE(SQLGetEnvAttr, kEnv, 1, kNames, &kEnvironmentAttributes),
    ONE(SQLSetEnvAttr, kEnv, 4, kNames, &kEnvironmentAttributes, PointerUse::Value),

    BOTH(SQLConnect, kDbc), BOTH(SQLBrowseConnect, kDbc, 1, kConnectionStrings),
    BOTH(SQLDriverConnect, kDbc, 3, kConnectionStrings, &kCompletions), ONE(SQLDisconnect, kDbc),
    BOTH(SQLGetConnectAttr, kDbc, 1, kNames, &kAttributes),
    BOTH(SQLSetConnectAttr, kDbc, 1, kNames, &kAttributes, PointerUse::Value),
    BOTH(SQLGetInfo, kDbc), ONE(SQLGetFunctions, kDbc), BOTH(SQLNativeSql, kDbc, 1, kQueries),

    BOTH(SQLPrepare, kStmt, 2, kQueries), ONE(SQLExecute, kStmt, 3), BOTH(SQLExecDirect, kStmt, 5, kQueries),
    // The Drill driver never reads parameters, so their lengths don't have to be correct.
    ONE(SQLBindParameter, kStmt, 1, kNames, &kTypes, PointerUse::Later), ONE(SQLNumParams, kStmt),
    ONE(SQLDescribeParam, kStmt), ONE(SQLParamData, kStmt), ONE(SQLPutData, kStmt), ONE(SQLCancel, kStmt),

    ONE(SQLBindCol, kStmt, 15, kNames, &kTypes, PointerUse::Later), ONE(SQLFetch, kStmt, 30),
    ONE(SQLFetchScroll, kStmt, 4, kNames, &kOrientations),
    ONE(SQLExtendedFetch, kStmt, 2, kNames, &kOrientations),
    ONE(SQLGetData, kStmt, 60, kNames, &kTypes), ONE(SQLSetPos, kStmt),
    ONE(SQLNumResultCols, kStmt), BOTH(SQLDescribeCol, kStmt),
    BOTH(SQLColAttribute, kStmt, 1, kNames, &kFields), ONE(SQLRowCount, kStmt), ONE(SQLMoreResults, kStmt),
    ONE(SQLCloseCursor, kStmt, 3), ONE(SQLFreeStmt, kStmt, 3, kNames, &kOptions),
    BOTH(SQLGetCursorName, kStmt), BOTH(SQLSetCursorName, kStmt),
    BOTH(SQLGetStmtAttr, kStmt, 1, kNames, &kAttributes),
    BOTH(SQLSetStmtAttr, kStmt, 2, kNames, &kAttributes, PointerUse::Value),
    ONE(SQLSetStmtOption, kStmt, 1, kNames, &kAttributes, PointerUse::Value),

    BOTH(SQLTables, kStmt), BOTH(SQLTablePrivileges, kStmt), BOTH(SQLColumns, kStmt),
    BOTH(SQLColumnPrivileges, kStmt), BOTH(SQLForeignKeys, kStmt), BOTH(SQLPrimaryKeys, kStmt),
    BOTH(SQLSpecialColumns, kStmt), BOTH(SQLStatistics, kStmt), BOTH(SQLProcedures, kStmt),
    BOTH(SQLProcedureColumns, kStmt), BOTH(SQLGetTypeInfo, kStmt),

    BOTH(SQLGetDescField, kDesc, 1, kNames, &kFields), BOTH(SQLGetDescRec, kDesc),
    BOTH(SQLSetDescField, kDesc, 2, kNames, &kFields, PointerUse::Value),
    ONE(SQLSetDescRec, kDesc, 1, kNames, &kTypes, PointerUse::Later), ONE(SQLCopyDesc, kDesc)};
// clang-format on

int ReadVariable(const char* name, int defaultValue) {
  const char* const text = std::getenv(name);
  return text ? std::atoi(text) : defaultValue;
}

template <class Round>
void RunRounds(int count, Round runRound) {
  count = ReadVariable("MISUSE_ROUNDS", count);
  for (int seed = ReadVariable("MISUSE_SEED", 1); count > 0 && !testing::Test::HasFailure();
       ++seed, --count) {
    std::clog << "seed " << seed << std::endl;  // Print the seed first, in case the round crashes.
    SharedState shared;
    runRound(shared, seed);
  }
}

TEST(Misuse, RandomCallsAreHandledSafely) {
  const bool isVerbose = ReadVariable("MISUSE_ROUNDS", 0) == 1;
  RunRounds(5, [&](SharedState& shared, int seed) {
    Fuzzer(shared, seed, Threading::Single, isVerbose).Run(kFunctions, 2000);
  });
}

TEST(Misuse, RandomCallsFromManyThreadsAreHandledSafely) {
  RunRounds(2, [](SharedState& shared, int seed) {
    // The first calls into unixODBC's library are not thread-safe, so one thread makes them alone.
    Fuzzer(shared, seed, Threading::Multiple).Run(kFunctions, 1);
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back(
          [&shared, seed, i] { Fuzzer(shared, seed * 10 + i, Threading::Multiple).Run(kFunctions, 500); });
    for (std::thread& thread : threads) thread.join();
  });
}

}  // namespace
}  // namespace Kovra::Misuse
