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

/// The result of a running query. The request's thread owns it; destroying it early cancels the query.
class Rows {
 public:
  virtual ~Rows() = default;
  /// Returns the next batch, or null at the end of the result.
  virtual std::unique_ptr<RecordBatch> next() = 0;
};

/// The LIKE patterns that filter the records of a metadata request.
struct NamePatterns {
  std::string catalog = "%", schema = "%", table = "%", column = "%";
};

/// The interface to the source of the data: a Drill server (Server/) or the embedded databases (Embedded/).
/// The session and its running requests share ownership, and any thread may call it.
///
/// Functions that take a StopSignal block until they have a result or the signal is set. They throw a
/// DrillClientError on failure.
class Backend {
 public:
  virtual ~Backend() = default;

  virtual void close() noexcept {}
  /// After fork(), closes the child's copies of the file descriptors without disturbing the parent's
  /// connection. The backend is neither used nor destroyed afterwards.
  virtual void closeInheritedDescriptors() noexcept {}
  virtual bool isConnected() const = 0;
  virtual const ServerInfo& getServerInfo() const = 0;
  virtual bool isConvertSupported(MinorType from, MinorType to) const = 0;

  virtual PreparedStatement prepare(const std::string& sql, const StopSignal& stop) = 0;
  /// Starts a query. For direct execution, only the statement's `sql` is set.
  virtual std::unique_ptr<Rows> execute(const PreparedStatement& statement, const StopSignal& stop) = 0;

  using TableTypes = std::optional<std::vector<std::string>>;
  virtual std::vector<meta::CatalogMetadata> listCatalogs(const NamePatterns&, const StopSignal&) = 0;
  virtual std::vector<meta::SchemaMetadata> listSchemas(const NamePatterns&, const StopSignal&) = 0;
  virtual std::vector<meta::TableMetadata> listTables(const NamePatterns&, const TableTypes&,
                                                      const StopSignal&) = 0;
  virtual std::vector<meta::ColumnMetadata> listColumns(const NamePatterns&, const StopSignal&) = 0;
};

}  // namespace Drill
