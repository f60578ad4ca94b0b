/*
 * Sorts SQL statements into kinds, trims final semicolons and quotes identifiers. Classification
 * compares the start of the text with a table of keyword prefixes, while trimming goes through the
 * whole text token by token; both step over white space and comments with SkipBlanks. The text
 * that RemoveFinalSemicolon returns is a view into its argument, so the caller must keep that text
 * alive.
 */
#include "Halvo/DataEngine/SqlText.h"

#include <algorithm>

#include "Sql/Scanner.h"
#include "Support/StringUtils.h"

namespace Kovra::Halvo {
namespace {

using Support::StringUtils::EqualsIgnoringCase;
using Text = std::u16string_view;

// The first one or two keywords of a kind of statement.
struct Prefix {
  // An empty `second` matches whatever follows `first`, even nothing.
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

// Returns whether `sql` starts with `word`, ignoring case.
bool StartsWith(Text sql, Text word) { return EqualsIgnoringCase(sql.substr(0, word.size()), word); }

}  // namespace

std::size_t SkipBlanks(Text sql, std::size_t at) {
  while (at < sql.size()) {
    const auto token = Sql::ReadToken(sql.substr(at), {});
    if (!token.IsBlank()) break;
    at += token.text.size();
  }
  return at;
}

StatementKind ClassifyStatement(Text sql) {
  sql.remove_prefix(SkipBlanks(sql, 0));
  // The order of rows matters: DESCRIBE comes before DESC, which is a prefix of it, and the SHOW
  // rows with a second keyword come before the bare SHOW. "SHOW FILES" fails on the second keyword
  // of the TABLES row and goes on to its own.
  for (const Prefix& prefix : kPrefixes) {
    if (!StartsWith(sql, prefix.first)) continue;
    const Text rest = sql.substr(SkipBlanks(sql, prefix.first.size()));
    if (StartsWith(rest, prefix.second)) return prefix.kind;
  }
  return StatementKind::Other;
}

Text RemoveFinalSemicolon(Text sql, std::string_view identifierQuote) {
  std::size_t end = sql.size();
  for (std::size_t at = SkipBlanks(sql, 0); at < sql.size(); at = SkipBlanks(sql, at)) {
    const auto token = Sql::ReadToken(sql.substr(at), identifierQuote);
    // A semicolon counts as final only until another token follows. "SELECT 1; ;" is cut at 8, the
    // first of its two semicolons, but in "SELECT 1; SELECT 2" the second SELECT resets `end` to
    // the full length.
    end = token.Is(';') ? std::min(end, at) : sql.size();
    at += token.text.size();
  }
  return sql.substr(0, end);
}

Support::kovra_wstring QuoteIdentifier(Support::kovra_wstring name, std::string_view quote) {
  // Only the closing quote is doubled within the name, so with "[" the name a]b becomes [a]]b].
  const Support::kovra_wstring closing = Support::Utf8ToWString(quote == "[" ? "]" : quote);
  return Support::Utf8ToWString(quote) + name.Replace(closing, closing + closing) + closing;
}

}  // namespace Kovra::Halvo
