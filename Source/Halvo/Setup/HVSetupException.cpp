#include "Halvo/Setup/HVSetupException.h"

#include <odbcinst.h>

#include "DriverSupport/Product/DSProductHelper.h"

namespace Kovra::Halvo {
namespace {

struct Row {
  std::int32_t stringId;
  std::uint32_t installerErrorCode;
};
constexpr Row kRows[] = {{103, ODBC_ERROR_INVALID_HWND},   {104, ODBC_ERROR_INVALID_KEYWORD_VALUE},
                         {105, ODBC_ERROR_INVALID_NAME},   {106, ODBC_ERROR_INVALID_REQUEST_TYPE},
                         {107, ODBC_ERROR_REQUEST_FAILED}, {108, ODBC_ERROR_REQUEST_FAILED},
                         {113, ODBC_ERROR_REQUEST_FAILED}, {118, ODBC_ERROR_REQUEST_FAILED}};

}  // namespace

HVSetupException::HVSetupException(Code code, const std::string& reason)
    : runtime_error(DriverSupport::DSProductHelper::LoadStringResource(kRows[static_cast<int>(code)].stringId)
                        .GetAsUtf8() +
                    (reason.empty() ? "" : " " + reason)),
      m_installerErrorCode(kRows[static_cast<int>(code)].installerErrorCode) {}

}  // namespace Kovra::Halvo
