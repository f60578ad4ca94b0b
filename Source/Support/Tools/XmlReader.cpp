/*
 * Runs Expat over a complete document and forwards its events to the virtual callbacks. The
 * handlers go through ParseState::Run, which records the message of an exception and stops the
 * parser. Read then throws that message, or Expat's own, with the line number.
 */
#include "Support/Tools/XmlReader.h"

#include <expat.h>

#include <exception>
#include <memory>
#include <new>
#include <stdexcept>

namespace Kovra::Support {
namespace {

// Expat 2.9 adds this function and deprecates the older one.
#if XML_MAJOR_VERSION == 2 && XML_MINOR_VERSION < 9
constexpr auto XML_GetCurrentLineNumber64 = XML_GetCurrentLineNumber;
#endif

struct ParserDeleter {
  void operator()(XML_Parser parser) const { XML_ParserFree(parser); }
};

// Lives on the stack of Read for one parse and reaches the handlers as Expat's user data.
struct ParseState {
  XmlReader& reader;
  std::unique_ptr<std::remove_pointer_t<XML_Parser>, ParserDeleter> parser;
  std::string problem;

  // Runs a callback and stops the parser if it throws. Exceptions must not unwind through Expat, a C library.
  template <class Handler>
  static void Run(void* self, Handler handler) noexcept {
    auto& [reader, parser, problem] = *static_cast<ParseState*>(self);
    // Run is noexcept, so a callback that throws something not derived from std::exception
    // terminates the process.
    try {
      handler(reader);
    } catch (const std::exception& exception) {
      problem = exception.what();
      // Makes XML_Parse return an error, which leads Read to the recorded problem.
      XML_StopParser(parser.get(), false);
    }
  }
};

}  // namespace

void XmlReader::Read(std::string_view text) {
  ParseState state{*this, decltype(ParseState::parser)(XML_ParserCreate(nullptr)), ""};
  const XML_Parser parser = state.parser.get();
  if (!parser) throw std::bad_alloc();
  XML_SetUserData(parser, &state);
  XML_SetElementHandler(
      parser,
      [](void* self, const char* name, const char** attributes) {
        ParseState::Run(self, [&](XmlReader& reader) { reader.StartElement(name, attributes); });
      },
      [](void* self, const char*) { ParseState::Run(self, [](XmlReader& reader) { reader.EndElement(); }); });
  // Expat may split one stretch of text into several pieces, so AddText can be called repeatedly
  // between two tags.
  XML_SetCharacterDataHandler(parser, [](void* self, const char* piece, int length) {
    ParseState::Run(self, [&](XmlReader& reader) {
      reader.AddText({piece, static_cast<std::size_t>(length)});
    });
  });

  if (XML_Parse(parser, text.data(), static_cast<int>(text.size()), true) == XML_STATUS_OK) return;
  // A callback's message takes precedence, because Expat would report only that parsing was
  // aborted.
  if (state.problem.empty()) state.problem = XML_ErrorString(XML_GetErrorCode(parser));
  throw std::runtime_error("line " + std::to_string(XML_GetCurrentLineNumber64(parser)) + ": " +
                           state.problem);
}

}  // namespace Kovra::Support
