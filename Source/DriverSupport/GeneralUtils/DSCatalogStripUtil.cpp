#include "DriverSupport/GeneralUtils/DSCatalogStripUtil.h"

#include <map>

#include "Sql/Scanner.h"

namespace Kovra::DriverSupport::DSCatalogStripUtil {
namespace {

using Tokens = std::vector<Sql::Token<char16_t>>;

bool IsAt(const Tokens& tokens, std::size_t i, char symbol) {
  return i < tokens.size() && tokens[i].Is(symbol);
}

// Returns whether [name] starts at `i`. The catalog may be in brackets whatever the server's quote is.
// Brackets that directly follow a name, "]" or ")" enclose a subscript instead.
bool IsNameInBrackets(const Tokens& tokens, std::size_t i) {
  if (!IsAt(tokens, i, '[') || !IsAt(tokens, i + 2, ']')) return false;
  if (i == 0 || tokens[i - 1].text.end() != tokens[i].text.begin()) return true;
  return !tokens[i - 1].IsName() && !tokens[i - 1].Is(']') && !tokens[i - 1].Is(')');
}

// Returns whether `name` is an alias, which hides the catalog. Only an alias may occur without a dot or a
// closing bracket after it.
bool IsAlias(const Tokens& tokens, const Support::kovra_wstring& name) {
  for (std::size_t i = 0; i < tokens.size(); ++i) {
    const bool isQualifier = IsAt(tokens, i + 1, '.') || IsAt(tokens, i + 1, ']');
    if (tokens[i].IsName() && !isQualifier && name.IsEqual(tokens[i].Unquote(), false)) return true;
  }
  return false;
}

}  // namespace

Support::kovra_wstring StripCatalog(const Support::kovra_wstring& query, std::string_view identifierQuote,
                                    const IsCatalog& isCatalog) {
  const std::u16string_view sql = query.GetView();
  const Tokens tokens = Sql::Tokenize(sql, identifierQuote);
  std::map<std::u16string, bool> names;  // whether a name is a catalog in this statement
  std::u16string result;
  auto copied = sql.begin();
  for (std::size_t i = 0, end; i < tokens.size(); i = end) {
    const bool isInBrackets = IsNameInBrackets(tokens, i);
    const auto& first = tokens[i + isInBrackets];
    // A dot at `i` follows a subscript, and continues the name before it.
    const std::size_t firstDot = i + (isInBrackets ? 3 : !tokens[i].Is('.'));
    for (end = firstDot; IsAt(tokens, end, '.');) end += 2;
    // A name with a subscript is a column, such as alias.map.array[0].
    if (!first.IsName() || end - firstDot != 4 || IsAt(tokens, end, '[')) continue;
    const auto [name, isNew] = names.try_emplace(first.Unquote());
    if (isNew) name->second = isCatalog(name->first) && !IsAlias(tokens, name->first);
    if (!name->second) continue;
    result.append(copied, tokens[i].text.begin());
    copied = tokens[firstDot + 1].text.begin();
  }
  return result.append(copied, sql.end());
}

}  // namespace Kovra::DriverSupport::DSCatalogStripUtil
