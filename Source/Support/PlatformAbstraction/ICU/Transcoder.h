#pragma once

#include <cstddef>

#include "Support/EncodingType.h"

namespace Kovra::Support {

// Bytes still to be read, and room still to be filled.
struct SourceBytes {
  const unsigned char* next;
  const unsigned char* end;
  std::size_t GetSize() const { return static_cast<std::size_t>(end - next); }
};
struct TargetBytes {
  unsigned char* next;
  unsigned char* end;
  std::size_t GetSize() const { return static_cast<std::size_t>(end - next); }
};

enum class TranscodeResult {
  Done,        // the source is used up
  Invalid,     // the source goes on with what is no text
  Incomplete,  // the source ends inside a character
  TargetFull,  // the next character has no room
};

// Converts as much as it can, in whole characters, and leaves both views behind the last one. Characters
// that the target encoding lacks become 0x1A. Keeps no state, so it may be called again after any result.
using Transcoder = TranscodeResult (*)(SourceBytes& source, TargetBytes& target);

// Null for most pairs: there are transcoders for the encodings that carry almost all text.
Transcoder GetTranscoder(EncodingType from, EncodingType to);

}  // namespace Kovra::Support
