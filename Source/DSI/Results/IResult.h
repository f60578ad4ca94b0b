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

// The kind of SQL statement that produced a result: SQL_DIAG_DYNAMIC_FUNCTION_CODE and
// SQL_DIAG_DYNAMIC_FUNCTION.
struct TaggedName {
  std::int16_t tag = 0;
  Support::kovra_wstring name;
};

// One result of an execution: a result set or a row count. The executor's DSIResults owns it. The ODBC layer
// calls it under the statement lock, so it needs no locking of its own. Failures are thrown as
// ErrorException.
class IResult {
 public:
  enum class Type { RowCount = 0, ResultSet = 1 };

  virtual ~IResult() = default;

  virtual Type GetResultType() const = 0;
  // Returns the number of affected or selected rows, or nullopt if it is unknown.
  virtual std::optional<std::uint64_t> GetRowCount() const = 0;
  virtual const TaggedName& GetStatementTypeTag() const;

  // The remaining functions apply to result sets only. A row count has no columns, and its cursor functions
  // throw.

  // Returns the columns. The cursor and the row descriptor share them and may keep them after the result is
  // destroyed.
  virtual std::shared_ptr<const DSIResultSetColumns> GetSelectColumns() const = 0;
  // Advances to the next row. Returns false after the last one. A new or closed cursor is positioned before
  // the first row.
  virtual bool Move() = 0;
  // Stores a value of the current row in `target`. Columns are indexed from 0. The caller clears the NULL
  // flag of `target` beforehand. If the column's type metadata specifies attached buffers, character and
  // binary data is attached instead of copied, and must stay valid until the next Move.
  virtual void RetrieveData(std::uint16_t column, Support::SqlData& target) = 0;
  // Specifies whether a column will be read, so that the data source can avoid transferring unused ones. It
  // may be called between Move and RetrieveData, if the application binds another column at that point.
  virtual void SetDataNeeded(std::uint16_t /*column*/, bool /*needed*/) {}
  // Selects an SQL_CURSOR_* type before the first Move. The default implementation throws for any type other
  // than SQL_CURSOR_FORWARD_ONLY.
  virtual void SetCursorType(std::int32_t type);
  // Marks a cell of the current row so that the application can return to it. The default implementation
  // throws.
  virtual void MarkCell(std::uint16_t column);
  virtual void CloseCursor() = 0;

  // Returns whether BulkFetch can deliver these columns. With BulkFetch, a result that stores its data by
  // column can convert many rows at once. The cursor calls this function before a multi-row fetch whenever
  // the bindings have changed.
  virtual bool SupportsBulkFetch(std::span<const std::uint16_t> /*columns*/) { return false; }
  // Advances by the rows that are available, up to `rows`, and returns their number, or 0 after the last row.
  // It passes all of these rows to each column, in one or more calls of IBulkColumn::Convert. The last of
  // them becomes the current row.
  virtual std::uint64_t BulkFetch(std::uint64_t rows, std::span<IBulkColumn* const> columns);
};

}  // namespace Kovra::DSI
