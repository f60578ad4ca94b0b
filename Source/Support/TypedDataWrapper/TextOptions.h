#pragma once

namespace Kovra::Support {

// How numbers and times look as text. Start-up sets the process's options from the driver's properties before
// any other thread runs.
struct TextOptions {
  bool numericLeadingZero = false;       // "0.5" instead of ".5"
  bool numericOmitScaleZeros = true;     // "0" instead of ".00" for a zero with a scale of 2
  bool timestampFractionAlways = false;  // a fraction of zeros is written
  bool timeFractionAlways = false;
  bool padLeadingIntervalField = false;  // with zeros, up to its precision
  bool recodeTextAsBinary =
      false;  // text read as bytes has the encoding of the driver's SQL text, not its own
};

inline TextOptions g_textOptions;

}  // namespace Kovra::Support
