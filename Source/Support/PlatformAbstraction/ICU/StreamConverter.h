#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/EncodingType.h"
#include "Support/OwningPtr.h"
#include "Support/PlatformAbstraction/ICU/Transcoder.h"

namespace Kovra::Support {

// Converts a string between two encodings when both the source and the target come in chunks. A chunk may end
// anywhere, even inside a character. One thread at a time may use a converter. This example fills one buffer:
//
//   converter->SetTarget(buffer, size);
//   std::int64_t written = -1;
//   while (written < 0) {  // Until the buffer is full or the string ends.
//     if (!converter->HasPendingInput()) converter->SetSource(chunk, chunkLength);
//     written = converter->Convert(isLastChunk);
//   }
class IStreamConverter {
 public:
  virtual ~IStreamConverter() = default;

  // Sets the next source chunk and returns its size in bytes. `length` is a number of bytes or
  // kNullTerminated. The data must stay valid until it has been consumed.
  virtual std::size_t SetSource(const void* data, std::int64_t length) = 0;
  // Sets the next target buffer and returns its size in bytes.
  virtual std::size_t SetTarget(void* data, std::size_t length) = 0;

  // Converts as much as possible. If the target is full or `isFinal` is true, returns the number of bytes in
  // the target, without the terminator. Otherwise returns -1 to request the next source chunk. `isFinal`
  // means that no source chunk follows, so an incomplete character at the end is invalid input.
  virtual std::int64_t Convert(bool isFinal) = 0;

  // Returns the number of bytes in the target so far, without the terminator.
  virtual std::size_t GetTargetLength() const = 0;

  // Returns true if the source has not been consumed, or if converted bytes are waiting for the next target.
  virtual bool HasPendingInput() const = 0;

  // Discards the source and all buffered bytes, so that the converter can start on the next string.
  virtual void Reset() = 0;
};

// Throws the error for text that is invalid in its encoding. The message shows the first two bytes of `text`.
[[noreturn]] void ThrowInvalidText(const SourceBytes& text, EncodingType encoding);

namespace StreamConverterFactory {

// Creates a converter. If `terminateTarget` is true, every target ends with a zero code unit, and characters
// are not split between targets unless the bytes are only copied. Invalid input throws ProductException if
// the pair of encodings has a Transcoder. ICU, which converts the other pairs, writes a substitution
// character.
OwningPtr<IStreamConverter> CreateStreamConverter(EncodingType source, EncodingType target,
                                                  bool terminateTarget);

// Returns the Transcoder that a stream converter would use, or null if there is none. A caller that has the
// whole string and a large enough buffer can call it directly.
Transcoder FindTranscoder(EncodingType source, EncodingType target);

// Enables or disables the transcoders (the setting DisableOptimizedEncodingConverter). While they are
// disabled, stream converters use ICU for everything except plain copies.
void SetUseOptimized(bool useOptimized);

}  // namespace StreamConverterFactory
}  // namespace Kovra::Support
