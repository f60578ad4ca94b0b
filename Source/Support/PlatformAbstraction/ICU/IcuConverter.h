#pragma once

#include <unicode/ucnv.h>

#include <memory>

#include "Support/EncodingType.h"
#include "Support/PlatformAbstraction/ICU/Transcoder.h"

namespace Kovra::Support {

// The deleter of IcuConverter. It resets the converter and caches it, or closes it if the cache is full.
struct IcuConverterRecycler {
  EncodingType encoding;
  void operator()(UConverter* converter) const;
};

// Owns an ICU converter, which converts one string at a time. Released converters are cached, because opening
// one takes longer than converting a short string.
using IcuConverter = std::unique_ptr<UConverter, IcuConverterRecycler>;

// Returns a converter in its initial state. Throws ProductException if ICU doesn't support the encoding.
IcuConverter GetIcuConverter(EncodingType encoding);

// Decode converts from the converter's encoding to UTF-16 in native byte order, and Encode converts back.
// Both return true if the source was consumed and false if the target is full. `isLast` marks the end of the
// string; without it, the converter keeps its state for the next chunk. Invalid input is replaced with a
// substitution character.
bool Decode(UConverter* converter, SourceBytes& source, TargetBytes& target, bool isLast);
bool Encode(UConverter* converter, SourceBytes& source, TargetBytes& target, bool isLast);

}  // namespace Kovra::Support
