#pragma once

#include <cstdint>

namespace Kovra::DriverSupport {

// Identifies a string of the setup dialogs. DSProductHelper::LoadStringResource returns the string.
enum class StringId : std::int32_t {
  InvalidWindow = 103,
  InvalidKeywordValue = 104,
  InvalidDriverName = 105,
  InvalidRequest = 106,
  RequestFailed = 107,
  DriverSpecificError = 108,
  EmptyDsnName = 109,
  ErrorTitle = 110,
  InvalidDsnCharacters = 111,
  InvalidDsnTitle = 112,
  SettingsNotWritten = 113,
  Ok = 114,
  Cancel = 115,
  TestButton = 116,
  LoggingButton = 117,
  InvalidPort = 118,
  Suffix32Bit = 119,
  Suffix64Bit = 120,
  SetupTitleSuffix = 121,
  ConnectionTypeLabel = 122,
  DescriptionLabel = 123,
  LoggingTitle = 124,
  LogLevelLabel = 125,
  LogPathLabel = 126,
  LogNamespaceLabel = 127,
  DirectLabel = 128,
  TestResultTitle = 129,
  TestFailed = 130,
  TestSucceeded = 131,
  ZooKeeperLabel = 132,
  AdvancedPropertiesLabel = 133,
  CatalogLabel = 134,
  SchemaLabel = 135,
  PromptTitleSuffix = 137,
  DsnNameLabel = 138,
  SslTitle = 1074,
};

}  // namespace Kovra::DriverSupport
