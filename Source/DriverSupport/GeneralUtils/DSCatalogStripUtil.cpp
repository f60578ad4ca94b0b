#include "DriverSupport/GeneralUtils/DSCatalogStripUtil.h"

#include <algorithm>

namespace Kovra::DriverSupport::DSCatalogStripUtil {
namespace {

using Text = std::u16string_view;

bool IsDelimiter(char16_t c) { return Text(u"\t\n\v\f\r (,<=>").find(c) != Text::npos; }
bool IsQuote(char16_t c) { return c == u'`' || c == u'"' || c == u'['; }

// Where the text ends that `open` begins and `close` ends: behind `close`, or at the end of everything.
std::size_t SkipEnclosed(Text sql, std::size_t begin, Text open, Text close) {
  const std::size_t end = sql.find(close, begin + open.size());
  return end == Text::npos ? sql.size() : end + close.size();
}

std::size_t SkipQuoted(Text sql, std::size_t begin) {
  const char16_t close = sql[begin] == u'[' ? u']' : sql[begin];
  return SkipEnclosed(sql, begin, sql.substr(begin, 1), {&close, 1});
}

// Behind the literal or comment that begins there, or that same place if none does.
std::size_t SkipLiteralOrComment(Text sql, std::size_t begin) {
  static constexpr Text kEnclosures[][2] = {{u"'", u"'"}, {u"--", u"\n"}, {u"/*", u"*/"}};
  for (const auto& [open, close] : kEnclosures) {
    if (sql.substr(begin).starts_with(open)) return SkipEnclosed(sql, begin, open, close);
  }
  return begin;
}

// Names with dots between them. Dots inside quotes don't count.
struct CompoundName {
  std::size_t end, dotCount = 0, firstDot = 0;

  CompoundName(Text sql, std::size_t begin) : end(begin) {
    while (end < sql.size() && !IsDelimiter(sql[end]) && SkipLiteralOrComment(sql, end) == end) {
      if (sql[end] == u'.' && ++dotCount == 1) firstDot = end;
      end = IsQuote(sql[end]) ? SkipQuoted(sql, end) : end + 1;
    }
  }
};

Text Unquote(Text name) {
  const bool isQuoted = name.size() > 2 && IsQuote(name[0]) && SkipQuoted(name, 0) == name.size();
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
