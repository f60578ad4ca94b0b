/*
 * Turns the user properties into the options of the embedded databases. A requested failure is
 * thrown before the other settings are read, and settings that aren't given keep their defaults or
 * fall back to the environment or the library's folder.
 */
#include "DrillClient/Embedded/Options.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstdlib>

namespace Drill {
namespace {

// Returns the folder that this library was loaded from.
std::filesystem::path GetLibraryFolder() {
  // Its address lies in this library, which lets dladdr find the library's file.
  static const char inThisLibrary = 0;
  Dl_info library{};
  dladdr(&inThisLibrary, &library);
  return std::filesystem::absolute(library.dli_fname == nullptr ? "" : library.dli_fname).parent_path();
}

}  // namespace

EmbeddedOptions ReadEmbeddedOptions(const Properties& properties) {
  std::int32_t status = 0;
  properties.read("connectStatus", status);
  if (status != 0)
    throw ConnectionFailure{
        static_cast<ConnectionStatus>(status),
        properties.find("connectError").value_or("The user property connectStatus simulates this failure.")};

  EmbeddedOptions options;
  const char* const folder = std::getenv("DRILL_CLIENT_DATA");
  options.dataFolder = properties.find("dataFolder").value_or(folder == nullptr ? "" : folder);
  // If no folder results from the property or DRILL_CLIENT_DATA, the sample data beside the
  // library is used, and only for reading.
  options.isReadOnly = options.dataFolder.empty();
  if (options.isReadOnly) options.dataFolder = GetLibraryFolder() / "SampleData";
  options.schema = properties.find("schema").value_or("");
  options.serverName = properties.find("serverName").value_or(options.serverName);
  properties.read("serverVersion", options.majorVersion, options.minorVersion, options.patchVersion);
  properties.read("rowsPerBatch", options.rowsPerBatch);
  // Zero would end a result before its first row, so it becomes 1; 100000 becomes 65536.
  options.rowsPerBatch = std::clamp<std::size_t>(options.rowsPerBatch, 1, 65536);
  if (properties.find("failAfterBatches"))
    properties.read("failAfterBatches", options.failAfterBatches.emplace());
  std::uint32_t delay = 0;
  properties.read("delayMs", delay);
  options.delay = std::chrono::milliseconds(delay);
  return options;
}

}  // namespace Drill
