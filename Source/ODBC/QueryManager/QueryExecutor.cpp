#include "ODBC/QueryManager/QueryExecutor.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IConnection.h"
#include "Support/Exceptions/ErrorException.h"

namespace Kovra::ODBC {

namespace {

using DataInputMode = DSI::IQueryExecutor::DataInputMode;
using Outcome = DSI::IQueryExecutor::Outcome;

// The bits of DSI_CONN_PARAM_SET_FAILURE_FLAGS, which decide whether an execution fails if no set succeeds.
constexpr std::uint32_t kCountIgnoredSets = 1;  // One executed set plus ignored sets counts as an array.
constexpr std::uint32_t kArrayMayFail = 2;      // An execution succeeds even if all sets of an array fail.
constexpr std::uint32_t kSingleSetMayFail = 4;  // An execution succeeds even if its only set fails.
// The bits of DSI_CONN_ODBC_VALIDATE_PARAMETER_COUNT, which allow fewer or more bound parameters than the
// query has.
constexpr std::uint32_t kMayBeFewer = 1, kMayBeMore = 2;

}  // namespace

QueryExecutor::QueryExecutor(DSI::IQueryExecutor& executor, DSI::IStatement& statement, Driver& driver,
                             DiagManager& diagnostics)
    : m_dsiExecutor(executor),
      m_statement(statement),
      m_driver(driver),
      m_diagnostics(diagnostics),
      m_countFlags(statement.GetParentConnection().Get(DSI::DSI_CONN_ODBC_VALIDATE_PARAMETER_COUNT)),
      m_transfer(statement.GetParentConnection().GetTypeFactoryProvider(), diagnostics) {}

std::uint16_t QueryExecutor::CountParameters(const AppDescriptor& apd) {
  const std::uint16_t expected = m_dsiExecutor.GetNumParams();
  if (m_countFlags == 0) return expected;
  const std::uint16_t bound = apd.CountBoundParameters();
  const bool isAllowed = bound < expected ? m_countFlags & kMayBeFewer : m_countFlags & kMayBeMore;
  if (bound == expected || !isAllowed) return expected;
  KOVRA_LOG(m_statement.GetLog(), LogLevel::Info, "Kovra::ODBC", "QueryExecutor", "CountParameters",
            "Sending %u params despite query demanding %u due to DSI_CONN_ODBC_VALIDATE_PARAMETER_COUNT",
            bound, expected);
  return bound;
}

// Runs a step of the execution and then unlocks the bindings. If the step throws, the application still gets
// the statuses, and the output values of the sets that succeeded.
template <class Body>
void QueryExecutor::RunStep(const AppDescriptor& apd, const ImplParamDescriptor& ipd, Body&& body) {
  const struct Cleanup {
    ~Cleanup() { transfer.UnlockBindings(); }
    ParameterTransfer& transfer;
  } cleanup{m_transfer};
  try {
    body();
  } catch (...) {
    ReportFailure(apd, ipd);
    throw;
  }
  std::ranges::move(m_diagnostics.GetErrors(), std::back_inserter(m_reportedErrors));
}

void QueryExecutor::ReportFailure(const AppDescriptor& apd, const ImplParamDescriptor& ipd) {
  try {
    m_transfer.WriteOutputsOfSuccessfulSet();
  } catch (...) {
    m_diagnostics.PostError(GetCurrentErrorException());
  }
  ReportStatuses(apd, ipd);
}

SQLRETURN QueryExecutor::Execute(const AppDescriptor& apd, const ImplParamDescriptor& ipd,
                                 std::stop_token stop) {
  Cancel();
  m_reportedErrors.clear();
  m_isOutcomePending = false;
  if (SQLULEN* const processed = ipd.GetRowsProcessedPtr()) *processed = 0;
  m_keepsStatuses = ipd.GetArrayStatusPtr() &&
                    m_driver.GetSemantics().ShouldSkipParameterStatuses(
                        m_dsiExecutor, ipd.GetArrayStatusPtr(), apd.GetArrayStatusPtr(), apd.GetArraySize());
  m_transfer.Start(apd, ipd, CountParameters(apd));
  const bool hasPushedValues = !m_transfer.GetPushedValues().empty();
  if (!hasPushedValues || m_dsiExecutor.GetDataInputMode() == DataInputMode::DuringExecution) {
    RunStep(apd, ipd, [&] {
      RunSets(std::move(stop));
      if (!hasPushedValues) m_transfer.WriteOutputs();
    });
  }
  if (!hasPushedValues) return Conclude(apd, ipd);
  m_values.emplace(m_transfer, m_dsiExecutor, m_statement.GetParentConnection().GetTypeFactoryProvider(),
                   m_diagnostics, m_driver.GetDSIDriver().Get(DSI::DSI_DRIVER_PUSH_SIZE));
  m_hasPushedData = true;
  return SQL_NEED_DATA;
}

void QueryExecutor::RunSets(std::stop_token stop) {
  m_transfer.CallDataSource([&] { m_dsiExecutor.ExecuteSets(m_transfer.GetSets(), std::move(stop)); });
}

SQLRETURN QueryExecutor::MoveToNextValue(const AppDescriptor& apd, const ImplParamDescriptor& ipd,
                                         std::stop_token stop) {
  bool hasNext = false;
  RunStep(apd, ipd, [&] {
    hasNext = m_values->MoveToNextValue(apd);
    if (hasNext) return;
    m_transfer.CallDataSource([&] { m_dsiExecutor.FinalizePushedParamData(); });
    if (m_dsiExecutor.GetDataInputMode() == DataInputMode::BeforeExecution) RunSets(std::move(stop));
    m_transfer.WriteOutputs();
  });
  if (!hasNext) {
    m_values.reset();
    return Conclude(apd, ipd);
  }
  if (SQLULEN* const processed = ipd.GetRowsProcessedPtr()) *processed = m_values->GetSet();
  return SQL_NEED_DATA;
}

void QueryExecutor::PutData(const AppDescriptor& apd, const ImplParamDescriptor& ipd, void* data,
                            SQLLEN length) {
  RunStep(apd, ipd, [&] { m_values->PutData(apd, data, length); });
}

void QueryExecutor::Cancel() noexcept {
  m_values.reset();
  if (!std::exchange(m_hasPushedData, false)) return;
  try {
    m_dsiExecutor.ClearPushedParamData();
  } catch (...) {
    ErrorException::LogCurrentException(&m_statement.GetLog(), "Kovra::ODBC", "QueryExecutor", "Cancel");
  }
}

// Determining the outcome of an execution

SQLRETURN QueryExecutor::Conclude(const AppDescriptor& apd, const ImplParamDescriptor& ipd) {
  const Outcome outcome = m_dsiExecutor.GetOutcome();
  if (outcome == Outcome::Known) {
    ReportStatuses(apd, ipd);
    return GetReturnCode();
  }
  m_isOutcomePending = true;
  SQLRETURN result = SQL_SUCCESS;
  // If every result is a row count of 0, the execution returns SQL_NO_DATA and the application won't call
  // SQLMoreResults. The pending outcome must then be collected here.
  if (DSI::DSIResults& results = m_dsiExecutor.GetResults(); results.HasOnlyZeroRowCounts()) {
    while (m_isOutcomePending) {
      results.MoveToNextResult();
      result = Continue(apd, ipd);
    }
    results.Reset();
  }
  return result == SQL_SUCCESS && outcome == Outcome::PendingWithInfo ? SQL_SUCCESS_WITH_INFO : result;
}

SQLRETURN QueryExecutor::Continue(const AppDescriptor& apd, const ImplParamDescriptor& ipd) {
  if (!m_isOutcomePending) return SQL_SUCCESS;
  RunStep(apd, ipd, [&] {
    m_transfer.Continue(apd);
    m_transfer.CallDataSource([&] { m_dsiExecutor.ContinueSets(m_transfer.GetSets()); });
    m_transfer.WriteOutputs();
  });
  ReportStatuses(apd, ipd);
  m_isOutcomePending = m_dsiExecutor.GetResults().GetCurrentResult() != nullptr;
  return m_isOutcomePending ? SQL_SUCCESS : GetReturnCode();
}

// Uses the APD's current array size, because the application may have bound smaller arrays since the
// execution began.
void QueryExecutor::ReportStatuses(const AppDescriptor& apd, const ImplParamDescriptor& ipd) {
  const ParameterSetStatuses& statuses = m_transfer.GetStatuses();
  if (SQLULEN* const processed = ipd.GetRowsProcessedPtr()) *processed = statuses.GetProcessedCount();
  SQLUSMALLINT* const array = ipd.GetArrayStatusPtr();
  if (array && !m_keepsStatuses) statuses.CopyTo({array, std::max<SQLULEN>(apd.GetArraySize(), 1)});
}

SQLRETURN QueryExecutor::GetReturnCode() {
  const bool hasFailed = CheckExecutionFailed();
  if (!m_transfer.GetStatuses().HasError() && !hasFailed) return SQL_SUCCESS;
  // The errors may have been posted by an earlier call of the same execution, such as the SQLExecute that
  // returned SQL_NEED_DATA. The application sees the outcome only now, so repeat the reasons.
  if (!m_diagnostics.HasError()) m_diagnostics.PostAgain(m_reportedErrors);
  if (!hasFailed) return SQL_SUCCESS_WITH_INFO;
  if (!m_diagnostics.HasError()) kErrors.noSetSucceeded.Throw();
  return SQL_ERROR;
}

bool QueryExecutor::CheckExecutionFailed() const {
  const auto log = [&](const char* reason) {
    m_statement.GetLog().Log(LogLevel::Error, "Kovra::ODBC", "QueryExecutor", "CheckExecutionFailed",
                             "%s, considering an error...", reason);
    return true;
  };
  const ParameterSetStatuses& statuses = m_transfer.GetStatuses();
  if (m_diagnostics.IsODBCVersion(SQL_OV_ODBC2) && statuses.HasError())
    return log("One or more parameter sets failed in ODBC 2.x mode");
  if (statuses.GetSetCount() == 0 || statuses.HasSuccess()) return false;
  const std::uint32_t flags = m_statement.GetParentConnection().Get(DSI::DSI_CONN_PARAM_SET_FAILURE_FLAGS);
  const bool isSingleSet =
      statuses.GetArraySize() <= 1 || (!(flags & kCountIgnoredSets) && statuses.GetSetCount() == 1);
  if (flags & (isSingleSet ? kSingleSetMayFail : kArrayMayFail)) return false;
  return log(isSingleSet ? "No parameter sets succeeded for non-multi-parameter-set execution"
                         : "No parameter sets succeeded for multi-parameter-set execution");
}

}  // namespace Kovra::ODBC
