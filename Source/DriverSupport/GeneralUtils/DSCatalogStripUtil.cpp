#include "DriverSupport/GeneralUtils/DSCatalogStripUtil.h"

#include <algorithm>
#include <map>

#include "Sql/Scanner.h"

namespace Kovra::DriverSupport::DSCatalogStripUtil {
namespace {

using Support::kovra_wstring;
using Token = Sql::Token<char16_t>;
using Tokens = std::vector<Token>;

bool IsAt(const Tokens& tokens, std::size_t i, char symbol) {
  return i < tokens.size() && tokens[i].Is(symbol);
}

bool IsKeyword(const Token& token, std::initializer_list<std::u16string_view> keywords) {
  return token.kind == Sql::TokenKind::Word &&
         std::ranges::any_of(keywords, [&](std::u16string_view keyword) {
           return keyword.size() == token.text.size() && kovra_wstring(token.text).IsEqual(keyword, false);
         });
}

// Returns whether [name] starts at `i`. The catalog may be in brackets whatever the server's quote is.
// Brackets that directly follow a name, "]" or ")" enclose a subscript instead.
bool IsNameInBrackets(const Tokens& tokens, std::size_t i) {
  if (!IsAt(tokens, i, '[') || !IsAt(tokens, i + 2, ']')) return false;
  if (i == 0 || tokens[i - 1].text.end() != tokens[i].text.begin()) return true;
  return !tokens[i - 1].IsName() && !tokens[i - 1].Is(']') && !tokens[i - 1].Is(')');
}

// Finds the places in a statement where only a table can follow. It must read all tokens in their order,
// except those of qualified names.
class TableFinder {
 public:
  // Reads token `i`. Returns whether the next token starts the name of a table.
  bool Read(const Tokens& tokens, std::size_t i) {
    const Token& token = tokens[i];
    if (token.Is('(') || (token.Is('[') && !IsNameInBrackets(tokens, i))) m_clauses.push_back(Clause::None);
    if ((token.Is(')') || token.Is(']')) && m_clauses.size() > 1) m_clauses.pop_back();
    Clause& clause = m_clauses.back();
    if (token.Is(',')) return clause == Clause::From;
    if (IsKeyword(token, {u"JOIN", u"TABLE"})) return true;
    if (IsKeyword(token, {u"SELECT", u"BY"})) clause = Clause::Other;
    // Without a SELECT in the same parentheses, FROM belongs to a function such as EXTRACT(YEAR FROM column).
    // IS DISTINCT FROM compares two values.
    const bool isFrom = clause != Clause::None && IsKeyword(token, {u"FROM"}) &&
                        (i == 0 || !IsKeyword(tokens[i - 1], {u"DISTINCT"}));
    if (isFrom) clause = Clause::From;
    return isFrom || clause == Clause::Command;
  }

 private:
  // Command is the start of a statement such as DESCRIBE or CREATE VIEW, up to its first SELECT.
  enum class Clause { None, Command, From, Other };
  // For the statement itself, and each open parenthesis or bracket.
  std::vector<Clause> m_clauses = {Clause::Command};
};

// A sequence of tokens such as catalog.schema.table. Any other token counts as a name with one part.
struct QualifiedName {
  const Token& firstPart;
  std::size_t partCount, secondPart, end;  // the last two are the indexes of tokens
};

QualifiedName ReadName(const Tokens& tokens, std::size_t i) {
  const bool isInBrackets = IsNameInBrackets(tokens, i);
  const std::size_t firstEnd = i + (isInBrackets ? 3 : 1);
  QualifiedName name{tokens[i + isInBrackets], 1, firstEnd + 1, firstEnd};
  // In "].field" and ").field", the first token isn't a name.
  for (; IsAt(tokens, name.end, '.'); name.end += 2) name.partCount += name.firstPart.IsName();
  return name;
}

// Returns whether `name` may be the alias of a table, which hides the catalog. A table without an alias has
// the last part of its own name as its alias.
bool IsAlias(const Tokens& tokens, const kovra_wstring& name) {
  for (std::size_t i = 0; i < tokens.size(); ++i) {
    const bool isQualifier = IsAt(tokens, i + 1, '.') || IsAt(tokens, i + 1, ']');
    if (tokens[i].IsName() && !isQualifier && name.IsEqual(tokens[i].Unquote(), false)) return true;
  }
  return false;
}

}  // namespace

kovra_wstring StripCatalog(const kovra_wstring& query, std::string_view identifierQuote,
                           const IsCatalog& isCatalog) {
  enum class Meaning { Other, Catalog, HiddenCatalog };
  const std::u16string_view sql = query.GetView();
  const Tokens tokens = Sql::Tokenize(sql, identifierQuote);
  std::map<std::u16string, Meaning> meanings;  // of the names' first parts
  const auto getMeaning = [&](const Token& part) {
    const auto [found, isNew] = meanings.try_emplace(part.Unquote());
    if (isNew && isCatalog(found->first))
      found->second = IsAlias(tokens, found->first) ? Meaning::HiddenCatalog : Meaning::Catalog;
    return found->second;
  };

  std::u16string result;
  auto copied = sql.begin();
  TableFinder finder;
  bool isTable = false;
  for (std::size_t i = 0; i < tokens.size();) {
    const QualifiedName name = ReadName(tokens, i);
    // A name with a subscript is a column, such as alias.map.array[0].
    if (name.partCount == 3 && name.firstPart.IsName() && !IsAt(tokens, name.end, '[')) {
      const Meaning meaning = getMeaning(name.firstPart);
      if (meaning == Meaning::Catalog || (meaning == Meaning::HiddenCatalog && isTable)) {
        result.append(copied, tokens[i].text.begin());
        copied = tokens[name.secondPart].text.begin();
        // The catalog's quotes may have separated the name from the word before it.
        if (!result.empty() && Sql::IsWordCharacter(result.back())) result += u' ';
      }
    }
    // The name of a table may follow a parenthesis, as in FROM (catalog.schema.table JOIN ...).
    const bool isAfterParenthesis = isTable && tokens[i].Is('(');
    isTable = (name.partCount == 1 && finder.Read(tokens, i)) || isAfterParenthesis;
    i = name.end;
  }
  return result.append(copied, sql.end());
}

}  // namespace Kovra::DriverSupport::DSCatalogStripUtil
