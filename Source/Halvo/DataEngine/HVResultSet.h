#pragma once

#include <deque>
#include <exception>
#include <optional>
#include <stop_token>

#include "DSI/Client/DSISimpleResultSet.h"
#include "Halvo/Core/HVStatement.h"
#include "Halvo/DataEngine/BatchQueue.h"
#include "Halvo/DataEngine/BatchReader.h"

namespace Kovra::Halvo {

// The result set of a Drill statement. It sends the statement, receives the batches from the client library's
// thread through a BatchQueue, and reads their values in place. HVQueryExecutor or CatalogQuery owns it and
// calls it under the statement's lock; only Update and Canceler run on other threads.
class HVResultSet final : public DSI::DSISimpleResultSet, private IQueryListener {
 public:
  HVResultSet(HVStatement& statement, Support::kovra_wstring sql, LongValues longValues);
  ~HVResultSet() override;

  const Support::kovra_wstring& GetSql() const { return m_sql; }
  StatementKind GetKind() const { return m_kind; }

  // These two functions set the columns before execution. GetSelectColumns returns null while the columns are
  // unknown.
  void SetColumns(ResultColumns columns) { m_columns = std::move(columns); }
  void SetPreparedStatement(DrillResponse<Drill::PreparedStatement> statement);
  // Determines the columns by running `probe`, a query that has the same columns.
  void ProbeColumns(const Support::kovra_wstring& probe, std::stop_token stop);
  // Determines the columns of a query for which the server has returned none, if it has any.
  void ProbeMissingColumns(std::stop_token stop);
  // Posts a warning for each of the described columns whose type can't be read.
  void WarnOfUnsupportedColumns();

  // Executes the statement, closing any previous cursor. Waits for the first rows of a query, or for the end
  // of any other statement. `stop` cancels this call, later fetches and the statement on the server.
  void Execute(std::stop_token stop);

  std::shared_ptr<const DSI::DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  // Moves to the next row. After a failure, throws the same error until the cursor is closed.
  bool Move() override;
  void RetrieveData(std::uint16_t column, Support::SqlData& target) override {
    m_reader.Read(m_row, column, target);
  }
  void CloseCursor() override;

 private:
  bool Update(Drill::QueryHandle query, RecordBatchPtr batch, const Drill::DrillClientError* error) override;

  template <class Send>
  void Start(std::stop_token stop, Send send);
  void EndRequest();
  RecordBatchPtr ReceiveBatch();  // returns null after the last batch
  bool GetNextRecordBatch();      // returns false after the last batch
  void ReadColumns();
  void StartBatch();
  bool EnterRow();
  [[noreturn]] void ThrowCanceled();

  HVStatement& m_statement;
  const Support::kovra_wstring m_sql;
  const StatementKind m_kind;
  DrillResponse<Drill::PreparedStatement> m_preparedStatement;
  ResultColumns m_columns;

  // Move increments this value to 0, the index of a batch's first row.
  static constexpr std::size_t kBeforeFirstRow = SIZE_MAX;

  RecordBatchPtr m_batch;
  std::size_t m_row = 0, m_rowCount = 0;  // within m_batch
  std::size_t m_nextCheckedRow = 0;       // Move takes its fast path for the rows before this one
  BatchReader m_reader;                   // reads m_batch
  std::exception_ptr m_failure;           // the error that Move repeats

  std::deque<RecordBatchPtr> m_keptBatches;  // received by Execute, but not read yet
  BatchQueue m_queue;
  std::stop_token m_stop;
  DrillRequest m_request;  // set while the query runs
  struct Canceler {
    HVResultSet& result;
    void operator()() const noexcept;
  };
  std::optional<std::stop_callback<Canceler>> m_canceler;  // set while the query runs
};

}  // namespace Kovra::Halvo
