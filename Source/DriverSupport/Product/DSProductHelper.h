#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "DriverSupport/Product/StringId.h"
#include "Support/ILogger.h"
#include "Support/kovra_wstring.h"

namespace Kovra::DriverSupport {

// The identity that a product registers at startup.
struct ProductInfo {
  std::string definitionFile;  // A relative path refers to the folder of this library.
  std::string vendorName;
  std::string driverName;
  std::string version;
};

// Provides the product's name, version and settings. Values in the product definition, an XML file, take
// precedence over those in ProductInfo. Strings are UTF-8. Any thread may call these functions.
namespace DSProductHelper {

// Registers the product, and points KovraSettingReader to the product's registry key.
void SetProductInfo(ProductInfo info);

// Returns a setting from the product definition, or an empty string if it is missing. Every XML element
// without children is a setting:
//   <product>
//     <ssl-support>1</ssl-support>
std::string GetProductSetting(const std::string& key);
// Returns a setting from the product definition, or `otherwise` if it is missing or empty.
std::string GetProductSetting(const std::string& key, const std::string& otherwise);

std::string GetVendorName();
std::string GetDriverName();
std::string GetDriverVersion();
// Returns the vendor name and the driver name in the form "Vendor\Driver".
std::string GetVendorDriverPath();
// Returns the registry key of the driver-wide settings.
std::string GetDriverRegistryKey();
// Returns the driver-wide value of a connection setting, or nullopt if it has none. The section [Driver] of
// the driver's ini file takes precedence over the machine's registry file. The user's registry file is not
// read.
std::optional<Support::kovra_wstring> GetDriverWideSetting(const Support::kovra_wstring& key);
// Returns true unless the product setting access-mode is "rw".
bool IsReadOnly();

// Returns a string of the setup dialogs. Throws ErrorException if the id is unknown.
Support::kovra_wstring LoadStringResource(StringId id);

// These functions return the names of the log files, without a folder.
std::string GetDriverLogFileName();
std::string GetConnectionLogFileName(std::uint64_t number);

// Creates a logger that writes to the named file, or an EtwLogger if the setting LogType is "ETW".
std::unique_ptr<Support::ILogger> CreateLogger(const std::string& fileName);
// Sets the activity id of an EtwLogger. Does nothing for other loggers.
void SetLoggerActivityId(const std::string& activityId, Support::ILogger& log);
void LogProductInfo(Support::ILogger& log);

}  // namespace DSProductHelper

}  // namespace Kovra::DriverSupport
