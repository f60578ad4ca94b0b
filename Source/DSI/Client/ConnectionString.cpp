/*
 * Converts between connection strings and maps of settings. The parser moves a Reader through the
 * text and stores each setting twice, once unescaped for use and once as written.
 * BuildConnectionString joins the written form, so it adds no quoting of its own; a value from
 * elsewhere has to pass through QuoteConnectionStringValue first.
 */
#include "DSI/Client/ConnectionString.h"

#include <string>
#include <string_view>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DSI {

using Support::kovra_wstring;
using Support::Variant;

namespace {

constexpr std::u16string_view kBlanks = u"\t\n\v\f\r ";
constexpr std::u16string_view kReserved = u"!()*,;=?@[]{}";

// Consumes a connection string from left to right.
class Reader {
 public:
  explicit Reader(std::u16string_view text) : m_rest(text) {}

  bool IsAtEnd() const { return m_rest.empty(); }
  // If only blanks are left, the search returns npos, and the minimum limits the removal to the
  // remaining text.
  void SkipBlanks() { m_rest.remove_prefix(std::min(m_rest.find_first_not_of(kBlanks), m_rest.size())); }
  bool Skip(char16_t c) {
    if (!m_rest.starts_with(c)) return false;
    m_rest.remove_prefix(1);
    return true;
  }
  // Leaves the end character unread, so the caller can tell whether it was there. Without one, the
  // whole rest is returned.
  std::u16string_view ReadUntil(char16_t end) {
    const std::u16string_view text = m_rest.substr(0, m_rest.find(end));
    m_rest.remove_prefix(text.size());
    return text;
  }
  std::u16string_view GetRest() const { return m_rest; }

 private:
  std::u16string_view m_rest;
};

[[noreturn]] void ThrowInvalid() { KOVRA_THROW(Support::SupportException(Support::QK_ERR_INVALID_CONN_STR)); }

// Reads a plain value, or a value in braces, within which "}}" stands for "}".
std::u16string ReadValue(Reader& reader) {
  if (!reader.Skip(u'{')) return std::u16string(reader.ReadUntil(u';'));
  std::u16string value;
  for (;;) {
    // For "{a}}b}" the first round reads "a" and adds one brace for the pair; the second reads
    // "b", finds a single brace and returns "a}b".
    value += reader.ReadUntil(u'}');
    if (!reader.Skip(u'}')) ThrowInvalid();
    if (!reader.Skip(u'}')) return value;
    value += u'}';
  }
}

}  // namespace

bool ParseConnectionString(const kovra_wstring& text, DSIConnSettingRequestMap& values,
                           DSIConnSettingRequestMap& rawValues) {
  if (text.IsNull()) ThrowInvalid();
  bool isDriverConnection = false, isDecided = false;
  Reader reader(text.GetView());
  while (!reader.IsAtEnd()) {
    reader.SkipBlanks();
    while (reader.Skip(u';')) {
      if (reader.IsAtEnd()) return isDriverConnection;
      reader.SkipBlanks();
    }

    // A part without "=" is usually the end of a password with an unquoted semicolon.
    kovra_wstring key(reader.ReadUntil(u'='));
    key.Trim().ToUpper();
    // In "PWD=a;b;UID=c" the value ends at "a", and the next key is read as "b;UID". Its semicolon
    // gives the mistake away.
    if (key.IsEmpty() || key.Find(u";") >= 0 || !reader.Skip(u'=')) ThrowInvalid();
    if (!isDecided && (key == u"DRIVER" || key == u"DSN")) {
      isDecided = true;
      isDriverConnection = key == u"DRIVER";
    }

    reader.SkipBlanks();
    const std::u16string_view start = reader.GetRest();
    kovra_wstring value(ReadValue(reader));
    // The written value is what ReadValue consumed: from "{a;b};X=1", 9 characters, 4 are left, so
    // the first 5 are stored. A repeated key changes neither map.
    if (values.emplace(key, std::move(value)).second)
      rawValues.insert_or_assign(key, kovra_wstring(start.substr(0, start.size() - reader.GetRest().size())));

    reader.SkipBlanks();
    if (reader.Skip(u';')) reader.SkipBlanks();
  }
  return isDriverConnection;
}

kovra_wstring BuildConnectionString(const DSIConnSettingRequestMap& rawValues, bool isDriverConnection) {
  const auto write = [](const auto& entry) {
    return entry.first + u"=" + entry.second.GetWStringValue() + u";";
  };
  const auto first = rawValues.find(isDriverConnection ? u"DRIVER" : u"DSN");
  kovra_wstring result = first == rawValues.end() ? u"" : write(*first);
  for (auto entry = rawValues.begin(); entry != rawValues.end(); ++entry) {
    if (entry != first) result += write(*entry);
  }
  return result;
}

kovra_wstring QuoteConnectionStringValue(const kovra_wstring& value) {
  const std::u16string_view text = value.GetView();
  // The parser skips blanks before a value, so a leading blank survives only within braces.
  const bool beginsWithBlank = !text.empty() && kBlanks.find(text.front()) != kBlanks.npos;
  if (!beginsWithBlank && text.find_first_of(kReserved) == text.npos) return value;
  kovra_wstring inside = value;
  return u"{" + inside.Replace(u"}", u"}}") + u"}";
}

kovra_wstring BuildBrowseConnectResult(const DSIConnSettingResponseMap& settings) {
  kovra_wstring result = u"";
  for (const auto& [key, setting] : settings) {
    if (setting.kind == DSIConnSetting::Kind::Optional) result += u"*";
    result += key;
    if (!setting.label.IsEmpty()) result += u":" + setting.label;
    kovra_wstring values = u"";
    for (const Variant& value : setting.values)
      values += (values.IsEmpty() ? u"" : u",") + value.GetWStringValue();
    // A single value stands alone, as in "KEY=?;". Several values, or none, are put in braces.
    result += u"=" + (setting.values.size() == 1 ? values : u"{" + values + u"}") + u";";
  }
  return result;
}

}  // namespace Kovra::DSI
