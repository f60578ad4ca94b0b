#include "DrillClient/Embedded/Engine.h"

#include <sqlite3.h>
#include <sys/stat.h>

#include <system_error>
#include <thread>

#include "DrillClient/DrillClient.h"
#include "DrillClient/Embedded/ColumnType.h"

namespace Drill {
namespace {

constexpr char kInformationSchema[] = "INFORMATION_SCHEMA";
constexpr std::size_t kMostFiles = 9;  // SQLite attaches ten databases, and one is INFORMATION_SCHEMA

constexpr int kLongestWait = 5000;  // milliseconds, while another connection writes to the same file

constexpr char kPrepareConnection[] = R"(
PRAGMA case_sensitive_like = ON;
CREATE TABLE INFORMATION_SCHEMA.CATALOGS(CATALOG_NAME TEXT, CATALOG_DESCRIPTION TEXT, CATALOG_CONNECT TEXT);
CREATE TABLE INFORMATION_SCHEMA.SCHEMATA(CATALOG_NAME TEXT, SCHEMA_NAME TEXT, SCHEMA_OWNER TEXT, TYPE TEXT,
  IS_MUTABLE TEXT);
CREATE TABLE INFORMATION_SCHEMA."TABLES"(TABLE_CATALOG TEXT, TABLE_SCHEMA TEXT, TABLE_NAME TEXT, TABLE_TYPE TEXT);
CREATE TABLE INFORMATION_SCHEMA.COLUMNS(TABLE_CATALOG TEXT, TABLE_SCHEMA TEXT, TABLE_NAME TEXT, COLUMN_NAME TEXT,
  DATA_TYPE TEXT, CHARACTER_MAXIMUM_LENGTH INTEGER, DATETIME_PRECISION INTEGER, INTERVAL_PRECISION INTEGER,
  NUMERIC_PRECISION INTEGER, NUMERIC_SCALE INTEGER, NUMERIC_PRECISION_RADIX INTEGER, IS_NULLABLE TEXT,
  ORDINAL_POSITION INTEGER, COLUMN_DEFAULT TEXT, INTERVAL_TYPE TEXT);
CREATE TABLE INFORMATION_SCHEMA.FILES(SCHEMA_NAME TEXT, name TEXT, isDirectory BOOLEAN, isFile BOOLEAN, length BIGINT,
  owner TEXT, "group" TEXT, permissions TEXT, accessTime TIMESTAMP, modificationTime TIMESTAMP);
INSERT INTO INFORMATION_SCHEMA.CATALOGS VALUES('DRILL', 'The databases of a data folder', '');
)";

constexpr char kFillTables[] = R"(
DELETE FROM INFORMATION_SCHEMA.SCHEMATA;
DELETE FROM INFORMATION_SCHEMA."TABLES";
DELETE FROM INFORMATION_SCHEMA.COLUMNS;
INSERT INTO INFORMATION_SCHEMA."TABLES"
  SELECT 'DRILL', schema, name, CASE WHEN schema = 'INFORMATION_SCHEMA' THEN 'SYSTEM_TABLE' ELSE upper(type) END
  FROM pragma_table_list WHERE type IN ('table', 'view') AND name NOT LIKE 'sqlite\_%' ESCAPE '\'
    AND schema NOT IN ('main', 'temp') AND (schema, name) <> ('INFORMATION_SCHEMA', 'FILES');
)";

void bind(const Statement& statement, const Parameters& parameters) {
  for (int i = 0; i < static_cast<int>(parameters.size()); ++i) {
    if (const auto& value = parameters[i])
      sqlite3_bind_text(statement.get(), i + 1, value->c_str(), static_cast<int>(value->size()),
                        SQLITE_TRANSIENT);
    else
      sqlite3_bind_null(statement.get(), i + 1);
  }
}

}  // namespace

void CloseEngineObject::operator()(sqlite3* database) const { sqlite3_close(database); }
void CloseEngineObject::operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }

std::optional<std::string> TextOf(const Statement& row, int column) {
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(row.get(), column));
  return text == nullptr ? std::nullopt : std::optional<std::string>(text);
}

Connection::Connection(const SchemaFiles& files, const std::string& currentSchema)
    : m_files(files), m_currentSchema(currentSchema) {
  // Names without a schema are looked up in the main database first. So the current schema is the main one.
  const auto current = files.find(currentSchema);
  std::string path = current == files.end() ? ":memory:" : current->second.string();
  sqlite3* database = nullptr;
  const int status =
      sqlite3_open_v2(path.c_str(), &database, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
  m_database.reset(database);
  sqlite3_busy_timeout(database, kLongestWait);
  // A misspelt name between double quotes is an error, not a text.
  sqlite3_db_config(database, SQLITE_DBCONFIG_DQS_DML, 0, nullptr);
  if (!currentSchema.empty())
    sqlite3_db_config(database, SQLITE_DBCONFIG_MAINDBNAME, m_currentSchema.c_str());
  try {
    if (status != SQLITE_OK) fail();
    const Statement attach = compile("ATTACH ?1 AS ?2", Author::Library);
    if (currentSchema != kInformationSchema) run(attach, {":memory:", kInformationSchema});
    for (const auto& [name, file] : files) {
      path = file.string();
      if (name != currentSchema) run(attach, {path, name});
    }
  } catch (DrillClientError& error) {
    error.msg = path + ": " + error.msg;
    throw;
  }
  if (!runOwn(kPrepareConnection)) fail();
  sqlite3_set_authorizer(
      database,
      [](void* self, int action, const char*, const char*, const char* schema, const char*) {
        return static_cast<Connection*>(self)->authorize(action, schema);
      },
      this);
}

void Connection::setStopSignal(const StopSignal* signal) {
  m_stop = signal;
  void* const argument = const_cast<StopSignal*>(signal);
  const auto isSet = [](void* stop) {
    return int(stop != nullptr && static_cast<const StopSignal*>(stop)->isSet());
  };
  sqlite3_progress_handler(m_database.get(), 1000, isSet, argument);
  const auto waitOn = [](void* stop, int attempts) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return int(attempts < kLongestWait && stop != nullptr && !static_cast<const StopSignal*>(stop)->isSet());
  };
  sqlite3_busy_handler(m_database.get(), waitOn, argument);
}

// A connection serves many requests, in any order, so none may leave anything behind but tables and views.
int Connection::authorize(int action, const char* schema) {
  if (m_author == Author::Library) return SQLITE_OK;
  if (action == SQLITE_READ) {
    if (EqualsIgnoreCase(schema == nullptr ? "" : schema, kInformationSchema))
      m_readsInformationSchema = true;
    return SQLITE_OK;
  }
  switch (action) {
    case SQLITE_ATTACH:
    case SQLITE_DETACH:
    case SQLITE_PRAGMA:
    case SQLITE_SAVEPOINT:
    case SQLITE_TRANSACTION:
      m_refusal = "Every statement runs on its own: there are no transactions, ATTACH or PRAGMA.";
      return SQLITE_DENY;
  }
  if (schema == nullptr) return SQLITE_OK;
  if (EqualsIgnoreCase(schema, kInformationSchema)) m_refusal = "INFORMATION_SCHEMA can only be read.";
  if (EqualsIgnoreCase(schema, "temp")) m_refusal = "There are no temporary tables: create it in a schema.";
  if (EqualsIgnoreCase(schema, "main"))
    m_refusal = "Write the name as schema.table, or choose a schema with USE first.";
  return m_refusal == nullptr ? SQLITE_OK : SQLITE_DENY;
}

void Connection::fail() const {
  if (m_stop != nullptr) m_stop->check();
  const int code = sqlite3_errcode(m_database.get());
  const char* const text =
      code == SQLITE_AUTH && m_refusal != nullptr ? m_refusal : sqlite3_errmsg(m_database.get());
  const char* const advice = code == SQLITE_BUSY ? ": close the results that still read from it" : "";
  throw DrillClientError{code == SQLITE_NOMEM ? QRY_CLIENT_OUTOFMEM : QRY_FAILURE,
                         std::string(text) + advice};
}

Statement Connection::compile(const std::string& sql, Author author) {
  m_author = author;
  sqlite3_stmt* statement = nullptr;
  const char* rest = nullptr;
  // SQLite would run what stands before it, a DELETE without its WHERE for one.
  if (sql.find('\0') != sql.npos)
    throw DrillClientError{QRY_FAILURE, "The statement has a NUL character in it."};
  if (sqlite3_prepare_v2(m_database.get(), sql.c_str(), -1, &statement, &rest) != SQLITE_OK) fail();
  if (statement == nullptr) throw DrillClientError{QRY_FAILURE, "The statement is empty."};
  Statement result(statement);
  // What follows may only be blanks and comments.
  if (sqlite3_prepare_v2(m_database.get(), rest, -1, &statement, nullptr) != SQLITE_OK ||
      statement != nullptr) {
    sqlite3_finalize(statement);
    throw DrillClientError{QRY_FAILURE,
                           "Only one statement can run at a time; there is another after the semicolon."};
  }
  return result;
}

Statement Connection::prepare(const std::string& sql, const Parameters& parameters) {
  m_readsInformationSchema = false;
  m_refusal = nullptr;
  Statement statement = compile(sql, Author::User);
  // SQLite takes what has no value for NULL.
  if (sqlite3_bind_parameter_count(statement.get()) > static_cast<int>(parameters.size())) {
    const char* const name = sqlite3_bind_parameter_name(statement.get(), 1);
    throw DrillClientError{QRY_FAILURE, "Drill takes no parameters: write a value in place of " +
                                            std::string(name == nullptr ? "?" : name) + "."};
  }
  if (m_readsInformationSchema) updateInformationSchema();
  bind(statement, parameters);
  return statement;
}

bool Connection::step(const Statement& statement) {
  const int status = sqlite3_step(statement.get());
  if (status != SQLITE_ROW && status != SQLITE_DONE) fail();
  return status == SQLITE_ROW;
}

void Connection::run(const Statement& statement, const Parameters& parameters) {
  sqlite3_reset(statement.get());
  bind(statement, parameters);
  while (step(statement)) {
  }
}

void Connection::runTogether(const std::vector<std::string>& statements) {
  if (!runOwn("BEGIN")) fail();
  try {
    for (const std::string& sql : statements) run(prepare(sql));
    if (!runOwn("COMMIT")) fail();
  } catch (...) {
    runOwn("ROLLBACK");
    m_schemaVersions.clear();  // they come again, for other tables
    throw;
  }
}

bool Connection::runOwn(const char* script) {
  m_author = Author::Library;
  return sqlite3_exec(m_database.get(), script, nullptr, nullptr, nullptr) == SQLITE_OK;
}

// Filling takes long when there are many tables, so it's done only after one has changed.
void Connection::updateInformationSchema() {
  std::vector<int> versions = readSchemaVersions();
  if (versions != m_schemaVersions) {
    m_schemaVersions.clear();
    if (!runOwn(kFillTables)) fail();
    fillSchemata();
    fillColumns();
    m_schemaVersions = std::move(versions);
  }
  fillFiles();
}

std::vector<int> Connection::readSchemaVersions() {
  std::vector<int> versions;
  for (const auto& file : m_files) {
    const Statement version =
        compile("PRAGMA " + Quote(file.first, '"') + ".schema_version", Author::Library);
    step(version);
    versions.push_back(sqlite3_column_int(version.get(), 0));
  }
  return versions;
}

void Connection::fillSchemata() {
  const Statement addSchema =
      compile("INSERT INTO INFORMATION_SCHEMA.SCHEMATA VALUES('DRILL', ?1, 'anonymous', 'embedded', ?2)",
              Author::Library);
  run(addSchema, {kInformationSchema, "NO"});
  for (const auto& file : m_files) {
    const bool isReadOnly = sqlite3_db_readonly(m_database.get(), file.first.c_str()) != 0;
    run(addSchema, {file.first, isReadOnly ? "NO" : "YES"});
  }
}

void Connection::fillFiles() {
  run(compile("DELETE FROM INFORMATION_SCHEMA.FILES", Author::Library));
  const Statement addFile = compile(
      "INSERT INTO INFORMATION_SCHEMA.FILES VALUES(?1, ?2, FALSE, TRUE, ?3, NULL, NULL, NULL, "
      "datetime(?4, 'unixepoch'), datetime(?5, 'unixepoch'))",
      Author::Library);
  for (const auto& [name, path] : m_files) {
    struct stat file {};
    if (stat(path.c_str(), &file) != 0) continue;
    run(addFile, {name, path.filename().string(), std::to_string(file.st_size), std::to_string(file.st_atime),
                  std::to_string(file.st_mtime)});
  }
}

void Connection::fillColumns() {
  const Statement tables =
      compile("SELECT TABLE_SCHEMA, TABLE_NAME FROM INFORMATION_SCHEMA.\"TABLES\"", Author::Library);
  const Statement columns = compile(
      "SELECT name, type, iif(\"notnull\", 'NO', 'YES'), cid + 1, dflt_value FROM pragma_table_xinfo(?2, ?1) "
      "WHERE hidden <> 1",
      Author::Library);
  const Statement addColumn = compile(
      "INSERT INTO INFORMATION_SCHEMA.COLUMNS "
      "VALUES('DRILL', ?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12, ?13, NULL)",
      Author::Library);
  while (step(tables)) {
    const Parameters table{TextOf(tables, 0), TextOf(tables, 1)};
    sqlite3_reset(columns.get());
    bind(columns, table);
    // A view over a table that's gone has no columns, but the others still do.
    while (sqlite3_step(columns.get()) == SQLITE_ROW) {
      const DeclaredType type = ParseDeclaredType(TextOf(columns, 1).value_or(""));
      const auto when = [&type](TypeCategory category, std::int32_t number) {
        return type.info != nullptr && type.info->category == category ? std::optional(std::to_string(number))
                                                                       : std::nullopt;
      };
      const std::int32_t size =
          type.precision != 0 || type.info == nullptr ? type.precision : type.info->columnSize;
      const auto length = when(TypeCategory::Text, size);
      run(addColumn,
          {table[0], table[1], TextOf(columns, 0), std::string(type.info ? type.info->sqlName : "ANY"),
           length ? length : when(TypeCategory::Binary, size), when(TypeCategory::DateTime, size),
           when(TypeCategory::Interval, size), when(TypeCategory::Number, size),
           when(TypeCategory::Number, type.scale), when(TypeCategory::Number, 10), TextOf(columns, 2),
           TextOf(columns, 3), TextOf(columns, 4)});
    }
  }
}

Engine::Engine(Options options) : m_options(std::move(options)), m_info(DescribeEngine(m_options)) {
  const std::filesystem::path& folder = m_options.dataFolder;
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator(folder, error)) {
    if (entry.path().extension() == ".db")
      m_files.emplace(entry.path().stem(), std::filesystem::absolute(entry));
  }
  const std::string where = "The data folder \"" + folder.string() + "\"";
  if (error) throw DrillClientError{QRY_FAILURE, where + " can't be read: " + error.message() + "."};
  if (m_files.empty())
    throw DrillClientError{QRY_FAILURE, where + " has no databases: each NAME.db is a schema."};
  if (m_files.size() > kMostFiles)
    throw DrillClientError{QRY_FAILURE, where + " has " + std::to_string(m_files.size()) +
                                            " databases, but no more than " + std::to_string(kMostFiles) +
                                            " can be served: move some to another folder."};
  m_schemas.names.push_back(kInformationSchema);
  for (const auto& file : m_files) m_schemas.names.push_back(file.first);
  if (!m_options.schema.empty()) m_schemas.current = m_schemas.require(m_options.schema);
}

Schemas Engine::getSchemas() const {
  const std::lock_guard lock(m_mutex);
  return m_schemas;
}

void Engine::useSchema(const std::string& name) {
  const std::lock_guard lock(m_mutex);
  m_schemas.current = name;
  m_idle.clear();
}

std::shared_ptr<Connection> Engine::connect(const StopSignal& signal) {
  std::unique_ptr<Connection> connection;
  std::string schema;
  {
    const std::lock_guard lock(m_mutex);
    schema = m_schemas.current;
    if (!m_idle.empty()) {
      connection = std::move(m_idle.back());
      m_idle.pop_back();
    }
  }
  if (!connection) connection = std::make_unique<Connection>(m_files, schema);
  connection->setStopSignal(&signal);
  return {connection.release(), [engine = shared_from_this()](Connection* used) {
            std::unique_ptr<Connection> connection(used);
            connection->setStopSignal(nullptr);
            const std::lock_guard lock(engine->m_mutex);
            if (used->getCurrentSchema() == engine->m_schemas.current)
              engine->m_idle.push_back(std::move(connection));
          }};
}

}  // namespace Drill
