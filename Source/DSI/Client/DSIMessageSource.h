#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "Support/IMessageSource.h"

namespace Kovra::DSI {

// Finds the texts of diagnostics in the XML files of folder "ErrorMessagesPath": LOCALE/PACKAGE.xml or
// PACKAGE_LOCALE.xml. A package is read when the first of its messages is needed. Any thread may ask; an
// answer always comes, if need be one that says what is wrong with the files.
class DSIMessageSource : public Support::IMessageSource {
 public:
  DSIMessageSource();
  ~DSIMessageSource() override;

  // The messages of `componentId` are in the package (the file) of that name.
  void RegisterMessages(const std::string& packageName, std::int32_t componentId);
  // What stands in the first brackets of every message.
  void SetVendorName(const Support::kovra_wstring& vendorName);

  // Texts in "en-US" stand in for those that the locale doesn't have.
  Message LoadMessage(const std::string& locale, const Support::kovra_wstring& key, std::int32_t componentId,
                      const std::vector<Support::kovra_wstring>& parameters) override;

 private:
  struct Package;
  std::shared_ptr<const Package> GetPackage(const std::string& locale, const std::string& name);

  std::mutex m_lock;  // guards everything below
  std::map<std::int32_t, std::string> m_packageNames;
  std::map<std::pair<std::string, std::string>, std::shared_ptr<const Package>> m_packages;
  std::string m_vendorName = "Kovra";
};

}  // namespace Kovra::DSI
