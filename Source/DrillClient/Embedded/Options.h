#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "DrillClient/Properties.h"

namespace Drill {

/// What the user properties of a connection ask for.
struct Options {
  std::string schema;
  std::filesystem::path dataFolder;
  std::size_t rowsPerBatch = 4096;
  std::string serverName = "Drill, embedded databases";
  std::uint32_t majorVersion = 1, minorVersion = 16, patchVersion = 0;

  // For tests of what a user of this library makes of failures and slow answers.
  std::optional<std::size_t> failAfterBatches;
  std::chrono::milliseconds delay{0};  ///< before every batch and every answer
};

/// Throws a ConnectionFailure if nothing can connect with them.
Options ReadOptions(const Properties& properties);

}  // namespace Drill
