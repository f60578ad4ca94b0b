#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/TypedDataWrapper/Conversion/Edges/DataWriter.h"
#include "Support/TypedDataWrapper/Conversion/Rules/BinaryImage.h"
#include "Support/TypedDataWrapper/Conversion/Rules/FormattedText.h"
#include "Support/TypedDataWrapper/Conversion/Rules/PlainValues.h"
#include "Support/TypedDataWrapper/SqlData.h"

// Stores text and bytes in the holder of a SQL value, which grows to fit them. All answer what there is to
// tell; a refused value leaves an empty holder. A holder that keeps less room than it is asked for gets what
// fits. The converted length is that of the whole value.
namespace Kovra::Support {

// The text of any other value.
Report StoreText(const FormattedText& text, const Format& format, SqlData& target);

// Text or bytes that come from text or bytes.
Report StoreData(DataWriter& writer, const void* data, std::size_t size, const Format& format,
                 SqlData& target);

// Bytes that are written as pairs of hexadecimal digits.
Report StoreHexText(const Text& text, const Format& format, SqlData& target);

// The bytes of a value of fixed size, which are no use unless they are whole.
Report StoreImage(const BinaryImage& image, SqlData& target);

// Checks one value against the declared length of its parameter. The length counts code points in Unicode; in
// other encodings it allows the bytes of that many characters of the longest kind. The value may arrive in
// parts that end anywhere, even inside a character.
class DeclaredLength {
 public:
  // A length of 0 sets no limit. Binary values are checked as Latin-1.
  DeclaredLength(std::size_t length, EncodingType encoding) : m_maxCharacters(length), m_encoding(encoding) {}

  // Counts the next part and returns whether the value still fits.
  bool Add(const void* data, std::size_t size);

 private:
  std::size_t m_maxCharacters;
  EncodingType m_encoding;
  std::size_t m_size = 0;
  std::size_t m_characters = 0;
};

}  // namespace Kovra::Support
