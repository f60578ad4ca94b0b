#pragma once

#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "DSI/Client/MessagePackage.h"
#include "Support/IMessageSource.h"

namespace Kovra::DSI {

// Finds the texts of diagnostics in XML files, LOCALE/PACKAGE.xml or PACKAGE_LOCALE.xml in the folder of the
// setting ErrorMessagesPath, else beside this library. A file is read when the first of its messages is
// needed. Any thread may ask. An answer always comes, if need be one that says what is wrong with the files.
class DSIMessageSource : public Support::IMessageSource {
 public:
  DSIMessageSource();

  // The messages of `componentId` stand in the files of that package.
  void RegisterMessages(const std::string& packageName, std::int32_t componentId);
  // What stands in the first brackets of every message.
  void SetVendorName(const Support::kovra_wstring& vendorName);

  // What the locale doesn't have comes in "en-US".
  Message LoadMessage(const std::string& locale, const Support::kovra_wstring& key, std::int32_t componentId,
                      const std::vector<Support::kovra_wstring>& parameters) override;

 private:
  const MessagePackage& GetPackage(const std::string& locale, const std::string& name);

  std::mutex m_lock;  // guards everything below
  std::map<std::int32_t, std::string> m_packageNames;
  std::map<std::pair<std::string, std::string>, MessagePackage> m_packages;  // by locale and name
  std::string m_vendorName = "Kovra";
};

}  // namespace Kovra::DSI
