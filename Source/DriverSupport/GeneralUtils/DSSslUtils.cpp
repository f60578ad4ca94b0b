#include "DriverSupport/GeneralUtils/DSSslUtils.h"

#include <algorithm>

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
    {"1.3", "1.3", TlsVersion::Tls13},
    {"UNRESTRICTED", "UNRESTRICTED", TlsVersion::Unrestricted},
};

}  // namespace

std::optional<TlsVersion> ParseTlsVersion(const std::string& text) {
  const std::string_view name = Support::StringUtils::Trim(text);
  for (const VersionName& row : kVersionNames) {
    if (Support::StringUtils::EqualsIgnoringCase(name, row.name) || name == row.number) return row.version;
  }
  return std::nullopt;
}

std::string TlsVersionToString(TlsVersion version) {
  if (version == TlsVersion::Unrestricted) return {};
  return std::ranges::find(kVersionNames, version, &VersionName::version)->name;
}

void ThrowTlsVersionError(TlsVersion minimum, std::int32_t component) {
  const char16_t* key = u"DSSslConnectErrorLowerThanMinTls";
  Support::MessageParameters parameters;
  if (minimum != TlsVersion::Unrestricted) {
    parameters = {"TLS " + TlsVersionToString(minimum)};
  } else if (DSProductHelper::GetProductSetting("allow-ssl2-and-ssl3") == "1") {
    key = u"DSSslConnectionToNonSslServerError";
  } else {
    key = u"DSSslConnectErrorSsl2AndSsl3NotAllowed";
  }
  KOVRA_THROW(Support::ErrorException(Support::DIAG_GENERAL_ERROR, component, key, std::move(parameters)));
}

}  // namespace Kovra::DriverSupport::DSSslUtils
