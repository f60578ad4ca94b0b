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

/// Runs one statement on the embedded databases and builds its batches on demand. Only the request's thread
/// uses it.
class Query {
 public:
  enum Purpose {
    Rows,
    /// The query only describes its columns and returns no rows. A read-only statement runs just far enough
    /// to infer the types of its expressions.
    Columns,
  };
  Query(Engine& engine, Connection& connection, const std::string& sql, std::size_t rowsPerBatch,
        Purpose purpose = Rows);

  /// Makes the result use the column types that were reported when the statement was prepared.
  void usePreparedTypes(const std::vector<PreparedColumn>& columns);
  /// Returns the next batch, or null at the end. There is always a first batch, even if it has no rows.
  std::unique_ptr<RecordBatch> next();
  /// Describes the result's columns. Call next() first, because the first batch determines their types.
  std::vector<PreparedColumn> describeColumns() const;

 private:
  /// Executes a statement that has no result set, and returns the summary to report as its result.
  std::string executeCommand(Engine& engine, const Translation& translation);
  bool appendRow(std::vector<VectorBuilder>& vectors);
  void inferType(FieldMetadata& column, VectorBuilder& vector, sqlite3_value* value) const;

  Connection& m_connection;
  const std::size_t m_rowsPerBatch;
  std::size_t m_rowsInBatch = 64;  // grows to m_rowsPerBatch
  /// The expected data size of each column in the next batch, estimated from the previous batch.
  std::vector<std::size_t> m_dataSizes;
  Purpose m_purpose;
  Statement m_statement;
  bool m_atEnd = false;
  std::vector<FieldMetadata> m_columns;
  /// True for a column without a declared type, whose type is inferred from the values in the first batch.
  std::vector<bool> m_isUndeclared;
  std::shared_ptr<const std::vector<FieldMetadata>> m_fields;  // m_columns, once all types are known
};

}  // namespace Drill
