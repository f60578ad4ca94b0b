#pragma once

#include "DSI/Results/IResult.h"

namespace Kovra::DSI {

// A result that consists only of the number of affected rows, which may be unknown.
class DSIRowCountResult : public IResult {
 public:
  explicit DSIRowCountResult(std::optional<std::uint64_t> rowCount) : m_rowCount(rowCount) {}

  Type GetResultType() const override { return Type::RowCount; }
  std::optional<std::uint64_t> GetRowCount() const override { return m_rowCount; }
  std::shared_ptr<const DSIResultSetColumns> GetSelectColumns() const override { return nullptr; }

  // These functions throw, because the result has no rows.
  bool Move() override { ThrowNoRows(); }
  void RetrieveData(std::uint16_t, Support::SqlData&) override { ThrowNoRows(); }
  void SetCursorType(std::int32_t) override { ThrowNoRows(); }
  void CloseCursor() override { ThrowNoRows(); }

 private:
  [[noreturn]] static void ThrowNoRows();

  const std::optional<std::uint64_t> m_rowCount;
};

}  // namespace Kovra::DSI
