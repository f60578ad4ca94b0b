#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "MisuseFuzzer.h"
#include "PrivateConfiguration.h"

// Calls every function of the driver in random order with random arguments, and looks for what must never
// happen: a crash, a hang, a byte written outside a buffer, an error without a reason. What no C function can
// be protected from isn't played: wild pointers, and lengths beyond the end of a buffer.
//
// MISUSE_ROUNDS=1000 plays longer, and MISUSE_SEED=7 begins with that round. When it is the only one
// (MISUSE_ROUNDS=1), every call is printed.

namespace Kovra::Misuse {
namespace {

// clang-format off
#define ONE(name, ...) {#name, &Fuzzer::CallFunction<decltype(name)>, __VA_ARGS__}
#define BOTH(name, ...) ONE(name, __VA_ARGS__), ONE(name##W, __VA_ARGS__)
constexpr SQLSMALLINT kEnv = SQL_HANDLE_ENV, kDbc = SQL_HANDLE_DBC, kStmt = SQL_HANDLE_STMT,
                      kDesc = SQL_HANDLE_DESC;

const Function kFunctions[] = {
    ONE(SQLAllocHandle, 0, 4), ONE(SQLFreeHandle, 0), ONE(SQLEndTran, 0),
    BOTH(SQLGetDiagRec, 0), BOTH(SQLGetDiagField, 0, 1, kNames, &kFields),

    ONE(SQLGetEnvAttr, kEnv, 1, kNames, &kEnvironmentAttributes),
    ONE(SQLSetEnvAttr, kEnv, 4, kNames, &kEnvironmentAttributes, Use::Value),

    BOTH(SQLConnect, kDbc), BOTH(SQLBrowseConnect, kDbc, 1, kConnectionStrings),
    BOTH(SQLDriverConnect, kDbc, 3, kConnectionStrings, &kCompletions), ONE(SQLDisconnect, kDbc),
    BOTH(SQLGetConnectAttr, kDbc, 1, kNames, &kAttributes),
    BOTH(SQLSetConnectAttr, kDbc, 1, kNames, &kAttributes, Use::Value),
    BOTH(SQLGetInfo, kDbc), ONE(SQLGetFunctions, kDbc), BOTH(SQLNativeSql, kDbc, 1, kQueries),

    BOTH(SQLPrepare, kStmt, 2, kQueries), ONE(SQLExecute, kStmt, 3), BOTH(SQLExecDirect, kStmt, 5, kQueries),
    // Nobody reads these parameters, so they need no true lengths.
    ONE(SQLBindParameter, kStmt, 1, kNames, &kTypes, Use::Later), ONE(SQLNumParams, kStmt),
    ONE(SQLDescribeParam, kStmt), ONE(SQLParamData, kStmt), ONE(SQLPutData, kStmt), ONE(SQLCancel, kStmt),

    ONE(SQLBindCol, kStmt, 15, kNames, &kTypes, Use::Later), ONE(SQLFetch, kStmt, 30),
    ONE(SQLFetchScroll, kStmt, 4, kNames, &kOrientations),
    ONE(SQLExtendedFetch, kStmt, 2, kNames, &kOrientations),
    ONE(SQLGetData, kStmt, 60, kNames, &kTypes), ONE(SQLSetPos, kStmt),
    ONE(SQLNumResultCols, kStmt), BOTH(SQLDescribeCol, kStmt),
    BOTH(SQLColAttribute, kStmt, 1, kNames, &kFields), ONE(SQLRowCount, kStmt), ONE(SQLMoreResults, kStmt),
    ONE(SQLCloseCursor, kStmt, 3), ONE(SQLFreeStmt, kStmt, 3, kNames, &kOptions),
    BOTH(SQLGetCursorName, kStmt), BOTH(SQLSetCursorName, kStmt),
    BOTH(SQLGetStmtAttr, kStmt, 1, kNames, &kAttributes),
    BOTH(SQLSetStmtAttr, kStmt, 2, kNames, &kAttributes, Use::Value),
    ONE(SQLSetStmtOption, kStmt, 1, kNames, &kAttributes, Use::Value),

    BOTH(SQLTables, kStmt), BOTH(SQLTablePrivileges, kStmt), BOTH(SQLColumns, kStmt),
    BOTH(SQLColumnPrivileges, kStmt), BOTH(SQLForeignKeys, kStmt), BOTH(SQLPrimaryKeys, kStmt),
    BOTH(SQLSpecialColumns, kStmt), BOTH(SQLStatistics, kStmt), BOTH(SQLProcedures, kStmt),
    BOTH(SQLProcedureColumns, kStmt), BOTH(SQLGetTypeInfo, kStmt),

    BOTH(SQLGetDescField, kDesc, 1, kNames, &kFields), BOTH(SQLGetDescRec, kDesc),
    BOTH(SQLSetDescField, kDesc, 2, kNames, &kFields, Use::Value),
    ONE(SQLSetDescRec, kDesc, 1, kNames, &kTypes, Use::Later), ONE(SQLCopyDesc, kDesc)};
// clang-format on

int ReadVariable(const char* name, int otherwise) {
  const char* const text = std::getenv(name);
  return text ? std::atoi(text) : otherwise;
}

template <class Round>
void RunRounds(int count, Round runRound) {
  count = ReadVariable("MISUSE_ROUNDS", count);
  for (int seed = ReadVariable("MISUSE_SEED", 1); count > 0 && !testing::Test::HasFailure();
       ++seed, --count) {
    std::clog << "seed " << seed << std::endl;  // a crash says nothing
    SharedState shared;
    runRound(shared, seed);
  }
}

TEST(Misuse, EndsInAnAnswer) {
  const bool isVerbose = ReadVariable("MISUSE_ROUNDS", 0) == 1;
  RunRounds(
      5, [&](SharedState& shared, int seed) { Fuzzer(shared, seed, true, isVerbose).Run(kFunctions, 2000); });
}

TEST(Misuse, ByManyThreadsEndsInAnswers) {
  RunRounds(2, [](SharedState& shared, int seed) {
    // unixODBC's library isn't ready for its first calls to come at once.
    Fuzzer(shared, seed, false).Run(kFunctions, 1);
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([&shared, seed, i] { Fuzzer(shared, seed * 10 + i, false).Run(kFunctions, 500); });
    for (std::thread& thread : threads) thread.join();
  });
}

}  // namespace
}  // namespace Kovra::Misuse
