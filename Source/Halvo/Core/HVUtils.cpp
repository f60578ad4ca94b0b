/*
 * Answers questions about the product's configuration and shortens long error messages. The
 * getters wrap GetProductSetting, some with a default, so that callers needn't know the keys. A
 * switch is on only if its text is exactly "1"; "true" counts as off.
 */
#include "Halvo/Core/HVUtils.h"

#include "DriverSupport/Product/DSProductHelper.h"

namespace Kovra::Halvo::HVUtils {

using DriverSupport::DSProductHelper::GetProductSetting;

namespace {

bool IsOn(const char* key) { return GetProductSetting(key) == "1"; }
bool IsOnByDefault(const char* key) { return GetProductSetting(key, "1") == "1"; }

}  // namespace

std::string GetDefaultAuthType() { return GetProductSetting("default-auth-type"); }
std::string GetDefaultConnectionType() { return GetProductSetting("default-connection-type"); }
std::string GetDefaultCatalog() { return GetProductSetting("default-catalog", "DRILL"); }
std::string GetDefaultKrbServiceName() { return GetProductSetting("default-krb-service-name", "drill"); }
std::string GetDrillClientLogPrefix() { return GetProductSetting("drill-client-log-prefix", "drillclient"); }
std::string GetDrillClientName() { return GetProductSetting("drill-client-name", "Drill C++ client"); }
std::string GetZKClusterId() { return GetProductSetting("zk-cluster-id", "drillbits1"); }
std::string GetZKQuorumRoot() { return GetProductSetting("zk-quorum-root", "drill"); }

bool IsKerberosAuthSupported() { return IsOnByDefault("kerberos-auth-support"); }
bool IsSslSupported() { return IsOnByDefault("ssl-support"); }
// The suppressing switch wins: if both are "1", the result is false.
bool IsQorvSaslAuthSupported() { return !IsOn("qorv-sasl-32bit-suppress") && IsOn("qorv-sasl-auth-support"); }
bool IsDrillClientLogSuppressed() { return IsOn("suppress-drillclient-log"); }
bool IsHalvoExplorerSuppressed() { return IsOn("suppress-halvo-explorer"); }
bool IsDrillReferenceSuppressed() { return IsOn("supress-drill-reference"); }
bool IsKrbSpnConfigurationRequired() { return IsOn("krb-spn-configurations-required"); }

void TruncateErrorMessage(std::string& message, const HVConnectionSettings& settings, Support::ILogger& log) {
  static constexpr std::string_view kMarker = "...[see log]";
  if (!settings.forceErrorTruncation || message.size() <= settings.exceptionBufferSize) return;
  // The whole text is logged before the cut, since the marker refers the reader to the log.
  log.Log(Support::LogLevel::Debug, "Kovra::Halvo", "HVUtils", "TruncateErrorMessage", "Full Message: %s",
          message.c_str());
  std::size_t size = settings.exceptionBufferSize;
  // The marker takes 12 bytes, so a limit of 100 keeps up to 88 bytes of text. The comparison
  // prevents the unsigned subtraction from wrapping around.
  size = size > kMarker.size() ? size - kMarker.size() : 0;
  // UTF-8 continuation bytes have the form 10xxxxxx. Stepping back over them puts the cut before a
  // whole character.
  const auto isInsideCharacter = [&] { return (static_cast<unsigned char>(message[size]) & 0xC0) == 0x80; };
  while (size > 0 && isInsideCharacter()) --size;
  message.replace(size, message.npos, kMarker);
}

}  // namespace Kovra::Halvo::HVUtils
