#include "Halvo/DataEngine/HVResultSet.h"

#include "Halvo/DataEngine/QueryError.h"

namespace Kovra::Halvo {

using Support::kovra_wstring;

HVResultSet::HVResultSet(HVStatement& statement, kovra_wstring sql, bool hasWholeTexts)
    : m_statement(statement),
      m_sql(std::move(sql)),
      m_reader(statement, hasWholeTexts),
      m_queue(statement.GetSettings().numberOfPrefetchBuffers) {}

HVResultSet::~HVResultSet() { HVResultSet::CloseCursor(); }

void HVResultSet::SetPreparedStatement(DrillAnswer<Drill::PreparedStatement> statement) {
  m_preparedStatement = std::move(statement);
  SetColumns(DescribeColumns(*m_preparedStatement, nullptr, m_statement.GetSettings()));
}

void HVResultSet::SetColumns(ResultColumns columns) {
  m_columns = std::move(columns);
  if (m_columns) m_reader.SetColumns(m_columns);
}

void HVResultSet::LearnColumns(const kovra_wstring& probe, std::stop_token stop) {
  Run(std::move(stop), [&] { return m_statement.GetClient().ExecuteStatementDirect(probe, *this); });
  CloseCursor();
}

void HVResultSet::Execute(std::stop_token stop) {
  Run(std::move(stop), [this] {
    HalvoClient& client = m_statement.GetClient();
    return m_preparedStatement ? client.ExecutePreparedStatement(*m_preparedStatement, *this)
                               : client.ExecuteStatementDirect(m_sql, *this);
  });
}

template <class Send>
void HVResultSet::Run(std::stop_token stop, Send send) {
  CloseCursor();
  m_stop = std::move(stop);
  if (m_stop.stop_requested()) ThrowCanceled();
  m_queue.Open();
  m_request = send();
  m_canceler.emplace(m_stop, Canceler{*this});
  // The first batches may be empty, and their columns of another type than those of the rows.
  const HVConnectionSettings& settings = m_statement.GetSettings();
  ResultColumns columns = m_columns;
  while (m_rowCount == 0 && GetNextRecordBatch()) {
    if (m_batch->getNumFields() == 0) continue;
    columns = m_preparedStatement ? DescribeColumns(*m_preparedStatement, m_batch.get(), settings)
                                  : DescribeColumns(*m_batch, settings);
    m_rowCount = m_batch->getNumRecords();
  }
  SetColumns(columns ? std::move(columns) : std::make_shared<const DSI::DSIResultSetColumns>());
  if (m_rowCount > 0) StartBatch();
}

bool HVResultSet::Update(Drill::QueryHandle query, RecordBatchPtr batch,
                         const Drill::DrillClientError* error) {
  if (error) return m_queue.Push({nullptr, error->status, error->msg});
  const Drill::status_t status = batch ? Drill::QRY_SUCCESS : Drill::DrillClient::getQueryStatus(query);
  return m_queue.Push({std::move(batch), status, {}});
}

void HVResultSet::Canceler::operator()() const noexcept {
  result.m_queue.Close();
  result.m_statement.GetClient().CancelStatement(result.m_request.get());
}

void HVResultSet::ThrowCanceled() {
  CloseCursor();
  ThrowQueryError(Drill::QRY_CANCELED, {}, m_sql, m_statement);
}

void HVResultSet::CloseCursor() {
  m_canceler.reset();  // waits while it is at work
  m_queue.Close();     // so that the Drill client's thread doesn't wait in it
  m_request.reset();
  m_batch.reset();
  m_row = m_rowCount = 0;
}

bool HVResultSet::GetNextRecordBatch() {
  m_rowCount = 0;
  m_batch.reset();
  if (!m_request) return false;
  std::optional<BatchQueue::Item> item = m_queue.Pop();
  if (!item) ThrowCanceled();
  m_batch = std::move(item->batch);
  if (m_batch) return true;
  CloseCursor();
  if (item->status == Drill::QRY_COMPLETED) return false;
  ThrowQueryError(item->status, item->errorText, m_sql, m_statement);
}

void HVResultSet::StartBatch() {
  m_reader.SetBatch(*m_batch);
  m_row = SIZE_MAX;  // before the first one
  m_rowCount = m_batch->getNumRecords();
}

bool HVResultSet::Move() {
  if (m_stop.stop_requested()) ThrowCanceled();
  return ++m_row < m_rowCount || MoveToNextBatch();
}

bool HVResultSet::MoveToNextBatch() {
  do {
    if (!GetNextRecordBatch()) return false;
  } while (m_batch->getNumRecords() == 0);
  StartBatch();
  m_row = 0;
  return true;
}

}  // namespace Kovra::Halvo
