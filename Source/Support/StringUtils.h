#pragma once

#include <string>
#include <string_view>

// What std::string doesn't offer. White space is ASCII white space, whatever the locale.
namespace Kovra::Support::StringUtils {

void TrimLeft(std::string& text);
void TrimRight(std::string& text);

// Goes on behind what it inserted, so `to` may contain `from`.
void ReplaceAll(std::string& text, std::string_view from, std::string_view to);

void ToUpper(std::string& text);  // ASCII letters

}  // namespace Kovra::Support::StringUtils
