#pragma once

#include <cstddef>
#include <cstdint>

#include "Support/TypedDataWrapper/Conversion/BinaryImage.h"
#include "Support/TypedDataWrapper/Conversion/DataWriter.h"
#include "Support/TypedDataWrapper/Conversion/FormattedText.h"
#include "Support/TypedDataWrapper/Conversion/PlainValues.h"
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

// What a declared length counts: code points, in encodings other than Unicode's as many as have room for any
// character. The counts of the pieces of a Unicode text add up, wherever they end.
std::size_t CountCharacters(const void* text, std::size_t size, EncodingType encoding);

}  // namespace Kovra::Support
