#pragma once

#include <cstdint>

#include "Support/EncodingType.h"
#include "Support/OwningPtr.h"
#include "Support/PlatformAbstraction/ICU/StreamConverter.h"
#include "Support/TypedDataWrapper/Conversion/FormattedText.h"

namespace Kovra::Support {

class SqlCTypeMetadata;
class SqlTypeMetadata;

// Copies text into the application's buffer, in the encoding that this has. Text of the same encoding may be
// cut inside a character, because its pieces join; re-encoded text is cut between characters.
class CharacterFunctor {
 public:
  CharacterFunctor(const SqlTypeMetadata& source, const SqlCTypeMetadata& target);

  // Throws an ErrorException for text that is broken.
  Report operator()(const void* source, std::int64_t length, Room target, std::int64_t& fullLength);

 private:
  Report Recode(const void* source, std::size_t length, Room target, std::int64_t& fullLength);
  Report Copy(const void* source, std::size_t length, Room target, std::int64_t& fullLength) const;

  EncodingType m_targetEncoding;
  OwningPtr<IStreamConverter> m_converter;  // none when the encodings are the same
};

}  // namespace Kovra::Support
