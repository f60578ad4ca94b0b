#pragma once

#include <string>
#include <string_view>

namespace Kovra::Support {

// Reads an XML text and tells a derived class what stands in it.
class XmlReader {
 public:
  virtual ~XmlReader() = default;
  // Throws a std::runtime_error with the line and with what is wrong there, also if that is what one of the
  // functions below threw.
  void Read(std::string_view text);

 protected:
  // `attributes` are names and values in turn, with a null pointer behind the last.
  virtual void StartElement(const std::string& name, const char** attributes) = 0;
  virtual void EndElement() = 0;
  virtual void AddText(std::string_view text) = 0;
};

}  // namespace Kovra::Support
