#pragma once

#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"
#include "Support/Tools/Trace.h"

namespace Kovra::ODBC {

// What a handle answers to a function that its state doesn't allow. Without a key the function runs.
struct Refusal {
  static constexpr DiagState kNoData{-1};  // SQL_NO_DATA, without a diagnostic

  DiagState state{};
  const char16_t* key = nullptr;

  void Enforce() const {
    if (!key) return;
    if (state == kNoData) throw NoDataException(key);
    KOVRA_THROW(ODBCException(state, key));
  }
};

inline constexpr Refusal kRuns, kSequence{DIAG_FUNC_SQNCE_ERR, u"FuncSeqErr"},
    kTooLate{DIAG_HY011, u"AttrCantBeSetNow"};

}  // namespace Kovra::ODBC
