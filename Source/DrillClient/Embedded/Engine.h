#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "DrillClient/Backend.h"
#include "DrillClient/Embedded/Options.h"
#include "DrillClient/Embedded/SqlText.h"

struct sqlite3;
struct sqlite3_stmt;

namespace Drill {

struct SqliteDeleter {
  void operator()(sqlite3* database) const;
  void operator()(sqlite3_stmt* statement) const;
};
using Statement = std::unique_ptr<sqlite3_stmt, SqliteDeleter>;
using Parameters = std::vector<std::optional<std::string>>;

/// Returns a value of the statement's current row as a string, or nullopt for NULL.
std::optional<std::string> GetText(const Statement& row, int column);

/// Maps each schema name to its database file.
using SchemaFiles = std::map<std::string, std::filesystem::path>;

/// A SQLite connection with all databases of the data folder attached. The Engine owns it and lends it to one
/// request at a time. Functions throw a DrillClientError on failure.
class Connection {
 public:
  Connection(const SchemaFiles& files, const std::string& currentSchema, bool isReadOnly);

  const std::string& getCurrentSchema() const { return m_currentSchema; }
  /// Sets the signal that interrupts a statement while it runs or waits for a lock. Null removes the signal.
  void setStopSignal(const StopSignal* signal);

  /// Compiles one user statement and binds the parameters. If the statement reads INFORMATION_SCHEMA, its
  /// tables are refreshed first.
  Statement prepare(const std::string& sql, const Parameters& parameters = {});
  /// Moves to the next row. Returns false if there is none.
  bool step(const Statement& statement);
  /// Runs user statements in one transaction, which is rolled back if any of them fails.
  void runInTransaction(const std::vector<std::string>& statements);
  /// Returns true if there was no memory to roll back a transaction. The connection is then unusable.
  bool isInTransaction() const;

  /// Returns true if the most recently prepared statement reads INFORMATION_SCHEMA.
  bool readsInformationSchema() const { return m_readsInformationSchema; }

  std::unique_ptr<Connection> nextIdle;  ///< the next connection in the Engine's list of idle ones

 private:
  Statement compile(const std::string& sql);
  void bind(const Statement& statement, const Parameters& parameters);
  void run(const Statement& statement, const Parameters& parameters = {});
  bool runInternal(const char* script);
  void updateInformationSchema();
  std::vector<int> readSchemaVersions();
  void fillSchemata();
  void fillColumns();
  void fillFiles();
  int authorize(int action, const char* schema);
  [[noreturn]] void fail() const;

  const SchemaFiles& m_files;
  const std::string m_currentSchema;
  const bool m_isReadOnly;
  std::unique_ptr<sqlite3, SqliteDeleter> m_database;
  const StopSignal* m_stop = nullptr;
  /// True while the library runs statements of its own, which the authorizer doesn't restrict.
  bool m_isInternal = false;
  bool m_readsInformationSchema = false;
  std::vector<int> m_schemaVersions;  // the schema versions that INFORMATION_SCHEMA reflects
  const char* m_refusal = nullptr;    // why the authorizer refused a statement
};

class Engine;
struct ConnectionReturner {
  std::shared_ptr<Engine> engine;
  void operator()(Connection* connection) const noexcept;
};
/// A connection that the Engine lends to one request. Destroying the pointer returns the connection.
using LentConnection = std::unique_ptr<Connection, ConnectionReturner>;

/// Returns the name, version and capabilities that the embedded databases report.
ServerInfo DescribeEngine(const EmbeddedOptions& options);

/// The backend that stands in for a Drill server. It serves a folder of SQLite databases, in which each file
/// NAME.db is the schema NAME. Any thread may call it.
class Engine : public Backend, public std::enable_shared_from_this<Engine> {
 public:
  /// Throws a DrillClientError if the folder is unreadable, holds no databases or too many, or lacks the
  /// requested schema.
  explicit Engine(EmbeddedOptions options);

  const EmbeddedOptions& getOptions() const { return m_options; }

  Schemas getSchemas() const;
  void useSchema(const std::string& name);

  LentConnection connect(const StopSignal& signal);

  bool isConnected() const override { return true; }
  const ServerInfo& getServerInfo() const override { return m_info; }
  bool isConvertSupported(MinorType from, MinorType to) const override;
  PreparedStatement prepare(const std::string& sql, const StopSignal& stop) override;
  std::unique_ptr<Rows> execute(const PreparedStatement& statement, const StopSignal& stop) override;
  std::vector<meta::CatalogMetadata> listCatalogs(const NamePatterns& names, const StopSignal& stop) override;
  std::vector<meta::SchemaMetadata> listSchemas(const NamePatterns& names, const StopSignal& stop) override;
  std::vector<meta::TableMetadata> listTables(const NamePatterns& names, const TableTypes& types,
                                              const StopSignal& stop) override;
  std::vector<meta::ColumnMetadata> listColumns(const NamePatterns& names, const StopSignal& stop) override;

 private:
  friend ConnectionReturner;

  const EmbeddedOptions m_options;
  const ServerInfo m_info;
  SchemaFiles m_files;
  mutable std::mutex m_mutex;  // guards the members below
  Schemas m_schemas;
  std::unique_ptr<Connection> m_idle;  // the first of the idle connections
};

}  // namespace Drill
