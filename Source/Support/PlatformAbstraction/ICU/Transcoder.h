#pragma once

#include <cstddef>

#include "Support/EncodingType.h"

namespace Kovra::Support {

// The part of an input buffer that has not been read yet.
struct SourceBytes {
  const unsigned char* next;
  const unsigned char* end;
  std::size_t GetSize() const { return static_cast<std::size_t>(end - next); }
};
// The part of an output buffer that has not been written yet.
struct TargetBytes {
  unsigned char* next;
  unsigned char* end;
  std::size_t GetSize() const { return static_cast<std::size_t>(end - next); }
};

enum class TranscodeResult {
  Done,        // The whole source has been converted.
  Invalid,     // The next bytes of the source are not a valid character.
  Incomplete,  // The source ends inside a character.
  TargetFull,  // The next character doesn't fit in the target.
};

// A fast conversion function for one pair of encodings, which doesn't use ICU. It converts as many whole
// characters as possible, and advances `source` and `target` past them. Characters that the target encoding
// lacks become 0x1A. A transcoder keeps no state, so any thread may call it, and it needs no reset after an
// error.
using Transcoder = TranscodeResult (*)(SourceBytes& source, TargetBytes& target);

// Returns the transcoder for a pair of encodings, or null if there is none. Transcoders exist only for the
// common pairs among UTF-8, UTF-16, UTF-32, Latin-1 and Windows-1252.
Transcoder GetTranscoder(EncodingType from, EncodingType to);

}  // namespace Kovra::Support
