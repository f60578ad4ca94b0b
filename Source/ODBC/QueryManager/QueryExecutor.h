#pragma once

#include <optional>
#include <stop_token>

#include "DSI/Core/IStatement.h"
#include "ODBC/DataProcessing/ParameterTransfer.h"
#include "ODBC/Driver/Driver.h"
#include "ODBC/QueryManager/DataAtExecution.h"

namespace Kovra::ODBC {

// The ODBC side of a prepared query. It is not a DSI::IQueryExecutor but calls one: it executes the query
// with the statement's parameter sets and reports the status of each set to the application. QueryManager
// owns it, and it is used under the statement's lock.
class QueryExecutor {
 public:
  // All must outlive the object.
  QueryExecutor(DSI::IQueryExecutor& executor, DSI::IStatement& statement, Driver& driver,
                DiagManager& diagnostics);

  // SQL_NEED_DATA: the application must send values before this goes on, with MoveToNextValue. SQL_ERROR: the
  // data source has posted why no set succeeded. SQL_SUCCESS_WITH_INFO: some sets failed.
  SQLRETURN Execute(const AppDescriptor& apd, const ImplParamDescriptor& ipd, std::stop_token stop);

  // While values are sent. What the last of them ends in is the answer of the execution.
  SQLRETURN MoveToNextValue(const AppDescriptor& apd, const ImplParamDescriptor& ipd, std::stop_token stop);
  SQLPOINTER GetToken() const { return m_values->GetToken(); }
  void PutData(const AppDescriptor& apd, const ImplParamDescriptor& ipd, void* data, SQLLEN length);
  // Forgets what was sent.
  void Cancel() noexcept;

  // After each step to another result: some outcomes and output values are known only then. After the last
  // result it returns the outcome of the execution, as Execute does.
  SQLRETURN Continue(const AppDescriptor& apd, const ImplParamDescriptor& ipd);

 private:
  std::uint16_t CountParameters(const AppDescriptor& apd);
  void RunSets(std::stop_token stop);
  SQLRETURN Conclude(const AppDescriptor& apd, const ImplParamDescriptor& ipd);
  void ReportFailure(const AppDescriptor& apd, const ImplParamDescriptor& ipd);
  void ReportStatuses(const AppDescriptor& apd, const ImplParamDescriptor& ipd);
  SQLRETURN JudgeStatuses() const;
  bool HasFailed() const;
  template <class Body>
  auto RunMapped(const AppDescriptor& apd, const ImplParamDescriptor& ipd, Body&& body);

  DSI::IQueryExecutor& m_dsiExecutor;
  DSI::IStatement& m_statement;
  Driver& m_driver;
  DiagManager& m_diagnostics;
  const std::uint32_t m_countFlags;
  ParameterTransfer m_transfer;
  std::optional<DataAtExecution> m_values;
  bool m_hasPushedData = false;
  bool m_isPending = false;
  bool m_keepsStatuses = false;
};

}  // namespace Kovra::ODBC
