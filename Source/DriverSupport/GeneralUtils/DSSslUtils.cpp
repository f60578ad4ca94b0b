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

[[noreturn]] void Throw(const char16_t* key, Support::MessageParameters parameters = {}) {
  KOVRA_THROW(Support::ErrorException(Support::DIAG_GENERAL_ERROR, Support::COMPONENT_DRIVER_SUPPORT, key,
                                      std::move(parameters)));
}

}  // namespace

TlsVersion ParseTlsVersion(const std::string& text, TlsVersion otherwise) {
  const std::string_view name = Support::StringUtils::Trim(text);
  for (const VersionName& row : kVersionNames) {
    if (Support::StringUtils::EqualsIgnoringCase(name, row.name) || name == row.number) return row.version;
  }
  return otherwise;
}

void ThrowTlsVersionError(TlsVersion minimum) {
  if (minimum != TlsVersion::Unrestricted)
    Throw(u"DSSslConnectErrorLowerThanMinTls",
          {std::string("TLS ") + kVersionNames[static_cast<int>(minimum)].name});
  if (DSProductHelper::GetProductSetting("allow-ssl2-and-ssl3") == "1")
    Throw(u"DSSslConnectionToNonSslServerError");
  Throw(u"DSSslConnectErrorSsl2AndSsl3NotAllowed");
}

}  // namespace Kovra::DriverSupport::DSSslUtils
