#pragma once

#include <unicode/ucnv.h>

#include <memory>

#include "Support/EncodingType.h"
#include "Support/PlatformAbstraction/ICU/Transcoder.h"

namespace Kovra::Support {

struct IcuConverterKeeper {
  EncodingType encoding;
  void operator()(UConverter* converter) const;
};

// A converter of ICU, clean and for one text at a time. Opening one takes longer than converting a short
// text, so they are kept when they are given up.
using IcuConverter = std::unique_ptr<UConverter, IcuConverterKeeper>;

// Throws when ICU doesn't know the encoding.
IcuConverter GetIcuConverter(EncodingType encoding);

// Between the converter's encoding and UTF-16 in the machine's order. Both return false when the target is
// full, and true when the source is used up; with `isLast` the text ends there, else the converter remembers
// how it was going on. Broken text is substituted.
bool Decode(UConverter* converter, SourceBytes& source, TargetBytes& target, bool isLast);
bool Encode(UConverter* converter, SourceBytes& source, TargetBytes& target, bool isLast);

}  // namespace Kovra::Support
