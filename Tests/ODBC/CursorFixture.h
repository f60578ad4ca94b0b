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

// The bytes of a value, or NULL.
using Cell = std::optional<std::string>;
inline const std::string kUnreadable = "This can't be read.";

struct ColumnOfTable {
  std::int16_t type;
  std::vector<Cell> cells = {};
  std::size_t length = 100;
  EncodingType encoding = EncodingType::Utf8;
  bool isAttached = true;
};

// A result that is all there. What its columns hold isn't converted, so the cells must fit their types. With
// a batch size it also hands over whole columns, which come in batches of so many rows.
class Table : public DSI::DSISimpleResultSet {
 public:
  explicit Table(std::vector<ColumnOfTable> columns, std::size_t batchSize = 0)
      : m_data(std::move(columns)), m_batchSize(batchSize) {
    const auto list = std::make_shared<DSI::DSIResultSetColumns>();
    for (const ColumnOfTable& column : m_data) {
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
    ++m_questionCount;
    return m_batchSize > 0;
  }
  std::uint64_t BulkFetch(std::uint64_t rows, std::span<DSI::IBulkColumn* const> columns) override {
    Wait();
    const std::size_t left = m_data.at(0).cells.size() - m_row;
    const std::size_t count = std::min({std::size_t{rows}, left, m_batchSize - m_row % m_batchSize});
    for (DSI::IBulkColumn* column : columns) {
      m_pairs.clear();
      for (std::size_t i = 0; i < count + m_surplus; ++i) {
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

  std::function<void()> m_onWait;  // what others do while the first row is waited for
  int m_questionCount = 0;         // how often it was asked for whole columns
  std::ptrdiff_t m_surplus = 0;    // rows that it hands over, but doesn't count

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

  std::vector<ColumnOfTable> m_data;
  std::shared_ptr<const DSI::DSIResultSetColumns> m_columns;
  const std::size_t m_batchSize;
  std::vector<PairedBulkSource::Pair> m_pairs;
  std::size_t m_row = 0;
};

// What a statement would bring to a cursor.
class CursorFixture : public ConnectionFixture {
 protected:
  CursorFixture() { Prepare(); }
  ~CursorFixture() override { Forget(); }

  void Prepare() {
    m_owner = HandleMap::Lookup<Connection>(m_connection);
    m_statement = m_owner->GetDSIConnection().CreateStatement();
    m_ard = MakeDescriptor(AppDescriptor::Kind::Row);
    m_diagnostics = std::make_unique<DiagManager>(m_owner->GetDriver().GetDSIDriver().GetMessageSource());
  }
  void Forget() {
    m_diagnostics.reset();
    m_ard.reset();
    m_statement.reset();
    m_owner.reset();
  }

  std::shared_ptr<AppDescriptor> MakeDescriptor(AppDescriptor::Kind kind) const {
    return HandleMap::Create<AppDescriptor>(m_owner, kind);
  }
  std::unique_ptr<ForwardOnlyCursor> Open(Table& table) const {
    return std::make_unique<ForwardOnlyCursor>(*m_statement, table, m_owner->GetDriver(), *m_diagnostics);
  }

  // The diagnostics since the last question, as "01004 3/2" for row 3 and column 2.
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

  // The SQLSTATE that the body throws.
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
