#pragma once

#include <cstdint>

namespace Kovra::DriverSupport {

// Identifies a message or a part of a title in the setup windows. DSProductHelper::LoadStringResource returns
// the string. The captions of the controls are in SetupWindow.h.
enum class StringId : std::int32_t {
  InvalidWindow = 103,
  InvalidKeywordValue = 104,
  InvalidDriverName = 105,
  InvalidRequest = 106,
  RequestFailed = 107,
  DriverSpecificError = 108,
  ErrorTitle = 110,
  SettingsNotWritten = 113,
  InvalidPort = 118,
  Suffix64Bit = 120,
  SetupTitleSuffix = 121,
  TestFailed = 130,
  TestSucceeded = 131,
  PromptTitleSuffix = 137,
};

}  // namespace Kovra::DriverSupport
