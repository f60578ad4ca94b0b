#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace Kovra::Support {

// A GUID value: the 16 bytes of ODBC's SQLGUID, followed by a validity flag.
struct TDWGuid {
  std::uint32_t Data1 = 0;
  std::uint16_t Data2 = 0;
  std::uint16_t Data3 = 0;
  std::array<std::uint8_t, 8> Data4{};
  bool isValid = false;

  // Parses 8-4-4-4-12 hexadecimal digits, optionally in braces and surrounded by spaces. A malformed string
  // makes the value invalid, and Set throws SupportException or returns false.
  bool Set(std::string_view text, bool throwOnError);

  // Returns the 36 characters of the GUID, in upper case and without braces.
  std::array<char, 36> ToString() const;

  bool operator==(const TDWGuid&) const = default;
};

}  // namespace Kovra::Support
