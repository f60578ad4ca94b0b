#pragma once

#include <string>
#include <string_view>

namespace Kovra::Support {

// An event-based XML parser: a subclass receives the elements and their text. One thread at a time may use
// it.
class XmlReader {
 public:
  virtual ~XmlReader() = default;
  // Parses a document. If it is malformed or a callback throws, throws std::runtime_error with the line
  // number and the reason.
  void Read(std::string_view text);

 protected:
  // `attributes` holds alternating names and values, and ends with a null pointer.
  virtual void StartElement(const std::string& name, const char** attributes) = 0;
  virtual void EndElement() = 0;
  virtual void AddText(std::string_view text) = 0;
};

}  // namespace Kovra::Support
