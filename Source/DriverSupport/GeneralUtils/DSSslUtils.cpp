#include "DriverSupport/GeneralUtils/DSSslUtils.h"

#include "DriverSupport/Product/DSProductHelper.h"
#include "Support/Exceptions/ErrorException.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DriverSupport::DSSslUtils {

namespace {

struct VersionName {
  const char *name, *number;
  TlsVersion version;
};
constexpr VersionName kVersionNames[] = {
    {"1.0", "0", TlsVersion::Tls10},
    {"1.1", "1", TlsVersion::Tls11},
    {"1.2", "2", TlsVersion::Tls12},
    {"UNRESTRICTED", "UNRESTRICTED", TlsVersion::Unrestricted},
};

[[noreturn]] void Throw(Support::DiagState state, const char16_t* key,
                        Support::MessageParameters parameters = {}) {
  KOVRA_THROW(Support::ErrorException(state, Support::COMPONENT_DRIVER_SUPPORT, key, std::move(parameters)));
}

}  // namespace

std::string TlsVersionToString(TlsVersion version) {
  return version == TlsVersion::Unrestricted ? "" : kVersionNames[static_cast<int>(version)].name;
}

void ParseTlsVersion(const std::string& text, TlsVersion& version) {
  const std::string_view name = Support::StringUtils::Trim(text);
  for (const VersionName& row : kVersionNames) {
    if (Support::StringUtils::EqualsIgnoringCase(name, row.name) || name == row.number) version = row.version;
  }
}

void GetMinTlsFromProductSettings(TlsVersion& version) {
  ParseTlsVersion(DSProductHelper::GetProductSetting("min-tls"), version);
}

void ThrowTlsVersionError(TlsVersion minimum) {
  if (minimum != TlsVersion::Unrestricted)
    Throw(Support::DIAG_GENERAL_ERROR, u"DSSslConnectErrorLowerThanMinTls",
          {"TLS " + TlsVersionToString(minimum)});
  if (DSProductHelper::GetProductSetting("allow-ssl2-and-ssl3") == "1")
    Throw(Support::DIAG_GENERAL_ERROR, u"DSSslConnectionToNonSslServerError");
  Throw(Support::DIAG_GENERAL_ERROR, u"DSSslConnectErrorSsl2AndSsl3NotAllowed");
}

}  // namespace Kovra::DriverSupport::DSSslUtils
