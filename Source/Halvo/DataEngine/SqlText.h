#pragma once

#include <string_view>

#include "Support/kovra_wstring.h"

// Classifies and builds SQL statements for Drill. `identifierQuote` is the server's identifier quote.
namespace Kovra::Halvo {

// The kinds of statement that differ in how the driver determines their columns.
enum class StatementKind {
  Query,
  Action,  // CREATE, DROP, USE and the like, which return the columns "ok" and "summary"
  Describe,
  ShowTables,
  ShowFiles,
  ShowSchemas,
  Report,  // EXPLAIN, DESC or another SHOW; it changes nothing, so it may be run to get its columns
  Other,   // unrecognized; it may have side effects
};

// Returns the position after the white space and comments that start at `at`.
std::size_t SkipBlanks(std::u16string_view sql, std::size_t at);

// Classifies a statement by its first keywords, skipping comments.
StatementKind ClassifyStatement(std::u16string_view sql);

// Removes the semicolons at the end of a statement, which Drill refuses, and any comments after them.
std::u16string_view RemoveFinalSemicolon(std::u16string_view sql, std::string_view identifierQuote);

// Encloses a name in the server's identifier quote. The quote "[" is closed by "]".
Support::kovra_wstring QuoteIdentifier(Support::kovra_wstring name, std::string_view quote);

}  // namespace Kovra::Halvo
