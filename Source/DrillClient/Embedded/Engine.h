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

struct CloseEngineObject {
  void operator()(sqlite3* database) const;
  void operator()(sqlite3_stmt* statement) const;
};
using Statement = std::unique_ptr<sqlite3_stmt, CloseEngineObject>;
using Parameters = std::vector<std::optional<std::string>>;

/// A value of the current row; none for NULL.
std::optional<std::string> TextOf(const Statement& row, int column);

/// The file of each schema.
using SchemaFiles = std::map<std::string, std::filesystem::path>;

/// All databases of a data folder, open for one request at a time. Failures are thrown as DrillClientErrors.
class Connection {
 public:
  Connection(const SchemaFiles& files, const std::string& currentSchema);

  const std::string& getCurrentSchema() const { return m_currentSchema; }
  void setStopSignal(const StopSignal* signal);

  /// One statement of the user's. If it reads INFORMATION_SCHEMA, it finds that up to date.
  Statement prepare(const std::string& sql, const Parameters& parameters = {});
  /// False at the end of the rows.
  bool step(const Statement& statement);
  /// Runs statements of the user's to their ends: all of them, or none when one fails.
  void runTogether(const std::vector<std::string>& statements);

  bool readsInformationSchema() const { return m_readsInformationSchema; }  ///< the last one prepared

 private:
  enum class Author { Library, User };
  Statement compile(const std::string& sql, Author author);
  void run(const Statement& statement, const Parameters& parameters = {});
  bool runOwn(const char* script);
  void updateInformationSchema();
  std::vector<int> readSchemaVersions();
  void fillSchemata();
  void fillColumns();
  void fillFiles();
  int authorize(int action, const char* schema);
  [[noreturn]] void fail() const;

  const SchemaFiles& m_files;
  const std::string m_currentSchema;
  std::unique_ptr<sqlite3, CloseEngineObject> m_database;
  const StopSignal* m_stop = nullptr;
  Author m_author = Author::Library;
  bool m_readsInformationSchema = false;
  std::vector<int> m_schemaVersions;  // of the databases, when INFORMATION_SCHEMA was filled
  const char* m_refusal = nullptr;    // why the authorizer refused a statement
};

/// What the embedded databases say of themselves.
ServerInfo DescribeEngine(const Options& options);

/// A data folder, in which each NAME.db is the schema NAME. Any thread may use it.
class Engine : public Backend, public std::enable_shared_from_this<Engine> {
 public:
  /// Throws a DrillClientError when the folder can't serve.
  explicit Engine(Options options);

  const Options& getOptions() const { return m_options; }

  Schemas getSchemas() const;
  void useSchema(const std::string& name);

  /// A connection for one request. It comes back by itself, to serve the next.
  std::shared_ptr<Connection> connect(const StopSignal& signal);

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
  const Options m_options;
  const ServerInfo m_info;
  SchemaFiles m_files;
  mutable std::mutex m_mutex;
  Schemas m_schemas;
  std::vector<std::unique_ptr<Connection>> m_idle;
};

}  // namespace Drill
