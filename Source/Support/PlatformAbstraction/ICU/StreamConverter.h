#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/EncodingType.h"
#include "Support/OwningPtr.h"
#include "Support/PlatformAbstraction/ICU/Transcoder.h"

namespace Kovra::Support {

// Re-encodes a text that arrives in pieces into buffers that are filled in pieces; nothing is lost or
// doubled between them, wherever the pieces end. Belongs to one thread at a time.
//
//   converter->SetTarget(buffer, size);
//   std::int64_t written = -1;
//   while (written < 0) {  // else the buffer is full
//     if (!converter->HasPendingInput()) converter->SetSource(nextPiece, itsLength);
//     written = converter->Convert(isLastPiece);
//   }
class IStreamConverter {
 public:
  virtual ~IStreamConverter() = default;

  // `length` in bytes, or kNullTerminated; returns the length taken. The source must stay until it is used
  // up.
  virtual std::size_t SetSource(const void* data, std::int64_t length) = 0;
  virtual std::size_t SetTarget(void* data, std::size_t length) = 0;

  // Returns the bytes written into the current target, without the terminator, once that is full or when
  // `isFinal`; -1 when the source is used up and the target has room for more.
  virtual std::int64_t Convert(bool isFinal) = 0;

  // True while the source is not used up or output waits for the next target.
  virtual bool HasPendingInput() const = 0;

  // Forgets the source and whatever is left of it, for the next value.
  virtual void Reset() = 0;
};

namespace StreamConverterFactory {

// With `terminateTarget` every target ends with a code unit of zero and no character is split between two.
// A conversion between two common encodings refuses broken text; the others substitute it, as ICU does.
OwningPtr<IStreamConverter> CreateStreamConverter(EncodingType source, EncodingType target,
                                                  bool terminateTarget);

// The step that such a converter takes, for texts that are whole and fit; null if that is left to ICU.
Transcoder FindTranscoder(EncodingType source, EncodingType target);

// Off, everything but plain copies goes through ICU: a setting for those who suspect the fast way.
void SetUseOptimized(bool useOptimized);

}  // namespace StreamConverterFactory
}  // namespace Kovra::Support
