#pragma once

#include <cstddef>
#include <string_view>

// Steps through SQL. Each function answers where the thing ends that begins at a place, or that same place if
// none does. What isn't closed ends with the text.
namespace Kovra::DriverSupport::DSSqlText {

std::size_t SkipLiteralOrComment(std::u16string_view sql, std::size_t begin);
// In any of the quotes that servers know: `name`, "name" or [name].
std::size_t SkipQuotedName(std::u16string_view sql, std::size_t begin);

}  // namespace Kovra::DriverSupport::DSSqlText
