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

// Loads diagnostic messages from XML files named LOCALE/PACKAGE.xml or PACKAGE_LOCALE.xml. The files are in
// the folder given by the ErrorMessagesPath setting, or otherwise next to this library. A file is read when
// one of its messages is first needed, and again after the setting changes.
//
// DSIDriver owns the message source, and any thread may call it.
class DSIMessageSource : public Support::IMessageSource, private Support::ISettingListener {
 public:
  DSIMessageSource();
  ~DSIMessageSource() override;

  // Specifies the package that holds the messages of a component. Throws if the component already has one.
  void RegisterMessages(const std::string& packageName, std::int32_t componentId);
  // Sets the name in the first pair of brackets of every message.
  void SetVendorName(const Support::kovra_wstring& vendorName);

  // Returns the message with its parameters inserted, falling back to the locale "en-US". If the message
  // can't be found, it returns one that names the key and the reason. Malformed files and mismatched
  // parameters are reported in the driver's log.
  Message LoadMessage(const std::string& locale, const Support::kovra_wstring& key, std::int32_t componentId,
                      const std::vector<Support::kovra_wstring>& parameters) override;

 private:
  void OnSettingChanged(const std::string&, const std::string&, const std::string&) override {
    m_hasFolderChanged = true;
  }

  struct LookupResult {
    std::string vendor;
    std::optional<MessagePackage::Message> message;  // with its placeholders still unfilled
    std::string problem;                             // the reason, if no message was found
    std::vector<std::string> parseErrors;            // the errors in files that this lookup has read
  };
  LookupResult Find(const std::string& locale, const std::string& key, std::int32_t componentId);
  const MessagePackage& GetPackage(const std::string& locale, const std::string& name, LookupResult& lookup);

  std::atomic<bool> m_hasFolderChanged = false;

  std::mutex m_lock;  // guards the members below
  std::map<std::int32_t, std::string> m_packageNames;
  std::map<std::pair<std::string, std::string>, MessagePackage> m_packages;  // by locale and name
  std::string m_vendorName = "Kovra";
};

}  // namespace Kovra::DSI
