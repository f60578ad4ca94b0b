#pragma once

#include <memory>
#include <string>

#include "DrillClient/Server/Transport.h"

struct sasl_conn;

namespace Drill {

struct SaslOptions {
  std::string mechanism;  ///< as Cyrus names it: "GSSAPI"
  std::string service, host;
  std::string pluginFolder;        ///< where to look first; the first connection of the process decides
  std::size_t maxWrappedSize = 0;  ///< 0 if the connection won't be encrypted
};

/// The client's side of an authentication by Cyrus SASL, which is loaded for the first one. Afterwards it can
/// encrypt the connection. Functions throw ConnectionFailures.
class SaslClient : public Layer {
 public:
  explicit SaslClient(const SaslOptions& options);

  std::string begin();                             ///< what to send first
  std::string answer(std::string_view challenge);  ///< what to send next
  bool isDone() const { return m_isDone; }

  std::string encode(std::string_view plain) override;
  std::string decode(std::string_view coded) override;

 private:
  struct Dispose {
    void operator()(sasl_conn* connection) const;
  };
  std::string finishStep(int result, const char* data, unsigned size);

  const std::string m_mechanism;
  std::unique_ptr<sasl_conn, Dispose> m_connection;
  bool m_isDone = false;
};

}  // namespace Drill
