#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Halvo/DataEngine/HVResultSet.h"

namespace Kovra::Halvo {

// A query of the driver's own over INFORMATION_SCHEMA, and the row of its result that is current.
class CatalogQuery {
 public:
  CatalogQuery(HVStatement& statement, const Support::kovra_wstring& sql, std::stop_token stop);

  bool Move();
  // Of the row; none for NULL. Columns count from 0.
  std::optional<std::string> GetText(std::uint16_t column);
  std::optional<std::int32_t> GetNumber(std::uint16_t column);

 private:
  const Support::SqlData& Read(std::uint16_t column);

  HVResultSet m_result;
  std::vector<std::unique_ptr<Support::SqlData>> m_values;  // one a column
};

}  // namespace Kovra::Halvo
