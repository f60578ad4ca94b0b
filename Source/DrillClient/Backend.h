#pragma once

#include <exception>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "DrillClient/DrillClient.h"
#include "DrillClient/StopSignal.h"

namespace Drill {

/// The exception that reports why a connection attempt failed.
struct ConnectionFailure : std::exception {
  ConnectionFailure(ConnectionStatus status, std::string text, std::string unknownHost = {})
      : status(status), text(std::move(text)), unknownHost(std::move(unknownHost)) {}
  const char* what() const noexcept override { return text.c_str(); }

  ConnectionStatus status;
  std::string text;
  std::string unknownHost;  ///< the name that couldn't be resolved, if the status is HostNotFound
};

/// A query's result at work. Whoever has read enough destroys it, which ends the query.
class Rows {
 public:
  virtual ~Rows() = default;
  /// The next rows, or null at the end.
  virtual std::unique_ptr<RecordBatch> next() = 0;
};

/// What the names of a listing have to be LIKE.
struct NamePatterns {
  std::string catalog = "%", schema = "%", table = "%", column = "%";
};

/// What a connection leads to: embedded databases or a Drill server.
///
/// Any thread may use it. Functions with a stop signal wait for their answer, until the signal tells them to
/// end; their failures are thrown as DrillClientErrors.
class Backend {
 public:
  virtual ~Backend() = default;

  virtual void close() {}
  /// Closes a child process's copies of the descriptors without disturbing the parent's connection. The
  /// backend is neither used nor destroyed afterwards.
  virtual void closeInheritedDescriptors() {}
  virtual bool isConnected() const = 0;
  virtual const ServerInfo& getServerInfo() const = 0;
  virtual bool isConvertSupported(MinorType from, MinorType to) const = 0;

  virtual PreparedStatement prepare(const std::string& sql, const StopSignal& stop) = 0;
  /// A statement without columns wasn't prepared.
  virtual std::unique_ptr<Rows> execute(const PreparedStatement& statement, const StopSignal& stop) = 0;

  using TableTypes = std::optional<std::vector<std::string>>;
  virtual std::vector<meta::CatalogMetadata> listCatalogs(const NamePatterns&, const StopSignal&) = 0;
  virtual std::vector<meta::SchemaMetadata> listSchemas(const NamePatterns&, const StopSignal&) = 0;
  virtual std::vector<meta::TableMetadata> listTables(const NamePatterns&, const TableTypes&,
                                                      const StopSignal&) = 0;
  virtual std::vector<meta::ColumnMetadata> listColumns(const NamePatterns&, const StopSignal&) = 0;
};

}  // namespace Drill
