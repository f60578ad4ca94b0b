#include "DriverSupport/GeneralUtils/DSSqlText.h"

namespace Kovra::DriverSupport::DSSqlText {
namespace {

using Text = std::u16string_view;

struct Enclosure {
  Text open, close;
};

std::size_t SkipEnclosed(Text sql, std::size_t begin, const Enclosure (&enclosures)[3]) {
  for (const auto& [open, close] : enclosures) {
    if (!sql.substr(begin).starts_with(open)) continue;
    const std::size_t end = sql.find(close, begin + open.size());
    return end == Text::npos ? sql.size() : end + close.size();
  }
  return begin;
}

}  // namespace

std::size_t SkipLiteralOrComment(Text sql, std::size_t begin) {
  static constexpr Enclosure kEnclosures[] = {{u"'", u"'"}, {u"--", u"\n"}, {u"/*", u"*/"}};
  return SkipEnclosed(sql, begin, kEnclosures);
}

std::size_t SkipQuotedName(Text sql, std::size_t begin) {
  static constexpr Enclosure kEnclosures[] = {{u"`", u"`"}, {u"\"", u"\""}, {u"[", u"]"}};
  return SkipEnclosed(sql, begin, kEnclosures);
}

}  // namespace Kovra::DriverSupport::DSSqlText
