#pragma once

#include <memory>

#include "DrillClient/Backend.h"
#include "DrillClient/Server/Channel.h"
#include "DrillClient/Server/ServerMeta.h"
#include "DrillClient/Server/ServerOptions.h"

namespace Drill {

/// The backend for a connection to a Drill server. It encodes the requests and decodes the responses, which
/// its Channel carries. Any thread may call it.
class Server : public Backend {
 public:
  /// Connects and logs in. Throws a ConnectionFailure.
  Server(const Address& address, const ServerOptions& options);

  void close() noexcept override { m_channel->close(); }
  void closeInheritedDescriptors() noexcept override { m_channel->closeInheritedDescriptors(); }
  bool isConnected() const override { return m_channel->isOpen(); }
  const ServerInfo& getServerInfo() const override { return m_info; }
  bool isConvertSupported(MinorType from, MinorType to) const override {
    return m_conversions.contains({from, to});
  }

  PreparedStatement prepare(const std::string& sql, const StopSignal& stop) override;
  std::unique_ptr<Rows> execute(const PreparedStatement& statement, const StopSignal& stop) override;
  std::vector<meta::CatalogMetadata> listCatalogs(const NamePatterns& names, const StopSignal& stop) override;
  std::vector<meta::SchemaMetadata> listSchemas(const NamePatterns& names, const StopSignal& stop) override;
  std::vector<meta::TableMetadata> listTables(const NamePatterns& names, const TableTypes& types,
                                              const StopSignal& stop) override;
  std::vector<meta::ColumnMetadata> listColumns(const NamePatterns& names, const StopSignal& stop) override;

 private:
  std::vector<PreparedColumn> probeColumns(const std::string& sql, const StopSignal& stop);

  NestedValues m_nestedValues;
  ServerInfo m_info;
  Conversions m_conversions;
  std::shared_ptr<Channel> m_channel;
};

}  // namespace Drill
