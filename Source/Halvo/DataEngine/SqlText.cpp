#include "Halvo/DataEngine/SqlText.h"

#include <algorithm>

#include "DriverSupport/GeneralUtils/DSSqlText.h"
#include "Support/StringUtils.h"

namespace Kovra::Halvo {
namespace {

using DriverSupport::DSSqlText::SkipLiteralOrComment;
using DriverSupport::DSSqlText::SkipQuotedName;
using Text = std::u16string_view;

// The first one or two keywords of a kind of statement.
struct Prefix {
  Text first, second;
  StatementKind kind;
};

// The first matching row is used.
constexpr Prefix kPrefixes[] = {
    {u"SELECT", u"", StatementKind::Query},
    {u"VALUES", u"", StatementKind::Query},
    {u"WITH", u"", StatementKind::Query},
    {u"TABLE", u"", StatementKind::Query},
    {u"(", u"", StatementKind::Query},
    {u"CREATE", u"", StatementKind::Action},
    {u"DROP", u"", StatementKind::Action},
    {u"DESCRIBE", u"", StatementKind::Describe},
    {u"SHOW", u"TABLES", StatementKind::ShowTables},
    {u"SHOW", u"DATABASES", StatementKind::ShowSchemas},
    {u"SHOW", u"FILES", StatementKind::ShowFiles},
    {u"SHOW", u"SCHEMAS", StatementKind::ShowSchemas},
    {u"REFRESH", u"", StatementKind::Action},
    {u"USE", u"", StatementKind::Action},
    {u"SET", u"", StatementKind::Action},
    {u"RESET", u"", StatementKind::Action},
    {u"ANALYZE", u"TABLE", StatementKind::Action},
    {u"ALTER", u"SYSTEM", StatementKind::Action},
    {u"EXPLAIN", u"", StatementKind::Report},
    {u"SHOW", u"", StatementKind::Report},
    {u"DESC", u"", StatementKind::Report},
};

constexpr bool IsWhiteSpace(char16_t c) { return c == u' ' || (c >= u'\t' && c <= u'\r'); }

// Returns whether `sql` starts with `word`, ignoring case.
bool StartsWith(Text sql, Text word) {
  return Support::StringUtils::EqualsIgnoringCase(sql.substr(0, word.size()), word);
}

// Returns the position after the literal, quoted name or other character at `at`.
std::size_t SkipToken(Text sql, std::size_t at) {
  return std::max({SkipLiteralOrComment(sql, at), SkipQuotedName(sql, at), at + 1});
}

// Removes the semicolons at the end of a statement, and any comments after them.
Text TrimEnd(Text sql) {
  std::size_t end = sql.size();
  for (std::size_t at = SkipBlanks(sql, 0); at < sql.size(); at = SkipBlanks(sql, at)) {
    end = sql[at] == u';' ? std::min(end, at) : sql.size();
    at = SkipToken(sql, at);
  }
  return sql.substr(0, end);
}

}  // namespace

std::size_t SkipBlanks(Text sql, std::size_t at) {
  while (at < sql.size() && sql[at] != u'\'') {
    const std::size_t next = IsWhiteSpace(sql[at]) ? at + 1 : SkipLiteralOrComment(sql, at);
    if (next == at) break;
    at = next;
  }
  return at;
}

StatementKind ClassifyStatement(Text sql) {
  sql.remove_prefix(SkipBlanks(sql, 0));
  for (const Prefix& prefix : kPrefixes) {
    if (!StartsWith(sql, prefix.first)) continue;
    const Text rest = sql.substr(SkipBlanks(sql, prefix.first.size()));
    if (StartsWith(rest, prefix.second)) return prefix.kind;
  }
  return StatementKind::Other;
}

bool HasWildcard(Text query) {
  constexpr Text kFrom = u"FROM";
  query.remove_prefix(SkipBlanks(query, 0));
  for (std::size_t at = 0; at < query.size();) {
    const bool isAsterisk = query[at] == u'*';
    at = SkipBlanks(query, SkipToken(query, at));
    if (!isAsterisk) continue;
    // Unlike a multiplication or COUNT(*), a wildcard ends an item of the select list.
    const Text rest = query.substr(at);
    if (rest.starts_with(u',')) return true;
    if (!StartsWith(rest, kFrom) || rest.size() == kFrom.size()) continue;
    const char16_t next = rest[kFrom.size()];
    if (!Support::StringUtils::IsLetter(next) && next != u'_') return true;
  }
  return StartsWith(query, u"TABLE");
}

Support::kovra_wstring SelectFrom(const Support::kovra_wstring& columns,
                                  const Support::kovra_wstring& query) {
  // The newline keeps a trailing line comment from hiding the closing parenthesis.
  return u"SELECT " + columns + u" FROM (" + TrimEnd(query.GetView()) + u"\n) T";
}

Support::kovra_wstring QuoteIdentifier(Support::kovra_wstring name, std::string_view quote) {
  const Support::kovra_wstring closing = Support::Utf8ToWString(quote == "[" ? "]" : quote);
  return Support::Utf8ToWString(quote) + name.Replace(closing, closing + closing) + closing;
}

}  // namespace Kovra::Halvo
