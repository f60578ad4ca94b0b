#include "DriverSupport/GeneralUtils/DSCatalogStripUtil.h"

#include <algorithm>

#include "DriverSupport/GeneralUtils/DSSqlText.h"

namespace Kovra::DriverSupport::DSCatalogStripUtil {
namespace {

using DSSqlText::SkipLiteralOrComment;
using DSSqlText::SkipQuotedName;
using Text = std::u16string_view;

bool IsDelimiter(char16_t c) { return Text(u"\t\n\v\f\r (,<=>").find(c) != Text::npos; }

// Scans a qualified name such as a.b.c, which starts at `begin`. Dots inside quoted identifiers don't count.
struct CompoundName {
  std::size_t end, dotCount = 0, firstDot = 0;

  CompoundName(Text sql, std::size_t begin) : end(begin) {
    while (end < sql.size() && !IsDelimiter(sql[end]) && SkipLiteralOrComment(sql, end) == end) {
      if (sql[end] == u'.' && ++dotCount == 1) firstDot = end;
      end = std::max(SkipQuotedName(sql, end), end + 1);
    }
  }
};

Text Unquote(Text name) {
  const bool isQuoted = name.size() > 2 && SkipQuotedName(name, 0) == name.size();
  return isQuoted ? name.substr(1, name.size() - 2) : name;
}

}  // namespace

Support::kovra_wstring StripCatalog(const Support::kovra_wstring& query, const IsCatalog& isCatalog) {
  const Text sql = query.GetView();
  std::u16string result;
  result.reserve(sql.size());
  for (std::size_t begin = 0, end; begin < sql.size(); begin = end) {
    end = SkipLiteralOrComment(sql, begin);
    if (end == begin && IsDelimiter(sql[begin])) ++end;
    if (end == begin) {
      const CompoundName name(sql, begin);
      end = name.end;
      if (name.dotCount == 2 && isCatalog(Unquote(sql.substr(begin, name.firstDot - begin))))
        begin = name.firstDot + 1;
    }
    result.append(sql, begin, end - begin);
  }
  return result;
}

}  // namespace Kovra::DriverSupport::DSCatalogStripUtil
