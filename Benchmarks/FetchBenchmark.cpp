// What it takes to bring a value from a result to the application: moving to the row, the value's holder, its
// converter, the buffer and its length. The result is the cheapest there can be.

#include <benchmark/benchmark.h>

#include <array>
#include <string_view>
#include <vector>

#include "DSI/Client/DSISimpleResultSet.h"
#include "ODBC/Cursor/ForwardOnlyCursor.h"
#include "ODBC/Driver/HandleMap.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::ODBC {
namespace {

constexpr std::uint64_t kRows = 1'000'000;
constexpr std::size_t kColumns = 4;  // all of one type
constexpr std::size_t kCapacity = 64;
constexpr std::string_view kText = "twenty letters, says";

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
  bool Move() override { return m_row < kRows && ++m_row; }
  void RetrieveData(std::uint16_t, SqlData& target) override {
    if (target.GetMetadata().IsAttached())
      target.AttachBuffer(const_cast<char*>(kText.data()), kText.size());
    else
      target.GetValue<std::uint64_t>() = m_row;
  }
  void CloseCursor() override { m_row = 0; }

 private:
  std::shared_ptr<const DSI::DSIResultSetColumns> m_columns;
  std::uint64_t m_row = 0;
};

class Handles {
 public:
  Handles() {
    SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &m_environment);
    SQLSetEnvAttr(m_environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, m_environment, &m_handle);
    m_connection = HandleMap::Lookup<Connection>(m_handle);
    m_statement = m_connection->GetDSIConnection().CreateStatement();
  }
  ~Handles() {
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

void SetTimeOfCell(benchmark::State& state) {
  state.counters["cell"] = benchmark::Counter(static_cast<double>(state.iterations() * kRows * kColumns),
                                              benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

// The argument is the number of rows that one call fetches.
void Fetch(benchmark::State& state, std::int16_t sqlType, std::int16_t cType) {
  const Handles handles;
  Rows rows(sqlType);
  const auto rowsetSize = static_cast<SQLULEN>(state.range(0));
  std::vector<char> buffers(kColumns * rowsetSize * kCapacity);
  std::vector<SQLLEN> lengths(kColumns * rowsetSize);
  std::vector<SQLUSMALLINT> status(rowsetSize);
  const auto ard = HandleMap::Create<AppDescriptor>(handles.m_connection, AppDescriptor::Kind::Row);
  for (std::size_t i = 0; i < kColumns; ++i) {
    ard->Bind(static_cast<SQLUSMALLINT>(i + 1), cType, &buffers[i * rowsetSize * kCapacity], kCapacity,
              &lengths[i * rowsetSize]);
  }
  for (auto _ : state) {
    ForwardOnlyCursor cursor(*handles.m_statement, rows, handles.m_connection->GetDriver(),
                             handles.m_connection->GetDiagManager());
    SQLULEN fetched;
    while (cursor.Fetch(SQL_FETCH_NEXT, rowsetSize, *ard, status.data(), &fetched) == SQL_SUCCESS) {
    }
  }
  SetTimeOfCell(state);
}
BENCHMARK_CAPTURE(Fetch, BigInt, SQL_BIGINT, SQL_C_SBIGINT)->Arg(1000)->Arg(1);
BENCHMARK_CAPTURE(Fetch, VarChar, SQL_VARCHAR, SQL_C_CHAR)->Arg(1000)->Arg(1);
BENCHMARK_CAPTURE(Fetch, WideVarChar, SQL_WVARCHAR, SQL_C_WCHAR)->Arg(1000)->Arg(1);

void GetData(benchmark::State& state, std::int16_t sqlType, std::int16_t cType) {
  const Handles handles;
  Rows rows(sqlType);
  const auto ard = HandleMap::Create<AppDescriptor>(handles.m_connection, AppDescriptor::Kind::Row);
  char buffer[kCapacity];
  SQLLEN length;
  for (auto _ : state) {
    ForwardOnlyCursor cursor(*handles.m_statement, rows, handles.m_connection->GetDriver(),
                             handles.m_connection->GetDiagManager());
    while (cursor.Fetch(SQL_FETCH_NEXT, 1, *ard, nullptr, nullptr) == SQL_SUCCESS) {
      for (SQLUSMALLINT i = 1; i <= kColumns; ++i) {
        if (cursor.GetData(i, cType, buffer, sizeof buffer, &length, *ard) != SQL_SUCCESS)
          state.SkipWithError("GetData failed");
      }
    }
  }
  SetTimeOfCell(state);
}
BENCHMARK_CAPTURE(GetData, BigInt, SQL_BIGINT, SQL_C_SBIGINT);
BENCHMARK_CAPTURE(GetData, VarChar, SQL_VARCHAR, SQL_C_CHAR);
BENCHMARK_CAPTURE(GetData, WideVarChar, SQL_WVARCHAR, SQL_C_WCHAR);

}  // namespace
}  // namespace Kovra::ODBC
