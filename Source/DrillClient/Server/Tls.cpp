#include "DrillClient/Server/Tls.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>

#include <algorithm>
#include <array>

namespace Drill {
namespace {

[[noreturn]] void FailHandshake(const std::string& text) {
  throw ConnectionFailure{ConnectionStatus::HandshakeFailure, text};
}

struct VersionRange {
  std::string_view name;
  int lowest, highest;  // A `highest` of 0 means no upper limit.
};
constexpr VersionRange kVersionRanges[] = {
    {"tlsv1+", TLS1_VERSION, 0},
    {"tlsv11+", TLS1_1_VERSION, 0},
    {"tlsv12+", TLS1_2_VERSION, 0},
    {"tlsv13+", TLS1_3_VERSION, 0},
    {"tlsv1", TLS1_VERSION, TLS1_VERSION},
    {"tlsv11", TLS1_1_VERSION, TLS1_1_VERSION},
    {"tlsv12", TLS1_2_VERSION, TLS1_2_VERSION},
    {"tlsv13", TLS1_3_VERSION, TLS1_3_VERSION},
};

const VersionRange& FindVersionRange(const std::string& name) {
  std::string valid;
  for (const VersionRange& protocol : kVersionRanges) {
    if (protocol.name == name) return protocol;
    if (protocol.highest != 0) valid += (valid.empty() ? "" : ", ") + std::string(protocol.name);
  }
  throw ConnectionFailure{ConnectionStatus::InvalidProperty,
                          "TLSProtocol can't be \"" + name + "\"; use one of " + valid + "."};
}

struct OpenSslDeleter {
  void operator()(SSL* connection) const { SSL_free(connection); }
};

// Clears the thread's OpenSSL error queue on entering and leaving a scope. SSL_get_error needs an empty
// queue, both here and in the application's own use of OpenSSL.
struct ErrorQueueGuard {
  ErrorQueueGuard() { ERR_clear_error(); }
  ~ErrorQueueGuard() { ERR_clear_error(); }
};

// Allows TLS 1.0 and 1.1, and the handshake signatures that these versions prescribe. Lowering the security
// level would do that too, but would also accept weak certificates and keys, in every version.
void AllowOldVersions(SSL_CTX* context) {
  static const auto isSecure = SSL_CTX_get_security_callback(context);
  SSL_CTX_set_security_callback(context, [](const SSL* tls, const SSL_CTX* owner, int operation, int bits,
                                            int id, void* subject, void* data) {
    const bool isOldSignature =
        operation == SSL_SECOP_SIGALG_SUPPORTED && tls != nullptr && SSL_version(tls) < TLS1_2_VERSION;
    if (operation == SSL_SECOP_VERSION || isOldSignature) return 1;
    return isSecure(tls, owner, operation, bits, id, subject, data);
  });
}

// Makes the context trust the certificates in the file. A chain may end at any of them, so the file needs
// only the authority that issued the server's certificate, and not that authority's own issuers.
void TrustCertificates(SSL_CTX* context, const std::string& file) {
  X509_VERIFY_PARAM_set_flags(SSL_CTX_get0_param(context), X509_V_FLAG_PARTIAL_CHAIN);
  if (SSL_CTX_load_verify_file(context, file.c_str()) == 1) return;
  if (ERR_SYSTEM_ERROR(ERR_peek_error()))
    FailHandshake("[30022] The certificates file \"" + file + "\" can't be read.");
  throw ConnectionFailure{
      ConnectionStatus::InvalidProperty,
      "TrustedCerts needs a file with certificates in PEM format, and \"" + file + "\" contains none."};
}

constexpr int kMaxUnsentAlerts = 64 << 10;  // in bytes

// Runs TLS over memory buffers. OpenSSL never touches the socket, so Socket and Transport stay in control of
// blocking, locking and SIGPIPE.
class TlsLayer : public EncryptionLayer {
 public:
  TlsLayer(SSL_CTX* context, const std::string& host, bool checksHost)
      : m_tls(SSL_new(context)), m_received(BIO_new(BIO_s_mem())), m_toSend(BIO_new(BIO_s_mem())) {
    if (!m_tls || m_received == nullptr || m_toSend == nullptr) throw std::bad_alloc();
    SSL_set_bio(m_tls.get(), m_received, m_toSend);
    SSL_set_connect_state(m_tls.get());
    X509_VERIFY_PARAM* const parameters = SSL_get0_param(m_tls.get());
    const bool isAddress = X509_VERIFY_PARAM_set1_ip_asc(parameters, host.c_str()) == 1;
    if (!isAddress) SSL_set_tlsext_host_name(m_tls.get(), host.c_str());
    if (!checksHost) {
      X509_VERIFY_PARAM_set1_ip(parameters, nullptr, 0);
    } else if (!isAddress &&
               (host.empty() || X509_VERIFY_PARAM_set1_host(parameters, host.data(), host.size()) != 1)) {
      FailHandshake("The host name can't be compared with a certificate.");
    }
  }

  /// Advances the TLS handshake. Returns true when it is complete, and false if it needs more input from the
  /// server.
  bool continueHandshake() {
    const ErrorQueueGuard guard;
    const int result = SSL_do_handshake(m_tls.get());
    if (result == 1) return true;
    if (SSL_get_error(m_tls.get(), result) != SSL_ERROR_WANT_READ) fail();
    return false;
  }
  void receive(std::string_view bytes) {
    BIO_write(m_received, bytes.data(), static_cast<int>(bytes.size()));
  }
  std::string takeOutput() {
    char* data = nullptr;
    const long size = BIO_get_mem_data(m_toSend, &data);
    std::string output(data, size);
    BIO_reset(m_toSend);
    return output;
  }

  std::string encode(std::string_view plain) override {
    const ErrorQueueGuard guard;
    std::size_t written = 0;
    if (!plain.empty() && SSL_write_ex(m_tls.get(), plain.data(), plain.size(), &written) != 1)
      throw ConnectionLost("a TLS error occurred");
    return takeOutput();
  }

  std::string decode(std::string_view encoded) override {
    receive(encoded);
    const ErrorQueueGuard guard;
    std::string plain;
    std::array<char, 16 << 10> part;
    std::size_t size = 0;
    while (SSL_read_ex(m_tls.get(), part.data(), part.size(), &size) == 1) plain.append(part.data(), size);
    if (SSL_get_error(m_tls.get(), 0) == SSL_ERROR_SSL) throw ConnectionLost("a TLS error occurred");
    const bool isClosed = (SSL_get_shutdown(m_tls.get()) & SSL_RECEIVED_SHUTDOWN) != 0;
    if (isClosed && plain.empty()) throw ConnectionLost("the server closed the connection");
    // OpenSSL refuses each request for a renegotiation with an alert, which waits for the next encode().
    if (BIO_pending(m_toSend) > kMaxUnsentAlerts) throw ConnectionLost("the server keeps renegotiating TLS");
    return plain;
  }

 private:
  [[noreturn]] void fail() const;
  [[noreturn]] void refuseCertificate() const;

  const std::unique_ptr<SSL, OpenSslDeleter> m_tls;
  BIO* const m_received;
  BIO* const m_toSend;
};

void TlsLayer::fail() const {
  const unsigned long error = ERR_peek_error();
  switch (ERR_GET_REASON(error)) {
    case SSL_R_CERTIFICATE_VERIFY_FAILED:
      refuseCertificate();
    case SSL_R_UNSUPPORTED_PROTOCOL:
    case SSL_R_TLSV1_ALERT_PROTOCOL_VERSION:
      FailHandshake("[30026] The server supports none of the TLS versions that this connection allows.");
    case SSL_R_WRONG_VERSION_NUMBER:
      FailHandshake("The server doesn't use TLS; set SSL=0 or check the port.");
    default: {
      const char* const text = ERR_reason_error_string(error);
      FailHandshake(std::string("TLS failed: ") + (text == nullptr ? "OpenSSL gave no reason" : text) + ".");
    }
  }
}

void TlsLayer::refuseCertificate() const {
  const long verifyResult = SSL_get_verify_result(m_tls.get());
  switch (verifyResult) {
    case X509_V_ERR_HOSTNAME_MISMATCH:
    case X509_V_ERR_IP_ADDRESS_MISMATCH:
      FailHandshake("[30027] The server's certificate is for another host.");
    case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
    case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
    case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT:
    case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
    case X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE:
      FailHandshake("[30028] The server's certificate was issued by an unknown certificate authority.");
    default:
      FailHandshake(std::string("The server's certificate isn't valid: ") +
                    X509_verify_cert_error_string(verifyResult) + ".");
  }
}

}  // namespace

TlsContext MakeTlsContext(const TlsOptions& options) {
  // Without this option, exit() would free OpenSSL's global data while this library's threads still use it.
  OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
  const ErrorQueueGuard guard;
  const VersionRange& protocol = FindVersionRange(options.protocol);
  TlsContext context(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
  if (!context) throw std::bad_alloc();
  SSL_CTX_set_min_proto_version(context.get(), protocol.lowest);
  SSL_CTX_set_max_proto_version(context.get(), protocol.highest);
  if (protocol.lowest < TLS1_2_VERSION) AllowOldVersions(context.get());
  SSL_CTX_set_options(context.get(), SSL_OP_NO_RENEGOTIATION);
  if (!options.checksCertificate) return context;

  SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
  if (options.certificateFile.empty()) {
    SSL_CTX_set_default_verify_paths(context.get());
  } else {
    TrustCertificates(context.get(), options.certificateFile);
  }
  return context;
}

std::unique_ptr<EncryptionLayer> StartTls(Socket& socket, const std::string& host, const TlsContext& context,
                                          const TlsOptions& options, const TimeLimit& limit) {
  const ErrorQueueGuard guard;
  auto layer = std::make_unique<TlsLayer>(context.get(), host, options.checksHost);
  bool hasResponded = false;
  try {
    for (;;) {
      const bool isDone = layer->continueHandshake();
      const std::string output = layer->takeOutput();
      for (std::string_view left = output; !left.empty(); left.remove_prefix(socket.send(left)))
        socket.wait(POLLOUT, limit);
      if (isDone) return layer;
      socket.wait(POLLIN, limit);
      std::array<char, 16 << 10> input;
      const std::size_t size = socket.receive(input);
      layer->receive({input.data(), size});
      hasResponded = hasResponded || size != 0;
    }
  } catch (const ConnectionLost& lost) {
    if (!hasResponded)
      FailHandshake(
          "The server closed the connection at the start of the TLS handshake. If it doesn't use TLS, set "
          "SSL=0; otherwise check the TLS version and the port.");
    FailHandshake(std::string("[30007] The connection was lost during the TLS handshake: ") + lost.what() +
                  ".");
  }
}

}  // namespace Drill
