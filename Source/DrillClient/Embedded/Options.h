#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "DrillClient/Properties.h"

namespace Drill {

/// The settings of the embedded databases. DrillUserProperties describes the properties that set them.
struct EmbeddedOptions {
  std::string schema;
  std::filesystem::path dataFolder;
  bool isReadOnly = false;
  std::size_t rowsPerBatch = 4096;
  std::string serverName = "Drill, embedded databases";
  std::uint32_t majorVersion = 1, minorVersion = 16, patchVersion = 0;

  // These settings let tests simulate a failing or slow server.
  std::optional<std::size_t> failAfterBatches;
  std::chrono::milliseconds delay{0};  ///< the wait before every batch and every response
};

/// Reads the options from the user properties. Throws a ConnectionFailure if a value is invalid or if the
/// property connectStatus requests a failure.
EmbeddedOptions ReadEmbeddedOptions(const Properties& properties);

}  // namespace Drill
