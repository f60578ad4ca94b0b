#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>

namespace Kovra::DSI {

// The messages of one XML file:
//   <Messages>
//     <Package ID="2" DefaultComponent="DSI">
//       <Error Key="FuncNotSupported" NativeErrorCode="20010">This data source can't do that.</Error>
// `ID` is the component whose keys follow. An Error may name another Component. Texts have marks for
// parameters: %1%, %2% and so on.
class MessagePackage {
 public:
  struct Message {
    std::int32_t nativeErrorCode = 0;
    std::string text;  // with its component and code in front: "[DSI] (20010) This data ..."
  };

  // Reads the file of that package and locale, as far as it can be read.
  MessagePackage(const std::string& folder, const std::string& locale, const std::string& name);

  const Message* Find(std::int32_t componentId, const std::string& key) const {
    const auto found = m_messages.find({componentId, key});
    return found != m_messages.end() ? &found->second : nullptr;
  }
  // Why a message may not be here.
  const std::string& GetProblem() const { return m_problem; }
  bool IsBroken() const { return m_isBroken; }  // what stands behind the fault wasn't read

 private:
  class Parser;

  std::map<std::pair<std::int32_t, std::string>, Message> m_messages;
  std::string m_problem;
  bool m_isBroken = false;
};

}  // namespace Kovra::DSI
