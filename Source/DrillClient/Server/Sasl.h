#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "DrillClient/Server/Transport.h"
#include "DrillClient/Server/WrapSequence.h"

struct sasl_conn;

namespace Drill {

struct SaslOptions {
  std::string mechanism;  ///< as Cyrus names it: "GSSAPI"
  std::string service, host;
  std::string pluginFolder;        ///< where to look first; the first connection of the process decides
  std::size_t maxWrappedSize = 0;  ///< 0 if the connection won't be encrypted
  std::string credentialCache;     ///< Kerberos's; empty for the default of the process
};

/// Returns the credential cache that the application chose for the calling thread with gss_krb5_ccache_name,
/// or an empty string. The login runs on other threads, which would otherwise log in as the default user.
std::string GetThreadCredentialCache();

/// The client's side of an authentication by Cyrus SASL, which is loaded for the first one. Afterwards it can
/// encrypt the connection. Functions throw ConnectionFailures.
class SaslClient : public Layer {
 public:
  explicit SaslClient(const SaslOptions& options);

  /// Returns the data to send first, or in response to the server's challenge.
  std::string begin(const TimeLimit& limit);
  std::string answer(const std::string& challenge, const TimeLimit& limit);
  bool isDone() const { return m_isDone; }

  std::string encode(std::string_view plain) override;
  std::string decode(std::string_view coded) override;

 private:
  using Step = std::function<int(sasl_conn*, const char** data, unsigned* size)>;
  std::string runStep(Step step, const TimeLimit& limit);

  const std::string m_mechanism, m_credentialCache;
  std::shared_ptr<sasl_conn> m_connection;  // shared with a step that outlives its time limit
  bool m_isDone = false;
  std::optional<WrapSequence> m_sequence;
};

}  // namespace Drill
