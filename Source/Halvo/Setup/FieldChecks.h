#pragma once

#include <string_view>

// Syntax checks for the input fields of the main setup window. Each runs in linear time.
namespace Kovra::Halvo::FieldChecks {

bool IsHostName(std::u16string_view text);
bool IsPort(std::u16string_view text);                // 1 to 65535
bool IsQuorum(std::u16string_view text);              // host:port,host:port; only the last port is checked
bool IsClusterId(std::u16string_view text);           // a name, or a path such as /drill/drillbits1
bool IsAdvancedProperties(std::u16string_view text);  // key=value; key=value

}  // namespace Kovra::Halvo::FieldChecks
