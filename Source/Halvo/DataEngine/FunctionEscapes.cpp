#include "Halvo/DataEngine/FunctionEscapes.h"

#include <algorithm>
#include <array>
#include <vector>

#include "DriverSupport/GeneralUtils/DSSqlText.h"

namespace Kovra::Halvo {
namespace {

using Text = std::u16string_view;

constexpr struct {
  Text odbc, drill;
} kTypeNames[] = {
    {u"SQL_BIT", u"boolean"},
    {u"SQL_BIGINT", u"bigint"},
    {u"SQL_INTEGER", u"integer"},
    {u"SQL_SMALLINT", u"smallint"},
    {u"SQL_TINYINT", u"tinyint"},
    {u"SQL_DECIMAL", u"decimal"},
    {u"SQL_DOUBLE", u"double"},
    {u"SQL_FLOAT", u"float"},
    {u"SQL_DATE", u"date"},
    {u"SQL_TIME", u"time"},
    {u"SQL_TIMESTAMP", u"timestamp"},
    {u"SQL_INTERVAL_YEAR_TO_MONTH", u"\"interval year to month\""},
    {u"SQL_INTERVAL_DAY_TO_SECOND", u"\"interval day to second\""},
    {u"SQL_VARBINARY", u"varbinary"},
    {u"SQL_BINARY", u"varbinary"},
    {u"SQL_VARCHAR", u"varchar"},
    {u"SQL_WVARCHAR", u"varchar"},
    {u"SQL_LONGVARCHAR", u"varchar"},
    {u"SQL_WLONGVARCHAR", u"varchar"},
    {u"SQL_CHAR", u"char"},
    {u"SQL_WCHAR", u"char"},
};

constexpr Text kBlanks = u" \v\n\t\r\f";

constexpr char16_t ToUpper(char16_t c) { return c >= u'a' && c <= u'z' ? c - u'a' + u'A' : c; }
bool EqualsIgnoringCase(Text text, Text capitals) { return std::ranges::equal(text, capitals, {}, ToUpper); }

Text GetDrillTypeName(Text name) {
  const auto* row =
      std::ranges::find_if(kTypeNames, [&](const auto& type) { return EqualsIgnoringCase(name, type.odbc); });
  return row == std::end(kTypeNames) ? name : row->drill;
}

// Where the text goes on behind the blanks there.
std::size_t SkipBlanks(Text sql, std::size_t at) {
  return std::min(sql.find_first_not_of(kBlanks, at), sql.size());
}

// What can begin or end something; all else is copied in one go.
constexpr auto kIsSpecial = [] {
  std::array<bool, 128> isSpecial{};
  for (const char c : {'{', '}', ',', '\'', '"', '`', '[', '-', '/'}) isSpecial[c] = true;
  return isSpecial;
}();
constexpr bool IsSpecial(char16_t c) { return c < kIsSpecial.size() && kIsSpecial[c]; }

// Goes through the text once. What stands inside of escapes is written where it stays, so that nesting costs
// nothing.
class Rewriter {
 public:
  explicit Rewriter(Text sql) : m_sql(sql) { m_result.reserve(sql.size() + sql.size() / 16); }

  // False if the text must stay as it is.
  bool Run() {
    while (m_at < m_sql.size()) {
      const char16_t* const begin = m_sql.data() + m_at;
      Copy(std::find_if(begin, m_sql.data() + m_sql.size(), IsSpecial) - begin);
      if (m_at < m_sql.size() && !Step()) return false;
    }
    return std::ranges::none_of(m_braces, &Brace::isFunction);
  }

  std::u16string TakeResult() { return std::move(m_result); }

 private:
  struct Brace {
    bool isFunction = false;
    bool isConvert = false;
    std::size_t lastComma = Text::npos;  // in the result
  };

  void Copy(std::size_t length) {
    m_result.append(m_sql, m_at, length);
    m_at += length;
  }

  bool Step() {
    using namespace DriverSupport::DSSqlText;
    const std::size_t end = std::max(SkipLiteralOrComment(m_sql, m_at), SkipQuotedName(m_sql, m_at));
    if (end > m_at) {
      Copy(end - m_at);
      m_endOfQuoted = m_result.size();
      return true;
    }
    switch (m_sql[m_at]) {
      case u'{':
        Open();
        return true;
      case u'}':
        if (!m_braces.empty()) return Close();
        break;
      case u',':
        if (!m_braces.empty()) m_braces.back().lastComma = m_result.size();
    }
    Copy(1);
    return true;
  }

  void Open() {
    Brace brace;
    const std::size_t word = SkipBlanks(m_sql, m_at + 1);
    brace.isFunction = m_sql.substr(word).starts_with(u"fn");
    if (brace.isFunction) {
      if (m_result.ends_with(u',')) m_result += u' ';
      m_at = SkipBlanks(m_sql, word + 2);
      constexpr Text kConvert = u"CONVERT";
      const std::size_t arguments = SkipBlanks(m_sql, m_at + kConvert.size());
      brace.isConvert = EqualsIgnoringCase(m_sql.substr(m_at, kConvert.size()), kConvert) &&
                        m_sql.substr(arguments).starts_with(u'(');
      if (brace.isConvert) m_at += kConvert.size();
      m_result += brace.isConvert ? u"CAST" : u" ";
    } else {
      Copy(1);
    }
    m_braces.push_back(brace);
  }

  bool Close() {
    const Brace brace = m_braces.back();
    m_braces.pop_back();
    if (!brace.isFunction) {
      Copy(1);
      return true;
    }
    ++m_at;
    TrimResult();
    if (brace.isConvert && !EndCast(brace.lastComma)) return false;
    if (!brace.isConvert) m_result += u' ';
    return true;
  }

  // Makes " AS double )" of ", SQL_DOUBLE)".
  bool EndCast(std::size_t comma) {
    if (comma == Text::npos || !m_result.ends_with(u')')) return false;
    m_result.pop_back();
    TrimResult();
    const std::u16string type = m_result.substr(SkipBlanks(m_result, comma + 1));
    if (type.find(u')') != type.npos) return false;  // the comma was an inner function's
    m_result.resize(comma);
    m_endOfQuoted = 0;
    m_result.append(u" AS ").append(GetDrillTypeName(type)).append(u" )");
    return true;
  }

  // But for the end of a comment's line.
  void TrimResult() { m_result.resize(std::max(m_result.find_last_not_of(kBlanks) + 1, m_endOfQuoted)); }

  const Text m_sql;
  std::size_t m_at = 0;
  std::u16string m_result;
  std::size_t m_endOfQuoted = 0;  // in the result
  std::vector<Brace> m_braces;
};

}  // namespace

Support::kovra_wstring RewriteFunctionEscapes(const Support::kovra_wstring& sql) {
  if (std::ranges::search(sql.GetView(), Text(u"SELECT"), {}, ToUpper).empty()) return sql;
  Rewriter rewriter(sql.GetView());
  return rewriter.Run() ? Support::kovra_wstring(rewriter.TakeResult()) : sql;
}

}  // namespace Kovra::Halvo
