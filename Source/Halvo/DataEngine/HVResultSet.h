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

// The rows of a Drill statement. It sends the statement, takes the batches from the Drill client's thread and
// reads their values in place. Used under the statement's lock.
class HVResultSet final : public DSI::DSISimpleResultSet, private IQueryListener {
 public:
  // `hasWholeTexts` turns off the truncation of long values.
  HVResultSet(HVStatement& statement, Support::kovra_wstring sql, bool hasWholeTexts);
  ~HVResultSet() override;

  const Support::kovra_wstring& GetSql() const { return m_sql; }
  StatementKind GetKind() const { return m_kind; }

  // These describe the columns before the execution. Without them the columns are null until then.
  void SetColumns(ResultColumns columns) { m_columns = std::move(columns); }
  void SetPreparedStatement(DrillAnswer<Drill::PreparedStatement> statement);
  // Runs `probe`, a query with the same columns.
  void LearnColumns(const Support::kovra_wstring& probe, std::stop_token stop);
  // Posts a warning for each of the described columns whose type can't be read.
  void CheckColumns();

  // Runs the statement, again if it ran before. A query returns with its first rows, any other statement when
  // it has ended. The token cancels this call, later fetches and the statement on the server.
  void Execute(std::stop_token stop);

  std::shared_ptr<const DSI::DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  // After a failure, throws the same error until the cursor is closed.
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
  RecordBatchPtr ReceiveBatch();  // null after the last one
  bool GetNextRecordBatch();      // false after the last one
  void ReadColumns();
  void StartBatch();
  bool EnterRow();
  [[noreturn]] void ThrowCanceled();

  HVStatement& m_statement;
  const Support::kovra_wstring m_sql;
  const StatementKind m_kind;
  DrillAnswer<Drill::PreparedStatement> m_preparedStatement;
  ResultColumns m_columns;

  RecordBatchPtr m_batch;
  std::size_t m_row = 0, m_rowCount = 0;  // of the batch
  std::size_t m_nextCheckedRow = 0;       // Move has nothing to do for the rows before this one
  BatchReader m_reader;                   // on the batch
  std::exception_ptr m_failure;

  std::deque<RecordBatchPtr> m_keptBatches;  // of a statement that ended before its rows were fetched
  BatchQueue m_queue;
  std::stop_token m_stop;
  DrillRequest m_request;  // while the query runs
  struct Canceler {
    HVResultSet& result;
    void operator()() const noexcept;
  };
  std::optional<std::stop_callback<Canceler>> m_canceler;  // while there is a request
};

}  // namespace Kovra::Halvo
