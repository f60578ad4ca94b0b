#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/TypedDataWrapper/Conversion/Edges/DataWriter.h"
#include "Support/TypedDataWrapper/Conversion/Rules/BinaryImage.h"
#include "Support/TypedDataWrapper/Conversion/Rules/FormattedText.h"
#include "Support/TypedDataWrapper/Conversion/Rules/PlainValues.h"
#include "Support/TypedDataWrapper/SqlData.h"

// Functions that store character and binary data in a SqlData, which grows as needed. Each returns a Report,
// leaves the target empty if it rejects the value, and sets the converted length to the untruncated length.
// If a custom SqlData provides less space than requested, the value is truncated or rejected.
namespace Kovra::Support {

// Stores the string form of a value that is not character or binary data.
Report StoreText(const FormattedText& text, const Format& format, SqlData& target);

// Stores character or binary data, converted by `writer`.
Report StoreData(DataWriter& writer, const void* data, std::size_t size, const Format& format,
                 SqlData& target);

// Parses pairs of hexadecimal digits and stores the resulting bytes.
Report StoreHexText(const Text& text, const Format& format, SqlData& target);

// Stores the binary image of a fixed-size value. An image that doesn't fit is rejected, never truncated.
Report StoreImage(const BinaryImage& image, SqlData& target);

// Checks one value against the declared length of its parameter. For Unicode, the length counts code points.
// For other encodings, each character may take the encoding's maximum number of bytes. The value may arrive
// in parts that end anywhere, even inside a character.
class DeclaredLength {
 public:
  // A length of 0 sets no limit. For a binary value, pass Latin-1, so that each byte counts as one character.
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
