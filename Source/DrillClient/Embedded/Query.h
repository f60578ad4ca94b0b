#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "DrillClient/DrillClient.h"
#include "DrillClient/Embedded/Engine.h"
#include "DrillClient/Embedded/SqlText.h"
#include "DrillClient/VectorBuilder.h"

struct sqlite3_value;

namespace Drill {

/// A statement at work: it makes batches of its rows as they are asked for.
class Query {
 public:
  enum Purpose {
    Rows,
    Columns,  ///< doesn't run the statement, except as far as the types of expressions need it; gives no rows
  };
  Query(Engine& engine, Connection& connection, const std::string& sql, std::size_t rowsPerBatch,
        Purpose purpose = Rows);

  /// Keeps to what a prepared statement promised.
  void useTypes(const std::vector<PreparedColumn>& columns);
  /// The next rows, or null at the end. The first batch always comes, if need be without rows.
  std::unique_ptr<RecordBatch> next();
  /// After the first batch.
  std::vector<PreparedColumn> describeColumns() const;

 private:
  std::string act(Engine& engine, const Translation& translation);
  bool appendRow(std::vector<VectorBuilder>& vectors);
  void decideType(FieldMetadata& column, VectorBuilder& vector, sqlite3_value* value) const;

  Connection& m_connection;
  const std::size_t m_rowsPerBatch;
  std::size_t m_rowsInBatch = 64;        // grows to m_rowsPerBatch
  std::vector<std::size_t> m_dataSizes;  // that the columns of the next batch will need, by the last one
  Purpose m_purpose;
  Statement m_statement;
  bool m_atEnd = false;
  std::vector<FieldMetadata> m_columns;
  std::vector<bool> m_isUndeclared;  // the values of the first batch decide on the type
  std::shared_ptr<const std::vector<FieldMetadata>> m_fields;  // m_columns, once all types are known
};

}  // namespace Drill
