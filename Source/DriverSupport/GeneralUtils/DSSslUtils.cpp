#include "DriverSupport/GeneralUtils/DSSslUtils.h"

#include "DriverSupport/Product/DSProductHelper.h"
#include "Support/Exceptions/ErrorException.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DriverSupport::DSSslUtils {

namespace StringUtils = Support::StringUtils;
using Support::ErrorException;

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

}  // namespace

std::string TlsVersionToString(TlsVersion version) {
  return version == TlsVersion::Unrestricted ? "" : kVersionNames[static_cast<int>(version)].name;
}

void ParseTlsVersion(const std::string& text, TlsVersion& version) {
  std::string name = text;
  StringUtils::TrimLeft(name);
  StringUtils::TrimRight(name);
  StringUtils::ToUpper(name);
  for (const VersionName& row : kVersionNames) {
    if (name == row.name || name == row.number) version = row.version;
  }
}

void GetMinTlsFromProductSettings(TlsVersion& version) {
  ParseTlsVersion(DSProductHelper::GetProductSetting("min-tls"), version);
}

void ThrowTlsVersionError(TlsVersion minimum) {
  const auto error = [](const char16_t* key, Support::MessageParameters parameters = {}) {
    return ErrorException(Support::DIAG_GENERAL_ERROR, Support::COMPONENT_DRIVER_SUPPORT, key,
                          std::move(parameters));
  };
  if (minimum != TlsVersion::Unrestricted)
    KOVRA_THROW(error(u"DSSslConnectErrorLowerThanMinTls", {"TLS " + TlsVersionToString(minimum)}));
  if (DSProductHelper::GetProductSetting("allow-ssl2-and-ssl3") == "1")
    KOVRA_THROW(error(u"DSSslConnectionToNonSslServerError"));
  KOVRA_THROW(error(u"DSSslConnectErrorSsl2AndSsl3NotAllowed"));
}

}  // namespace Kovra::DriverSupport::DSSslUtils
