/*
 * Turns a connection's address and user properties into Options, or throws a ConnectionFailure at
 * the first one it can't accept. ReadOptions checks the address before it looks at the properties,
 * then the flags, the authentication and a requested failure, and fills in the Options last. The
 * lookups go through Properties, which also parses numbers; a property that isn't given leaves a
 * default in place.
 */
#include "DrillClient/Options.h"

#include <dlfcn.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>

#include "DrillClient/SqlText.h"

namespace Drill {
namespace {

[[noreturn]] void Refuse(const std::string& text, ConnectionStatus status = ConnectionStatus::Failure) {
  throw ConnectionFailure{status, text};
}

// Sample data must never pass for the data of a cluster, so only one address leads to it.
void CheckAddress(const std::string& address) {
  const bool isZooKeeper = address.starts_with("zk=");
  if (!isZooKeeper && !address.starts_with("local="))
    Refuse("The address \"" + address + "\" is neither \"local=host:port\" nor \"zk=quorum/root/id\".");
  // "local=embedded:31010" gives the host "embedded:31010", which the next line cuts at the colon.
  // The comma is searched for in the whole text, because in "embedded:2181,other:2181" the cut
  // alone would hide the second host.
  const std::string host = address.substr(address.find('=') + 1);
  if (host.substr(0, host.find_first_of(":/")) != "embedded" || host.find(',') != host.npos)
    Refuse(
        "This client library answers from embedded databases only, at the address \"embedded\". A Drill "
        "cluster (" +
        host + ") needs its own client library in this one's place.");
}

// The folder that this library was loaded from.
std::filesystem::path LibraryFolder() {
  // The variable's address lies inside this library, so dladdr finds this library and not the
  // program that loaded it.
  static const char inThisLibrary = 0;
  Dl_info library{};
  dladdr(&inThisLibrary, &library);
  return std::filesystem::absolute(library.dli_fname == nullptr ? "" : library.dli_fname).parent_path();
}

// Looks properties up whatever the case of their names.
class Properties {
 public:
  explicit Properties(const DrillUserProperties& properties) : m_all(properties.getProperties()) {}

  // A linear search, because the map is sorted by exact spelling. If two names differ only in
  // case, the first in the map's order wins, such as "SCHEMA" before "schema".
  std::optional<std::string> find(std::string_view name) const {
    const auto found =
        std::find_if(m_all.begin(), m_all.end(), [&](const auto& one) { return SameName(one.first, name); });
    return found == m_all.end() ? std::nullopt : std::optional(found->second);
  }

  /// Numbers with dots between them; those that aren't given stay as they are.
  template <class... Numbers>
  void read(std::string_view name, Numbers&... numbers) const {
    const auto text = find(name);
    if (!text) return;
    const char* at = text->data();
    const char* const end = at + text->size();
    bool isNumber = true;
    const auto readNext = [&](auto& number) {
      if (at == end) return;
      const auto [next, error] = std::from_chars(at + (at != text->data()), end, number);
      isNumber = isNumber && error == std::errc() && (next == end || *next == '.');
      at = next;
    };
    (readNext(numbers), ...);
    if (!isNumber || at != end || text->empty())
      Refuse("The user property " + std::string(name) + " can't be \"" + *text + "\".");
  }

 private:
  const std::map<std::string, std::string>& m_all;
};

}  // namespace

Options ReadOptions(const std::string& address, const DrillUserProperties& userProperties) {
  CheckAddress(address);
  const Properties properties(userProperties);
  // These flags are only checked here and don't enter the Options.
  for (const char* flag : {"sasl_encrypt", "support_complex_types", "enableTLS", "disableHostVerification",
                           "disableCertVerification", "useSystemTrustStore"}) {
    const std::string value = properties.find(flag).value_or("true");
    if (!SameName(value, "true") && !SameName(value, "false"))
      Refuse("The user property " + std::string(flag) + " must be true or false, not \"" + value + "\".");
  }
  const std::string authentication = ToUpper(properties.find("auth").value_or("PLAIN"));
  if (authentication != "PLAIN" && authentication != "KERBEROS" && authentication != "QORVSASL")
    Refuse("There is no authentication \"" + authentication + "\", only PLAIN, KERBEROS and QORVSASL.",
           ConnectionStatus::AuthenticationFailure);

  // A number other than 0 makes the connection fail with that status, and connectError replaces
  // the message.
  std::int32_t status = 0;
  properties.read("connectStatus", status);
  if (status != 0)
    Refuse(properties.find("connectError").value_or("The user property connectStatus asks for this failure."),
           static_cast<ConnectionStatus>(status));

  Options options;
  const char* const folder = std::getenv("DRILL_CLIENT_DATA");
  // The environment variable counts only if the property is missing. A property that is given but
  // empty leads straight to the SampleData folder beside the library.
  options.dataFolder = properties.find("dataFolder").value_or(folder == nullptr ? "" : folder);
  if (options.dataFolder.empty()) options.dataFolder = LibraryFolder() / "SampleData";
  options.schema = properties.find("schema").value_or("");
  options.serverName = properties.find("serverName").value_or(options.serverName);
  properties.read("serverVersion", options.majorVersion, options.minorVersion, options.patchVersion);
  properties.read("rowsPerBatch", options.rowsPerBatch);
  options.rowsPerBatch = std::clamp<std::size_t>(options.rowsPerBatch, 1, 65536);
  // The optional must hold a number before read() can write to it, and it stays empty if the
  // property is missing.
  if (properties.find("failAfterBatches"))
    properties.read("failAfterBatches", options.failAfterBatches.emplace());
  // Unsigned, so that from_chars rejects a negative delay.
  std::uint32_t delay = 0;
  properties.read("delayMs", delay);
  options.delay = std::chrono::milliseconds(delay);
  return options;
}

}  // namespace Drill
