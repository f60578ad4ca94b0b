#pragma once

#include <unicode/ucnv.h>

#include <memory>

#include "Support/EncodingType.h"

namespace Kovra::Support {

struct IcuConverterCloser {
  void operator()(UConverter* converter) const { ucnv_close(converter); }
};

using IcuConverter = std::unique_ptr<UConverter, IcuConverterCloser>;

// Throws when ICU has no such converter.
IcuConverter OpenIcuConverter(EncodingType encoding);

}  // namespace Kovra::Support
