#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "Support/EncodingType.h"
#include "Support/TypedDataWrapper/Conversion/Rules/CharacterRules.h"
#include "Support/TypedDataWrapper/Conversion/Rules/IntervalRules.h"
#include "Support/TypedDataWrapper/Conversion/Rules/NumberRules.h"
#include "Support/TypedDataWrapper/Conversion/Rules/Report.h"
#include "Support/TypedDataWrapper/TextOptions.h"

namespace Kovra::Support {

class TypeMetadata;

// The direction of a conversion. All directions share the same rules. Format holds the differences, such as
// how lost digits are reported and whether the source is validated.
enum class Direction : std::uint8_t {
  SqlToC,    // fetching a column
  CToSql,    // binding a parameter
  SqlToSql,  // converting inside the data source
};

// Everything that the conversion rules need to know about a source and a target type. A converter computes it
// once, in its constructor.
struct Format {
  // Throws HY104 if a SQL_C_NUMERIC parameter has a scale that its structure can't hold.
  Format(const TypeMetadata& source, const TypeMetadata& target, Direction direction);

  // Maps a rule's report to the condition that ODBC requires for this conversion. The rules report all lost
  // digits and fields as CONV_FRACTIONAL_TRUNCATION, which this function replaces with `lossKind`.
  Report Classify(Report report) const {
    const bool isLoss = report.kind == CONV_FRACTIONAL_TRUNCATION;
    return isLoss && lossKind != CONV_FRACTIONAL_TRUNCATION ? ClassifyLoss(report) : report;
  }

  Direction direction;
  EncodingType sourceEncoding;
  EncodingType targetEncoding;
  std::int16_t sourcePrecision;  // fractional digits of a time or timestamp
  std::int16_t targetPrecision;
  IntervalFormat sourceInterval;
  IntervalFormat targetInterval;
  NumericFormat targetNumeric;
  TextOptions text = g_textOptions;
  std::size_t maxLength = 0;  // a parameter's declared length in characters or bytes; 0 means unlimited

  ResultKind lossKind;     // how lost digits are reported; CONV_NONE ignores them
  Report noDateTimeError;  // the error for an empty date string or a malformed escape
  IntervalText intervalText = IntervalText::AlsoLiteral;
  bool isSourceChecked;  // whether invalid dates, times and intervals are rejected
  // If set, the scale from the APD, which overrides the scale field of a SQL_NUMERIC_STRUCT.
  std::optional<std::int8_t> sourceScale;

 private:
  void InitSqlToC(const TypeMetadata& source, const TypeMetadata& target);
  void InitCToSql(const TypeMetadata& source, const TypeMetadata& target);
  void InitSqlToSql(const TypeMetadata& source, const TypeMetadata& target);
  Report ClassifyLoss(Report report) const;
};

}  // namespace Kovra::Support
