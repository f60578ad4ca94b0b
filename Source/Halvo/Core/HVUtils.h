#pragma once

#include <string>

#include "Halvo/Core/HVConnectionSettings.h"
#include "Support/ILogger.h"

// Accessors for the product definition (HalvoODBC.did), and the truncation of error messages.
namespace Kovra::Halvo::HVUtils {

// Strings from the product definition. The default authentication type and connection type are empty if every
// connection must specify them.
std::string GetDefaultAuthType();
std::string GetDefaultConnectionType();
std::string GetDefaultCatalog();
std::string GetDefaultKrbServiceName();
std::string GetDrillClientLogPrefix();
std::string GetDrillClientName();
std::string GetZKClusterId();
std::string GetZKQuorumRoot();

// Flags from the product definition.
bool IsKerberosAuthSupported();
bool IsSslSupported();
bool IsQorvSaslAuthSupported();
bool IsDrillClientLogSuppressed();
bool IsHalvoExplorerSuppressed();
bool IsDrillReferenceSuppressed();
bool IsKrbSpnConfigurationRequired();

// Truncates a message to ExceptionBufferSize bytes if ForceErrorTruncation is on, for applications with small
// buffers. The result ends in "...[see log]", and the full message is logged. No character is split.
void TruncateErrorMessage(std::string& message, const HVConnectionSettings& settings, Support::ILogger& log);

}  // namespace Kovra::Halvo::HVUtils
