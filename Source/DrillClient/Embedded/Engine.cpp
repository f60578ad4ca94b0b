/*
 * Serves a folder of SQLite files as the schemas of one Drill catalog. The Engine finds the files
 * once, then lends each request a Connection and takes it back into a list of idle ones. A
 * Connection opens the current schema as its main database, attaches the others and an
 * INFORMATION_SCHEMA in memory, and finally installs an authorizer. User SQL passes through
 * prepare, where the authorizer refuses what would outlive the request and notes whether
 * INFORMATION_SCHEMA must be refreshed. The library's own statements set m_isInternal to get past
 * these checks. The Engine's mutex guards the current schema and the idle list.
 */
#include "DrillClient/Embedded/Engine.h"

#include <dirent.h>
#include <sqlite3.h>
#include <sys/stat.h>

#include <cerrno>
#include <system_error>
#include <thread>

#include "DrillClient/DrillClient.h"
#include "DrillClient/Embedded/ColumnType.h"

namespace Drill {
namespace {

constexpr char kInformationSchema[] = "INFORMATION_SCHEMA";
// SQLite attaches at most ten databases, and one of them is INFORMATION_SCHEMA.
constexpr std::size_t kMaxFiles = 9;

// The longest wait for a database file that another connection has locked.
constexpr int kBusyTimeoutMs = 5000;

// Runs once for each connection, after INFORMATION_SCHEMA is attached. CATALOGS gets its only row
// here; the other tables are filled when a statement reads INFORMATION_SCHEMA.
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

// Lists tables and views under the name of their schema. The underscore is escaped because LIKE
// would take it for any character. SCHEMATA and COLUMNS are only emptied here; fillSchemata and
// fillColumns must follow.
constexpr char kFillTables[] = R"(
DELETE FROM INFORMATION_SCHEMA.SCHEMATA;
DELETE FROM INFORMATION_SCHEMA."TABLES";
DELETE FROM INFORMATION_SCHEMA.COLUMNS;
INSERT INTO INFORMATION_SCHEMA."TABLES"
  SELECT 'DRILL', schema, name, CASE WHEN schema = 'INFORMATION_SCHEMA' THEN 'SYSTEM_TABLE' ELSE upper(type) END
  FROM pragma_table_list WHERE type IN ('table', 'view') AND name NOT LIKE 'sqlite\_%' ESCAPE '\'
    AND schema NOT IN ('main', 'temp') AND (schema, name) <> ('INFORMATION_SCHEMA', 'FILES');
)";

struct FolderCloser {
  void operator()(DIR* folder) const { closedir(folder); }
};

// Sets a flag for the lifetime of the object.
class ScopedFlag {
 public:
  // The destructor restores the previous value instead of false, because the flags nest:
  // updateInformationSchema calls runInternal, whose end must not clear the flag for the rest of
  // the update.
  explicit ScopedFlag(bool& flag) : m_flag(flag), m_previous(std::exchange(flag, true)) {}
  ~ScopedFlag() { m_flag = m_previous; }

 private:
  bool& m_flag;
  const bool m_previous;
};

}  // namespace

// sqlite3_close refuses to close a database that still has statements, so every Statement must be
// destroyed before its Connection.
void SqliteDeleter::operator()(sqlite3* database) const { sqlite3_close(database); }
void SqliteDeleter::operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }

// The statement must be on a row. The text is copied, so it stays valid after the next step.
std::optional<std::string> GetText(const Statement& row, int column) {
  if (sqlite3_column_type(row.get(), column) == SQLITE_NULL) return std::nullopt;
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(row.get(), column));
  if (text == nullptr) throw std::bad_alloc();
  return text;
}

// The connection keeps a reference to `files`, which must therefore outlive it.
Connection::Connection(const SchemaFiles& files, const std::string& currentSchema, bool isReadOnly)
    : m_files(files), m_currentSchema(currentSchema), m_isReadOnly(isReadOnly) {
  // SQLite looks up unqualified names in the main database first, so the current schema is opened as the main
  // database.
  const auto current = files.find(currentSchema);
  // INFORMATION_SCHEMA isn't among the files, so as the current schema it becomes the main
  // database in memory, and the attachment below is skipped.
  std::string path = current == files.end() ? ":memory:" : current->second.string();
  sqlite3* database = nullptr;
  // SQLITE_OPEN_CREATE is left out, so a file that has disappeared is an error and not a new,
  // empty database. With NOMUTEX, two threads must not use the connection at the same time.
  const int status =
      sqlite3_open_v2(path.c_str(), &database, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
  // SQLite usually returns a handle even if opening fails. Taking it before the status is checked
  // gets it closed, and lets fail read the message from it.
  m_database.reset(database);
  try {
    if (status != SQLITE_OK) fail();
    // Covers the work of the constructor. The busy handler of setStopSignal replaces it later.
    sqlite3_busy_timeout(database, kBusyTimeoutMs);
    // Make a misspelled name in double quotes an error. By default SQLite would read it as a string literal.
    sqlite3_db_config(database, SQLITE_DBCONFIG_DQS_DML, 0, nullptr);
    // The function fts3_tokenizer returns addresses, and calls those that it is given.
    sqlite3_db_config(database, SQLITE_DBCONFIG_ENABLE_FTS3_TOKENIZER, 0, nullptr);
    // SQLite keeps the pointer to the name without copying it. m_currentSchema is declared before
    // m_database, so it is destroyed after the database is closed.
    if (!currentSchema.empty())
      sqlite3_db_config(database, SQLITE_DBCONFIG_MAINDBNAME, m_currentSchema.c_str());
    const Statement attach = compile("ATTACH ?1 AS ?2");
    if (currentSchema != kInformationSchema) run(attach, {":memory:", kInformationSchema});
    for (const auto& [name, file] : files) {
      // `path` follows the loop so that the handler below can name the file that failed.
      path = file.string();
      if (name != currentSchema) run(attach, {path, name});
    }
  } catch (DrillClientError& error) {
    error.msg = path + ": " + error.msg;
    throw;
  }
  if (!runInternal(kPrepareConnection)) fail();
  // No further database can be attached, even if the authorizer permitted it. This also disables VACUUM INTO,
  // which attaches the file that it writes.
  sqlite3_limit(database, SQLITE_LIMIT_ATTACHED, 0);
  // SQLite calls the authorizer while it compiles a statement. It keeps `this`, so the Connection
  // must stay at its address.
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
  // SQLite calls isSet about every 1000 instructions of its virtual machine and interrupts the
  // statement if the result isn't 0.
  sqlite3_progress_handler(m_database.get(), 1000, isSet, argument);
  // Each attempt sleeps for at least a millisecond, so 5000 attempts wait for at least five
  // seconds. Without a signal, the first attempt is also the last.
  const auto keepWaiting = [](void* stop, int attempts) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return int(attempts < kBusyTimeoutMs && stop != nullptr &&
               !static_cast<const StopSignal*>(stop)->isSet());
  };
  sqlite3_busy_handler(m_database.get(), keepWaiting, argument);
}

// A pooled connection serves unrelated requests, so a user statement must not leave state in it, such as an
// open transaction or a temporary table.
int Connection::authorize(int action, const char* schema) {
  if (m_isInternal) return SQLITE_OK;
  if (action == SQLITE_READ) {
    // Only the access is noted here. The refresh runs statements of its own, so prepare starts it
    // after compiling.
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
      m_refusal = "The embedded databases don't support transactions, ATTACH, DETACH, PRAGMA or VACUUM.";
      return SQLITE_DENY;
  }
  // Actions that name no schema, such as SELECT or a function call, change nothing.
  if (schema == nullptr) return SQLITE_OK;
  if (EqualsIgnoreCase(schema, kInformationSchema)) m_refusal = "INFORMATION_SCHEMA is read-only.";
  if (EqualsIgnoreCase(schema, "temp"))
    m_refusal = "Temporary tables aren't supported; create the table in a schema.";
  // The main database carries this name only if no schema is selected. It is then an empty
  // database in memory, and a table created there would vanish with the connection.
  if (EqualsIgnoreCase(schema, "main"))
    m_refusal = "Write the name as schema.table, or choose a schema with USE first.";
  // prepare clears m_refusal beforehand; otherwise the refusal of an earlier statement would deny
  // this one.
  return m_refusal == nullptr ? SQLITE_OK : SQLITE_DENY;
}

// Must directly follow the call that failed, because another SQLite call would replace the error
// code and message.
void Connection::fail() const {
  // A set signal makes SQLite report an interruption or a lock, so the signal is asked before
  // SQLite's error is used.
  if (m_stop != nullptr) m_stop->check();
  const int code = sqlite3_errcode(m_database.get());
  const char* const text =
      code == SQLITE_AUTH && m_refusal != nullptr ? m_refusal : sqlite3_errmsg(m_database.get());
  const char* const advice = code == SQLITE_BUSY ? "; close the open results that read this database" : "";
  throw DrillClientError{code == SQLITE_NOMEM ? QRY_CLIENT_OUTOFMEM : QRY_FAILURE,
                         std::string(text) + advice};
}

// SQLite turns autocommit off at BEGIN and on again at COMMIT or ROLLBACK.
bool Connection::isInTransaction() const { return sqlite3_get_autocommit(m_database.get()) == 0; }

Statement Connection::compile(const std::string& sql) {
  sqlite3_stmt* statement = nullptr;
  const char* rest = nullptr;
  // SQLite would ignore everything after a NUL, and so could run a DELETE without its WHERE clause.
  if (sql.find('\0') != sql.npos)
    throw DrillClientError{QRY_FAILURE, "The statement contains a NUL character."};
  // `rest` points into the buffer of `sql`, which the second compilation below reads.
  if (sqlite3_prepare_v2(m_database.get(), sql.c_str(), -1, &statement, &rest) != SQLITE_OK) fail();
  // White space and comments alone compile without an error, but give no statement.
  if (statement == nullptr) throw DrillClientError{QRY_FAILURE, "The statement is empty."};
  // Takes ownership now, so that the statement is finalized if the check of the rest throws.
  Statement result(statement);
  // Only white space and comments may follow the statement.
  const int status = sqlite3_prepare_v2(m_database.get(), rest, -1, &statement, nullptr);
  if (status == SQLITE_NOMEM) fail();
  // Text that doesn't compile counts as another statement too. "SELECT 1; -- done" passes, but
  // "SELECT 1; SELECT 2" and "SELECT 1; x" don't.
  if (status != SQLITE_OK || statement != nullptr) {
    sqlite3_finalize(statement);
    throw DrillClientError{QRY_FAILURE,
                           "Only one statement can run at a time; there is another after the semicolon."};
  }
  return result;
}

Statement Connection::prepare(const std::string& sql, const Parameters& parameters) {
  // Both members are set by the authorizer during compile, so they must be reset before it.
  m_readsInformationSchema = false;
  m_refusal = nullptr;
  Statement statement = compile(sql);
  // SQLite would treat an unbound parameter as NULL.
  if (sqlite3_bind_parameter_count(statement.get()) > static_cast<int>(parameters.size())) {
    // SQLite counts parameters from 1. A plain "?" has no name.
    const char* const name = sqlite3_bind_parameter_name(statement.get(), 1);
    throw DrillClientError{QRY_FAILURE, "Drill takes no parameters: write a value in place of " +
                                            std::string(name == nullptr ? "?" : name) + "."};
  }
  // Only the compiled statement shows what it reads. The refresh comes before its first step, so
  // it sees the new rows.
  if (m_readsInformationSchema) updateInformationSchema();
  bind(statement, parameters);
  return statement;
}

// Binds each value as text or NULL; the affinity of the target column turns the text into a number
// where needed. SQLITE_TRANSIENT makes SQLite copy the text, so callers may pass temporary values.
void Connection::bind(const Statement& statement, const Parameters& parameters) {
  for (int i = 0; i < static_cast<int>(parameters.size()); ++i) {
    const std::optional<std::string>& value = parameters[i];
    const int status = value ? sqlite3_bind_text(statement.get(), i + 1, value->c_str(),
                                                 static_cast<int>(value->size()), SQLITE_TRANSIENT)
                             : sqlite3_bind_null(statement.get(), i + 1);
    if (status != SQLITE_OK) fail();
  }
}

bool Connection::step(const Statement& statement) {
  // The check precedes sqlite3_step, so a refused statement has changed nothing. Internal
  // statements are exempt because they must fill INFORMATION_SCHEMA even for read-only data.
  if (m_isReadOnly && !m_isInternal && sqlite3_stmt_readonly(statement.get()) == 0)
    throw DrillClientError{
        QRY_FAILURE,
        "The sample data is read-only; set DRILL_CLIENT_DATA to a copy of its folder to change it."};
  const int status = sqlite3_step(statement.get());
  if (status != SQLITE_ROW && status != SQLITE_DONE) fail();
  return status == SQLITE_ROW;
}

void Connection::run(const Statement& statement, const Parameters& parameters) {
  // SQLite refuses to bind values to a statement that has been stepped and not reset. The reset
  // lets the fill functions run one statement for many rows.
  sqlite3_reset(statement.get());
  bind(statement, parameters);
  while (step(statement)) {
  }
}

void Connection::runInTransaction(const std::vector<std::string>& statements) {
  if (!runInternal("BEGIN")) fail();
  try {
    // Each statement is compiled only after the previous one has run, so it can use a table that
    // was just created.
    for (const std::string& sql : statements) run(prepare(sql));
    if (!runInternal("COMMIT")) fail();
  } catch (...) {
    // A failed rollback is not reported, since the first error matters more. ConnectionReturner
    // discards a connection that is still in a transaction.
    runInternal("ROLLBACK");
    // For example, a change raises version 7 to 8, and the rollback restores 7. The next change
    // gives 8 again, which would look as if it were already listed.
    m_schemaVersions.clear();  // The rolled-back version numbers will be reused for other changes.
    throw;
  }
}

// Returns false instead of throwing, so that the handler in runInTransaction can roll back without
// replacing the exception in flight.
bool Connection::runInternal(const char* script) {
  const ScopedFlag isInternal(m_isInternal);
  return sqlite3_exec(m_database.get(), script, nullptr, nullptr, nullptr) == SQLITE_OK;
}

// Filling the tables is slow for large databases, so it is repeated only after a schema has changed.
void Connection::updateInformationSchema() {
  const ScopedFlag isInternal(m_isInternal);
  std::vector<int> versions = readSchemaVersions();
  if (versions != m_schemaVersions) {
    // If filling fails halfway, the empty list differs from the versions of any files, so the next
    // statement fills the tables again.
    m_schemaVersions.clear();
    if (!runInternal(kFillTables)) fail();
    fillSchemata();
    fillColumns();
    m_schemaVersions = std::move(versions);
  }
  // File sizes and times change without a new schema version, so this table is refilled each time.
  fillFiles();
}

std::vector<int> Connection::readSchemaVersions() {
  std::vector<int> versions;
  for (const auto& file : m_files) {
    const Statement version = compile("PRAGMA " + Quote(file.first, '"') + ".schema_version");
    step(version);
    versions.push_back(sqlite3_column_int(version.get(), 0));
  }
  return versions;
}

void Connection::fillSchemata() {
  const Statement addSchema =
      compile("INSERT INTO INFORMATION_SCHEMA.SCHEMATA VALUES('DRILL', ?1, 'anonymous', 'embedded', ?2)");
  run(addSchema, {kInformationSchema, "NO"});
  for (const auto& file : m_files) {
    // A file can also be read-only by itself, for instance because of its permissions.
    const bool isReadOnly = m_isReadOnly || sqlite3_db_readonly(m_database.get(), file.first.c_str()) != 0;
    run(addSchema, {file.first, isReadOnly ? "NO" : "YES"});
  }
}

void Connection::fillFiles() {
  run(compile("DELETE FROM INFORMATION_SCHEMA.FILES"));
  const Statement addFile = compile(
      "INSERT INTO INFORMATION_SCHEMA.FILES VALUES(?1, ?2, FALSE, TRUE, ?3, NULL, NULL, NULL, "
      "datetime(?4, 'unixepoch'), datetime(?5, 'unixepoch'))");
  for (const auto& [name, path] : m_files) {
    struct stat file {};
    // A file that can't be examined, such as a deleted one, is left out of the list.
    if (stat(path.c_str(), &file) != 0) continue;
    run(addFile, {name, path.filename().string(), std::to_string(file.st_size), std::to_string(file.st_atime),
                  std::to_string(file.st_mtime)});
  }
}

void Connection::fillColumns() {
  // Reads the rows that kFillTables has just inserted, so that script must run first.
  const Statement tables = compile("SELECT TABLE_SCHEMA, TABLE_NAME FROM INFORMATION_SCHEMA.\"TABLES\"");
  // The parameters are the schema and the table, in the order of `table` below. A hidden value of
  // 1 marks the hidden columns of virtual tables; generated columns have other values and are
  // listed. `cid` starts at 0, but ORDINAL_POSITION at 1.
  const Statement columns = compile(
      "SELECT name, type, iif(\"notnull\", 'NO', 'YES'), cid + 1, dflt_value FROM pragma_table_xinfo(?2, ?1) "
      "WHERE hidden <> 1");
  const Statement addColumn = compile(
      "INSERT INTO INFORMATION_SCHEMA.COLUMNS "
      "VALUES('DRILL', ?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12, ?13, NULL)");
  while (step(tables)) {
    const Parameters table{GetText(tables, 0), GetText(tables, 1)};
    sqlite3_reset(columns.get());
    bind(columns, table);
    int status;
    // Calls sqlite3_step directly, because step would throw on the error that is tolerated below.
    while ((status = sqlite3_step(columns.get())) == SQLITE_ROW) {
      const DeclaredType type = ParseDeclaredType(GetText(columns, 1).value_or(""));
      // Gives the number if the column's type is in the category, and NULL otherwise.
      // DECIMAL(38,10) thus gets the numeric precision 38, scale 10 and radix 10, but no length.
      const auto ifCategory = [&type](TypeCategory category, std::int32_t number) {
        return type.info != nullptr && type.info->category == category ? std::optional(std::to_string(number))
                                                                       : std::nullopt;
      };
      // VARCHAR(20) has size 20, while a plain VARCHAR gets the default size of its type.
      const std::int32_t size =
          type.precision != 0 || type.info == nullptr ? type.precision : type.info->columnSize;
      const auto length = ifCategory(TypeCategory::Text, size);
      run(addColumn,
          {table[0], table[1], GetText(columns, 0), std::string(type.info ? type.info->sqlName : "ANY"),
           length ? length : ifCategory(TypeCategory::Binary, size), ifCategory(TypeCategory::DateTime, size),
           ifCategory(TypeCategory::Interval, size), ifCategory(TypeCategory::Number, size),
           ifCategory(TypeCategory::Number, type.scale), ifCategory(TypeCategory::Number, 10),
           GetText(columns, 2), GetText(columns, 3), GetText(columns, 4)});
    }
    // A view of a dropped table, which is an SQLITE_ERROR, must not keep the other tables from being listed.
    if (status != SQLITE_DONE && status != SQLITE_ERROR) fail();
  }
}

Engine::Engine(EmbeddedOptions options) : m_options(std::move(options)), m_info(DescribeEngine(m_options)) {
  const std::filesystem::path& folder = m_options.dataFolder;
  const std::string where = "The data folder \"" + folder.string() + "\"";
  // std::filesystem::directory_iterator would end the process if memory ran out.
  const std::unique_ptr<DIR, FolderCloser> entries(opendir(folder.c_str()));
  if (!entries)
    throw DrillClientError{QRY_FAILURE,
                           where + " can't be read: " + std::generic_category().message(errno) + "."};
  while (const dirent* const entry = readdir(entries.get())) {
    const std::filesystem::path file = folder / entry->d_name;
    // "sales.db" becomes the schema "sales". The path is made absolute because connections are
    // opened later, when the working directory may have changed.
    if (file.extension() == ".db") m_files.emplace(file.stem(), std::filesystem::absolute(file));
  }
  if (m_files.empty())
    throw DrillClientError{QRY_FAILURE, where + " has no databases: each NAME.db is a schema."};
  if (m_files.size() > kMaxFiles)
    throw DrillClientError{QRY_FAILURE, where + " has " + std::to_string(m_files.size()) +
                                            " databases, but no more than " + std::to_string(kMaxFiles) +
                                            " can be served: move some to another folder."};
  m_schemas.names.push_back(kInformationSchema);
  for (const auto& file : m_files) m_schemas.names.push_back(file.first);
  if (!m_options.schema.empty()) m_schemas.current = m_schemas.require(m_options.schema);
}

Schemas Engine::getSchemas() const {
  const std::lock_guard lock(m_mutex);
  return m_schemas;
}

// Idle connections have the old schema as their main database, so they are closed. Those on loan
// are discarded when they come back.
void Engine::useSchema(const std::string& name) {
  const std::lock_guard lock(m_mutex);
  m_schemas.current = name;
  m_idle.reset();
}

LentConnection Engine::connect(const StopSignal& signal) {
  std::unique_ptr<Connection> connection;
  std::string schema;
  {
    // The lock covers only the list and the name. Opening databases can take long and happens
    // outside it.
    const std::lock_guard lock(m_mutex);
    schema = m_schemas.current;
    if (m_idle) {
      connection = std::move(m_idle);
      m_idle = std::move(connection->nextIdle);
    }
  }
  if (!connection) connection = std::make_unique<Connection>(m_files, schema, m_options.isReadOnly);
  // The connection keeps a pointer to the signal, which must stay valid until the connection is
  // returned.
  connection->setStopSignal(&signal);
  // The shared pointer keeps the Engine, and with it the file map that the connection refers to,
  // alive during the loan. The Engine itself must therefore be owned by a shared_ptr.
  return {connection.release(), {shared_from_this()}};
}

void ConnectionReturner::operator()(Connection* connection) const noexcept {
  // Owns the connection from here on, so the early return below closes it. The lock is declared
  // later and thus released first, so closing doesn't hold up other threads.
  std::unique_ptr<Connection> returned(connection);
  // The signal belongs to the finished request and may soon be gone, so it is removed before the
  // connection becomes available to others.
  returned->setStopSignal(nullptr);
  const std::lock_guard lock(engine->m_mutex);
  if (returned->getCurrentSchema() != engine->m_schemas.current || returned->isInTransaction()) return;
  returned->nextIdle = std::move(engine->m_idle);
  engine->m_idle = std::move(returned);
}

}  // namespace Drill
