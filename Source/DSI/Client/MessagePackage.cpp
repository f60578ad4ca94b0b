#include "DSI/Client/MessagePackage.h"

#include <expat.h>

#include <charconv>
#include <exception>
#include <fstream>
#include <functional>
#include <iterator>
#include <memory>
#include <stdexcept>

namespace Kovra::DSI {

class MessagePackage::Parser {
 public:
  explicit Parser(MessagePackage& package) : m_package(package), m_parser(XML_ParserCreate(nullptr)) {
    if (!m_parser) throw std::bad_alloc();
    XML_SetUserData(m_parser.get(), this);
    XML_SetElementHandler(
        m_parser.get(),
        [](void* self, const char* name, const char** attributes) {
          static_cast<Parser*>(self)->Run([&](Parser& parser) { parser.StartElement(name, attributes); });
        },
        [](void* self, const char*) { static_cast<Parser*>(self)->Run(&Parser::EndElement); });
    XML_SetCharacterDataHandler(m_parser.get(), [](void* self, const char* text, int length) {
      static_cast<Parser*>(self)->Run(
          [&](Parser& parser) { parser.m_text.append(text, static_cast<std::size_t>(length)); });
    });
  }

  // Throws what is wrong with the file, after it kept the messages before that place.
  void Parse(const std::string& content) {
    if (XML_Parse(m_parser.get(), content.data(), static_cast<int>(content.size()), true) == XML_STATUS_OK)
      return;
    if (m_problem.empty()) m_problem = XML_ErrorString(XML_GetErrorCode(m_parser.get()));
    throw std::runtime_error("line " + std::to_string(XML_GetCurrentLineNumber(m_parser.get())) + ": " +
                             m_problem);
  }

 private:
  // No exception may cross the parser, which is written in C.
  template <class Handler>
  void Run(Handler handler) noexcept {
    try {
      std::invoke(handler, *this);
    } catch (const std::exception& exception) {
      m_problem = exception.what();
      XML_StopParser(m_parser.get(), false);
    }
  }

  void StartElement(const std::string& name, const char** attributes) {
    static constexpr const char* kExpected[] = {"Messages", "Package", "Error"};
    if (m_depth >= std::size(kExpected) || name != kExpected[m_depth])
      throw std::runtime_error("the element \"" + name + "\" doesn't belong there");
    ++m_depth;
    if (name == "Package") {
      m_componentId = GetNumber(attributes, "ID");
      m_defaultComponent = GetText(attributes, "DefaultComponent");
    } else if (name == "Error") {
      m_key = GetText(attributes, "Key");
      m_nativeErrorCode = GetNumber(attributes, "NativeErrorCode");
      const char* component = Find(attributes, "Component");
      m_text = '[';
      m_text += component ? component : m_defaultComponent;
      m_text += "] (" + std::to_string(m_nativeErrorCode) + ") ";
    }
  }

  void EndElement() {
    if (m_depth-- == 3) {
      m_package.m_messages.try_emplace({m_componentId, m_key}, Message{m_nativeErrorCode, std::move(m_text)});
    }
  }

  static const char* Find(const char** attributes, const std::string& name) {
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
    if (error != std::errc() || end != text.data() + text.size())
      throw std::runtime_error("the attribute \"" + name + "\" is not a number");
    return number;
  }

  struct Closer {
    void operator()(XML_Parser parser) const { XML_ParserFree(parser); }
  };

  MessagePackage& m_package;
  std::unique_ptr<std::remove_pointer_t<XML_Parser>, Closer> m_parser;
  std::size_t m_depth = 0;
  std::string m_problem, m_defaultComponent, m_key, m_text;
  std::int32_t m_componentId = 0, m_nativeErrorCode = 0;
};

MessagePackage::MessagePackage(const std::string& folder, const std::string& locale,
                               const std::string& name) {
  const std::string candidates[] = {folder + locale + "/" + name + ".xml",
                                    folder + name + "_" + locale + ".xml"};
  for (const std::string& fileName : candidates) {
    std::ifstream file(fileName, std::ios::binary);
    if (!file) continue;
    try {
      Parser(*this).Parse({std::istreambuf_iterator(file), {}});
      m_problem = "Message not found in file \"" + fileName + "\".";
    } catch (const std::exception& exception) {
      m_problem = "The file \"" + fileName + "\" is broken: " + exception.what() + ".";
    }
    return;
  }
  m_problem = "Could not open error message files - Check that \"" + candidates[0] + "\" or \"" +
              candidates[1] + "\" exists and is accessible.";
}

}  // namespace Kovra::DSI
