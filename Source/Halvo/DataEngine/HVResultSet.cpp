#include "Halvo/DataEngine/HVResultSet.h"

#include <algorithm>

#include "Halvo/DataEngine/QueryError.h"

namespace Kovra::Halvo {

using Support::kovra_wstring;

HVResultSet::HVResultSet(HVStatement& statement, kovra_wstring sql, LongValues longValues)
    : m_statement(statement),
      m_sql(std::move(sql)),
      m_kind(ClassifyStatement(m_sql.GetView())),
      m_reader(statement, longValues),
      m_queue(statement.GetSettings().numberOfPrefetchBuffers) {}

HVResultSet::~HVResultSet() { HVResultSet::CloseCursor(); }

void HVResultSet::SetPreparedStatement(DrillResponse<Drill::PreparedStatement> statement) {
  m_preparedStatement = std::move(statement);
  m_columns = DescribeColumns(*m_preparedStatement, m_statement.GetSettings());
}

void HVResultSet::ProbeColumns(const kovra_wstring& probe, std::stop_token stop) {
  Start(std::move(stop), [&] { return m_statement.GetClient().ExecuteStatementDirect(probe, *this); });
  ReadColumns();
  CloseCursor();
}

// A function that returns nested values, such as SPLIT, can make the server omit all fields of a result
// without rows. It returns them if the query has a constant beside them.
void HVResultSet::ProbeMissingColumns(std::stop_token stop) {
  if (m_kind != StatementKind::Query || m_columns->GetColumnCount() > 0) return;
  try {
    ProbeColumns(u"SELECT *, 1 FROM (" + m_sql + u"\n) T LIMIT 0", std::move(stop));
  } catch (const Support::ErrorException& error) {
    if (!IsQueryRejected(error)) throw;
    return;  // The query is valid, but can't be a subquery, for example because of duplicate column names.
  }
  m_columns = DescribeUntypedColumns(*m_columns, m_statement.GetSettings());
}

void HVResultSet::WarnOfUnsupportedColumns() {
  if (m_columns) m_reader.SetColumns(m_columns);
}

void HVResultSet::Execute(std::stop_token stop) {
  Start(std::move(stop), [this] {
    HalvoClient& client = m_statement.GetClient();
    return m_preparedStatement ? client.ExecutePreparedStatement(*m_preparedStatement, *this)
                               : client.ExecuteStatementDirect(m_sql, *this);
  });
  if (m_kind != StatementKind::Query) {
    // Wait for the end of the statement. CREATE TABLE AS sends a row whenever one of its fragments ends; the
    // other fragments may still fail, and closing the cursor would cancel them.
    while (RecordBatchPtr batch = ReceiveBatch()) m_keptBatches.push_back(std::move(batch));
  }
  ReadColumns();
  if (!m_batch) ProbeMissingColumns(m_stop);
  m_reader.SetColumns(m_columns);
  if (m_batch) StartBatch();
  m_row = kBeforeFirstRow;
}

template <class Send>
void HVResultSet::Start(std::stop_token stop, Send send) {
  CloseCursor();
  m_stop = std::move(stop);
  if (m_stop.stop_requested()) ThrowCanceled();
  // The time may have run out while the driver read the catalog names.
  if (m_statement.HasTimedOut()) ThrowQueryError(Drill::QRY_TIMEOUT, {}, m_sql, m_statement);
  m_queue.Open();
  m_request = send();
  m_canceler.emplace(m_stop, Canceler{*this});
}

// Moves to the first batch with rows, and takes the columns from the first batch with rows and fields.
// Earlier empty batches may have different columns, which are used only if the result has no rows.
void HVResultSet::ReadColumns() {
  const ResultColumns none = std::make_shared<const DSI::DSIResultSetColumns>();
  const ResultColumns known = m_columns && m_kind == StatementKind::Query ? m_columns : none;
  ResultColumns columns = m_columns ? m_columns : none;
  std::vector<RecordBatchPtr> readAhead;
  while (GetNextRecordBatch()) {
    const bool hasFields = m_batch->getNumFields() > 0, hasRows = m_batch->getNumRecords() > 0;
    if (hasFields) columns = DescribeColumns(*m_batch, m_statement.GetSettings(), *known);
    // The batch may have other columns than the prepared statement, which are added to those.
    if (columns->GetColumnCount() > Drill::kMaxColumns) {
      const Drill::DrillClientError error = Drill::MakeTooManyColumnsError(columns->GetColumnCount());
      CloseCursor();
      ThrowQueryError(error.status, error.msg, m_sql, m_statement);
    }
    if (hasRows) readAhead.push_back(std::move(m_batch));
    if (hasFields && hasRows) break;
  }
  m_keptBatches.insert(m_keptBatches.begin(), std::move_iterator(readAhead.begin()),
                       std::move_iterator(readAhead.end()));
  GetNextRecordBatch();
  m_columns = std::move(columns);
}

bool HVResultSet::Update(Drill::QueryHandle query, RecordBatchPtr batch,
                         const Drill::DrillClientError* error) {
  if (batch) return m_queue.Push(std::move(batch));
  m_queue.PushEnd(error ? error->status : Drill::DrillClient::getQueryStatus(query), error);
  return true;
}

void HVResultSet::Canceler::operator()() const noexcept {
  result.m_queue.Close();
  result.m_statement.GetClient().CancelStatement(result.m_request.get());
}

void HVResultSet::ThrowCanceled() {
  CloseCursor();
  ThrowQueryError(Drill::QRY_CANCELED, {}, m_sql, m_statement);
}

void HVResultSet::EndRequest() {
  m_canceler.reset();  // Waits for a cancellation that is in progress.
  m_queue.Close();     // Wakes the client library's thread, which the next line waits for.
  m_request.reset();
}

void HVResultSet::CloseCursor() {
  EndRequest();
  m_keptBatches.clear();
  m_batch.reset();
  m_row = m_rowCount = m_nextCheckedRow = 0;
  m_failure = nullptr;
}

RecordBatchPtr HVResultSet::ReceiveBatch() {
  if (!m_request) return nullptr;
  const StatementDeadline deadline = m_statement.GetDeadline();
  // The application may have set its first limit after the execution.
  if (deadline) m_statement.GetClient().RemoveTimeout(m_request.get());
  std::optional<BatchQueue::Item> item = m_queue.Pop(deadline);
  if (!item) ThrowCanceled();
  if (item->batch) return std::move(item->batch);
  EndRequest();
  if (item->status == Drill::QRY_COMPLETED) return nullptr;
  CloseCursor();
  ThrowQueryError(item->status, item->errorText, m_sql, m_statement);
}

bool HVResultSet::GetNextRecordBatch() {
  m_row = m_rowCount = m_nextCheckedRow = 0;
  m_batch.reset();
  if (m_keptBatches.empty()) {
    m_batch = ReceiveBatch();
  } else {
    m_batch = std::move(m_keptBatches.front());
    m_keptBatches.pop_front();
  }
  return m_batch != nullptr;
}

void HVResultSet::StartBatch() {
  m_reader.SetBatch(*m_batch);
  m_rowCount = m_batch->getNumRecords();
}

bool HVResultSet::Move() { return (++m_row < m_nextCheckedRow && !m_stop.stop_requested()) || EnterRow(); }

// The slow path of Move: handles a cancellation, a failure, the end of a batch and truncated values.
[[gnu::noinline]] bool HVResultSet::EnterRow() {
  if (m_failure) std::rethrow_exception(m_failure);
  try {
    if (m_stop.stop_requested()) ThrowCanceled();
    m_statement.StartTimeout();
    while (m_row >= m_rowCount) {
      if (!GetNextRecordBatch()) return false;
      if (m_batch->getNumRecords() > 0) StartBatch();
    }
    m_nextCheckedRow = std::min(m_reader.WarnOfTruncations(m_row), m_rowCount);
    return true;
  } catch (...) {
    CloseCursor();
    m_failure = std::current_exception();
    throw;
  }
}

}  // namespace Kovra::Halvo
