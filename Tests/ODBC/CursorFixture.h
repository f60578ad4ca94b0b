#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "ConnectionFixture.h"
#include "DSI/Client/DSISimpleResultSet.h"
#include "ODBC/Cursor/ForwardOnlyCursor.h"
#include "ODBC/Driver/HandleMap.h"
#include "Support/TypedDataWrapper/Conversion/ISqlToCBulkConverter.h"
#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::ODBC {

template <class T>
std::string BytesOf(const T& value) {
  return std::string(reinterpret_cast<const char*>(&value), sizeof value);
}
inline std::string BytesOf(const std::u16string& text) {
  return std::string(reinterpret_cast<const char*>(text.data()), text.size() * 2);
}

// The bytes of a value; std::nullopt stands for NULL.
using Cell = std::optional<std::string>;
// Table::RetrieveData throws 22018 for a cell with this content.
inline const std::string kUnreadable = "This can't be read.";

struct TableColumn {
  std::int16_t type;
  std::vector<Cell> cells = {};
  std::size_t length = 100;
  EncodingType encoding = EncodingType::Utf8;
  bool isAttached = true;
};

// An in-memory result. Its cells are not converted, so their bytes must match the column types. If
// `batchSize` isn't 0, it supports bulk fetch and delivers its rows in batches of that size.
class Table : public DSI::DSISimpleResultSet {
 public:
  explicit Table(std::vector<TableColumn> columns, std::size_t batchSize = 0)
      : m_data(std::move(columns)), m_batchSize(batchSize) {
    const auto list = std::make_shared<DSI::DSIResultSetColumns>();
    for (const TableColumn& column : m_data) {
      auto type = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(column.type, false, column.isAttached);
      if (type->IsCharacterData()) type->SetEncoding(column.encoding);
      DSI::DSIColumnMetadata metadata;
      metadata.columnLength = column.length;
      list->AddColumn({std::move(type), std::move(metadata)});
    }
    m_columns = list;
  }

  std::shared_ptr<const DSI::DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  bool Move() override {
    Wait();
    return m_row < m_data.at(0).cells.size() && ++m_row;
  }
  void CloseCursor() override { m_row = 0; }

  bool SupportsBulkFetch(std::span<const std::uint16_t>) override {
    ++m_bulkCheckCount;
    return m_batchSize > 0;
  }
  std::uint64_t BulkFetch(std::uint64_t rows, std::span<DSI::IBulkColumn* const> columns) override {
    Wait();
    const std::size_t left = m_data.at(0).cells.size() - m_row;
    const std::size_t count = std::min({std::size_t{rows}, left, m_batchSize - m_row % m_batchSize});
    for (DSI::IBulkColumn* column : columns) {
      m_pairs.clear();
      for (std::size_t i = 0; i < count + m_extraRows; ++i) {
        const Cell& cell = m_data.at(column->GetColumnIndex()).cells.at(m_row + i);
        m_pairs.push_back(cell ? PairedBulkSource::Pair{cell->data(), static_cast<std::int32_t>(cell->size())}
                               : PairedBulkSource::Pair{nullptr, kBulkNull});
      }
      column->Convert(
          PairedBulkSource{{BULK_LAYOUT_PAIRS, static_cast<std::uint32_t>(m_pairs.size())}, m_pairs.data()});
    }
    m_row += count;
    return count;
  }

  std::function<void()> m_onWait;  // runs once, when the next fetch starts to wait for a row
  int m_bulkCheckCount = 0;        // the number of SupportsBulkFetch calls
  std::ptrdiff_t m_extraRows = 0;  // rows that BulkFetch delivers but doesn't report; may be negative

  void RetrieveData(std::uint16_t index, SqlData& target) override {
    Cell& cell = m_data.at(index).cells.at(m_row - 1);
    if (cell == kUnreadable) throw DSI::DSIException(DIAG_22018, u"FuncNotSupported");
    target.SetNull(!cell);
    if (!cell) return;
    if (target.GetMetadata().IsAttached()) return target.AttachBuffer(cell->data(), cell->size());
    target.SetLength(cell->size());
    std::memcpy(target.GetBuffer(), cell->data(), cell->size());
  }

 private:
  void Wait() {
    if (m_onWait) std::exchange(m_onWait, nullptr)();
  }

  std::vector<TableColumn> m_data;
  std::shared_ptr<const DSI::DSIResultSetColumns> m_columns;
  const std::size_t m_batchSize;
  std::vector<PairedBulkSource::Pair> m_pairs;
  std::size_t m_row = 0;
};

// Provides what a statement gives its cursor: a DSI statement, an ARD and a DiagManager.
class CursorFixture : public ConnectionFixture {
 protected:
  CursorFixture() {
    m_owner = HandleMap::Lookup<Connection>(m_connection);
    m_statement = m_owner->GetDSIConnection().CreateStatement();
    m_ard = MakeDescriptor(AppDescriptor::Kind::Row);
    m_diagnostics = std::make_unique<DiagManager>(m_owner->GetDriver().GetDSIDriver().GetMessageSource());
  }

  std::shared_ptr<AppDescriptor> MakeDescriptor(AppDescriptor::Kind kind) const {
    return HandleMap::Create<AppDescriptor>(m_owner, kind);
  }
  std::unique_ptr<ForwardOnlyCursor> Open(Table& table) const {
    return std::make_unique<ForwardOnlyCursor>(*m_statement, table, m_owner->GetDriver(), *m_diagnostics);
  }

  // Returns and clears the diagnostic records. "01004 3/2" stands for SQLSTATE 01004 in row 3, column 2.
  std::string TakeDiagnostics() const {
    std::string records;
    for (SQLSMALLINT i = 1; i <= static_cast<SQLSMALLINT>(m_diagnostics->GetNumRecords()); ++i) {
      SQLCHAR state[6];
      SQLLEN row = 0;
      SQLINTEGER column = 0;
      SQLSMALLINT length = 0;
      const auto get = [&](SQLSMALLINT field, SQLPOINTER value, SQLSMALLINT size) {
        m_diagnostics->SQLGetDiagFieldW(i, field, ValueOut(TextForm::Ansi, value, size, &length));
      };
      get(SQL_DIAG_SQLSTATE, state, sizeof state);
      get(SQL_DIAG_ROW_NUMBER, &row, 0);
      get(SQL_DIAG_COLUMN_NUMBER, &column, 0);
      records += (i > 1 ? ", " : "") + std::string(reinterpret_cast<char*>(state)) + " " +
                 std::to_string(row) + "/" + std::to_string(column);
    }
    m_diagnostics->Clear();
    return records;
  }

  // Returns the SQLSTATE that `body` throws, or "" if it doesn't throw.
  template <class Body>
  static std::string StateOf(Body&& body) {
    try {
      body();
      return "";
    } catch (const ErrorException& exception) {
      return std::string(exception.GetSqlState());
    }
  }

  std::shared_ptr<Connection> m_owner;
  std::unique_ptr<DSI::IStatement> m_statement;
  std::shared_ptr<AppDescriptor> m_ard;
  std::unique_ptr<DiagManager> m_diagnostics;
};

}  // namespace Kovra::ODBC
