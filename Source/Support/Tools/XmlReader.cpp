#include "Support/Tools/XmlReader.h"

#include <expat.h>

#include <exception>
#include <memory>
#include <new>
#include <stdexcept>

namespace Kovra::Support {
namespace {

struct Closer {
  void operator()(XML_Parser parser) const { XML_ParserFree(parser); }
};

struct Reading {
  XmlReader& reader;
  std::unique_ptr<std::remove_pointer_t<XML_Parser>, Closer> parser;
  std::string problem;

  // No exception may cross the parser, which is written in C.
  template <class Handler>
  static void Run(void* self, Handler handler) noexcept {
    auto& [reader, parser, problem] = *static_cast<Reading*>(self);
    try {
      handler(reader);
    } catch (const std::exception& exception) {
      problem = exception.what();
      XML_StopParser(parser.get(), false);
    }
  }
};

}  // namespace

void XmlReader::Read(std::string_view text) {
  Reading reading{*this, decltype(Reading::parser)(XML_ParserCreate(nullptr)), ""};
  const XML_Parser parser = reading.parser.get();
  if (!parser) throw std::bad_alloc();
  XML_SetUserData(parser, &reading);
  XML_SetElementHandler(
      parser,
      [](void* self, const char* name, const char** attributes) {
        Reading::Run(self, [&](XmlReader& reader) { reader.StartElement(name, attributes); });
      },
      [](void* self, const char*) { Reading::Run(self, [](XmlReader& reader) { reader.EndElement(); }); });
  XML_SetCharacterDataHandler(parser, [](void* self, const char* piece, int length) {
    Reading::Run(self, [&](XmlReader& reader) { reader.AddText({piece, static_cast<std::size_t>(length)}); });
  });

  if (XML_Parse(parser, text.data(), static_cast<int>(text.size()), true) == XML_STATUS_OK) return;
  if (reading.problem.empty()) reading.problem = XML_ErrorString(XML_GetErrorCode(parser));
  throw std::runtime_error("line " + std::to_string(XML_GetCurrentLineNumber(parser)) + ": " +
                           reading.problem);
}

}  // namespace Kovra::Support
