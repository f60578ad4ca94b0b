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
  std::string mechanism;  ///< the name in Cyrus SASL, such as "GSSAPI"
  std::string service, host;
  std::string pluginFolder;        ///< searched first for plugins; only the process's first login sets it
  std::size_t maxWrappedSize = 0;  ///< 0 if the connection won't be encrypted
  std::string credentialCache;     ///< from GetThreadCredentialCache
};

/// Returns the credential cache for a login from the calling thread, or an empty string to let Kerberos
/// search for it. The login runs on other threads, which need the cache that the application may have chosen
/// for this thread with gss_krb5_ccache_name.
std::string GetThreadCredentialCache();

/// The client side of a SASL authentication. Cyrus SASL is loaded on first use. After the login, the object
/// can serve as the connection's encryption layer. The constructor and the login functions throw a
/// ConnectionFailure.
class SaslClient : public EncryptionLayer {
 public:
  explicit SaslClient(const SaslOptions& options);

  /// Starts the authentication and returns the first data to send.
  std::string begin(const TimeLimit& limit);
  /// Returns the response to a challenge from the server.
  std::string respond(const std::string& challenge, const TimeLimit& limit);
  bool isDone() const { return m_isDone; }

  std::string encode(std::string_view plain) override;
  std::string decode(std::string_view encoded) override;

 private:
  using Step = std::function<int(sasl_conn*, const char** data, unsigned* size)>;
  std::string runStep(Step step, const TimeLimit& limit);

  const std::string m_mechanism, m_credentialCache;
  std::shared_ptr<sasl_conn> m_connection;  // shared with a step that outlives its time limit
  bool m_isDone = false;
  std::optional<WrapSequence> m_sequence;
};

}  // namespace Drill
