#pragma once

#include <string>

#include "Halvo/Core/HVConnectionSettings.h"
#include "Support/ILogger.h"

// What the product-definition document may change of this product, and other small things.
namespace Kovra::Halvo::HVUtils {

// Texts.
std::string GetDefaultAuthType();  // this and the next are empty when every connection has to say it
std::string GetDefaultConnectionType();
std::string GetDefaultCatalog();
std::string GetDefaultKrbServiceName();
std::string GetDrillClientLogPrefix();
std::string GetDrillClientName();
std::string GetZKClusterId();
std::string GetZKQuorumRoot();

// Flags.
bool IsKerberosAuthSupported();
bool IsSslSupported();
bool IsQorvSaslAuthSupported();
bool IsDrillClientLogSuppressed();
bool IsHalvoExplorerSuppressed();
bool IsDrillReferenceSuppressed();
bool IsKrbSpnConfigurationRequired();

// Server errors may be longer than an application's buffer. If the settings ask for it, the text is cut to
// ExceptionBufferSize bytes, whole characters, and the log keeps the rest.
void TruncateErrorMessage(std::string& message, const HVConnectionSettings& settings, Support::ILogger& log);

}  // namespace Kovra::Halvo::HVUtils
