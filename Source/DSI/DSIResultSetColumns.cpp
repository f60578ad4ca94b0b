#include "DSI/DSIResultSetColumns.h"

#include <algorithm>

#include "DSI/DSIException.h"
#include "Support/NumberConverter.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::DSI {

const DSIColumn& DSIResultSetColumns::GetColumn(std::uint16_t index) const {
  if (index < m_columns.size()) return m_columns[index];
  KOVRA_THROW(
      BadColumnException(u"InvalidColumnNum", {Support::NumberConverter::ConvertIntegerToWString(index)}));
}

std::uint16_t DSIResultSetColumns::GetColumnIndex(const Support::kovra_wstring& name) const {
  const auto found = std::ranges::find(
      m_columns, name,
      [](const DSIColumn& column) -> const auto& { return column.GetColumnMetadata().name; });
  if (found == m_columns.end()) KOVRA_THROW(BadColumnException(u"InvalidColumnName", {name}));
  return static_cast<std::uint16_t>(found - m_columns.begin());
}

void DSIResultSetColumns::LogColumns(Support::ILogger& logger) const {
  for (const DSIColumn& column : m_columns) {
    logger.Log(Support::LogLevel::Trace, "Kovra::DSI", "DSIResultSetColumns", "LogColumns",
               "\tName: %s\tType: %s", column.GetColumnMetadata().name.GetAsUtf8().c_str(),
               column.GetMetadata().GetTypeName().GetAsUtf8().c_str());
  }
}

}  // namespace Kovra::DSI
