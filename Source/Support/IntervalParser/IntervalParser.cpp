#include "Support/IntervalParser/IntervalParser.h"

#include <algorithm>
#include <charconv>
#include <limits>

namespace Kovra::Support {

namespace {

using enum IntervalLiteralKind;

struct FieldName {
  std::string_view name;
  IntervalLiteralKind kind;
};
constexpr FieldName kFieldNames[] = {{"YEAR", Year}, {"MONTH", Month},   {"DAY", Day},
                                     {"HOUR", Hour}, {"MINUTE", Minute}, {"SECOND", Second}};

struct FieldPair {
  IntervalLiteralKind first, last, kind;
};
constexpr FieldPair kFieldPairs[] = {
    {Year, Month, YearToMonth},       {Day, Hour, DayToHour},       {Day, Minute, DayToMinute},
    {Day, Second, DayToSecond},       {Hour, Minute, HourToMinute}, {Hour, Second, HourToSecond},
    {Minute, Second, MinuteToSecond},
};

// Takes words, numbers and marks off the front of a text, with the blanks before them. What isn't there is
// left alone.
class Scanner {
 public:
  explicit Scanner(std::string_view text) : m_rest(text) {}

  bool Take(std::string_view word) {
    SkipBlanks();
    const auto isSame = [](char upper, char c) {
      return upper == (c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c);
    };
    if (m_rest.size() < word.size() || !std::equal(word.begin(), word.end(), m_rest.begin(), isSame)) {
      return false;
    }
    m_rest.remove_prefix(word.size());
    return true;
  }

  IntervalLiteralKind TakeField() {
    for (const FieldName& field : kFieldNames) {
      if (Take(field.name)) return field.kind;
    }
    return Invalid;
  }

  // Text in single quotes. A pair of them stands for one inside, and is left as it is.
  bool TakeQuoted(std::string_view& value) {
    if (!Take("'")) return false;
    std::size_t end = m_rest.find('\'');
    while (end != m_rest.npos && m_rest.substr(end + 1).starts_with('\'')) end = m_rest.find('\'', end + 2);
    if (end == m_rest.npos) return false;
    value = m_rest.substr(0, end);
    m_rest.remove_prefix(end + 1);
    return true;
  }

  // A number that is too large gives the largest one.
  template <class T>
  bool TakeNumber(T& value) {
    SkipBlanks();
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(m_rest.data(), m_rest.data() + m_rest.size(), number);
    if (error == std::errc::result_out_of_range) number = std::numeric_limits<std::uint32_t>::max();
    value = static_cast<T>(std::min<std::uint32_t>(number, std::numeric_limits<T>::max()));
    m_rest.remove_prefix(end - m_rest.data());
    return error != std::errc::invalid_argument;
  }

 private:
  void SkipBlanks() { m_rest.remove_prefix(std::min(m_rest.find_first_not_of(" \t"), m_rest.size())); }

  std::string_view m_rest;
};

bool ParseQualifier(Scanner& scanner, IntervalParseResult& result) {
  const IntervalLiteralKind first = scanner.TakeField();
  if (first == Invalid) return false;
  const auto takeFraction = [&] {
    return result.isFractionalPrecisionGiven = scanner.TakeNumber(result.fractionalPrecision);
  };

  result.kind = first;
  if (first == Second) result.fractionalPrecision = 6;
  if (scanner.Take("(")) {
    result.isLeadingPrecisionGiven = scanner.TakeNumber(result.leadingPrecision);
    if (!result.isLeadingPrecisionGiven) return false;
    if (first == Second && scanner.Take(",") && !takeFraction()) return false;
    if (!scanner.Take(")")) return false;
  }
  if (first == Second || !scanner.Take("TO")) return true;

  const IntervalLiteralKind last = scanner.TakeField();
  if (last == Invalid) return false;
  const auto pair = std::ranges::find_if(
      kFieldPairs, [&](const FieldPair& fields) { return fields.first == first && fields.last == last; });
  result.kind = pair == std::end(kFieldPairs) ? Invalid : pair->kind;
  if (last != Second) return true;
  result.fractionalPrecision = 6;
  return !scanner.Take("(") || (takeFraction() && scanner.Take(")"));
}

bool ParseLiteral(Scanner scanner, IntervalParseResult& result) {
  const bool hasBraces = scanner.Take("{");
  if (!scanner.Take("INTERVAL")) return false;
  result.isNegative = scanner.Take("-");
  if (!result.isNegative) scanner.Take("+");
  return scanner.TakeQuoted(result.value) && ParseQualifier(scanner, result) &&
         (!hasBraces || scanner.Take("}"));
}

}  // namespace

bool IntervalParser::Parse(std::string_view text, IntervalParseResult& result) {
  result = {};
  const bool isLiteral = ParseLiteral(Scanner(text), result);
  if (!isLiteral) result = {};
  return isLiteral;
}

}  // namespace Kovra::Support
