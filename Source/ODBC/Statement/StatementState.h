#pragma once

#include "ODBC/ODBCDiagnostics/Refusal.h"

namespace Kovra::ODBC {

// ODBC's states of a statement, by ODBC's own names.
enum class StatementState {
  S1,  // allocated
  S2,  // prepared, gives no rows
  S3,  // prepared, gives rows
  S4,  // executed, the current result has no rows
  S5,  // the cursor is open and before its first row
  S6,  // fetched with SQLFetch or SQLFetchScroll
  S7,  // fetched with SQLExtendedFetch
};

// While the application sends the values of parameters that weren't there when it executed: which call comes
// next. ODBC counts these as states 8 to 10; here the statement keeps its state besides.
enum class Exchange {
  None,
  Begun,   // S8: SQLParamData names the first value
  Wanted,  // S9: SQLPutData sends it
  Sent,    // S10: either sends more, or ends the value
};

// A function of the statement, and what each state answers.
struct StatementFunction {
  const char* name;
  Refusal refusals[7]{};
  bool executes = false;       // data sources may allow it although the cursor is open, which then closes
  bool takesTurn = false;      // runs alone on its connection, even if the data source lets others run beside
  bool needsPrepared = false;  // what SQLExecDirect or a catalog function left is not enough
  Refusal exchangeRefusals[3] = {kSequence, kSequence, kSequence};

  const Refusal& GetRefusal(StatementState state) const { return refusals[static_cast<int>(state)]; }
  const Refusal& GetRefusal(Exchange exchange) const {
    return exchangeRefusals[static_cast<int>(exchange) - 1];
  }
};

namespace StatementFunctions {

inline constexpr Refusal kCursor = kErrors.wrongCursorState, kNoRows = kErrors.noColumns,
                         kNoMore = kErrors.noMoreResults;

// clang-format off
inline constexpr StatementFunction
    //                                           S1         S2         S3         S4         S5         S6         S7
    kCatalogFunction{"ExecuteCatalogFunction",  {kRuns,     kRuns,     kRuns,     kRuns,     kCursor,   kCursor,   kCursor}, true, true},
    kCloseCursor{"SQLCloseCursor",              {kCursor,   kCursor,   kCursor,   kCursor,   kRuns,     kRuns,     kRuns}},
    kColAttribute{"SQLColAttribute",            {kSequence, kNoRows,   kRuns,     kNoRows,   kRuns,     kRuns,     kRuns}},
    kColAttributeCount{"SQLColAttribute",       {kSequence, kRuns,     kRuns,     kRuns,     kRuns,     kRuns,     kRuns}},
    kDescribeCol{"SQLDescribeCol",              {kSequence, kNoRows,   kRuns,     kCursor,   kRuns,     kRuns,     kRuns}},
    kDescribeParam{"SQLDescribeParam",          {kSequence, kRuns,     kRuns,     kSequence, kSequence, kSequence, kSequence}},
    kExecDirect{"SQLExecDirect",                {kRuns,     kRuns,     kRuns,     kRuns,     kCursor,   kCursor,   kCursor}, true, true},
    kExecute{"SQLExecute",                      {kSequence, kRuns,     kRuns,     kRuns,     kCursor,   kCursor,   kCursor}, true, true, true},
    kExtendedFetch{"SQLExtendedFetch",          {kSequence, kSequence, kSequence, kCursor,   kRuns,     kSequence, kRuns}},
    kFetch{"SQLFetch",                          {kSequence, kSequence, kSequence, kCursor,   kRuns,     kRuns,     kSequence}},
    kFetchScroll{"SQLFetchScroll",              {kSequence, kSequence, kSequence, kCursor,   kRuns,     kRuns,     kSequence}},
    kGetData{"SQLGetData",                      {kSequence, kSequence, kSequence, kCursor,   kCursor,   kRuns,     kRuns}},
    kGetRowNumber{"SQLGetStmtAttr",             {kCursor,   kCursor,   kCursor,   kCursor,   kCursor,   kRuns,     kRuns}},
    kMoreResults{"SQLMoreResults",              {kNoMore,   kNoMore,   kNoMore,   kRuns,     kRuns,     kRuns,     kRuns}},
    kNumParams{"SQLNumParams",                  {kSequence, kRuns,     kRuns,     kRuns,     kRuns,     kRuns,     kRuns}},
    kNumResultCols{"SQLNumResultCols",          {kSequence, kRuns,     kRuns,     kRuns,     kRuns,     kRuns,     kRuns}},
    kParamData{"SQLParamData",                  {kSequence, kSequence, kSequence, kSequence, kSequence, kSequence, kSequence}, false, true, false, {kRuns, kSequence, kRuns}},
    kPrepare{"SQLPrepare",                      {kRuns,     kRuns,     kRuns,     kRuns,     kCursor,   kCursor,   kCursor}, true},
    kPutData{"SQLPutData",                      {kSequence, kSequence, kSequence, kSequence, kSequence, kSequence, kSequence}, false, false, false, {kSequence, kRuns, kRuns}},
    kRowCount{"SQLRowCount",                    {kSequence, kSequence, kSequence, kRuns,     kRuns,     kRuns,     kRuns}},
    kSetCursorAttribute{"SQLSetStmtAttr",       {kRuns,     kTooLate,  kTooLate,  kCursor,   kCursor,   kCursor,   kCursor}},
    kSetCursorName{"SQLSetCursorName",          {kRuns,     kRuns,     kRuns,     kCursor,   kCursor,   kCursor,   kCursor}},
    kSetPos{"SQLSetPos",                        {kSequence, kSequence, kSequence, kCursor,   kCursor,   kRuns,     kRuns}};

// These run in every state.
inline constexpr StatementFunction kBindCol{"SQLBindCol"}, kBindParameter{"SQLBindParameter"}, kEndTransaction{"EndTransaction"},
    kFreeStmt{"SQLFreeStmt"}, kGetStmtAttr{"SQLGetStmtAttr"}, kSetStmtAttr{"SQLSetStmtAttr"},
    kCancel{"SQLCancel", {}, false, false, false, {kRuns, kRuns, kRuns}},
    kGetCursorName{"SQLGetCursorName", {}, false, false, false, {kRuns, kRuns, kRuns}};
// clang-format on

}  // namespace StatementFunctions

}  // namespace Kovra::ODBC
