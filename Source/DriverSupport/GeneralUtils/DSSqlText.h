#pragma once

#include <cstddef>
#include <string_view>

// Helpers for scanning SQL statements. Each function returns the position after the token that starts at
// `begin`, or `begin` if no such token starts there. An unterminated token extends to the end of the
// statement.
namespace Kovra::DriverSupport::DSSqlText {

// Skips a 'string literal', a line comment after -- or //, or a /* block comment */.
std::size_t SkipLiteralOrComment(std::u16string_view sql, std::size_t begin);
// Skips a quoted identifier in any of the three styles: `name`, "name" or [name].
std::size_t SkipQuotedName(std::u16string_view sql, std::size_t begin);

}  // namespace Kovra::DriverSupport::DSSqlText
