/*
 * Executes the SQL text in the constructor, then hands out the current row's values one column at
 * a time through one reusable buffer per column. Execute leaves the cursor before the first row,
 * so Move must return true before a value is read.
 */
#include "Halvo/DataEngine/Metadata/CatalogQuery.h"

#include <cstring>
#include <utility>

namespace Kovra::Halvo {

CatalogQuery::CatalogQuery(HVStatement& statement, const Support::kovra_wstring& sql, std::stop_token stop)
    : m_result(statement, sql, LongValues::Keep) {
  m_result.Execute(std::move(stop));
  const DSI::DSIResultSetColumns& columns = *m_result.GetSelectColumns();
  // The buffers take their types from the columns of the executed result, so they can't be created
  // before Execute.
  for (std::uint16_t i = 0; i < columns.GetColumnCount(); ++i)
    m_values.push_back(Support::SqlDataFactory().CreateNewSqlData(columns.GetColumn(i).GetMetadata()));
}

bool CatalogQuery::Move() { return m_result.Move(); }

const Support::SqlData& CatalogQuery::Read(std::uint16_t column) {
  Support::SqlData& value = *m_values.at(column);
  // The buffer still holds the previous row's state, so its NULL mark is cleared before the next
  // read.
  value.SetNull(false);
  m_result.RetrieveData(column, value);
  return value;
}

std::optional<std::string> CatalogQuery::GetText(std::uint16_t column) {
  const Support::SqlData& value = Read(column);
  if (value.IsNull() || !value.GetMetadata().IsCharacterData()) return std::nullopt;
  return std::string(static_cast<const char*>(value.GetBuffer()), value.GetLength());
}

std::optional<std::int32_t> CatalogQuery::GetNumber(std::uint16_t column) {
  const Support::SqlData& value = Read(column);
  if (value.IsNull() || !value.GetMetadata().IsIntegerType()) return std::nullopt;
  const auto toInt32 = [](auto number) {
    return std::in_range<std::int32_t>(number) ? std::optional<std::int32_t>(number) : std::nullopt;
  };
  // The value has one, two, four or eight bytes. Shifting it to the left and back extends its sign.
  std::uint64_t bits = 0;
  // On a little-endian machine the value lands in the low bytes. For example, the single byte 0xFE
  // leaves 56 unused bits: signed it becomes -2, unsigned it stays 254. An unsigned 3000000000
  // doesn't fit the result and gives nullopt.
  std::memcpy(&bits, value.GetBuffer(), value.GetLength());
  const std::size_t unusedBits = 8 * (sizeof(bits) - value.GetLength());
  return value.GetMetadata().IsUnsigned()
             ? toInt32(bits)
             : toInt32(static_cast<std::int64_t>(bits << unusedBits) >> unusedBits);
}

}  // namespace Kovra::Halvo
