/*
 * Runs translated SQL on a SQLite connection and turns the result into record batches. The
 * constructor prepares the statement or, for a command, executes it at once unless it is only
 * being described, and substitutes a one-row summary query. Each batch is then built by stepping
 * the statement and appending values to one vector per column, and the first batch settles the
 * types that SQLite doesn't declare. Executing keeps the connection as long as the rows are in
 * use, while preparing needs it only until the columns are described.
 */
#include "DrillClient/Embedded/Query.h"

#include <sqlite3.h>

#include <algorithm>

#include "DrillClient/Embedded/ColumnType.h"

namespace Drill {
namespace {

// A batch is full as soon as the data of one column reaches this size.
constexpr std::size_t kMaxColumnBytes = 16 << 20;

std::string ToString(const char* text) { return text == nullptr ? "" : text; }

// Returns the type to infer for an expression that has this value.
MinorType TypeOfValue(sqlite3_value* value) {
  switch (sqlite3_value_type(value)) {
    case SQLITE_INTEGER:
      return MinorType::BIGINT;
    case SQLITE_FLOAT:
      return MinorType::FLOAT8;
    case SQLITE_BLOB:
      return MinorType::VARBINARY;
    default:
      return MinorType::VARCHAR;
  }
}

}  // namespace

Query::Query(Engine& engine, Connection& connection, const std::string& sql, std::size_t rowsPerBatch,
             Purpose purpose)
    : m_connection(connection), m_rowsPerBatch(rowsPerBatch), m_purpose(purpose) {
  const Translation translation = Translate(sql, engine.getSchemas());
  // A query that ends in LIMIT 0 asks only for its columns, so it is handled like a prepare.
  if (translation.kind == Translation::Describe) m_purpose = Columns;
  if (translation.kind == Translation::Describe || translation.kind == Translation::Run)
    m_statement = connection.prepare(translation.sql);

  if (!m_statement || sqlite3_column_count(m_statement.get()) == 0) {
    // Describing must not execute the command, so preparing a USE or INSERT changes nothing but
    // still reports these two columns.
    const std::string summary = m_purpose == Columns ? "" : executeCommand(engine, translation);
    // As an ordinary query, the summary needs no special case in next() or describeColumns().
    m_statement = connection.prepare("SELECT TRUE AS ok, ?1 AS summary", {summary});
    m_columns = {{"ok", MinorType::BIT}, {"summary", MinorType::VARCHAR}};
    m_isUndeclared.resize(2);
    return;
  }
  for (int i = 0; i < sqlite3_column_count(m_statement.get()); ++i) {
    const DeclaredType type = ParseDeclaredType(ToString(sqlite3_column_decltype(m_statement.get(), i)));
    // Such a column is LATE until inferType() sees a value or the first batch ends and makes it
    // VARCHAR.
    m_isUndeclared.push_back(type.info == nullptr);
    m_columns.push_back({ToString(sqlite3_column_name(m_statement.get(), i)),
                         type.info == nullptr ? MinorType::LATE : type.info->type, DataMode::Optional,
                         type.precision, type.scale});
  }
}

std::string Query::executeCommand(Engine& engine, const Translation& translation) {
  switch (translation.kind) {
    case Translation::UseSchema:
      engine.useSchema(translation.name);
      return "Default schema changed to [" + translation.name + "].";
    case Translation::Ignore:
      return "The statement was ignored: embedded databases have no options or caches.";
    case Translation::ReplaceView:
      // One transaction covers both steps, because a DROP without the CREATE would lose the view.
      m_connection.runInTransaction({"DROP VIEW IF EXISTS " + translation.name, translation.sql});
      break;
    default:
      while (m_connection.step(m_statement)) {
      }
  }
  return "Done.";
}

void Query::usePreparedTypes(const std::vector<PreparedColumn>& columns) {
  // An empty or outdated list can differ in size. It is then ignored, and the types are inferred
  // as usual.
  if (columns.size() != m_columns.size()) return;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    m_columns[i] = columns[i];
    m_isUndeclared[i] = false;
  }
}

// The batch size starts at 64 and is multiplied before use, so with the limit 4096 the batches
// hold up to 256, 1024 and then 4096 rows.
std::unique_ptr<RecordBatch> Query::next() {
  const bool isFirst = m_fields == nullptr;
  // SQLite restarts a finished statement when it is stepped again, so the end has to be
  // remembered.
  if (m_atEnd && !isFirst) return nullptr;
  // Small batches at the start deliver the first rows quickly; larger ones then reduce the overhead.
  m_rowsInBatch = std::min(m_rowsInBatch * 4, m_rowsPerBatch);
  m_dataSizes.resize(m_columns.size());
  std::vector<VectorBuilder> vectors;
  for (std::size_t i = 0; i < m_columns.size(); ++i)
    vectors.emplace_back(m_columns[i].minorType, m_rowsInBatch, m_dataSizes[i]);

  if (m_purpose == Columns) {
    const bool hasUndeclared =
        std::find(m_isUndeclared.begin(), m_isUndeclared.end(), true) != m_isUndeclared.end();
    // If every type is known, there is nothing to sample. A statement that writes must not be
    // stepped either, as describing it would change data.
    m_atEnd = !hasUndeclared || sqlite3_stmt_readonly(m_statement.get()) == 0;
  }
  std::size_t rows = 0;
  for (bool hasRoom = true; !m_atEnd && hasRoom && rows < m_rowsInBatch;) {
    m_atEnd = !m_connection.step(m_statement);
    if (m_atEnd) break;
    hasRoom = appendRow(vectors);
    ++rows;
  }
  // Reserve an eighth more than this batch needed, so that the next one rarely has to grow.
  for (std::size_t i = 0; i < vectors.size(); ++i) m_dataSizes[i] = vectors[i].getDataSize() / 8 * 9;
  if (isFirst) {
    for (FieldMetadata& column : m_columns) {
      if (column.minorType == MinorType::LATE) column.minorType = MinorType::VARCHAR;
    }
    // All batches share m_fields, so no type may change from here on.
    m_isUndeclared.assign(m_columns.size(), false);
    m_fields = std::make_shared<const std::vector<FieldMetadata>>(m_columns);
  } else if (rows == 0) {
    // With the default limit, a result of exactly 256 rows fills the first batch without reaching
    // the end; the second call finds no row and ends here.
    return nullptr;
  }
  if (m_purpose == Columns) {
    m_atEnd = true;
    vectors.clear();
    for (const FieldMetadata& column : m_columns) vectors.emplace_back(column.minorType);
  }
  std::vector<ValueVector> columns;
  for (VectorBuilder& vector : vectors) columns.push_back(vector.take());
  return std::make_unique<RecordBatch>(m_fields, std::move(columns));
}

// Returns false if the batch is full after this row.
bool Query::appendRow(std::vector<VectorBuilder>& vectors) {
  bool hasRoom = true;
  for (std::size_t i = 0; i < vectors.size(); ++i) {
    sqlite3_value* const value = sqlite3_column_value(m_statement.get(), static_cast<int>(i));
    const int storageClass = sqlite3_value_type(value);
    if (storageClass == SQLITE_NULL) {
      vectors[i].appendNull();
      continue;
    }
    // This must come before AppendValue, because it can replace both the column's type and its
    // builder.
    if (m_isUndeclared[i]) inferType(m_columns[i], vectors[i], value);
    if (!AppendValue(vectors[i], m_columns[i], value, storageClass)) {
      const auto* const text = reinterpret_cast<const char*>(sqlite3_value_text(value));
      char excerpt[256];  // room for 60 UTF-8 characters
      // The ! flag makes the precision count characters instead of bytes, so 60 characters of up
      // to 4 bytes need at most 240 bytes, and none is cut in half.
      sqlite3_snprintf(sizeof(excerpt), excerpt, "%!.60s",
                       storageClass == SQLITE_BLOB ? "binary data" : text);
      throw DrillClientError{QRY_FAILURE, "The column \"" + m_columns[i].name + "\" has the type " +
                                              std::string(GetMinorTypeInfo(m_columns[i].minorType).sqlName) +
                                              " and can't hold \"" + excerpt +
                                              "\". Use CAST(... AS VARCHAR) to read it."};
    }
    // The row is completed even when a column is full, because the vectors must stay equally long.
    // A batch can therefore exceed the limit by one row's data.
    hasRoom = hasRoom && vectors[i].getDataSize() < kMaxColumnBytes;
  }
  return hasRoom;
}

// The first value that isn't NULL determines the type. The only later change is from BIGINT to FLOAT8, if a
// floating-point value follows in the first batch.
void Query::inferType(FieldMetadata& column, VectorBuilder& vector, sqlite3_value* value) const {
  // For the values NULL, 3 and 2.5, the 3 changes the column from LATE to BIGINT and keeps the
  // NULL; the 2.5 then changes it to FLOAT8 and the stored 3 to 3.0. The caller appends the new
  // value itself.
  MinorType type = TypeOfValue(value);
  const bool widens = column.minorType == MinorType::BIGINT && type == MinorType::FLOAT8;
  if (column.minorType != MinorType::LATE && !widens) return;
  if (type == MinorType::BIGINT && m_connection.readsInformationSchema()) type = MinorType::INT;

  const ValueVector numbers = vector.take();
  VectorBuilder typed(type);
  for (std::size_t row = 0; row < numbers.size(); ++row) {
    if (numbers.isNull(row)) {
      typed.appendNull();
    } else {
      // Only a change from BIGINT gets here, because a LATE vector holds nothing but NULLs.
      const auto number = static_cast<double>(numbers.get<std::int64_t>(row));
      typed.append({reinterpret_cast<const char*>(&number), sizeof(number)});
    }
  }
  vector = std::move(typed);
  column.minorType = type;
}

std::vector<PreparedColumn> Query::describeColumns() const {
  std::vector<PreparedColumn> columns;
  for (std::size_t i = 0; i < m_columns.size(); ++i) {
    const MinorTypeInfo type = GetMinorTypeInfo(m_columns[i].minorType);
    PreparedColumn& column = columns.emplace_back();
    static_cast<FieldMetadata&>(column) = m_columns[i];
    column.label = column.name;
    // SQLite returns null for an expression, so its schema, table and catalog names stay empty.
    column.schemaName = ToString(sqlite3_column_database_name(m_statement.get(), static_cast<int>(i)));
    column.tableName = ToString(sqlite3_column_table_name(m_statement.get(), static_cast<int>(i)));
    if (!column.schemaName.empty()) column.catalogName = "DRILL";
    column.dataType = type.sqlName;
    column.isSigned = type.category == TypeCategory::Number;
    column.isCaseSensitive = type.category == TypeCategory::Text;
  }
  return columns;
}

namespace {

class QueryRows : public Rows {
 public:
  QueryRows(Engine& engine, const PreparedStatement& statement, const StopSignal& stop)
      : m_options(engine.getOptions()),
        m_stop(stop),
        m_connection(engine.connect(stop)),
        m_query(engine, *m_connection, statement.sql, m_options.rowsPerBatch) {
    m_query.usePreparedTypes(statement.columns);
  }

  std::unique_ptr<RecordBatch> next() override {
    // With the value 2, two batches arrive and the third call throws, even if the result would
    // have ended there. An unset option never equals the count.
    if (m_batches++ == m_options.failAfterBatches)
      throw DrillClientError{QRY_COMM_ERROR,
                             "[30014] The user property failAfterBatches simulates this failure."};
    std::unique_ptr<RecordBatch> batch = m_query.next();
    if (batch) m_stop.sleep(m_options.delay);
    return batch;
  }

 private:
  const EmbeddedOptions& m_options;
  const StopSignal& m_stop;
  // The query uses this connection, so it has to be declared after it: it is then constructed
  // later and destroyed earlier.
  const LentConnection m_connection;
  Query m_query;
  std::size_t m_batches = 0;
};

}  // namespace

// The returned rows keep references to the engine's options and to the stop signal, so both must
// outlive them.
std::unique_ptr<Rows> Engine::execute(const PreparedStatement& statement, const StopSignal& stop) {
  return std::make_unique<QueryRows>(*this, statement, stop);
}

PreparedStatement Engine::prepare(const std::string& sql, const StopSignal& stop) {
  const auto connection = connect(stop);
  stop.sleep(m_options.delay);
  Query query(*this, *connection, sql, m_options.rowsPerBatch, Query::Columns);
  query.next();
  return {sql, query.describeColumns(), {}};
}

}  // namespace Drill
