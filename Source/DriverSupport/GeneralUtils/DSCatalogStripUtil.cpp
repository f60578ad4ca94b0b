#include "DriverSupport/GeneralUtils/DSCatalogStripUtil.h"

#include "Sql/Scanner.h"

namespace Kovra::DriverSupport::DSCatalogStripUtil {
namespace {

using Text = std::u16string_view;

// Scans the qualified name, such as a.b.c, that starts at `begin`. If there is none, `end` equals `begin`.
struct CompoundName {
  std::size_t end, dotCount = 0, firstDot = 0;

  CompoundName(Text sql, std::size_t begin, std::string_view identifierQuote) : end(begin) {
    while (end < sql.size()) {
      const auto token = Sql::ReadToken(sql.substr(end), identifierQuote);
      if (!token.IsName() && !token.Is('.')) break;
      if (token.Is('.') && ++dotCount == 1) firstDot = end;
      end += token.text.size();
    }
  }
};

}  // namespace

Support::kovra_wstring StripCatalog(const Support::kovra_wstring& query, std::string_view identifierQuote,
                                    const IsCatalog& isCatalog) {
  const Text sql = query.GetView();
  std::u16string result;
  result.reserve(sql.size());
  for (std::size_t begin = 0, end; begin < sql.size(); begin = end) {
    const auto first = Sql::ReadToken(sql.substr(begin), identifierQuote);
    const CompoundName name(sql, begin, identifierQuote);
    end = std::max(name.end, begin + first.text.size());
    // A name with a subscript is a column, such as alias.map.array[0].
    if (name.dotCount == 2 && !sql.substr(end).starts_with(u'[') && isCatalog(first.Unquote()))
      begin = name.firstDot + 1;
    result.append(sql, begin, end - begin);
  }
  return result;
}

}  // namespace Kovra::DriverSupport::DSCatalogStripUtil
