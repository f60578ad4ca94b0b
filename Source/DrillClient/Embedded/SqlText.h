#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Drill {

/// Encloses an identifier or a string literal in quotes, and doubles the quotes inside it.
std::string Quote(std::string_view text, char quote);

/// The schemas of a connection.
struct Schemas {
  std::vector<std::string> names;
  std::string current;  ///< the schema of unqualified names; may be empty

  /// Looks up a schema case-insensitively. Returns its spelling in `names`, or nullopt if it doesn't exist.
  std::optional<std::string> find(std::string_view name) const;
  /// Looks up a schema by a name in SQL syntax, which may have quotes, dots and the catalog. If the schema
  /// doesn't exist, throws a DrillClientError that lists the existing ones.
  std::string require(std::string_view text) const;
};

/// The action that the embedded databases take for a Drill statement.
struct Translation {
  enum Kind {
    Run,          ///< Run `sql`.
    Describe,     ///< Describe the columns of `sql`, without returning rows.
    ReplaceView,  ///< Drop the view `name` if it exists, then run `sql` to create it.
    UseSchema,    ///< Make `name` the current schema.
    Ignore,       ///< Do nothing: the statement concerns a server's options or caches.
  } kind;
  std::string sql, name;
};

/// Translates a statement from Drill's SQL to SQLite's. Throws a DrillClientError if USE or SHOW names an
/// unknown schema.
Translation Translate(std::string_view sql, const Schemas& schemas);

}  // namespace Drill
