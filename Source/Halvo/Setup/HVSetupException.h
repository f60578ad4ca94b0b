#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>

namespace Kovra::Halvo {

// Why a data source can't be set up. The text is for the user, and goes to the ODBC installer with its error.
class HVSetupException : public std::runtime_error {
 public:
  enum class Code {
    InvalidWindow,
    InvalidKeywordValue,
    InvalidName,
    InvalidRequest,
    RequestFailed,
    DriverSpecific,
    SettingsNotWritten,
    InvalidPort
  };

  // `reason` says more than the code's own text.
  explicit HVSetupException(Code code, const std::string& reason = {});

  std::uint32_t GetInstallerErrorCode() const { return m_installerErrorCode; }

 private:
  std::uint32_t m_installerErrorCode;
};

}  // namespace Kovra::Halvo
