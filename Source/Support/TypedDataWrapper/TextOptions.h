#pragma once

namespace Kovra::Support {

// Controls how values are formatted as strings. The driver sets g_textOptions from its properties at startup,
// before any other thread reads it.
struct TextOptions {
  bool numericLeadingZero = false;       // "0.5" instead of ".5"
  bool numericOmitScaleZeros = true;     // "0" instead of ".00" for a zero with a scale of 2
  bool timestampFractionAlways = false;  // show the fraction even if it is zero
  bool timeFractionAlways = false;
  bool padLeadingIntervalField = false;  // pad with zeros up to the leading precision
  // When character data is fetched as SQL_C_BINARY, convert it to the driver's SQL_CHAR or SQL_WCHAR data
  // encoding instead of copying its bytes.
  bool recodeTextAsBinary = false;
};

inline TextOptions g_textOptions;

}  // namespace Kovra::Support
