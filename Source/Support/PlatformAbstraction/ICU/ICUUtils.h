#pragma once

#include <string>

#include "Support/EncodingType.h"

// Finds encodings by the names that settings, the environment and ICU use.
namespace Kovra::Support::ICUUtils {

// Takes any name that ICU knows, in any case; throws when none of its aliases is one of our encodings.
EncodingType GetEncodingEnum(const std::string& name);

// The encoding that ICU takes for the host's: UTF-8 on Linux, unless the host changed it.
EncodingType GetDefaultConverterName();

}  // namespace Kovra::Support::ICUUtils
