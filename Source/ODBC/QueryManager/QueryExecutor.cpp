#include "ODBC/QueryManager/QueryExecutor.h"

#include <utility>

#include "DSI/DSIProperties.h"
#include "DSI/IConnection.h"
#include "Support/Exceptions/ErrorException.h"

namespace Kovra::ODBC {

namespace {

using DataInputMode = DSI::IQueryExecutor::DataInputMode;
using Outcome = DSI::IQueryExecutor::Outcome;

// Bits of DSI_CONN_PARAM_SET_FAILURE_FLAGS: a single set is judged as many are; and for which of them it is
// no error that no set succeeded.
constexpr std::uint32_t kJudgeOneAsMany = 1, kManyMayFail = 2, kOneMayFail = 4;
// Of DSI_CONN_ODBC_VALIDATE_PARAMETER_COUNT: fewer or more parameters may be bound than the query has.
constexpr std::uint32_t kMayBeFewer = 1, kMayBeMore = 2;

}  // namespace

QueryExecutor::QueryExecutor(DSI::IQueryExecutor& executor, DSI::IStatement& statement, Driver& driver,
                             DiagManager& diagnostics)
    : m_executor(executor),
      m_statement(statement),
      m_driver(driver),
      m_diagnostics(diagnostics),
      m_countFlags(statement.GetParentConnection().Get(DSI::DSI_CONN_ODBC_VALIDATE_PARAMETER_COUNT)),
      m_sets(statement.GetParentConnection().GetTypeFactoryProvider(), diagnostics) {}

std::uint16_t QueryExecutor::CountParameters(const AppDescriptor& apd) {
  const std::uint16_t demanded = m_executor.GetNumParams();
  if (m_countFlags == 0) return demanded;
  const std::uint16_t bound = apd.CountBoundParameters();
  const bool isAllowed = bound < demanded ? m_countFlags & kMayBeFewer : m_countFlags & kMayBeMore;
  if (bound == demanded || !isAllowed) return demanded;
  KOVRA_LOG(m_statement.GetLog(), LogLevel::Info, "Kovra::ODBC", "QueryExecutor", "CountParameters",
            "Sending %u params despite query demanding %u due to DSI_CONN_ODBC_VALIDATE_PARAMETER_COUNT",
            bound, demanded);
  return bound;
}

// Runs what works on the parameter sets. The data source counts those that it gets, the application counts
// all; and afterwards the application may bind anew. If it fails, the application learns how far it came.
template <class Body>
auto QueryExecutor::RunMapped(const ImplParamDescriptor& ipd, Body&& body) {
  const ParameterSetStatuses& statuses = m_sets.GetStatuses();
  if (statuses.IsPartial()) m_diagnostics.RegisterParameterSetMapper(statuses);
  const struct End {
    ~End() {
      owner.m_sets.Release();
      if (statuses.IsPartial()) owner.m_diagnostics.UnregisterParameterSetMapper(statuses);
    }
    QueryExecutor& owner;
    const ParameterSetStatuses& statuses;
  } end{*this, statuses};
  try {
    return body();
  } catch (ErrorException& error) {
    ReportStatuses(ipd);
    const std::int32_t set = error.GetRowNumber();
    if (set >= 1 && !m_sets.HasReadError())
      error.SetRowNumber(static_cast<std::int32_t>(statuses.GetApplicationSet(set - 1) + 1), true);
    throw;
  } catch (...) {
    ReportStatuses(ipd);
    throw;
  }
}

SQLRETURN QueryExecutor::Execute(const AppDescriptor& apd, const ImplParamDescriptor& ipd,
                                 std::stop_token stop) {
  Cancel();
  m_isPending = false;
  if (SQLULEN* const processed = ipd.GetRowsProcessedPtr()) *processed = 0;
  m_keepsStatuses = ipd.GetArrayStatusPtr() &&
                    m_driver.GetSemantics().KeepsParameterStatuses(
                        m_executor, ipd.GetArrayStatusPtr(), apd.GetArrayStatusPtr(), apd.GetArraySize());
  m_sets.Start(apd, ipd, CountParameters(apd));
  const bool hasPushedValues = !m_sets.GetPushedValues().empty();
  if (!hasPushedValues || m_executor.GetDataInputMode() == DataInputMode::DuringExecution)
    RunMapped(ipd, [&] { RunSets(std::move(stop)); });
  if (!hasPushedValues) return Conclude(apd, ipd);
  m_values.emplace(m_sets, m_executor, m_statement.GetParentConnection().GetTypeFactoryProvider(),
                   m_diagnostics, m_driver.GetDSIDriver().Get(DSI::DSI_DRIVER_PUSH_SIZE));
  m_hasPushedData = true;
  return SQL_NEED_DATA;
}

void QueryExecutor::RunSets(std::stop_token stop) {
  m_executor.ExecuteSets(m_sets.GetSets(), std::move(stop));
  m_sets.Finish();
}

SQLRETURN QueryExecutor::MoveToNextValue(const AppDescriptor& apd, const ImplParamDescriptor& ipd,
                                         std::stop_token stop) {
  const bool hasNext = RunMapped(ipd, [&] {
    if (m_values->MoveToNextValue(apd)) return true;
    m_executor.FinalizePushedParamData();
    if (m_executor.GetDataInputMode() == DataInputMode::BeforeExecution) RunSets(std::move(stop));
    return false;
  });
  if (!hasNext) {
    m_values.reset();
    return Conclude(apd, ipd);
  }
  if (SQLULEN* const processed = ipd.GetRowsProcessedPtr())
    *processed = m_sets.GetStatuses().GetApplicationSet(m_values->GetSet() - 1) + 1;
  return SQL_NEED_DATA;
}

void QueryExecutor::PutData(const AppDescriptor& apd, const ImplParamDescriptor& ipd, void* data,
                            SQLLEN length) {
  RunMapped(ipd, [&] { m_values->PutData(apd, data, length); });
}

void QueryExecutor::Cancel() noexcept {
  m_values.reset();
  if (!std::exchange(m_hasPushedData, false)) return;
  try {
    m_executor.ClearPushedParamData();
  } catch (...) {
    ErrorException::LogCurrentException(&m_statement.GetLog(), "Kovra::ODBC", "QueryExecutor", "Cancel");
  }
}

// What the execution has come to

SQLRETURN QueryExecutor::Conclude(const AppDescriptor& apd, const ImplParamDescriptor& ipd) {
  const Outcome outcome = m_executor.GetOutcome();
  m_isPending = outcome != Outcome::Known;
  if (m_isPending) {
    if (!m_executor.GetResults().GetCurrentResult()) Continue(apd, ipd);
    return outcome == Outcome::PendingWithInfo ? SQL_SUCCESS_WITH_INFO : SQL_SUCCESS;
  }
  ReportStatuses(ipd);
  if (HasFailed(apd.GetArraySize())) {
    if (!m_diagnostics.HasError()) kErrors.noSetSucceeded.Throw();
    return SQL_ERROR;
  }
  return m_sets.GetStatuses().HasError() ? SQL_SUCCESS_WITH_INFO : SQL_SUCCESS;
}

void QueryExecutor::Continue(const AppDescriptor& apd, const ImplParamDescriptor& ipd) {
  if (!m_isPending) return;
  RunMapped(ipd, [&] {
    m_sets.Continue(apd);
    m_executor.ContinueSets(m_sets.GetSets());
    m_sets.Finish();
  });
  ReportStatuses(ipd);
}

void QueryExecutor::ReportStatuses(const ImplParamDescriptor& ipd) {
  const ParameterSetStatuses& statuses = m_sets.GetStatuses();
  if (SQLULEN* const processed = ipd.GetRowsProcessedPtr()) *processed = statuses.GetProcessedCount();
  SQLUSMALLINT* const array = ipd.GetArrayStatusPtr();
  if (array && !m_keepsStatuses) statuses.CopyTo(array);
}

bool QueryExecutor::HasFailed(SQLULEN arraySize) const {
  const ParameterSetStatuses& statuses = m_sets.GetStatuses();
  if (m_diagnostics.IsODBCVersion(SQL_OV_ODBC2) && statuses.HasError()) return true;
  if (statuses.GetSetCount() == 0 || statuses.HasSuccess()) return false;
  const std::uint32_t flags = m_statement.GetParentConnection().Get(DSI::DSI_CONN_PARAM_SET_FAILURE_FLAGS);
  const bool isOne = arraySize <= 1 || (!(flags & kJudgeOneAsMany) && statuses.GetSetCount() == 1);
  return !(flags & (isOne ? kOneMayFail : kManyMayFail));
}

}  // namespace Kovra::ODBC
