/*
 * Checks how result columns are looked up, which cursor operations are refused, and how DSIResults
 * steps through its results. TestResultSet supplies columns but no rows, so the other behavior
 * seen here is what it inherits from DSISimpleResultSet.
 */
#include <gtest/gtest.h>
#include <sqlext.h>

#include "DSI/Client/DSIRowCountResult.h"
#include "DSI/Client/DSISimpleResultSet.h"
#include "DSI/Core/DSIException.h"
#include "DSI/Execution/IQueryExecutor.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::DSI {
namespace {

class TestResultSet : public DSISimpleResultSet {
 public:
  explicit TestResultSet(std::initializer_list<const char16_t*> names) {
    auto columns = std::make_shared<DSIResultSetColumns>();
    for (const char16_t* name : names) {
      DSIColumnMetadata metadata;
      metadata.name = name;
      metadata.columnLength = 1024;
      columns->AddColumn(
          {Support::SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(SQL_VARCHAR), std::move(metadata)});
    }
    // Stored as a pointer to const once complete, so users of the result can't change the columns.
    m_columns = columns;
  }
  std::shared_ptr<const DSIResultSetColumns> GetSelectColumns() const override { return m_columns; }
  bool Move() override { return false; }
  void RetrieveData(std::uint16_t, Support::SqlData&) override {}
  void CloseCursor() override {}

 private:
  std::shared_ptr<const DSIResultSetColumns> m_columns;
};

TEST(Results, ColumnsAreFoundByPositionAndName) {
  const TestResultSet result({u"a", u"b", u"c"});
  const DSIResultSetColumns& columns = *result.GetSelectColumns();
  EXPECT_EQ(columns.GetColumnCount(), 3);
  EXPECT_EQ(columns.GetColumn(2).GetColumnSize(), 1024u);
  // Indexes start at 0, so 3 is the first one past the end of three columns.
  EXPECT_THROW(columns.GetColumn(3), DSIException);
  EXPECT_EQ(columns.GetColumnIndex(u"b"), 1);
  // Comparing addresses shows that both lookups return the same object and not a copy.
  EXPECT_EQ(&columns.GetColumn(u"c"), &columns.GetColumn(2));
  // Unlike connection settings, column names are matched with regard to case.
  EXPECT_THROW(columns.GetColumnIndex(u"B"), DSIException);
}

TEST(Results, SupportOnlyForwardOnlyCursorsByDefault) {
  TestResultSet rows({u"a"});
  rows.SetCursorType(SQL_CURSOR_FORWARD_ONLY);
  EXPECT_THROW(rows.SetCursorType(SQL_CURSOR_KEYSET_DRIVEN), DSIException);
  EXPECT_THROW(rows.MarkCell(0), DSIException);
  // A row count refuses even the cursor type that a result set accepts.
  EXPECT_THROW(DSIRowCountResult(5).SetCursorType(SQL_CURSOR_FORWARD_ONLY), DSIException);
}

TEST(Results, AreIteratedInOrder) {
  DSIResults results;
  EXPECT_EQ(results.GetCurrentResult(), nullptr);
  EXPECT_FALSE(results.MoveToNextResult());
  results.AddResult(std::make_unique<DSIRowCountResult>(5));
  // make_unique can't deduce a braced list, hence the temporary object.
  results.AddResult(std::make_unique<TestResultSet>(TestResultSet{u"a"}));
  EXPECT_EQ(results.GetCurrentResult()->GetRowCount(), 5u);
  EXPECT_THROW(results.GetCurrentResult()->Move(), DSIException);
  EXPECT_TRUE(results.MoveToNextResult());
  EXPECT_EQ(results.GetCurrentResult()->GetResultType(), IResult::Type::ResultSet);
  EXPECT_FALSE(results.MoveToNextResult());
  // Moving past the end is repeatable: it returns false again and the current result stays null.
  // Reset then goes back to the row count, so the results are kept.
  EXPECT_FALSE(results.MoveToNextResult());
  EXPECT_EQ(results.GetCurrentResult(), nullptr);
  results.Reset();
  EXPECT_EQ(results.GetCurrentResult()->GetResultType(), IResult::Type::RowCount);
}

}  // namespace
}  // namespace Kovra::DSI
