#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Halvo/DataEngine/HVResultSet.h"

namespace Kovra::Halvo {

// Runs one of the driver's INFORMATION_SCHEMA queries and iterates over its rows. It lives for the duration
// of one catalog function call.
class CatalogQuery {
 public:
  CatalogQuery(HVStatement& statement, const Support::kovra_wstring& sql, std::stop_token stop);

  bool Move();
  // These two functions return a value of the current row, or nullopt if it is NULL or has another type.
  // Columns are numbered from 0.
  std::optional<std::string> GetText(std::uint16_t column);
  std::optional<std::int32_t> GetNumber(std::uint16_t column);

 private:
  const Support::SqlData& Read(std::uint16_t column);

  HVResultSet m_result;
  std::vector<std::unique_ptr<Support::SqlData>> m_values;  // one for each column
};

}  // namespace Kovra::Halvo
