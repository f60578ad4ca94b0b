#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "DSI/Client/DSISimpleResultSet.h"
#include "Halvo/Core/HVStatement.h"
#include "Halvo/DataEngine/BatchQueue.h"
#include "Halvo/DataEngine/ColumnReader.h"

namespace Kovra::Halvo {

// The rows of a Drill query. It sends the query, takes its batches from the Drill client's thread and reads
// values where they lie in them. Used under the statement's lock, but for Cancel.
class HVResultSet final : public DSI::DSISimpleResultSet, private IQueryListener {
 public:
  // `hasWholeTexts`: texts longer than their column are not cut.
  HVResultSet(HVStatement& statement, Support::kovra_wstring sql, bool hasWholeTexts);
  ~HVResultSet() override;

  const Support::kovra_wstring& GetSql() const { return m_sql; }

  // What is known of the columns before the query runs. Without any of these, nothing.
  void SetColumns(std::shared_ptr<const DSI::DSIResultSetColumns> columns) { m_columns = std::move(columns); }
  void SetPreparedStatement(DrillAnswer<Drill::PreparedStatement> statement);
  void LearnColumns(const Support::kovra_wstring& probe);  // a query with the same columns, to run right now

  // Runs the query, again if it ran before, and waits for its first rows.
  void Execute();
  // Ends a running Execute or Move, and the query. Comes from any thread and never waits.
  void Cancel();
  void ClearCancel() { m_isCanceled = false; }

  std::shared_ptr<const DSI::DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  bool Move() override;
  void RetrieveData(std::uint16_t column, Support::SqlData& target) override;
  void CloseCursor() override;

 private:
  bool Update(Drill::QueryHandle query, RecordBatchPtr batch, const Drill::DrillClientError* error) override;

  template <class Send>
  void Run(Send send);
  bool GetNextRecordBatch();
  bool MoveToNextBatch();
  void ReadFromBatch();
  void WarnOfColumnCount();
  void WarnOfUnreadableColumn(std::uint16_t column);
  void PostSchemaWarning(Support::kovra_wstring text);
  [[noreturn]] void ThrowCanceled();

  HVStatement& m_statement;
  const Support::kovra_wstring m_sql;
  const bool m_hasWholeTexts;
  DrillAnswer<Drill::PreparedStatement> m_preparedStatement;
  std::shared_ptr<const DSI::DSIResultSetColumns> m_columns;

  RecordBatchPtr m_batch;
  std::size_t m_row = 0, m_rowCount = 0;  // of the batch
  std::vector<ColumnReader> m_readers;    // one a column, on the batch

  BatchQueue m_queue;
  std::mutex m_requestLock;  // only this result changes the request; Cancel looks at it
  DrillRequest m_request;    // while the query runs
  std::atomic<bool> m_isCanceled = false;
};

}  // namespace Kovra::Halvo
