#include "Support/IntervalParser/IntervalParser.h"

#include <charconv>
#include <limits>

#include "Support/StringUtils.h"

namespace Kovra::Support {

namespace {

using enum IntervalField;

// Consumes tokens from the start of a string, skipping the spaces and tabs before them. Each Take function
// returns false if its token doesn't come next. Keywords are case-insensitive.
class Scanner {
 public:
  explicit Scanner(std::string_view text) : m_rest(text) {}

  bool Take(std::string_view word) {
    SkipWhitespace();
    if (!StringUtils::EqualsIgnoringCase(m_rest.substr(0, word.size()), word)) return false;
    m_rest.remove_prefix(word.size());
    return true;
  }

  bool TakeField(IntervalField& field) {
    constexpr struct {
      std::string_view name;
      IntervalField field;
    } kNames[] = {{"YEAR", Year}, {"MONTH", Month},   {"DAY", Day},
                  {"HOUR", Hour}, {"MINUTE", Minute}, {"SECOND", Second}};
    for (const auto& row : kNames) {
      field = row.field;
      if (Take(row.name)) return true;
    }
    return false;
  }

  // Consumes a string in single quotes. Doubled quotes inside it are not unescaped.
  bool TakeQuoted(std::string_view& value) {
    if (!Take("'")) return false;
    std::size_t end = m_rest.find('\'');
    while (end != m_rest.npos && m_rest.substr(end + 1).starts_with('\'')) end = m_rest.find('\'', end + 2);
    if (end == m_rest.npos) return false;
    value = m_rest.substr(0, end);
    m_rest.remove_prefix(end + 1);
    return true;
  }

  // Consumes an unsigned number. A number that doesn't fit in 32 bits gives the maximum value.
  bool TakeNumber(std::optional<std::uint32_t>& value) {
    SkipWhitespace();
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(m_rest.data(), m_rest.data() + m_rest.size(), number);
    if (error == std::errc::invalid_argument) return false;
    value = error == std::errc() ? number : std::numeric_limits<std::uint32_t>::max();
    m_rest.remove_prefix(end - m_rest.data());
    return true;
  }

 private:
  void SkipWhitespace() { m_rest = StringUtils::TrimLeft(m_rest, " \t"); }

  std::string_view m_rest;
};

bool ParseQualifier(Scanner& scanner, IntervalLiteral& literal) {
  if (!scanner.TakeField(literal.first)) return false;
  literal.last = literal.first;
  if (scanner.Take("(")) {
    if (!scanner.TakeNumber(literal.leadingPrecision)) return false;
    if (literal.first == Second && scanner.Take(",") && !scanner.TakeNumber(literal.fractionalPrecision))
      return false;
    if (!scanner.Take(")")) return false;
  }
  if (literal.first == Second || !scanner.Take("TO")) return true;

  if (!scanner.TakeField(literal.last) || literal.last <= literal.first) return false;
  // Year-month fields and day-time fields cannot be mixed.
  if ((literal.first <= Month) != (literal.last <= Month)) return false;
  return literal.last != Second || !scanner.Take("(") ||
         (scanner.TakeNumber(literal.fractionalPrecision) && scanner.Take(")"));
}

}  // namespace

std::optional<IntervalLiteral> ParseIntervalLiteral(std::string_view text) {
  Scanner scanner(text);
  IntervalLiteral literal;
  const bool hasBraces = scanner.Take("{");
  if (!scanner.Take("INTERVAL")) return {};
  literal.isNegative = scanner.Take("-");
  if (!literal.isNegative) scanner.Take("+");
  const bool isLiteral = scanner.TakeQuoted(literal.value) && ParseQualifier(scanner, literal) &&
                         (!hasBraces || scanner.Take("}"));
  return isLiteral ? std::optional(literal) : std::nullopt;
}

}  // namespace Kovra::Support
