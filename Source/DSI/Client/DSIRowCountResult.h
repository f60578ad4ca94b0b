#pragma once

#include "DSI/Results/IResult.h"

namespace Kovra::DSI {

// A result that is only the number of rows that were changed, if that is known.
class DSIRowCountResult : public IResult {
 public:
  explicit DSIRowCountResult(std::optional<std::uint64_t> rowCount) : m_rowCount(rowCount) {}

  Type GetResultType() const override { return Type::RowCount; }
  std::optional<std::uint64_t> GetRowCount() const override { return m_rowCount; }
  std::shared_ptr<const DSIResultSetColumns> GetSelectColumns() const override { return nullptr; }

  // There are no rows to work on: each of these throws.
  bool Move() override { ThrowNoRows(); }
  void RetrieveData(std::uint16_t, Support::SqlData&) override { ThrowNoRows(); }
  void SetCursorType(std::int32_t) override { ThrowNoRows(); }
  void CloseCursor() override { ThrowNoRows(); }

 private:
  [[noreturn]] static void ThrowNoRows();

  const std::optional<std::uint64_t> m_rowCount;
};

}  // namespace Kovra::DSI
