/*
 * Reads one XML file of error messages into a map keyed by component id and message key. The
 * constructor takes the first candidate file that opens and runs Parser over it, which adds each
 * message as its element closes. Parsing errors are caught there and kept as text in m_problem,
 * which otherwise holds the reason to give when a key isn't found.
 */
#include "DSI/Client/MessagePackage.h"

#include <charconv>
#include <exception>
#include <fstream>
#include <iterator>
#include <stdexcept>

#include "Support/Tools/XmlReader.h"

namespace Kovra::DSI {

class MessagePackage::Parser : public Support::XmlReader {
 public:
  explicit Parser(MessagePackage& package) : m_package(package) {}

 private:
  void StartElement(const std::string& name, const char** attributes) override {
    static constexpr const char* kExpected[] = {"Messages", "Package", "Error"};
    // m_depth counts the open elements, so it selects the one name allowed at this level. The size
    // check comes first, because an element inside Error has depth 3, past the end of the array.
    if (m_depth >= std::size(kExpected) || name != kExpected[m_depth])
      throw std::runtime_error("the element \"" + name + "\" is not allowed here");
    ++m_depth;
    if (name == "Package") {
      m_componentId = GetNumber(attributes, "ID");
      m_defaultComponent = GetText(attributes, "DefaultComponent");
    } else if (name == "Error") {
      m_key = GetText(attributes, "Key");
      m_nativeErrorCode = GetNumber(attributes, "NativeErrorCode");
      const char* component = Find(attributes, "Component");
      // Starting afresh here discards whitespace collected between elements. Component "DSI" and
      // code 10 give "[DSI] (10) " before the text.
      m_text = '[';
      m_text += component ? component : m_defaultComponent;
      m_text += "] (" + std::to_string(m_nativeErrorCode) + ") ";
    }
  }

  void AddText(std::string_view text) override { m_text += text; }

  void EndElement() override {
    // Depth 3 before the decrement means that an Error is closing. If a key occurs twice in a
    // component, try_emplace keeps the first.
    if (m_depth-- == 3) {
      m_package.m_messages.try_emplace({m_componentId, m_key}, Message{m_nativeErrorCode, std::move(m_text)});
    }
  }

  static const char* Find(const char** attributes, const std::string& name) {
    // The array alternates names and values and ends with a null pointer.
    for (; *attributes; attributes += 2) {
      if (name == attributes[0]) return attributes[1];
    }
    return nullptr;
  }
  static std::string GetText(const char** attributes, const std::string& name) {
    if (const char* text = Find(attributes, name)) return text;
    throw std::runtime_error("the attribute \"" + name + "\" is missing");
  }
  static std::int32_t GetNumber(const char** attributes, const std::string& name) {
    const std::string text = GetText(attributes, name);
    std::int32_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // Rejects trailing characters too: "12a" parses as 12 but stops before the end.
    if (error != std::errc() || end != text.data() + text.size())
      throw std::runtime_error("the attribute \"" + name + "\" is not a number");
    return number;
  }

  MessagePackage& m_package;
  std::size_t m_depth = 0;
  std::string m_defaultComponent, m_key, m_text;
  std::int32_t m_componentId = 0, m_nativeErrorCode = 0;
};

MessagePackage::MessagePackage(const std::string& folder, const std::string& locale,
                               const std::string& name) {
  const std::string candidates[] = {folder + locale + "/" + name + ".xml",
                                    folder + name + "_" + locale + ".xml"};
  for (const std::string& fileName : candidates) {
    std::ifstream file(fileName, std::ios::binary);
    if (!file) continue;
    // Set before parsing, so a broken file still counts as found. The second candidate isn't tried
    // then.
    m_isFound = true;
    try {
      Parser(*this).Read(std::string(std::istreambuf_iterator(file), {}));
      m_problem = "Message not found in file \"" + fileName + "\".";
    } catch (const std::exception& exception) {
      m_problem = "The file \"" + fileName + "\" is broken: " + exception.what() + ".";
      m_isMalformed = true;
    }
    return;
  }
  m_problem = "Could not open error message files - Check that \"" + candidates[0] + "\" or \"" +
              candidates[1] + "\" exists and is accessible.";
}

}  // namespace Kovra::DSI
