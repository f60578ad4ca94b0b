#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Drill {

/// A name or a text between quotes, with those inside it doubled.
std::string Quote(std::string_view text, char quote);

/// The schemas of a connection, and the one where it looks up names without a schema (or none).
struct Schemas {
  std::vector<std::string> names;
  std::string current;

  /// The schema's name as it stands in `names`.
  std::optional<std::string> find(std::string_view name) const;
  /// The same for a name as users write it: with quotes and dots, or with the catalog before it. Throws a
  /// DrillClientError that tells which schemas there are.
  std::string require(std::string_view text) const;
};

/// What the engine does for a statement. Drill has statements that SQLite lacks.
struct Translation {
  enum Kind {
    Run,          ///< `sql`
    Describe,     ///< `sql`, but only its columns are wanted
    ReplaceView,  ///< `sql` creates the view `name`, in place of the one that may be there
    UseSchema,    ///< names without a schema are looked up in `name` from now on
    Nothing,      ///< options and caches that only a server has
  } kind;
  std::string sql, name;
};

Translation Translate(std::string_view sql, const Schemas& schemas);

}  // namespace Drill
