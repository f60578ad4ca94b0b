// Measures the cursor's cost of moving a value from a result into the application's buffer: advancing to the
// row, retrieving the value, converting it and writing its length. The results themselves do almost no work.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>
#include <vector>

#include "DSI/Client/DSISimpleResultSet.h"
#include "ODBC/Cursor/ForwardOnlyCursor.h"
#include "ODBC/Driver/HandleMap.h"
#include "Support/TypedDataWrapper/Conversion/ISqlToCBulkConverter.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::ODBC {
namespace {

constexpr std::uint64_t kRows = 1'000'000;
constexpr std::size_t kColumns = 4;  // All columns have the same type.
constexpr std::size_t kCapacity = 64;
constexpr std::string_view kText = "twenty characters...";

// A result that generates its values row by row.
class Rows : public DSI::DSISimpleResultSet {
 public:
  explicit Rows(std::int16_t type) {
    const auto columns = std::make_shared<DSI::DSIResultSetColumns>();
    for (std::size_t i = 0; i < kColumns; ++i) {
      auto metadata = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(type, false, true);
      metadata->SetEncoding(EncodingType::Utf8);
      columns->AddColumn({std::move(metadata), {}});
    }
    m_columns = columns;
  }

  std::shared_ptr<const DSI::DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  // Counts up to kRows and stays there, so further calls keep returning false. After a successful
  // call m_row is the number of the current row, starting at 1.
  bool Move() override { return m_row < kRows && ++m_row; }
  void RetrieveData(std::uint16_t, SqlData& target) override {
    // Attached types are those whose data lies in a separate buffer; they all receive the same
    // constant text. Other types get the row number written into their 8 bytes.
    if (target.GetMetadata().IsAttached())
      target.AttachBuffer(const_cast<char*>(kText.data()), kText.size());
    else
      target.GetValue<std::uint64_t>() = m_row;
  }
  // Rewinds the result, so that one object can serve the cursors of all iterations.
  void CloseCursor() override { m_row = 0; }

 private:
  std::shared_ptr<const DSI::DSIResultSetColumns> m_columns;
  std::uint64_t m_row = 0;
};

// A result with BIGINT, DOUBLE and VARCHAR columns, stored as arrays. It returns the same batch repeatedly.
class Batches : public DSI::DSISimpleResultSet {
 public:
  // Divides kRows evenly into 250 batches and is a multiple of kRowsetSize, so a rowset of 1,000
  // rows never crosses the end of a batch.
  static constexpr std::uint32_t kBatchSize = 4'000;
  using Text = std::array<char, kText.size()>;

  explicit Batches(bool supportsBulkFetch) : m_supportsBulkFetch(supportsBulkFetch) {
    const auto columns = std::make_shared<DSI::DSIResultSetColumns>();
    for (const std::int16_t type : {SQL_BIGINT, SQL_DOUBLE, SQL_VARCHAR}) {
      auto metadata = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(type, false, true);
      metadata->SetEncoding(EncodingType::Utf8);
      columns->AddColumn({std::move(metadata), {}});
    }
    m_columns = columns;
    // Only the texts and lengths need filling; the numbers stay zero.
    for (Text& text : texts) std::ranges::copy(kText, text.begin());
    lengths.fill(kText.size());
  }

  std::shared_ptr<const DSI::DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  bool Move() override { return m_row < kRows && ++m_row; }
  void RetrieveData(std::uint16_t column, SqlData& target) override {
    // m_row starts at 1 after Move, so row 4,001 is again element 0.
    const std::size_t i = (m_row - 1) % kBatchSize;
    if (column == 0)
      target.GetValue<std::int64_t>() = integers[i];
    else if (column == 1)
      target.GetValue<double>() = doubles[i];
    else
      target.AttachBuffer(texts[i].data(), lengths[i]);
  }
  void CloseCursor() override { m_row = 0; }

  // Selects the path under test: the same data is read by Move and RetrieveData or by BulkFetch.
  bool SupportsBulkFetch(std::span<const std::uint16_t>) override { return m_supportsBulkFetch; }
  std::uint64_t BulkFetch(std::uint64_t rows, std::span<DSI::IBulkColumn* const> columns) override {
    // Unlike in RetrieveData, m_row is here the number of rows already delivered and thus the
    // index of the next one, so nothing is subtracted.
    const std::uint64_t first = m_row % kBatchSize;
    // Stops at the end of the arrays, which the pointers below can't wrap around. With m_row =
    // 3,500 and 1,000 rows requested, 500 are delivered, and the next call continues at element 0.
    // At the end of the result the count is 0.
    const std::uint64_t count = std::min({rows, kRows - m_row, kBatchSize - first});
    const std::pair<const void*, std::size_t> arrays[] = {
        {&integers[first], 8}, {&doubles[first], 8}, {&texts[first], sizeof(Text)}};
    for (DSI::IBulkColumn* column : columns) {
      // Looked up by the column's own index and not by its position in the span, which can differ
      // when only some columns are passed.
      const auto& [data, size] = arrays[column->GetColumnIndex()];
      column->Convert(StridedBulkSource{{BULK_LAYOUT_STRIDED, static_cast<std::uint32_t>(count)},
                                        data,
                                        static_cast<std::ptrdiff_t>(size),
                                        &lengths[first],
                                        sizeof lengths[0]});
    }
    // Advances only after the conversions, once for all columns, since they must read the same
    // rows.
    m_row += count;
    return count;
  }

  // Public because CopyBatches reads the arrays directly.
  std::array<std::int64_t, kBatchSize> integers{};
  std::array<double, kBatchSize> doubles{};
  std::array<Text, kBatchSize> texts{};
  std::array<std::int32_t, kBatchSize> lengths{};

 private:
  const bool m_supportsBulkFetch;
  std::shared_ptr<const DSI::DSIResultSetColumns> m_columns;
  std::uint64_t m_row = 0;
};

class Handles {
 public:
  Handles() {
    SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &m_environment);
    SQLSetEnvAttr(m_environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, m_environment, &m_handle);
    // The cursor is built from the driver's internal objects, so the handle is resolved to its
    // Connection. No SQLDriverConnect is needed, as the rows come from Rows or Batches.
    m_connection = HandleMap::Lookup<Connection>(m_handle);
    m_statement = m_connection->GetDSIConnection().CreateStatement();
  }
  ~Handles() {
    // The statement came from the connection and goes first. Both references are dropped before
    // the handles are freed; as members they would otherwise last until after this body.
    m_statement.reset();
    m_connection.reset();
    SQLFreeHandle(SQL_HANDLE_DBC, m_handle);
    SQLFreeHandle(SQL_HANDLE_ENV, m_environment);
  }

  SQLHENV m_environment;
  SQLHDBC m_handle;
  std::shared_ptr<Connection> m_connection;
  std::unique_ptr<DSI::IStatement> m_statement;
};

void ReportTimePerCell(benchmark::State& state, std::size_t columnCount = kColumns) {
  // The iterations are multiplied in here, because kIsRate alone only divides by the time. With
  // four columns an iteration has 4,000,000 cells, so 20 ms show as 5 ns per cell.
  state.counters["cell"] = benchmark::Counter(static_cast<double>(state.iterations() * kRows * columnCount),
                                              benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

// The argument is the number of rows that one call fetches.
void Fetch(benchmark::State& state, std::int16_t sqlType, std::int16_t cType) {
  const Handles handles;
  Rows rows(sqlType);
  const auto rowsetSize = static_cast<SQLULEN>(state.range(0));
  // The values of a column lie together. With 1,000 rows, column 2 starts at byte 128,000 and its
  // lengths at element 2,000.
  std::vector<char> buffers(kColumns * rowsetSize * kCapacity);
  std::vector<SQLLEN> lengths(kColumns * rowsetSize);
  std::vector<SQLUSMALLINT> status(rowsetSize);
  const auto ard = HandleMap::Create<AppDescriptor>(handles.m_connection, AppDescriptor::Kind::Row);
  for (std::size_t i = 0; i < kColumns; ++i) {
    // ODBC counts columns from 1, with 0 being the bookmark column, hence i + 1.
    ard->Bind(static_cast<SQLUSMALLINT>(i + 1), cType, &buffers[i * rowsetSize * kCapacity], kCapacity,
              &lengths[i * rowsetSize]);
  }
  for (auto _ : state) {
    ForwardOnlyCursor cursor(*handles.m_statement, rows, handles.m_connection->GetDriver(),
                             handles.m_connection->GetDiagManager());
    SQLULEN fetched;
    // Accepts warnings as well, since a truncated value is no reason to stop. The diagnostics are
    // cleared after each call because the cursor is used directly, without the ODBC function that
    // would clear them.
    while (SQL_SUCCEEDED(cursor.Fetch(SQL_FETCH_NEXT, rowsetSize, *ard, status.data(), &fetched)))
      handles.m_connection->GetDiagManager().Clear();
  }
  ReportTimePerCell(state);
}
// Fetching 1,000 rows per call shows the cost of the values, and fetching one row shows how much a
// call itself adds.
BENCHMARK_CAPTURE(Fetch, BigInt, SQL_BIGINT, SQL_C_SBIGINT)->Arg(1000)->Arg(1);
BENCHMARK_CAPTURE(Fetch, VarChar, SQL_VARCHAR, SQL_C_CHAR)->Arg(1000)->Arg(1);
BENCHMARK_CAPTURE(Fetch, WideVarChar, SQL_WVARCHAR, SQL_C_WCHAR)->Arg(1000)->Arg(1);
BENCHMARK_CAPTURE(Fetch, TruncatedDouble, SQL_DOUBLE, SQL_C_SLONG)->Arg(1000)->Arg(1);

constexpr SQLULEN kRowsetSize = 1'000;

// The application's buffers for the three columns of Batches.
struct Rowset {
  // Reserves kCapacity bytes per row whatever the type, so one layout serves all combinations of C
  // types.
  struct Column {
    std::vector<char> values = std::vector<char>(kRowsetSize * kCapacity);
    std::vector<SQLLEN> lengths = std::vector<SQLLEN>(kRowsetSize);
  };
  Column columns[3];
};

enum class Path { RowByRow, Bulk };

// Fetches the columns of Batches as `cTypes`. A column whose type is 0 stays unbound.
void FetchBatches(benchmark::State& state, Path path, std::array<SQLSMALLINT, 3> cTypes) {
  const Handles handles;
  // On the heap, because the arrays take about 160 KB.
  const auto rows = std::make_unique<Batches>(path == Path::Bulk);
  Rowset rowset;
  const auto ard = HandleMap::Create<AppDescriptor>(handles.m_connection, AppDescriptor::Kind::Row);
  std::size_t columnCount = 0;
  for (SQLUSMALLINT i = 0; i < 3; ++i) {
    // An unbound column isn't counted either, so the time per cell refers to the values that are
    // delivered.
    if (cTypes[i] == 0) continue;
    Rowset::Column& column = rowset.columns[i];
    ard->Bind(i + 1, cTypes[i], column.values.data(), kCapacity, column.lengths.data());
    ++columnCount;
  }
  for (auto _ : state) {
    ForwardOnlyCursor cursor(*handles.m_statement, *rows, handles.m_connection->GetDriver(),
                             handles.m_connection->GetDiagManager());
    // The loop ends at SQL_NO_DATA, but also at a warning or an error, so the chosen conversions
    // must succeed without either.
    while (cursor.Fetch(SQL_FETCH_NEXT, kRowsetSize, *ard, nullptr, nullptr) == SQL_SUCCESS) {
    }
  }
  ReportTimePerCell(state, columnCount);
}
// The own types match the stored ones, the other types force a real conversion, and the last set
// leaves two columns unbound.
constexpr std::array<SQLSMALLINT, 3> kOwnTypes = {SQL_C_SBIGINT, SQL_C_DOUBLE, SQL_C_CHAR},
                                     kOtherTypes = {SQL_C_SLONG, SQL_C_FLOAT, SQL_C_WCHAR},
                                     kOnlyBigInt = {SQL_C_SBIGINT, 0, 0};
BENCHMARK_CAPTURE(FetchBatches, OwnTypesByRow, Path::RowByRow, kOwnTypes);
BENCHMARK_CAPTURE(FetchBatches, OwnTypesByColumn, Path::Bulk, kOwnTypes);
BENCHMARK_CAPTURE(FetchBatches, BigIntByRow, Path::RowByRow, kOnlyBigInt);
BENCHMARK_CAPTURE(FetchBatches, BigIntByColumn, Path::Bulk, kOnlyBigInt);
BENCHMARK_CAPTURE(FetchBatches, OtherTypesByRow, Path::RowByRow, kOtherTypes);
BENCHMARK_CAPTURE(FetchBatches, OtherTypesByColumn, Path::Bulk, kOtherTypes);

// The baseline for FetchBatches: copies the same arrays into the same buffers with memcpy.
void CopyBatches(benchmark::State& state) {
  const auto rows = std::make_unique<Batches>(true);
  Rowset rowset;
  // Names the three columns in the order in which Batches declares them.
  auto& [integers, doubles, texts] = rowset.columns;
  for (auto _ : state) {
    for (std::uint64_t row = 0; row < kRows; row += kRowsetSize) {
      // Runs through 0, 1,000, 2,000 and 3,000 and starts over, so first + i stays below
      // kBatchSize.
      const std::uint64_t first = row % Batches::kBatchSize;
      for (SQLULEN i = 0; i < kRowsetSize; ++i) {
        // Fixed-size values are packed 8 bytes apart, as in ODBC's column-wise binding, while
        // texts are kCapacity bytes apart.
        std::memcpy(&integers.values[i * 8], &rows->integers[first + i], 8);
        integers.lengths[i] = 8;
      }
      for (SQLULEN i = 0; i < kRowsetSize; ++i) {
        std::memcpy(&doubles.values[i * 8], &rows->doubles[first + i], 8);
        doubles.lengths[i] = 8;
      }
      for (SQLULEN i = 0; i < kRowsetSize; ++i) {
        const std::int32_t length = rows->lengths[first + i];
        std::memcpy(&texts.values[i * kCapacity], &rows->texts[first + i], length);
        // Ends the text as a C string at byte 20; as in ODBC, the reported length doesn't include
        // the terminator.
        texts.values[i * kCapacity + length] = '\0';
        texts.lengths[i] = length;
      }
      // Makes the compiler treat the copied memory as used, so it can't drop the copies.
      benchmark::ClobberMemory();
    }
  }
  ReportTimePerCell(state, 3);
}
BENCHMARK(CopyBatches);

void GetData(benchmark::State& state, std::int16_t sqlType, std::int16_t cType) {
  const Handles handles;
  Rows rows(sqlType);
  // Stays without bindings, so Fetch only moves to the row and the values are retrieved by
  // GetData.
  const auto ard = HandleMap::Create<AppDescriptor>(handles.m_connection, AppDescriptor::Kind::Row);
  char buffer[kCapacity];
  SQLLEN length;
  for (auto _ : state) {
    ForwardOnlyCursor cursor(*handles.m_statement, rows, handles.m_connection->GetDriver(),
                             handles.m_connection->GetDiagManager());
    while (cursor.Fetch(SQL_FETCH_NEXT, 1, *ard, nullptr, nullptr) == SQL_SUCCESS) {
      // Reads the columns in ascending order, which drivers may require of SQLGetData.
      for (SQLUSMALLINT i = 1; i <= kColumns; ++i) {
        if (cursor.GetData(i, cType, buffer, sizeof buffer, &length, *ard) != SQL_SUCCESS)
          state.SkipWithError("GetData failed");
        handles.m_connection->GetDiagManager().Clear();
      }
    }
  }
  // Uses the same cells as Fetch, so the results compare with its runs of one row per call.
  ReportTimePerCell(state);
}
BENCHMARK_CAPTURE(GetData, BigInt, SQL_BIGINT, SQL_C_SBIGINT);
BENCHMARK_CAPTURE(GetData, VarChar, SQL_VARCHAR, SQL_C_CHAR);
BENCHMARK_CAPTURE(GetData, WideVarChar, SQL_WVARCHAR, SQL_C_WCHAR);
BENCHMARK_CAPTURE(GetData, TruncatedDouble, SQL_DOUBLE, SQL_C_SLONG);

}  // namespace
}  // namespace Kovra::ODBC
