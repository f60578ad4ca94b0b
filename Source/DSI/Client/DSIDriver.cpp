#include "DSI/Client/DSIDriver.h"

#include <sqlext.h>

#include <algorithm>
#include <charconv>
#include <limits>
#include <string_view>

#include "DSI/Client/DSIFileLogger.h"
#include "Support/PlatformAbstraction/ICU/ICUUtils.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/StringUtils.h"

using Kovra::Support::AttributeData;
using Kovra::Support::kovra_wstring;

namespace Kovra::DSI {
namespace {

constexpr PropertyDefault kDriverDefaults[] = {
    {DSI_DRIVER_ACTIVE_ENVIRONMENTS, 0},
    {DSI_DRIVER_ASYNC_MODE, SQL_AM_STATEMENT},
    {DSI_DRIVER_NAME, u""},
    {DSI_DRIVER_ODBC_VER, u"03.80"},
    {DSI_DRIVER_VER, u"10.01.1120"},
    {DSI_DRIVER_FILE_USAGE, SQL_FILE_NOT_SUPPORTED},
    {DSI_DRIVER_PUSH_SIZE, 65532},
    {DSI_DRIVER_TRANSLATE_SQL, 0},
    {DSI_DRIVER_ODBC_INTERFACE_CONFORMANCE, SQL_OIC_CORE},
    {DSI_DRIVER_FULL_GETDATA, 1},
    {DSI_DRIVER_STANDARD_CLI_CONFORMANCE, SQL_SCC_ISO92_CLI},
    {DSI_DRIVER_WCHAR_ENCODING, static_cast<std::uint64_t>(Support::EncodingType::Utf16LE)},
    {DSI_DRIVER_XOPEN_CLI_YEAR, u"1995"},
    {DSI_DRIVER_LEADING_ZERO, 0},
    {DSI_DRIVER_MEMORY_STRATEGY, 2},
    {DSI_DRIVER_MEMORY_LIMIT, 1024},
    {DSI_DRIVER_LOCAL_CREDENTIALS, 0},
    {DSI_DRIVER_PAD_INTERVALS, 0},
    {DSI_DRIVER_FILTER_CATALOG_RESULTS, 1},
    {DSI_DRIVER_MEMORY_THRESHOLD_PERCENT, 80},
    {DSI_DRIVER_RESERVED_24, nullptr},
    {DSI_DRIVER_KEEP_TIMESTAMP_FRACTION, 0},
    {DSI_DRIVER_KEEP_TIME_FRACTION, 0},
    {DSI_DRIVER_PLAIN_ZERO, 1},
    {DSI_DRIVER_ASYNC_DBC_FUNCTIONS, SQL_ASYNC_DBC_NOT_CAPABLE},
    {DSI_DRIVER_CONCURRENT_STATEMENTS, 1},
    {DSI_DRIVER_DESCRIBE_WITH_PRECISION, 1},
    {DSI_DRIVER_SWAP_DISK_LIMIT, 0},
    {DSI_DRIVER_RECODE_TEXT_AS_BINARY, 0},
    {DSI_DRIVER_SWAP_FILE_ENCRYPTION, 0},
    {DSI_DRIVER_EXCHANGE_SETTINGS, 1},
    {DSI_DRIVER_REFUSE_EARLY_AUTOCOMMIT, 0},
    {DSI_DRIVER_TRANSLATION_ATTRIBUTES, 0},
    {DSI_DRIVER_RESERVED_38, 1},
    {DSI_DRIVER_TRACE_QUERIES, kTraceQueryText},
};
static_assert(std::ranges::is_sorted(kDriverDefaults, {}, &PropertyDefault::id));

// Returns whether the application is known to enable asynchronous execution although it can't handle it.
bool IsHostWithoutAsync() {
  static constexpr std::string_view kHosts[] = {"qv.exe",      "qliksense.exe", "qliksensebrowser.exe",
                                                "msqry32.exe", "msquery32.exe", "qvconnect32.exe"};
  const std::string path = Support::StringUtils::ToLower(Support::Platform::GetApplicationPath());
  return std::ranges::any_of(kHosts, [&](std::string_view host) { return path.ends_with(host); });
}

// Sets a property from the value of a setting. The default is kept unless the value is a number within the
// range.
template <class T>
void SetIfInRange(IPropertySource& driver, Property<T> property, const std::string& text,
                  std::uint32_t minimum, std::uint32_t maximum = std::numeric_limits<std::uint32_t>::max()) {
  std::uint32_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error == std::errc() && end == text.data() + text.size() && number >= minimum && number <= maximum)
    driver.Set(property, static_cast<T>(number));
}

void ReadMemoryManagerSettings(IPropertySource& driver) {
  using namespace Support::KovraSettingReader;
  SetIfInRange(driver, DSI_DRIVER_MEMORY_STRATEGY, GetMemoryManagerStrategy(), 1, 3);
  SetIfInRange(driver, DSI_DRIVER_MEMORY_LIMIT, GetMemoryManagerMemoryLimit(), 1);
  SetIfInRange(driver, DSI_DRIVER_MEMORY_THRESHOLD_PERCENT, GetMemoryManagerThresholdPercent(), 0, 100);
  SetIfInRange(driver, DSI_DRIVER_SWAP_DISK_LIMIT, GetMemoryManagerSwapDiskLimit(), 0);
  if (GetEncryptSwapFile() == "1") driver.Set(DSI_DRIVER_SWAP_FILE_ENCRYPTION, 1);
}

}  // namespace

DSIDriver::DSIDriver() : m_properties(kDriverDefaults, "DSIDriverPropNotFound") {
  // Settings can be read here, because CreateDriver selects the settings files before it constructs the
  // driver.
  Support::Platform::SetLogToStdErr(Support::KovraSettingReader::GetTraceToStdErr());
  const Support::EncodingType encoding = Support::KovraSettingReader::GetAppCharEncoding();
  kovra_wstring::SetAnsiEncoding(
      encoding == Support::EncodingType::None ? Support::ICUUtils::GetDefaultConverterName() : encoding);
  Set(DSI_DRIVER_CHAR_ENCODING, static_cast<std::int16_t>(kovra_wstring::GetAnsiEncoding()));
  if (IsHostWithoutAsync()) Set(DSI_DRIVER_ASYNC_MODE, SQL_AM_NONE);
  ReadMemoryManagerSettings(*this);
}

Support::ILogger& DSIDriver::GetDriverLog() {
  std::call_once(m_logCreated,
                 [this] { m_log = std::make_unique<DSIFileLogger>(GetLogFileNamePrefix() + "driver.log"); });
  return *m_log;
}

}  // namespace Kovra::DSI
