#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "DSI/Client/MessagePackage.h"
#include "Support/IMessageSource.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"

namespace Kovra::DSI {

// Finds the texts of diagnostics in XML files, LOCALE/PACKAGE.xml or PACKAGE_LOCALE.xml in the folder of the
// setting ErrorMessagesPath, else beside this library. A file is read when the first of its messages is
// needed, and again when the setting changes. Any thread may ask. An answer always comes, if need be one that
// says what is wrong with the files; the driver's log tells of files and parameters that are wrong although
// an answer was found.
class DSIMessageSource : public Support::IMessageSource, private Support::ISettingListener {
 public:
  DSIMessageSource();
  ~DSIMessageSource() override;

  // The messages of `componentId` stand in the files of that package.
  void RegisterMessages(const std::string& packageName, std::int32_t componentId);
  // What stands in the first brackets of every message.
  void SetVendorName(const Support::kovra_wstring& vendorName);

  // What the locale doesn't have comes in "en-US".
  Message LoadMessage(const std::string& locale, const Support::kovra_wstring& key, std::int32_t componentId,
                      const std::vector<Support::kovra_wstring>& parameters) override;

 private:
  void OnSettingChanged(const std::string&, const std::string&, const std::string&) override {
    m_isMoved = true;
  }

  struct Answer {
    std::string vendor;
    std::optional<MessagePackage::Message> message;  // without its parameters
    std::string problem;                             // if there is no message
    std::vector<std::string> brokenFiles;            // that were just read
  };
  Answer Find(const std::string& locale, const std::string& key, std::int32_t componentId);
  const MessagePackage& GetPackage(const std::string& locale, const std::string& name, Answer& answer);

  std::atomic<bool> m_isMoved = false;

  std::mutex m_lock;  // guards everything below
  std::map<std::int32_t, std::string> m_packageNames;
  std::map<std::pair<std::string, std::string>, MessagePackage> m_packages;  // by locale and name
  std::string m_vendorName = "Kovra";
};

}  // namespace Kovra::DSI
