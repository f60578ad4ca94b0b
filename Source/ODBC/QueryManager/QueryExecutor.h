#pragma once

#include <optional>
#include <stop_token>
#include <vector>

#include "DSI/Core/IStatement.h"
#include "ODBC/DataProcessing/ParameterTransfer.h"
#include "ODBC/Driver/Driver.h"
#include "ODBC/QueryManager/DataAtExecution.h"

namespace Kovra::ODBC {

// Reads the application's parameter sets, lets the data source's IQueryExecutor execute a prepared query with
// them, and reports the status of each set to the application. QueryManager owns it, and it is used under the
// statement lock.
class QueryExecutor {
 public:
  // The arguments must outlive the object.
  QueryExecutor(DSI::IQueryExecutor& executor, DSI::IStatement& statement, Driver& driver,
                DiagManager& diagnostics);

  // Executes the query. Returns SQL_NEED_DATA if the application must first send data-at-execution values;
  // MoveToNextValue then continues the execution. Returns SQL_ERROR if the execution failed and the reason
  // has been posted, and SQL_SUCCESS_WITH_INFO if only some sets failed. Other errors are thrown.
  SQLRETURN Execute(const AppDescriptor& apd, const ImplParamDescriptor& ipd, std::stop_token stop);

  // Implements SQLParamData. Returns SQL_NEED_DATA while another value is needed, and then the outcome of the
  // execution, as Execute does.
  SQLRETURN MoveToNextValue(const AppDescriptor& apd, const ImplParamDescriptor& ipd, std::stop_token stop);
  SQLPOINTER GetToken() const { return m_values->GetToken(); }
  void PutData(const AppDescriptor& apd, const ImplParamDescriptor& ipd, void* data, SQLLEN length);
  // Discards the data-at-execution values that have been sent.
  void Cancel() noexcept;

  // Collects the statuses and output values that are known only after the move to another result. After the
  // last result it returns the outcome of the execution, as Execute does.
  SQLRETURN Continue(const AppDescriptor& apd, const ImplParamDescriptor& ipd);

 private:
  std::uint16_t CountParameters(const AppDescriptor& apd);
  void RunSets(std::stop_token stop);
  SQLRETURN Conclude(const AppDescriptor& apd, const ImplParamDescriptor& ipd);
  void ReportFailure(const AppDescriptor& apd, const ImplParamDescriptor& ipd);
  void ReportStatuses(const AppDescriptor& apd, const ImplParamDescriptor& ipd);
  SQLRETURN GetReturnCode();
  bool CheckExecutionFailed() const;
  template <class Body>
  void RunStep(const AppDescriptor& apd, const ImplParamDescriptor& ipd, Body&& body);

  DSI::IQueryExecutor& m_dsiExecutor;
  DSI::IStatement& m_statement;
  Driver& m_driver;
  DiagManager& m_diagnostics;
  const std::uint32_t m_countFlags;  // DSI_CONN_ODBC_VALIDATE_PARAMETER_COUNT
  ParameterTransfer m_transfer;
  std::optional<DataAtExecution> m_values;
  std::vector<DiagManager::Record> m_reportedErrors;  // the errors that this execution has posted so far
  bool m_hasPushedData = false;
  bool m_isOutcomePending = false;  // the outcome is known only after the last result
  bool m_keepsStatuses = false;     // ODBCSemantics forbids writing the application's status array
};

}  // namespace Kovra::ODBC
