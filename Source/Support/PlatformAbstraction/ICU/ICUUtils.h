#pragma once

#include <string>

#include "Support/EncodingType.h"

// Finds encodings by the names that settings, the environment and ICU use.
namespace Kovra::Support::ICUUtils {

// Returns the encoding with this name or ICU alias, ignoring case. Throws ProductException "EncodingNotRecog"
// if the driver doesn't support it.
EncodingType GetEncodingEnum(const std::string& name);

// Returns ICU's default encoding, which is UTF-8 on Linux unless the application has changed it.
EncodingType GetDefaultConverterName();

}  // namespace Kovra::Support::ICUUtils
