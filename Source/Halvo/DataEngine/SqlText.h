#pragma once

#include <string_view>

#include "Support/kovra_wstring.h"

// What the driver has to know of the SQL that passes through it.
namespace Kovra::Halvo {

enum class StatementKind {
  Query,
  Action,  // answers whether it went well
  Describe,
  ShowTables,
  ShowFiles,
  ShowSchemas,
  Report,  // shows something else: may run at any time, as it changes nothing
  Other,   // may be anything
};

// By the first words behind comments.
StatementKind ClassifyStatement(std::u16string_view sql);

// A query for some of another query's columns.
Support::kovra_wstring SelectFrom(const Support::kovra_wstring& columns, const Support::kovra_wstring& query);

// Encloses a name in the server's identifier quote. The quote "[" is closed by "]".
Support::kovra_wstring QuoteIdentifier(Support::kovra_wstring name, std::string_view quote);

}  // namespace Kovra::Halvo
