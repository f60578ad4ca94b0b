/*
 * Finds the text of a diagnostic message and fills in its parameters. LoadMessage calls Find,
 * which maps the component to a package, gets that package through GetPackage's cache and looks up
 * the key, first in the requested locale and then in en-US. One mutex covers the package names,
 * the cache and the vendor name. LoadMessage logs only after Find has released it. A changed
 * folder setting just raises an atomic flag, which the next GetPackage call acts on.
 */
#include "DSI/Client/DSIMessageSource.h"

#include <algorithm>
#include <utility>

#include "DSI/Core/DSIException.h"
#include "DSI/Core/IDriver.h"
#include "DSI/Core/SharedSingletonManager.h"
#include "Support/PlatformAbstraction/Platform.h"
#include "Support/Tools/Trace.h"

using Kovra::Support::kovra_wstring;

namespace Kovra::DSI {
namespace {

constexpr char kDefaultLocale[] = "en-US";
constexpr char kFolderSetting[] = "ErrorMessagesPath";

// The locale may come from a connection string and becomes part of a path, so it must not contain "/" or
// "..".
bool IsLocaleName(const std::string& locale) {
  return !locale.empty() && std::ranges::all_of(locale, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
  });
}

// Parses the number between the two "%" of a placeholder. Returns 0 if the text is not a number of up to
// three digits.
std::size_t ParsePlaceholder(std::u16string_view text) {
  // At most three digits keep the number below 1000, so it can't overflow. "%000%" also gives 0
  // and so counts as plain text.
  if (text.empty() || text.size() > 3) return 0;
  std::size_t number = 0;
  for (char16_t c : text) {
    if (c < u'0' || c > u'9') return 0;
    number = number * 10 + (c - u'0');
  }
  return number;
}

// The text is passed as an argument to "%s", because the messages and file names in it may contain
// "%". Without a current driver it goes to the trace.
void Log(Support::LogLevel level, const char* function, const std::string& text) {
  if (IDriver* driver = GetCurrentDriver())
    driver->GetDriverLog().Log(level, "Kovra::DSI", "DSIMessageSource", function, "%s", text.c_str());
  else
    KOVRA_TRACE(1, "%s", text.c_str());
}

// Logs a warning for each mismatch between a message's placeholders and its parameters. `uses` counts how
// often each parameter was inserted; its extra last entry counts the placeholders that had no parameter.
void LogParameterMismatches(const std::vector<int>& uses, std::u16string_view text) {
  // The prefix that ends with the native error code identifies the message.
  const std::string message = kovra_wstring(text.substr(0, text.find(u')') + 1)).GetAsUtf8();
  const auto warn = [&](const std::string& problem) {
    Log(Support::LogLevel::Warning, "GetParameterizedMessage",
        problem + " in error message " + message + ".");
  };
  if (uses.back() > 0) warn("There are more placeholders than parameters");
  // The last entry is left out, since it belongs to no parameter. Indexes are zero-based, so an
  // unused first parameter, %1%, is reported as index 0.
  for (std::size_t i = 0; i + 1 < uses.size(); ++i) {
    if (uses[i] != 1)
      warn("The parameter with index = " + std::to_string(i) +
           (uses[i] ? " has been used multiple times" : " has not been used"));
  }
}

// Replaces %1%, %2% and so on with the parameters. A placeholder that has no parameter is left as it is.
std::u16string InsertParameters(const std::u16string_view message,
                                const std::vector<kovra_wstring>& parameters) {
  std::vector<int> uses(parameters.size() + 1);
  std::u16string result;
  std::u16string_view text = message;
  // With the parameter "x", "50% of %1%" first pairs the "%" after 50 with the one before 1. The
  // text between them is no number, so "50% of " is copied and the scan resumes at "%1%", giving
  // "50% of x".
  for (;;) {
    const std::size_t begin = text.find(u'%');
    const std::size_t end = begin == text.npos ? text.npos : text.find(u'%', begin + 1);
    if (end == text.npos) break;

    const std::size_t number = ParsePlaceholder(text.substr(begin + 1, end - begin - 1));
    // A number above the parameter count falls into the last entry: with two parameters, %5% gives
    // min(5, 3) - 1 = 2, while %2% gives 1.
    if (number > 0) ++uses[std::min(number, uses.size()) - 1];
    if (number >= 1 && number <= parameters.size()) {
      result += text.substr(0, begin);
      // Inserted text is not scanned again, so a "%" in a parameter stays as it is.
      result += parameters[number - 1].GetView();
      text.remove_prefix(end + 1);
    } else {  // the second "%" may start a placeholder
      result += text.substr(0, end);
      text.remove_prefix(end);
    }
  }
  LogParameterMismatches(uses, message);
  return result += text;
}

}  // namespace

DSIMessageSource::DSIMessageSource()
    : m_packageNames{{Support::COMPONENT_ODBC, "ODBCMessages"},
                     {Support::COMPONENT_DSI, "ODBCMessages"},
                     {Support::COMPONENT_SUPPORT, "ODBCMessages"}} {
  // Registered last, when the members are ready for a callback.
  Support::KovraSettingReader::RegisterListener(*this, kFolderSetting);
}

DSIMessageSource::~DSIMessageSource() {
  // Must come before the members are destroyed, or a callback could reach a dead object.
  Support::KovraSettingReader::UnregisterListener(*this, kFolderSetting);
}

void DSIMessageSource::RegisterMessages(const std::string& packageName, std::int32_t componentId) {
  const std::lock_guard lock(m_lock);
  // try_emplace leaves an existing entry alone, so the first registration stays in force and its
  // name is available for the error. The components listed in the constructor already count as
  // registered.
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

const MessagePackage& DSIMessageSource::GetPackage(const std::string& locale, const std::string& name,
                                                   LookupResult& lookup) {
  // exchange reads and clears the flag in one step, so a change that arrives later is kept for the
  // next call.
  if (m_hasFolderChanged.exchange(false)) m_packages.clear();
  const auto found = m_packages.find({locale, name});
  // A file that couldn't be opened is tried again, because the process may only have lacked a file
  // descriptor.
  if (found != m_packages.end() && found->second.IsFound()) return found->second;
  const std::string folder =
      Support::KovraSettingReader::GetErrorMessagesPath(Support::Platform::GetModuleFolder());
  // Replaces the entry of an earlier failed attempt. A malformed file counts as found and stays
  // cached, so its error is reported once rather than on each lookup.
  const MessagePackage& package =
      m_packages.insert_or_assign({locale, name}, MessagePackage(folder, locale, name)).first->second;
  if (package.IsMalformed()) lookup.parseErrors.push_back(package.GetProblem());
  return package;
}

DSIMessageSource::LookupResult DSIMessageSource::Find(const std::string& locale, const std::string& key,
                                                      std::int32_t componentId) {
  const std::lock_guard lock(m_lock);
  LookupResult lookup;
  lookup.vendor = "[" + m_vendorName + "]";
  // Remains the reason only if the component has no package, because en-US passes the name check
  // and its package then sets another.
  lookup.problem = "Invalid source component ID: " + std::to_string(componentId);
  const auto package = m_packageNames.find(componentId);
  for (const std::string& candidate : {locale, std::string(kDefaultLocale)}) {
    if (package == m_packageNames.end() || !IsLocaleName(candidate)) continue;
    const MessagePackage& messages = GetPackage(candidate, package->second, lookup);
    lookup.problem = messages.GetProblem();
    if (const MessagePackage::Message* message = messages.Find(componentId, key)) {
      // Copied, because another thread may clear the cache once the lock is released.
      lookup.message = *message;
      break;
    }
  }
  return lookup;
}

DSIMessageSource::Message DSIMessageSource::LoadMessage(const std::string& locale, const kovra_wstring& key,
                                                        std::int32_t componentId,
                                                        const std::vector<kovra_wstring>& parameters) {
  const std::string keyText = key.GetAsUtf8();
  const LookupResult lookup = Find(locale, keyText, componentId);
  for (const std::string& problem : lookup.parseErrors) Log(Support::LogLevel::Error, "LoadMessage", problem);
  if (lookup.message) {
    const kovra_wstring text = Support::Utf8ToWString(lookup.vendor + lookup.message->text);
    return {InsertParameters(text.GetView(), parameters), lookup.message->nativeErrorCode};
  }

  std::string text = lookup.vendor +
                     "[DSI] An error occurred while attempting to retrieve the error message for key '" +
                     keyText + "'";
  const char* separator = " with message parameters ['";
  for (const kovra_wstring& parameter : parameters) {
    text += separator + parameter.GetAsUtf8() + "'";
    separator = ", '";
  }
  if (!parameters.empty()) text += "]";
  text += " and component ID " + std::to_string(componentId) + ": " + lookup.problem;
  return {Support::Utf8ToWString(text), -1};
}

}  // namespace Kovra::DSI
