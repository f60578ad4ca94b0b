#include "Halvo/Setup/HVSetupException.h"

#include <odbcinst.h>

#include "DriverSupport/Product/DSProductHelper.h"

namespace Kovra::Halvo {
namespace {

using DriverSupport::StringId;

// The message and the installer error code of an HVSetupException::Code. kRows is indexed by the code.
struct Row {
  StringId stringId;
  std::uint32_t installerErrorCode;
};
constexpr Row kRows[] = {
    {StringId::InvalidWindow, ODBC_ERROR_INVALID_HWND},
    {StringId::InvalidKeywordValue, ODBC_ERROR_INVALID_KEYWORD_VALUE},
    {StringId::InvalidDriverName, ODBC_ERROR_INVALID_NAME},
    {StringId::InvalidRequest, ODBC_ERROR_INVALID_REQUEST_TYPE},
    {StringId::RequestFailed, ODBC_ERROR_REQUEST_FAILED},
    {StringId::DriverSpecificError, ODBC_ERROR_REQUEST_FAILED},
    {StringId::SettingsNotWritten, ODBC_ERROR_REQUEST_FAILED},
    {StringId::InvalidPort, ODBC_ERROR_REQUEST_FAILED},
};

}  // namespace

HVSetupException::HVSetupException(Code code, const std::string& reason)
    : runtime_error(DriverSupport::DSProductHelper::LoadStringResource(kRows[static_cast<int>(code)].stringId)
                        .GetAsUtf8() +
                    (reason.empty() ? "" : " " + reason)),
      m_installerErrorCode(kRows[static_cast<int>(code)].installerErrorCode) {}

}  // namespace Kovra::Halvo
