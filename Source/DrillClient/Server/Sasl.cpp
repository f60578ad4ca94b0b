#include "DrillClient/Server/Sasl.h"

#include <dlfcn.h>
#include <sasl/sasl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "DrillClient/Log.h"

namespace Drill {
namespace {

[[noreturn]] void FailLogin(const std::string& text) {
  throw ConnectionFailure{ConnectionStatus::AuthenticationFailure, text};
}

using Procedure = int (*)();
template <class Function>
Procedure ToProcedure(Function* function) {
  return reinterpret_cast<Procedure>(reinterpret_cast<void (*)()>(function));
}

int GetPluginPath(void* folders, const char** path) {
  *path = static_cast<const std::string*>(folders)->c_str();
  return SASL_OK;
}

int WriteToLog(void*, int level, const char* message) {
  if (level <= SASL_LOG_WARN) Log(LogLevel::Debug, message);  // More verbose levels may contain secrets.
  return SASL_OK;
}

// Supplies an empty authorization id. Impersonation is requested through a handshake property instead.
int GetAuthorizationId(void*, int, const char** result, unsigned* length) {
  *result = "";
  if (length != nullptr) *length = 0;
  return SASL_OK;
}

// The functions of Cyrus SASL, loaded with dlopen. The library is never unloaded, and this object is never
// destroyed, because the library keeps pointers to its callbacks.
class Library {
 public:
  static const Library& load(const std::string& pluginFolder) {
    static const Library& library = *new Library(pluginFolder);
    return library;
  }
  static const Library& get() { return load(""); }

  decltype(&sasl_client_init) initialize;
  decltype(&sasl_client_new) create;
  decltype(&sasl_client_start) start;
  decltype(&sasl_client_step) step;
  decltype(&sasl_setprop) setProperty;
  decltype(&sasl_getprop) getProperty;
  decltype(&sasl_errdetail) getErrorDetail;
  decltype(&sasl_encode) encode;
  decltype(&sasl_decode) decode;
  decltype(&sasl_dispose) dispose;

 private:
  explicit Library(const std::string& pluginFolder) {
    void* const library = dlopen("libsasl2.so.2", RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    if (library == nullptr)
      FailLogin("Cyrus SASL, which Kerberos needs, can't be loaded: install libsasl2-2.");
    const auto find = [library](const char* name, auto& function) {
      function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(dlsym(library, name));
      if (function == nullptr) FailLogin(std::string("Cyrus SASL has no function ") + name + ".");
    };
    find("sasl_client_init", initialize);
    find("sasl_client_new", create);
    find("sasl_client_start", start);
    find("sasl_client_step", step);
    find("sasl_setprop", setProperty);
    find("sasl_getprop", getProperty);
    find("sasl_errdetail", getErrorDetail);
    find("sasl_encode", encode);
    find("sasl_decode", decode);
    find("sasl_dispose", dispose);

    Dl_info location{};
    dladdr(reinterpret_cast<void*>(initialize), &location);
    m_folders = pluginFolder + (pluginFolder.empty() ? "" : ":") +
                (std::filesystem::path(location.dli_fname).parent_path() / "sasl2").string();
    if (initialize(m_callbacks) != SASL_OK) FailLogin("Cyrus SASL couldn't be initialized.");
  }

  std::string m_folders;
  const sasl_callback_t m_callbacks[3] = {{SASL_CB_GETPATH, ToProcedure(GetPluginPath), &m_folders},
                                          {SASL_CB_LOG, ToProcedure(WriteToLog), nullptr},
                                          {SASL_CB_LIST_END, nullptr, nullptr}};
};

// Security strength factors (SSF): 1 means integrity protection only, and higher values mean encryption.
constexpr unsigned kIntegritySsf = 1, kMinEncryptionSsf = 2, kMaxEncryptionSsf = 256;
constexpr unsigned kMaxBufferSize = 65536;

// Sets the calling thread's credential cache, or resets it if `name` is null, and returns the previous one.
// Does nothing in a process that hasn't loaded MIT Kerberos.
std::string SwapCredentialCache(const char* name) {
  void* const library = dlopen("libgssapi_krb5.so.2", RTLD_LAZY | RTLD_NOLOAD);
  if (library == nullptr) return {};
  using Swap = std::uint32_t (*)(std::uint32_t * minorStatus, const char* name, const char** previous);
  std::uint32_t minorStatus = 0;
  const char* previous = nullptr;
  if (const auto swap = reinterpret_cast<Swap>(dlsym(library, "gss_krb5_ccache_name")))
    swap(&minorStatus, name, &previous);
  dlclose(library);
  return previous == nullptr ? "" : previous;
}

}  // namespace

std::string GetThreadCredentialCache() {
  // Kerberos returns the cache's name only when the name is replaced. The first call resets the name, so the
  // second returns the default. If both are equal, the thread has no cache of its own.
  const std::string current = SwapCredentialCache(nullptr);
  if (current != SwapCredentialCache(nullptr)) {
    SwapCredentialCache(current.c_str());
    return current;
  }
  // Without a name, MIT Kerberos 1.20 searches all caches, and crashes if one of them can't be read. The
  // default cache is usually a file, which needs no search.
  const std::string file = current.starts_with("FILE:") ? current.substr(5) : current;
  return access(file.c_str(), F_OK) == 0 ? current : "";
}

SaslClient::SaslClient(const SaslOptions& options)
    : m_mechanism(options.mechanism), m_credentialCache(options.credentialCache) {
  static const sasl_callback_t kCallbacks[] = {{SASL_CB_USER, ToProcedure(GetAuthorizationId), nullptr},
                                               {SASL_CB_LIST_END, nullptr, nullptr}};
  const Library& library = Library::load(options.pluginFolder);
  sasl_conn_t* connection = nullptr;
  if (library.create(options.service.c_str(), options.host.c_str(), nullptr, nullptr, kCallbacks, 0,
                     &connection) != SASL_OK)
    FailLogin("Cyrus SASL couldn't create a connection context.");
  m_connection.reset(connection, [](sasl_conn_t* ended) { Library::get().dispose(&ended); });

  // Cyrus SASL fails to free the credentials if max_ssf is 0, so integrity protection is always allowed.
  sasl_security_properties_t security{};
  security.max_ssf = kIntegritySsf;
  security.maxbufsize = kMaxBufferSize;
  if (options.maxWrappedSize != 0) {
    security.min_ssf = kMinEncryptionSsf;
    security.max_ssf = kMaxEncryptionSsf;
    security.maxbufsize = static_cast<unsigned>(options.maxWrappedSize);
  }
  library.setProperty(connection, SASL_SEC_PROPS, &security);
}

// A step may request a ticket from the KDC. Kerberos offers no timeout for that, so the step runs on another
// thread.
std::string SaslClient::runStep(Step step, const TimeLimit& limit) {
  struct Output {
    int result = SASL_FAIL;
    const char* data = nullptr;
    unsigned size = 0;
  };
  const auto output = std::make_shared<Output>();
  RunWithin(limit, "The login didn't finish in time; check that the Kerberos KDC can be reached.",
            [step = std::move(step), connection = m_connection, cache = m_credentialCache, output] {
              if (!cache.empty()) SwapCredentialCache(cache.c_str());
              output->result = step(connection.get(), &output->data, &output->size);
            });
  const auto [result, data, size] = *output;
  if (result == SASL_NOMECH)
    FailLogin("Cyrus SASL has no module for " + m_mechanism + ": install libsasl2-modules-gssapi-mit.");
  if (result != SASL_OK && result != SASL_CONTINUE)
    FailLogin(Library::get().getErrorDetail(m_connection.get()));
  m_isDone = result == SASL_OK;
  return data == nullptr ? std::string() : std::string(data, size);
}

std::string SaslClient::begin(const TimeLimit& limit) {
  const auto start = [mechanism = m_mechanism](sasl_conn_t* connection, const char** data, unsigned* size) {
    const char* chosen = nullptr;
    return Library::get().start(connection, mechanism.c_str(), nullptr, data, size, &chosen);
  };
  return runStep(start, limit);
}

std::string SaslClient::respond(const std::string& challenge, const TimeLimit& limit) {
  const auto step = [challenge](sasl_conn_t* connection, const char** data, unsigned* size) {
    return Library::get().step(connection, challenge.data(), static_cast<unsigned>(challenge.size()), nullptr,
                               data, size);
  };
  std::string response = runStep(step, limit);
  if (m_isDone && m_mechanism == "GSSAPI") m_sequence = WrapSequence::startAfter(challenge);
  return response;
}

std::string SaslClient::encode(std::string_view plain) {
  const Library& library = Library::get();
  const void* value = nullptr;
  library.getProperty(m_connection.get(), SASL_MAXOUTBUF, &value);
  const std::size_t maxChunkSize = *static_cast<const unsigned*>(value);
  if (maxChunkSize == 0) throw ConnectionLost("the server's maximum size for encrypted messages is 0");
  std::string encoded;
  while (!plain.empty()) {
    const std::string_view part = plain.substr(0, maxChunkSize);
    const char* data = nullptr;
    unsigned size = 0;
    if (library.encode(m_connection.get(), part.data(), static_cast<unsigned>(part.size()), &data, &size) !=
        SASL_OK)
      throw ConnectionLost(library.getErrorDetail(m_connection.get()));
    encoded.append(data, size);
    plain.remove_prefix(part.size());
  }
  return encoded;
}

std::string SaslClient::decode(std::string_view encoded) {
  if (m_sequence) m_sequence->check(encoded);
  const Library& library = Library::get();
  const char* data = nullptr;
  unsigned size = 0;
  if (library.decode(m_connection.get(), encoded.data(), static_cast<unsigned>(encoded.size()), &data,
                     &size) != SASL_OK)
    throw ConnectionLost(library.getErrorDetail(m_connection.get()));
  return {data, size};
}

}  // namespace Drill
