#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "DSI/Results/DSIResultSetColumns.h"
#include "DSI/Results/IBulkColumn.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {
class SqlData;
}

namespace Kovra::DSI {

// What kind of SQL statement gave a result: SQL_DIAG_DYNAMIC_FUNCTION_CODE and its text.
struct TaggedName {
  std::int16_t tag = 0;
  Support::kovra_wstring name;
};

// One result of an execution: rows, or the number of rows that it changed. Used under the statement's lock.
class IResult {
 public:
  enum class Type { RowCount = 0, ResultSet = 1 };

  virtual ~IResult() = default;

  virtual Type GetResultType() const = 0;
  // Not set when it isn't known.
  virtual std::optional<std::uint64_t> GetRowCount() const = 0;
  virtual const TaggedName& GetStatementTypeTag() const;

  // The rest is for result sets only: a row count has no columns and refuses the other calls.

  // Shared with the cursor and the row descriptor, which may outlive the result.
  virtual std::shared_ptr<const DSIResultSetColumns> GetSelectColumns() const = 0;
  // Goes to the next row; false after the last one. A new or closed cursor stands before the first.
  virtual bool Move() = 0;
  // Puts the current row's value into `target`, which isn't NULL when it comes. Columns count from 0. Text
  // and bytes are attached, not copied, if the column's type says so; they then stay until the next Move.
  virtual void RetrieveData(std::uint16_t column, Support::SqlData& target) = 0;
  // Tells which columns will be read; may save the others' transport. When the application binds another
  // column meanwhile, this comes between Move and RetrieveData.
  virtual void SetDataNeeded(std::uint16_t /*column*/, bool /*needed*/) {}
  // For a data source with other cursors than forward-only ones, which refuse both: ODBC's SQL_CURSOR_...,
  // before the first Move, and a cell of the current row that the application wants to come back to.
  virtual void SetCursorType(std::int32_t type);
  virtual void MarkCell(std::uint16_t column);
  virtual void CloseCursor() = 0;

  // A result that holds its rows as columns may convert many at once. Asked before a fetch of several rows,
  // whenever others are bound: whether it does so for these columns.
  virtual bool SupportsBulkFetch(std::span<const std::uint16_t> /*columns*/) { return false; }
  // Moves on by as many rows as it has at hand, but no more than `rows`, and answers how many; 0 after the
  // last one. Each column gets all of them, in one or more parts. The last of these rows is then the current
  // one.
  virtual std::uint64_t BulkFetch(std::uint64_t rows, std::span<IBulkColumn* const> columns);
};

}  // namespace Kovra::DSI
