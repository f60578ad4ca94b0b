#pragma once

#include "ODBC/ODBCDiagnostics/DiagCondition.h"

namespace Kovra::ODBC {

// The states of a statement, with the names that ODBC gives them.
enum class StatementState {
  S1,  // allocated
  S2,  // prepared; will not produce a result set
  S3,  // prepared; will produce a result set
  S4,  // executed; the current result is not a result set
  S5,  // the cursor is open, and no row has been fetched
  S6,  // rows were fetched with SQLFetch or SQLFetchScroll
  S7,  // rows were fetched with SQLExtendedFetch
};

// ODBC's states S8 to S10, in which the application sends data-at-execution parameters. A statement keeps its
// StatementState while it is in one of them.
enum class NeedDataState {
  None,
  NeedData,  // S8: the application must call SQLParamData to learn which parameter comes first
  MustPut,   // S9: the application must call SQLPutData
  CanPut,    // S10: the application may call SQLPutData again, or end the value with SQLParamData
};

enum StatementFunctionFlags {
  kNoFlags = 0,
  // The function starts a new execution. If the data source allows that while a cursor is open, the cursor is
  // closed first.
  kStartsExecution = 1,
  // The function takes the execution lock and the connection lock, even with statement-level locking.
  kLocksConnection = 2,
  // The function needs a query from SQLPrepare, not one from SQLExecDirect or a catalog function.
  kNeedsPrepared = 4,
};

// One row of the state table: an ODBC function of a statement, and the error that it returns in each state.
struct StatementFunction {
  const char* name;
  DiagCondition refusals[7]{};  // for S1 to S7
  int flags = kNoFlags;
  DiagCondition needDataRefusals[3] = {kSequence, kSequence, kSequence};  // for S8 to S10

  bool Has(StatementFunctionFlags flag) const { return (flags & flag) != 0; }
  const DiagCondition& GetRefusal(StatementState state) const { return refusals[static_cast<int>(state)]; }
  const DiagCondition& GetRefusal(NeedDataState state) const {
    return needDataRefusals[static_cast<int>(state) - 1];
  }
};

namespace StatementFunctions {

// The cells of the table: kRuns allows the call. kSequence fails it with HY010, kTooLate with HY011, kCursor
// with 24000 and kNoRows with 07005. kNoMore returns SQL_NO_DATA.
inline constexpr DiagCondition kCursor = kErrors.wrongCursorState, kNoRows = kErrors.noColumns,
                               kNoMore = kErrors.noMoreResults;

// clang-format off
inline constexpr StatementFunction
    //                                           S1         S2         S3         S4         S5         S6         S7        flags, then S8 to S10
    kCatalogFunction{"ExecuteCatalogFunction",  {kRuns,     kRuns,     kRuns,     kRuns,     kCursor,   kCursor,   kCursor}, kStartsExecution | kLocksConnection},
    kCloseCursor{"SQLCloseCursor",              {kCursor,   kCursor,   kCursor,   kCursor,   kRuns,     kRuns,     kRuns}},
    kColAttribute{"SQLColAttribute",            {kSequence, kNoRows,   kRuns,     kNoRows,   kRuns,     kRuns,     kRuns}},
    kColAttributeCount{"SQLColAttribute",       {kSequence, kRuns,     kRuns,     kRuns,     kRuns,     kRuns,     kRuns}},
    kDescribeCol{"SQLDescribeCol",              {kSequence, kNoRows,   kRuns,     kCursor,   kRuns,     kRuns,     kRuns}},
    kDescribeParam{"SQLDescribeParam",          {kSequence, kRuns,     kRuns,     kSequence, kSequence, kSequence, kSequence}},
    kExecDirect{"SQLExecDirect",                {kRuns,     kRuns,     kRuns,     kRuns,     kCursor,   kCursor,   kCursor}, kStartsExecution | kLocksConnection},
    kExecute{"SQLExecute",                      {kSequence, kRuns,     kRuns,     kRuns,     kCursor,   kCursor,   kCursor}, kStartsExecution | kLocksConnection | kNeedsPrepared},
    kExtendedFetch{"SQLExtendedFetch",          {kSequence, kSequence, kSequence, kCursor,   kRuns,     kSequence, kRuns}},
    kFetch{"SQLFetch",                          {kSequence, kSequence, kSequence, kCursor,   kRuns,     kRuns,     kSequence}},
    kFetchScroll{"SQLFetchScroll",              {kSequence, kSequence, kSequence, kCursor,   kRuns,     kRuns,     kSequence}},
    kGetData{"SQLGetData",                      {kSequence, kSequence, kSequence, kCursor,   kCursor,   kRuns,     kRuns}},
    kGetRowNumber{"SQLGetStmtAttr",             {kCursor,   kCursor,   kCursor,   kCursor,   kCursor,   kRuns,     kRuns}},
    kMoreResults{"SQLMoreResults",              {kNoMore,   kNoMore,   kNoMore,   kRuns,     kRuns,     kRuns,     kRuns}},
    kNumParams{"SQLNumParams",                  {kSequence, kRuns,     kRuns,     kRuns,     kRuns,     kRuns,     kRuns}},
    kNumResultCols{"SQLNumResultCols",          {kSequence, kRuns,     kRuns,     kRuns,     kRuns,     kRuns,     kRuns}},
    kParamData{"SQLParamData",                  {kSequence, kSequence, kSequence, kSequence, kSequence, kSequence, kSequence}, kLocksConnection, {kRuns, kSequence, kRuns}},
    kPrepare{"SQLPrepare",                      {kRuns,     kRuns,     kRuns,     kRuns,     kCursor,   kCursor,   kCursor}, kStartsExecution},
    kPutData{"SQLPutData",                      {kSequence, kSequence, kSequence, kSequence, kSequence, kSequence, kSequence}, kNoFlags, {kSequence, kRuns, kRuns}},
    kRowCount{"SQLRowCount",                    {kSequence, kSequence, kSequence, kRuns,     kRuns,     kRuns,     kRuns}},
    kSetCursorAttribute{"SQLSetStmtAttr",       {kRuns,     kTooLate,  kTooLate,  kCursor,   kCursor,   kCursor,   kCursor}},
    kSetCursorName{"SQLSetCursorName",          {kRuns,     kRuns,     kRuns,     kCursor,   kCursor,   kCursor,   kCursor}},
    kSetPos{"SQLSetPos",                        {kSequence, kSequence, kSequence, kCursor,   kCursor,   kRuns,     kRuns}};

// These functions are allowed in all of S1 to S7, and the last two also in S8 to S10.
inline constexpr StatementFunction kBindCol{"SQLBindCol"}, kBindParameter{"SQLBindParameter"}, kEndTransaction{"EndTransaction"},
    kFreeStmt{"SQLFreeStmt"}, kGetStmtAttr{"SQLGetStmtAttr"}, kSetStmtAttr{"SQLSetStmtAttr"},
    kCancel{"SQLCancel", {}, kNoFlags, {kRuns, kRuns, kRuns}},
    kGetCursorName{"SQLGetCursorName", {}, kNoFlags, {kRuns, kRuns, kRuns}};
// clang-format on

}  // namespace StatementFunctions

}  // namespace Kovra::ODBC
