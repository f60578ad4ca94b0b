#include "Halvo/DataEngine/HVResultSet.h"

#include "DSI/DSIException.h"
#include "Halvo/DataEngine/QueryError.h"
#include "Halvo/DataEngine/ResultColumns.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::Halvo {
namespace {

using Support::ErrorException;
using Support::kovra_wstring;
using Support::LogLevel;

}  // namespace

HVResultSet::HVResultSet(HVStatement& statement, kovra_wstring sql, bool hasWholeTexts)
    : m_statement(statement),
      m_sql(std::move(sql)),
      m_hasWholeTexts(hasWholeTexts || statement.GetSettings().useLegacyBinaryAndCharacterRetrievalBehavior),
      m_queue(statement.GetSettings().numberOfPrefetchBuffers) {}

HVResultSet::~HVResultSet() { HVResultSet::CloseCursor(); }

// ---- Running the query ----

void HVResultSet::SetPreparedStatement(DrillAnswer<Drill::PreparedStatement> statement) {
  m_preparedStatement = std::move(statement);
  m_columns = DescribeColumns(*m_preparedStatement, nullptr, m_statement.GetSettings());
}

void HVResultSet::LearnColumns(const kovra_wstring& probe) {
  Run([&] { return m_statement.GetClient().ExecuteStatementDirect(probe, *this); });
  CloseCursor();
}

void HVResultSet::Execute() {
  Run([this] {
    HalvoClient& client = m_statement.GetClient();
    return m_preparedStatement ? client.ExecutePreparedStatement(*m_preparedStatement, *this)
                               : client.ExecuteStatementDirect(m_sql, *this);
  });
}

template <class Send>
void HVResultSet::Run(Send send) {
  CloseCursor();
  m_queue.Open();
  if (m_isCanceled) ThrowCanceled();
  DrillRequest request = send();
  {
    const std::lock_guard lock(m_requestLock);
    m_request = std::move(request);
  }
  // The first batches may be empty, and their columns of another type than those of the rows.
  const HVConnectionSettings& settings = m_statement.GetSettings();
  while (GetNextRecordBatch()) {
    m_columns = m_preparedStatement ? DescribeColumns(*m_preparedStatement, m_batch.get(), settings)
                                    : DescribeColumns(*m_batch, settings);
    if (m_rowCount == 0) continue;
    m_readers.assign(m_columns->GetColumnCount(), {});
    return ReadFromBatch();
  }
}

bool HVResultSet::Update(Drill::QueryHandle query, RecordBatchPtr batch,
                         const Drill::DrillClientError* error) {
  if (error) return m_queue.Push({nullptr, error->status, error->msg});
  const Drill::status_t status = batch ? Drill::QRY_SUCCESS : HalvoClient::GetQueryStatus(query);
  return m_queue.Push({std::move(batch), status, {}});
}

void HVResultSet::Cancel() {
  m_isCanceled = true;
  m_queue.Close();
  const std::lock_guard lock(m_requestLock);
  if (m_request) m_statement.GetClient().CancelStatement(m_request);
}

void HVResultSet::ThrowCanceled() {
  CloseCursor();
  KOVRA_THROW(DSI::OperationCanceledException(Support::COMPONENT_PRODUCT, u"HVQueryCancel", {m_sql}));
}

void HVResultSet::CloseCursor() {
  m_queue.Close();  // so that the Drill client's thread doesn't wait in it
  DrillRequest request;
  {
    const std::lock_guard lock(m_requestLock);
    request.swap(m_request);
  }
  request.reset();  // may take a while: without the lock, which Cancel needs
  m_batch.reset();
  m_row = m_rowCount = 0;
}

// ---- Moving ----

bool HVResultSet::GetNextRecordBatch() {
  m_batch.reset();
  m_rowCount = 0;
  if (!m_request) return false;
  std::optional<BatchQueue::Item> item = m_queue.Pop();
  if (!item) ThrowCanceled();
  if (!item->batch) {
    CloseCursor();
    if (item->status == Drill::QRY_COMPLETED) return false;
    ThrowQueryError(item->status, item->errorText, m_sql, m_statement);
  }
  m_batch = std::move(item->batch);
  m_rowCount = m_batch->getNumRecords();
  m_row = SIZE_MAX;  // before the first one
  m_statement.GetLog().Log(LogLevel::Debug, "Kovra::Halvo", "HVResultSet", "GetNextRecordBatch",
                           "Got %zu records.", m_rowCount);
  return true;
}

bool HVResultSet::Move() {
  if (m_isCanceled.load(std::memory_order_relaxed)) ThrowCanceled();
  return ++m_row < m_rowCount || MoveToNextBatch();
}

bool HVResultSet::MoveToNextBatch() {
  while (GetNextRecordBatch()) {
    if (m_rowCount == 0) continue;
    ReadFromBatch();
    m_row = 0;
    return true;
  }
  return false;
}

// ---- Reading ----

void HVResultSet::ReadFromBatch() {
  const std::size_t fieldCount = m_batch->getNumFields();
  if (fieldCount != m_readers.size()) WarnOfColumnCount();
  for (std::uint16_t i = 0; i < m_readers.size(); ++i) {
    const bool wasReadable = !m_readers[i].ReadsNothing();
    if (i >= fieldCount) {
      m_readers[i] = {.vector = &m_batch->getVector(0), .function = ColumnReader::ReadNothing};
      continue;
    }
    const Drill::FieldMetadata& field = m_batch->getFieldMetadata(i);
    const Drill::ValueVector& vector = m_batch->getVector(i);
    if (vector.size() < m_rowCount || vector.getWidth() != Drill::GetValueWidth(field.minorType))
      ThrowQueryError(Drill::QRY_INTERNAL_ERROR, "The server sent a damaged column: " + field.name, m_sql,
                      m_statement);
    const DSI::DSIColumn& column = m_columns->GetColumn(i);
    m_readers[i] = {.vector = &vector,
                    .function = FindReader(field, column.GetMetadata()),
                    .maxLength = m_hasWholeTexts ? SIZE_MAX : column.GetColumnMetadata().columnLength,
                    .displaysInUtc = m_statement.GetSettings().DisplaysInUtc()};
    if (wasReadable && m_readers[i].ReadsNothing()) WarnOfUnreadableColumn(i);
  }
}

void HVResultSet::WarnOfColumnCount() {
  PostSchemaWarning(m_batch->getNumFields() > m_readers.size()
                        ? u"Late-appearing columns were not returned in this result set. Please create a "
                          u"view and/or resubmit your query."
                        : u"Column count mismatch due to late-disappearing columns. Please create a view "
                          u"and/or resubmit your query.");
}

void HVResultSet::WarnOfUnreadableColumn(std::uint16_t column) {
  static constexpr const char* kModes[] = {"OPTIONAL", "REQUIRED", "REPEATED"};
  const Drill::FieldMetadata& field = m_batch->getFieldMetadata(column);
  const DrillType& type = GetDrillType(field.minorType);
  const std::string name = "Column " + std::to_string(column + 1) + " " + field.name;
  if (field.dataMode == Drill::DataMode::Repeated || type.function == ColumnReader::ReadNothing) {
    const std::string text = name + ": [Data Mode = " + kModes[static_cast<int>(field.dataMode)] +
                             ", Minor Types = " + std::string(type.name) + "]";
    m_statement.PostWarning(ErrorException(Support::DIAG_GENERAL_ERROR, Support::COMPONENT_PRODUCT,
                                           u"HVUnsupportedDataTypes", {Support::Utf8ToWString(text)}));
  } else {
    PostSchemaWarning(Support::Utf8ToWString(name + " changed its type to " + std::string(type.name) +
                                             ", so its values are NULL; cast it in the query."));
  }
}

void HVResultSet::PostSchemaWarning(kovra_wstring text) {
  m_statement.PostWarning(ErrorException(Support::DIAG_GENERAL_ERROR, Support::COMPONENT_PRODUCT,
                                         u"HVSchemaChanged", {std::move(text)}));
}

void HVResultSet::RetrieveData(std::uint16_t column, Support::SqlData& target) {
  if (m_readers[column].Read(m_row, target)) return;
  m_statement.PostWarning(ErrorException(Support::DIAG_01004, Support::COMPONENT_PRODUCT, u"HVValueCut",
                                         {std::to_string(m_readers[column].maxLength)},
                                         ErrorException::kUnknown, column + 1));
}

}  // namespace Kovra::Halvo
