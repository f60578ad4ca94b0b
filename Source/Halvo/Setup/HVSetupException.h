#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>

namespace Kovra::Halvo {

// An error in setting up a data source. ConfigDSN shows the message to the user and posts it to the ODBC
// installer, together with the installer error code.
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

  // `reason` is appended to the standard message of the code.
  explicit HVSetupException(Code code, const std::string& reason = {});

  std::uint32_t GetInstallerErrorCode() const { return m_installerErrorCode; }

 private:
  std::uint32_t m_installerErrorCode;
};

}  // namespace Kovra::Halvo
