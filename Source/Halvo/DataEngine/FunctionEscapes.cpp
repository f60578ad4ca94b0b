#include "Halvo/DataEngine/FunctionEscapes.h"

#include <algorithm>
#include <vector>

#include "Halvo/DataEngine/SqlText.h"
#include "Sql/Scanner.h"
#include "Support/StringUtils.h"

namespace Kovra::Halvo {
namespace {

using Support::StringUtils::EqualsIgnoringCase;
using Support::StringUtils::ToLower;
using Text = std::u16string_view;

constexpr struct {
  Text odbc, drill;
} kTypeNames[] = {
    {u"SQL_BIT", u"boolean"},
    {u"SQL_BOOLEAN", u"boolean"},
    {u"SQL_BIGINT", u"bigint"},
    {u"SQL_INTEGER", u"integer"},
    {u"SQL_SMALLINT", u"smallint"},
    {u"SQL_TINYINT", u"tinyint"},
    {u"SQL_DECIMAL", u"decimal"},
    {u"SQL_NUMERIC", u"decimal"},
    {u"SQL_DOUBLE", u"double"},
    {u"SQL_FLOAT", u"float"},
    {u"SQL_REAL", u"float"},
    {u"SQL_DATE", u"date"},
    {u"SQL_TIME", u"time"},
    {u"SQL_TIMESTAMP", u"timestamp"},
    {u"SQL_TYPE_DATE", u"date"},
    {u"SQL_TYPE_TIME", u"time"},
    {u"SQL_TYPE_TIMESTAMP", u"timestamp"},
    {u"SQL_INTERVAL_YEAR", u"interval year"},
    {u"SQL_INTERVAL_MONTH", u"interval month"},
    {u"SQL_INTERVAL_YEAR_TO_MONTH", u"interval year to month"},
    {u"SQL_INTERVAL_DAY", u"interval day"},
    {u"SQL_INTERVAL_HOUR", u"interval hour"},
    {u"SQL_INTERVAL_MINUTE", u"interval minute"},
    {u"SQL_INTERVAL_SECOND", u"interval second"},
    {u"SQL_INTERVAL_DAY_TO_HOUR", u"interval day to hour"},
    {u"SQL_INTERVAL_DAY_TO_MINUTE", u"interval day to minute"},
    {u"SQL_INTERVAL_DAY_TO_SECOND", u"interval day to second"},
    {u"SQL_INTERVAL_HOUR_TO_MINUTE", u"interval hour to minute"},
    {u"SQL_INTERVAL_HOUR_TO_SECOND", u"interval hour to second"},
    {u"SQL_INTERVAL_MINUTE_TO_SECOND", u"interval minute to second"},
    {u"SQL_VARBINARY", u"varbinary"},
    {u"SQL_BINARY", u"varbinary"},
    {u"SQL_VARCHAR", u"varchar"},
    {u"SQL_WVARCHAR", u"varchar"},
    {u"SQL_LONGVARCHAR", u"varchar"},
    {u"SQL_WLONGVARCHAR", u"varchar"},
    {u"SQL_CHAR", u"char"},
    {u"SQL_WCHAR", u"char"},
};

// Drill knows these functions only inside an escape, and only in upper case. CONCAT and RTRIM also exist
// outside, but there CONCAT ignores NULL, and RTRIM damages a last letter that isn't ASCII.
constexpr Text kEscapeOnlyFunctions[] = {u"CONCAT", u"CURDATE", u"CURTIME", u"IFNULL", u"LCASE",
                                         u"LOCATE", u"PI",      u"RTRIM",   u"UCASE"};

constexpr Text kBlanks = u" \v\n\t\r\f";

Text GetDrillTypeName(Text name) {
  const auto* row =
      std::ranges::find_if(kTypeNames, [&](const auto& type) { return EqualsIgnoringCase(name, type.odbc); });
  return row == std::end(kTypeNames) ? name : row->drill;
}

// Returns the keyword or unquoted name that starts at `at`, or an empty string.
Text GetWord(Text sql, std::size_t at) {
  if (at >= sql.size()) return {};
  const auto token = Sql::ReadToken(sql.substr(at), {});
  return token.kind == Sql::TokenKind::Word ? token.text : Text();
}

// Rewrites a statement in a single pass. The contents of an escape are written directly to their final
// position, so the time stays linear however deeply escapes are nested.
class Rewriter {
 public:
  Rewriter(Text sql, std::string_view identifierQuote) : m_sql(sql), m_identifierQuote(identifierQuote) {
    m_result.reserve(sql.size() + sql.size() / 16);
  }

  // Rewrites the statement. Returns false if it is malformed and must be left unchanged.
  bool Run() {
    while (m_at < m_sql.size())
      if (!Step()) return false;
    return std::ranges::all_of(m_braces, [](const Brace& brace) { return brace.kind == Brace::Kept; });
  }

  std::u16string TakeResult() { return std::move(m_result); }

 private:
  // An opening brace that hasn't been closed yet. A `Kept` brace is copied to the result.
  struct Brace {
    enum Kind { Kept, Function, Convert } kind = Kept;
    int depth = 0;                       // the number of open parentheses inside the brace
    bool hasType = false;                // whether the type of a `Convert` has been written
    std::size_t endOfCall = Text::npos;  // the position in m_result of the outermost call's last parenthesis
  };

  void Copy(std::size_t length) {
    m_result.append(m_sql, m_at, length);
    m_at += length;
  }

  // Processes the token at m_at. Returns false if this shows that a CONVERT is malformed.
  bool Step() {
    const auto token = Sql::ReadToken(m_sql.substr(m_at), m_identifierQuote);
    if (token.Is('{')) {
      Open();
      return true;
    }
    if (!m_braces.empty()) {
      if (token.Is('}')) return Close();
      Brace& brace = m_braces.back();
      if (token.Is('(')) ++brace.depth;
      if (token.Is(',') && brace.depth == 1 && brace.kind == Brace::Convert) return WriteType(brace);
      if (token.Is(')') && --brace.depth == 0) brace.endOfCall = std::min(brace.endOfCall, m_result.size());
    }
    Copy(token.text.size());
    if (token.kind == Sql::TokenKind::Comment) m_endOfComment = m_result.size();
    return true;
  }

  void Open() {
    Brace& brace = m_braces.emplace_back();
    const std::size_t keyword = SkipBlanks(m_sql, m_at + 1);
    if (!m_sql.substr(keyword).starts_with(u"fn")) return Copy(1);
    const std::size_t begin = SkipBlanks(m_sql, keyword + 2);
    const Text name = GetWord(m_sql, begin);
    for (const Text function : kEscapeOnlyFunctions) {
      if (!EqualsIgnoringCase(name, function)) continue;
      Copy(begin - m_at);
      m_result += function;
      m_at += function.size();
      return;
    }
    if (m_result.ends_with(u',')) m_result += u' ';
    const bool isConvert = EqualsIgnoringCase(name, u"CONVERT") &&
                           m_sql.substr(SkipBlanks(m_sql, begin + name.size())).starts_with(u'(');
    brace.kind = isConvert ? Brace::Convert : Brace::Function;
    m_at = isConvert ? begin + name.size() : begin;
    m_result += isConvert ? u"CAST" : u" ";
  }

  bool Close() {
    const Brace brace = m_braces.back();
    m_braces.pop_back();
    if (brace.kind == Brace::Kept) {
      Copy(1);
      return true;
    }
    ++m_at;
    TrimResult();
    if (brace.kind == Brace::Convert) return EndCast(brace);
    m_result += u' ';
    return true;
  }

  // Turns ", SQL_DOUBLE" into " AS double". A length or precision after the type's name is copied later.
  bool WriteType(Brace& brace) {
    m_at = SkipBlanks(m_sql, m_at + 1);
    const Text name = GetWord(m_sql, m_at);
    m_at += name.size();
    m_result.append(u" AS ").append(GetDrillTypeName(name));
    return !std::exchange(brace.hasType, true);
  }

  bool EndCast(const Brace& brace) {
    if (!brace.hasType || brace.endOfCall != m_result.size() - 1) return false;
    m_result.pop_back();
    TrimResult();
    m_result += u" )";
    return true;
  }

  // Removes trailing white space from the result, but keeps the newline that ends a line comment.
  void TrimResult() { m_result.resize(std::max(m_result.find_last_not_of(kBlanks) + 1, m_endOfComment)); }

  const Text m_sql;
  const std::string_view m_identifierQuote;
  std::size_t m_at = 0;
  std::u16string m_result;
  std::size_t m_endOfComment = 0;  // the position in m_result after the last comment
  std::vector<Brace> m_braces;
};

}  // namespace

Support::kovra_wstring RewriteFunctionEscapes(const Support::kovra_wstring& sql,
                                              std::string_view identifierQuote) {
  if (std::ranges::search(sql.GetView(), Text(u"select"), {}, ToLower<char16_t>).empty()) return sql;
  Rewriter rewriter(sql.GetView(), identifierQuote);
  return rewriter.Run() ? Support::kovra_wstring(rewriter.TakeResult()) : sql;
}

}  // namespace Kovra::Halvo
