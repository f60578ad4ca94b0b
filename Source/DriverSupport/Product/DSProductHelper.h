#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "DriverSupport/Product/StringId.h"
#include "Support/ILogger.h"
#include "Support/kovra_wstring.h"

namespace Kovra::DriverSupport {

// What a product says of itself when it starts.
struct ProductInfo {
  std::string definitionFile;  // in the folder of this library, unless it is a whole path
  std::string vendorName;
  std::string driverName;
  std::string version;
};

// Who this driver is: told by the product, corrected by the settings in the product-definition document.
// Texts are UTF-8. Any thread may ask.
namespace DSProductHelper {

// Also tells the setting reader where this product's settings lie.
void SetProductInfo(ProductInfo info);

// The text of a setting in the product-definition document, empty if it isn't there. Every element without
// children is a setting:
//   <product>
//     <ssl-support>1</ssl-support>
std::string GetProductSetting(const std::string& key);
// The same, or another text where that is empty.
std::string GetProductSetting(const std::string& key, const std::string& otherwise);

std::string GetVendorName();
std::string GetDriverName();
std::string GetDriverVersion();
std::string GetVendorDriverPath();   // "Vendor\Driver"
std::string GetDriverRegistryKey();  // of the settings that hold for every connection
// One of them: from the section "Driver" of the settings' ini file, else from that key.
std::optional<Support::kovra_wstring> GetDriverWideSetting(const Support::kovra_wstring& key);
bool IsReadOnly();

// The texts of dialogs.
Support::kovra_wstring LoadStringResource(StringId id);

// Names of log files.
std::string GetDriverLogFileName();
std::string GetConnectionLogFileName(std::uint64_t number);

// Writes that file, or events if the setting LogType is "ETW".
std::unique_ptr<Support::ILogger> CreateLogger(const std::string& fileName);
// Marks the events of a log, if it writes events.
void SetLoggerActivityId(const std::string& activityId, Support::ILogger& log);
void LogProductInfo(Support::ILogger& log);

}  // namespace DSProductHelper

}  // namespace Kovra::DriverSupport
