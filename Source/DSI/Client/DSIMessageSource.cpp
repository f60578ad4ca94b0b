#include "DSI/Client/DSIMessageSource.h"

#include <algorithm>

#include "DSI/DSIException.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/Tools/Trace.h"

using Kovra::Support::kovra_wstring;

namespace Kovra::DSI {
namespace {

constexpr char kDefaultLocale[] = "en-US";

// The locale may come from a connection string, and becomes a part of a path.
bool IsLocaleName(const std::string& locale) {
  return !locale.empty() && std::ranges::all_of(locale, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
  });
}

// The number between two "%", or 0 if there is something else.
std::size_t ParseMark(std::u16string_view text) {
  if (text.empty() || text.size() > 3) return 0;
  std::size_t number = 0;
  for (char16_t c : text) {
    if (c < u'0' || c > u'9') return 0;
    number = number * 10 + (c - u'0');
  }
  return number;
}

// Puts the parameters where the text has %1%, %2% and so on. A mark without a parameter stays.
std::u16string InsertParameters(std::u16string_view text, const std::vector<kovra_wstring>& parameters) {
  std::u16string result;
  for (;;) {
    const std::size_t begin = text.find(u'%');
    const std::size_t end = begin == text.npos ? text.npos : text.find(u'%', begin + 1);
    if (end == text.npos) return result += text;

    const std::size_t number = ParseMark(text.substr(begin + 1, end - begin - 1));
    if (number >= 1 && number <= parameters.size()) {
      result += text.substr(0, begin);
      result += parameters[number - 1].GetView();
      text.remove_prefix(end + 1);
    } else {  // the second "%" may begin a mark
      result += text.substr(0, end);
      text.remove_prefix(end);
    }
  }
}

}  // namespace

DSIMessageSource::DSIMessageSource()
    : m_packageNames{{Support::COMPONENT_ODBC, "ODBCMessages"},
                     {Support::COMPONENT_DSI, "ODBCMessages"},
                     {Support::COMPONENT_SUPPORT, "ODBCMessages"}} {}

void DSIMessageSource::RegisterMessages(const std::string& packageName, std::int32_t componentId) {
  const std::lock_guard lock(m_lock);
  const auto [entry, isNew] = m_packageNames.try_emplace(componentId, packageName);
  if (!isNew) {
    KOVRA_THROW(DSIException(u"DuplicateComponentErr",
                             {std::to_string(componentId), Support::Utf8ToWString(packageName),
                              Support::Utf8ToWString(entry->second)}));
  }
}

void DSIMessageSource::SetVendorName(const kovra_wstring& vendorName) {
  const std::lock_guard lock(m_lock);
  m_vendorName = vendorName.GetAsUtf8();
}

const MessagePackage& DSIMessageSource::GetPackage(const std::string& locale, const std::string& name) {
  const auto found = m_packages.find({locale, name});
  if (found != m_packages.end()) return found->second;
  const std::string folder =
      Support::KovraSettingReader::GetErrorMessagesPath(Support::Platform::GetModuleFolder());
  return m_packages.try_emplace({locale, name}, folder, locale, name).first->second;
}

DSIMessageSource::Message DSIMessageSource::LoadMessage(const std::string& locale, const kovra_wstring& key,
                                                        std::int32_t componentId,
                                                        const std::vector<kovra_wstring>& parameters) {
  const std::lock_guard lock(m_lock);
  const std::string keyText = key.GetAsUtf8();
  std::string problem = "Invalid source component ID: " + std::to_string(componentId);
  try {
    const auto package = m_packageNames.find(componentId);
    for (const std::string& candidate : {locale, std::string(kDefaultLocale)}) {
      if (package == m_packageNames.end() || !IsLocaleName(candidate)) continue;
      const MessagePackage& messages = GetPackage(candidate, package->second);
      if (const MessagePackage::Message* message = messages.Find(componentId, keyText)) {
        const kovra_wstring text = Support::Utf8ToWString("[" + m_vendorName + "]" + message->text);
        return {InsertParameters(text.GetView(), parameters), message->nativeErrorCode};
      }
      problem = messages.GetProblem();
    }
  } catch (...) {
    problem = Support::DescribeCurrentException().GetAsUtf8();
  }

  std::string text = "[" + m_vendorName +
                     "][DSI] An error occurred while attempting to retrieve the error message for key '" +
                     keyText + "'";
  const char* separator = " with message parameters ['";
  for (const kovra_wstring& parameter : parameters) {
    text += separator + parameter.GetAsUtf8() + "'";
    separator = ", '";
  }
  if (!parameters.empty()) text += "]";
  text += " and component ID " + std::to_string(componentId) + ": " + problem;
  return {Support::Utf8ToWString(text), -1};
}

}  // namespace Kovra::DSI
