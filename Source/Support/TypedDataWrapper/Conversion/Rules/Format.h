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

// The ways a value can go. Rules are the same for all of them. What differs is told to the rules by Format:
// what a lost part of the value is called, and which values are trusted.
enum class Direction : std::uint8_t {
  SqlToC,    // a column's value to the application
  CToSql,    // a parameter
  SqlToSql,  // between values of the data source
};

// All that conversions need to know of both types, gathered once when a converter is made.
struct Format {
  // Throws HY104 if an SQL_C_NUMERIC parameter has a scale that its structure can't hold.
  Format(const TypeMetadata& source, const TypeMetadata& target, Direction direction);

  // What a rule's report means in this direction. Rules call every lost part a fractional truncation.
  Report Judge(Report report) const {
    const bool isLoss = report.kind == CONV_FRACTIONAL_TRUNCATION;
    return isLoss && loss != CONV_FRACTIONAL_TRUNCATION ? JudgeLoss(report) : report;
  }

  Direction direction;
  EncodingType sourceEncoding;
  EncodingType targetEncoding;
  std::int16_t sourcePrecision;  // digits of the fraction of a time or a timestamp
  std::int16_t targetPrecision;
  IntervalFormat sourceInterval;
  IntervalFormat targetInterval;
  NumericFormat targetNumeric;
  TextOptions text = g_textOptions;
  std::size_t mostLength = 0;  // characters or bytes that a parameter may have; 0 for any number

  ResultKind loss;    // CONV_NONE: it isn't worth a word
  Report noDateTime;  // for text that is empty or a broken escape
  IntervalText intervalText = IntervalText::AlsoLiteral;
  bool isSourceChecked;  // whether invalid dates, times and intervals are refused
  // A SQL_NUMERIC_STRUCT's own scale doesn't count, but the one that its parameter was bound with.
  std::optional<std::int8_t> sourceScale;

 private:
  void SetFetching(const TypeMetadata& source, const TypeMetadata& target);
  void SetParameter(const TypeMetadata& source, const TypeMetadata& target);
  void SetValueToValue(const TypeMetadata& source, const TypeMetadata& target);
  Report JudgeLoss(Report report) const;
};

}  // namespace Kovra::Support
