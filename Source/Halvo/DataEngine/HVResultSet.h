#pragma once

#include <optional>
#include <stop_token>

#include "DSI/Client/DSISimpleResultSet.h"
#include "Halvo/Core/HVStatement.h"
#include "Halvo/DataEngine/BatchQueue.h"
#include "Halvo/DataEngine/BatchReader.h"

namespace Kovra::Halvo {

// The rows of a Drill query. It sends the query, takes its batches from the Drill client's thread and reads
// values where they lie in them. Used under the statement's lock.
class HVResultSet final : public DSI::DSISimpleResultSet, private IQueryListener {
 public:
  // `hasWholeTexts`: texts longer than their column are not cut.
  HVResultSet(HVStatement& statement, Support::kovra_wstring sql, bool hasWholeTexts);
  ~HVResultSet() override;

  const Support::kovra_wstring& GetSql() const { return m_sql; }

  // What is known of the columns before the query runs. Without any of these, nothing.
  void SetColumns(ResultColumns columns);
  void SetPreparedStatement(DrillAnswer<Drill::PreparedStatement> statement);
  // `probe` is a query with the same columns, which runs right now.
  void LearnColumns(const Support::kovra_wstring& probe, std::stop_token stop);

  // Runs the query, again if it ran before, and waits for its first rows. The token ends this, the reading of
  // the rows, and the query.
  void Execute(std::stop_token stop);

  std::shared_ptr<const DSI::DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  bool Move() override;
  void RetrieveData(std::uint16_t column, Support::SqlData& target) override {
    m_reader.Read(m_row, column, target);
  }
  void CloseCursor() override;

 private:
  bool Update(Drill::QueryHandle query, RecordBatchPtr batch, const Drill::DrillClientError* error) override;

  template <class Send>
  void Run(std::stop_token stop, Send send);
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
  std::stop_token m_stop;
  DrillRequest m_request;  // while the query runs
  struct Canceler {
    HVResultSet& result;
    void operator()() const noexcept;
  };
  std::optional<std::stop_callback<Canceler>> m_canceler;  // while there is a request
};

}  // namespace Kovra::Halvo
