#include "DSI/Client/Metadata/DSIMetadataFilter.h"

#include <sql.h>

#include <algorithm>

#include "DSI/Types/ICollation.h"

namespace Kovra::DSI {
namespace {

using Support::kovra_wstring;
using Support::SqlData;

// Treats NULL as an empty string.
std::string_view GetBytes(const SqlData& value) {
  if (value.IsNull()) return {};
  return {static_cast<const char*>(value.GetBuffer()), value.GetLength()};
}
kovra_wstring GetText(const SqlData& value) {
  const std::string_view bytes = GetBytes(value);
  return {bytes.data() ? bytes.data() : "", static_cast<std::int64_t>(bytes.size()),
          value.GetMetadata().GetEncoding()};
}

// Returns the encoding of the values that are passed to Filter.
Support::EncodingType GetEncoding() { return kovra_wstring::GetSqlWCharDataEncoding(); }

// Returns the content of a quoted string, or a null string if `text` is not quoted. Blanks around the quotes
// are ignored, and a doubled quote inside stands for one. The quote "[" is closed by "]".
kovra_wstring Unquote(kovra_wstring text, const kovra_wstring& quote) {
  const kovra_wstring closing = quote == u"[" ? kovra_wstring(u"]") : quote;
  std::u16string_view content = text.Trim().GetView();
  if (quote.IsEmpty() || !content.starts_with(quote.GetView())) return {};
  content.remove_prefix(quote.GetView().size());
  if (!content.ends_with(closing.GetView())) return {};
  content.remove_suffix(closing.GetView().size());
  return kovra_wstring(std::u16string(content)).Replace(closing + closing, closing);
}

void Log(Support::ILogger* log, const char* className, const std::string& message) {
  if (log) log->Log(Support::LogLevel::Trace, "Kovra::DSI", className, "LogFilter", "%s", message.c_str());
}

std::string DescribeString(const kovra_wstring& value) {
  return "Filter string (in UTF-8) is " + (value.IsNull() ? "<NULL>" : value.GetAsUtf8());
}

// Filters by an ordinary argument (OA).
class OAMetadataFilter final : public DSIMetadataFilter {
 public:
  OAMetadataFilter(MetadataColumnTag tag, kovra_wstring value)
      : DSIMetadataFilter(tag), m_value(std::move(value)), m_bytes(m_value.GetAsString(GetEncoding())) {}

  bool Filter(const SqlData& value) const override { return m_value.IsNull() || GetBytes(value) == m_bytes; }
  kovra_wstring GetRestriction(bool) const override { return m_value; }
  void LogFilter(Support::ILogger* log) const override {
    Log(log, "OAMetadataFilter", DescribeString(m_value));
  }

 private:
  const kovra_wstring m_value;
  const std::string m_bytes;
};

// Filters by a pattern value argument (PV).
class PVMetadataFilter final : public DSIMetadataFilter {
 public:
  PVMetadataFilter(MetadataColumnTag tag, kovra_wstring pattern, const kovra_wstring& escape)
      : DSIMetadataFilter(tag), m_pattern(std::move(pattern)) {
    if (m_pattern.IsNull()) return;
    m_hasWildcards = m_pattern.GetView().find_first_of(u"%_") != std::u16string_view::npos ||
                     (!escape.IsEmpty() && m_pattern.Find(escape) >= 0);
    m_matcher = GetBinaryCollation().CreateLikeMatcher(m_pattern.GetAsString(GetEncoding()),
                                                       escape.GetAsString(GetEncoding()), GetEncoding());
  }

  bool Filter(const SqlData& value) const override { return !m_matcher || m_matcher->Match(GetBytes(value)); }
  kovra_wstring GetRestriction(bool filtersRows) const override {
    return filtersRows && m_hasWildcards ? kovra_wstring() : m_pattern;
  }
  void LogFilter(Support::ILogger* log) const override {
    Log(log, "PVMetadataFilter", DescribeString(m_pattern));
  }

 private:
  const kovra_wstring m_pattern;
  bool m_hasWildcards = false;
  std::unique_ptr<const ILikeMatcher> m_matcher;  // null if the argument was omitted
};

// Filters by an identifier argument (ID).
class IDMetadataFilter final : public DSIMetadataFilter {
 public:
  IDMetadataFilter(MetadataColumnTag tag, kovra_wstring identifier, const kovra_wstring& quote)
      : DSIMetadataFilter(tag), m_identifier(Unquote(identifier, quote)) {
    if (m_identifier.IsNull()) m_identifier = identifier.TrimTrailingBlanks();
  }

  bool Filter(const SqlData& value) const override {
    return m_identifier.IsNull() || GetText(value).IsEqual(m_identifier, false);
  }
  kovra_wstring GetRestriction(bool) const override { return m_identifier; }
  void LogFilter(Support::ILogger* log) const override {
    Log(log, "IDMetadataFilter", DescribeString(m_identifier));
  }

 private:
  kovra_wstring m_identifier;
};

// Filters by a value list argument (VL).
class VLMetadataFilter final : public DSIMetadataFilter {
 public:
  VLMetadataFilter(MetadataColumnTag tag, kovra_wstring list, const kovra_wstring& quote)
      : DSIMetadataFilter(tag), m_list(std::move(list)), m_values(ParseValueList(m_list, quote)) {}

  bool Filter(const SqlData& value) const override {
    if (m_list.IsNull() || m_list == u"%") return true;
    const kovra_wstring text = GetText(value);
    return std::ranges::any_of(m_values, [&](const auto& item) { return item.IsEqual(text, false); });
  }
  kovra_wstring GetRestriction(bool filtersRows) const override {
    return filtersRows ? kovra_wstring() : m_list;
  }
  void LogFilter(Support::ILogger* log) const override {
    std::string values;
    for (const kovra_wstring& value : m_values) values += (values.empty() ? "" : ", ") + value.GetAsUtf8();
    Log(log, "VLMetadataFilter", "Filter strings are (in UTF-8): " + values);
  }

 private:
  const kovra_wstring m_list;
  const std::vector<kovra_wstring> m_values;
};

class SmallIntMetadataFilter final : public DSIMetadataFilter {
 public:
  SmallIntMetadataFilter(MetadataColumnTag tag, std::int16_t value)
      : DSIMetadataFilter(tag), m_value(value) {}

  std::int16_t GetSqlType() const override { return SQL_SMALLINT; }
  bool Filter(const SqlData& value) const override {
    const bool isScope = GetTag() == MCT_SCOPE;
    if (value.IsNull()) return isScope;
    const auto number = value.GetValue<std::int16_t>();
    return isScope ? m_value <= number : m_value == number;
  }
  kovra_wstring GetRestriction(bool) const override { return std::to_string(m_value); }
  void LogFilter(Support::ILogger* log) const override {
    Log(log, "SmallIntMetadataFilter", "Filter value is " + std::to_string(m_value));
  }

 private:
  const std::int16_t m_value;
};

}  // namespace

std::shared_ptr<const DSIMetadataFilter> CreateMetadataFilter(const MetadataFilterArgument& argument) {
  const MetadataColumnTag tag = argument.tag;
  const kovra_wstring& text = argument.value.GetWStringValue();
  switch (argument.kind) {
    case MetadataFilterKind::Ordinary:
      return std::make_shared<OAMetadataFilter>(tag, text);
    case MetadataFilterKind::Pattern:
      return std::make_shared<PVMetadataFilter>(tag, text, argument.escape);
    case MetadataFilterKind::Identifier:
      return std::make_shared<IDMetadataFilter>(tag, text, argument.quote);
    case MetadataFilterKind::ValueList:
      return std::make_shared<VLMetadataFilter>(tag, text, argument.quote);
    case MetadataFilterKind::SmallInteger:
      break;
  }
  return std::make_shared<SmallIntMetadataFilter>(tag, argument.value.GetInt16Value());
}

std::vector<kovra_wstring> ParseValueList(const kovra_wstring& list, const kovra_wstring& quote) {
  std::vector<kovra_wstring> values;
  for (std::int64_t position = 0; position >= 0;) {
    kovra_wstring item;
    list.GetNextToken(item, position, u",");
    kovra_wstring content = Unquote(item, quote);
    if (content.IsNull()) content = Unquote(item, u"'");
    if (content.IsNull()) content = std::move(item);
    if (!content.Trim().IsEmpty()) values.push_back(std::move(content));
  }
  return values;
}

}  // namespace Kovra::DSI
