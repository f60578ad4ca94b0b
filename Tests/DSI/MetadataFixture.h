#pragma once

#include <gtest/gtest.h>

#include <string>

#include "Support/TypedDataWrapper/SqlData.h"
#include "TestDataSource.h"

namespace Kovra::DSI {

// Runs catalog functions on a statement of the test data source.
class MetadataFixture : public testing::Test {
 protected:
  ~MetadataFixture() override { TestDataEngine::s_makeSource = nullptr; }

  static std::string GetText(const Support::SqlData& cell) {
    const Support::SqlTypeMetadata& type = cell.GetMetadata();
    if (cell.IsNull()) return "NULL";
    if (type.IsCharacterData()) {
      const auto length = static_cast<std::int64_t>(cell.GetLength());
      return Support::kovra_wstring(cell.GetBuffer(), length, type.GetEncoding()).GetAsUtf8();
    }
    return std::to_string(cell.GetLength() == 1   ? cell.GetValue<std::uint8_t>()
                          : cell.GetLength() == 2 ? cell.GetValue<std::int16_t>()
                                                  : cell.GetValue<std::int32_t>());
  }

  // Executes the catalog function and calls `visit` once for each row.
  void Run(CatalogCall call, const std::function<void(IResult&)>& visit) {
    const auto engine = m_statement.CreateDataEngine();
    const auto executor = engine->PrepareCatalogFunction(std::move(call));
    executor->Execute({});
    IResult& result = *executor->GetResults().GetCurrentResult();
    while (result.Move()) visit(result);
  }
  // Returns a value of the result's current row as a string.
  static std::string Read(IResult& result, std::uint16_t column) {
    const auto cell = Support::SqlDataFactory().CreateNewSqlData(
        result.GetSelectColumns()->GetColumn(column).GetMetadata());
    result.RetrieveData(column, *cell);
    return GetText(*cell);
  }

  StartedLibrary m_library;
  TestEnvironment m_environment{*GetCurrentDriver()};
  TestConnection m_connection{m_environment};
  TestStatement m_statement{m_connection};
};

}  // namespace Kovra::DSI
