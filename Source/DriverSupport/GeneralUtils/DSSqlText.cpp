#include "DriverSupport/GeneralUtils/DSSqlText.h"

#include <span>

namespace Kovra::DriverSupport::DSSqlText {
namespace {

using Text = std::u16string_view;

struct Enclosure {
  Text open, close;
};

std::size_t SkipEnclosed(Text sql, std::size_t begin, std::span<const Enclosure> enclosures) {
  for (const auto& [open, close] : enclosures) {
    if (!sql.substr(begin).starts_with(open)) continue;
    const std::size_t end = sql.find(close, begin + open.size());
    return end == Text::npos ? sql.size() : end + close.size();
  }
  return begin;
}

}  // namespace

std::size_t SkipLiteralOrComment(Text sql, std::size_t begin) {
  static constexpr Enclosure kEnclosures[] = {{u"'", u"'"}, {u"/*", u"*/"}};
  const Text rest = sql.substr(begin);
  if (!rest.starts_with(u"--") && !rest.starts_with(u"//")) return SkipEnclosed(sql, begin, kEnclosures);
  const std::size_t end = sql.find_first_of(u"\r\n", begin);
  return end == Text::npos ? sql.size() : end + (sql.substr(end).starts_with(u"\r\n") ? 2 : 1);
}

std::size_t SkipQuotedName(Text sql, std::size_t begin) {
  static constexpr Enclosure kEnclosures[] = {{u"`", u"`"}, {u"\"", u"\""}, {u"[", u"]"}};
  return SkipEnclosed(sql, begin, kEnclosures);
}

}  // namespace Kovra::DriverSupport::DSSqlText
