#pragma once

#include <atomic>
#include <mutex>

#include "DSI/Client/DSISimpleResultSet.h"
#include "Halvo/Core/HVStatement.h"
#include "Halvo/DataEngine/BatchQueue.h"
#include "Halvo/DataEngine/BatchReader.h"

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
  void SetColumns(ResultColumns columns);
  void SetPreparedStatement(DrillAnswer<Drill::PreparedStatement> statement);
  void LearnColumns(const Support::kovra_wstring& probe);  // a query with the same columns, to run right now

  // Runs the query, again if it ran before, and waits for its first rows.
  void Execute();
  // Ends a running Execute or Move, and the query. Comes from any thread and never waits.
  void Cancel();
  void ClearCancel() { m_isCanceled = false; }

  std::shared_ptr<const DSI::DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  bool Move() override;
  void RetrieveData(std::uint16_t column, Support::SqlData& target) override {
    m_reader.Read(m_row, column, target);
  }
  void CloseCursor() override;

 private:
  bool Update(Drill::QueryHandle query, RecordBatchPtr batch, const Drill::DrillClientError* error) override;

  template <class Send>
  void Run(Send send);
  bool GetNextRecordBatch();  // false when there is none, for a good reason
  void StartBatch();
  bool MoveToNextBatch();
  [[noreturn]] void ThrowCanceled();

  HVStatement& m_statement;
  const Support::kovra_wstring m_sql;
  DrillAnswer<Drill::PreparedStatement> m_preparedStatement;
  ResultColumns m_columns;

  RecordBatchPtr m_batch;
  std::size_t m_row = 0, m_rowCount = 0;  // of the batch
  BatchReader m_reader;                   // on the batch

  BatchQueue m_queue;
  std::mutex m_requestLock;  // only this result changes the request; Cancel looks at it
  DrillRequest m_request;    // while the query runs
  std::atomic<bool> m_isCanceled = false;
};

}  // namespace Kovra::Halvo
