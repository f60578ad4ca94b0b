#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace Kovra::Support {

// The value of a GUID: the 16 bytes that applications see, and whether they came from well-formed text.
struct TDWGuid {
  std::uint32_t Data1 = 0;
  std::uint16_t Data2 = 0;
  std::uint16_t Data3 = 0;
  std::array<std::uint8_t, 8> Data4{};
  bool isValid = false;

  // Reads 8-4-4-4-12 hexadecimal digits, perhaps in braces and with blanks around them. Other text throws a
  // SupportException, or gives false and a value that is not valid.
  bool Set(std::string_view text, bool throwOnError);

  // The 36 characters without braces, in upper case.
  std::array<char, 36> ToString() const;

  bool operator==(const TDWGuid&) const = default;
};

}  // namespace Kovra::Support
