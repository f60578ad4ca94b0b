#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>

namespace Kovra::DSI {

// The messages of one XML file, which has this form:
//   <Messages>
//     <Package ID="2" DefaultComponent="DSI">
//       <Error Key="FuncNotSupported" NativeErrorCode="20010">This data source can't do that.</Error>
// `ID` is the id of the component that the keys belong to. `DefaultComponent` is the name shown in the
// messages; an Error can override it with a `Component` attribute. Messages may contain the placeholders %1%,
// %2% and so on.
//
// A package is immutable after construction.
class MessagePackage {
 public:
  struct Message {
    std::int32_t nativeErrorCode = 0;
    std::string text;  // prefixed with the component and the code: "[DSI] (20010) This data ..."
  };

  // Reads the file for the package and the locale. A missing or malformed file doesn't throw; see GetProblem.
  MessagePackage(const std::string& folder, const std::string& locale, const std::string& name);

  // Returns the message, or null if the file doesn't have it.
  const Message* Find(std::int32_t componentId, const std::string& key) const {
    const auto found = m_messages.find({componentId, key});
    return found != m_messages.end() ? &found->second : nullptr;
  }
  // Returns the explanation to show when Find returns null.
  const std::string& GetProblem() const { return m_problem; }
  // Returns whether the file could be opened.
  bool IsFound() const { return m_isFound; }
  // Returns whether the file is malformed. The messages before the error are still available.
  bool IsMalformed() const { return m_isMalformed; }

 private:
  class Parser;

  std::map<std::pair<std::int32_t, std::string>, Message> m_messages;
  std::string m_problem;
  bool m_isFound = false, m_isMalformed = false;
};

}  // namespace Kovra::DSI
