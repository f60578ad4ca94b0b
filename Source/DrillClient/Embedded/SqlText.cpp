#include "DrillClient/Embedded/SqlText.h"

#include <algorithm>
#include <initializer_list>

#include "DrillClient/Ascii.h"
#include "DrillClient/DrillClient.h"
#include "Sql/Scanner.h"

namespace Drill {
namespace {

constexpr std::string_view kCatalog = "DRILL";

using Token = Kovra::Sql::Token<char>;
using Kovra::Sql::TokenKind;

// SQLite accepts [name].
std::vector<Token> Tokenize(std::string_view sql) { return Kovra::Sql::Tokenize(sql, "["); }

using Name = std::vector<std::string>;  // the parts of a qualified name, without quotes

std::string Join(const Name& name, std::size_t first, std::size_t last, std::string_view separator = ".") {
  std::string text;
  for (std::size_t i = first; i < last; ++i) text.append(i == first ? "" : separator).append(name[i]);
  return text;
}

// The start of a qualified name: the optional catalog and the schema. `parts` counts the name parts of both.
struct Prefix {
  std::size_t parts = 0;
  std::string schema;
};

Prefix FindPrefix(const Name& name, const Schemas& schemas) {
  const std::size_t first = name.size() > 2 && EqualsIgnoreCase(name[0], kCatalog) ? 1 : 0;
  for (std::size_t last = name.size() - 1; last > first; --last) {
    if (auto schema = schemas.find(Join(name, first, last))) return {last, *schema};
  }
  // Remove the catalog even before an unknown schema, so that SQLite's error names the schema.
  return first == 0 ? Prefix{} : Prefix{2, name[1]};
}

// Parses a statement token by token. take() and takeFromEnd() consume tokens only if all the words match.
class Reader {
 public:
  explicit Reader(std::string_view sql) : m_tokens(Tokenize(sql)) {
    while (!m_tokens.empty() && m_tokens.back().text == ";") m_tokens.pop_back();
  }

  bool atEnd() const { return m_at == m_tokens.size(); }
  std::string_view rest() const {
    return atEnd() ? "" : std::string_view(m_tokens[m_at].text.begin(), m_tokens.back().text.end());
  }

  bool take(std::initializer_list<std::string_view> words) {
    const bool found = matches(words, m_at);
    if (found) m_at += words.size();
    return found;
  }

  bool takeFromEnd(std::initializer_list<std::string_view> words) {
    const bool found =
        m_tokens.size() > m_at + words.size() && matches(words, m_tokens.size() - words.size());
    if (found) m_tokens.resize(m_tokens.size() - words.size());
    return found;
  }

  // Returns whether each closing parenthesis in the remaining tokens has its opening one among them.
  bool isBalanced() const {
    int depth = 0;
    for (std::size_t i = m_at; i < m_tokens.size() && depth >= 0; ++i)
      depth += (m_tokens[i].text == "(") - (m_tokens[i].text == ")");
    return depth >= 0;
  }

  Name takeName() {
    Name name;
    do {
      if (atEnd() || !m_tokens[m_at].IsName()) return {};
      name.push_back(m_tokens[m_at++].Unquote());
    } while (take({"."}));
    return name;
  }

  std::string takeStringLiteral() {
    return atEnd() || m_tokens[m_at].kind != TokenKind::StringLiteral ? "" : m_tokens[m_at++].Unquote();
  }

 private:
  bool matches(std::initializer_list<std::string_view> words, std::size_t at) const {
    return at + words.size() <= m_tokens.size() &&
           std::equal(words.begin(), words.end(), m_tokens.begin() + at, [](auto word, const Token& token) {
             return token.kind != TokenKind::QuotedName && EqualsIgnoreCase(word, token.text);
           });
  }

  std::vector<Token> m_tokens;
  std::size_t m_at = 0;
};

struct Table {
  std::string schema, name;  // `schema` is empty if the name is unqualified and no schema is current

  Table(const Name& parts, const Schemas& schemas) {
    const Prefix prefix = FindPrefix(parts, schemas);
    schema = prefix.parts == 0 ? schemas.current : prefix.schema;
    name = Join(parts, prefix.parts, parts.size());
  }
  // Returns the name in SQLite's syntax: "schema"."table".
  std::string quoted() const { return (schema.empty() ? "" : Quote(schema, '"') + ".") + Quote(name, '"'); }
};

std::string RequireSchema(Name name, const Schemas& schemas) {
  name.emplace_back();  // FindPrefix expects a table name at the end.
  const Prefix prefix = FindPrefix(name, schemas);
  if (prefix.parts + 1 == name.size() && schemas.find(prefix.schema)) return prefix.schema;
  throw DrillClientError{
      QRY_FAILURE, "There is no schema \"" + Join(name, 0, name.size() - 1) +
                       "\". The schemas are: " + Join(schemas.names, 0, schemas.names.size(), ", ") + "."};
}

// SQLite accepts only "schema"."table", so this removes the catalog and turns a schema name with dots into
// one quoted identifier.
std::string RewriteNames(std::string_view sql, const Schemas& schemas) {
  const std::vector<Token> tokens = Tokenize(sql);
  std::string result;
  const char* copied = sql.data();
  for (std::size_t i = 0; i < tokens.size(); ++i) {
    if (!tokens[i].IsName()) continue;
    const std::size_t first = i;
    Name name{tokens[i].Unquote()};
    for (; i + 2 < tokens.size() && tokens[i + 1].text == "."; i += 2)
      name.push_back(tokens[i + 2].Unquote());
    const Prefix prefix = FindPrefix(name, schemas);
    if (prefix.parts < 2) continue;
    result.append(copied, tokens[first].text.data()).append(Quote(prefix.schema, '"'));
    copied = tokens[first + 2 * (prefix.parts - 1)].text.end();
  }
  return result.append(copied, sql.data() + sql.size());
}

// Drill accepts {fn f(x)} and // comments, but SQLite doesn't. Comments and the escape syntax are replaced
// with spaces.
std::string RemoveEscapesAndComments(std::string_view sql) {
  std::string result(sql.size(), ' ');
  const std::vector<Token> tokens = Tokenize(sql);
  std::size_t openEscapes = 0;
  for (std::size_t i = 0; i < tokens.size(); ++i) {
    if (tokens[i].Is('{') && i + 1 < tokens.size() && EqualsIgnoreCase(tokens[i + 1].text, "fn")) {
      ++openEscapes;
      ++i;
    } else if (tokens[i].Is('}') && openEscapes > 0) {
      --openEscapes;
    } else {
      std::ranges::copy(tokens[i].text, &result[tokens[i].text.data() - sql.data()]);
    }
  }
  return result;
}

std::string Condition(std::string_view column, std::string_view comparison, std::string_view value) {
  return std::string(column).append(comparison) + Quote(value, '\'');
}

struct ShowStatement {
  std::string_view word, query, schemaColumn, nameColumn;
};
constexpr ShowStatement kShowStatements[] = {
    {"DATABASES", "SELECT SCHEMA_NAME FROM INFORMATION_SCHEMA.SCHEMATA", "", "SCHEMA_NAME"},
    {"SCHEMAS", "SELECT SCHEMA_NAME FROM INFORMATION_SCHEMA.SCHEMATA", "", "SCHEMA_NAME"},
    {"TABLES", "SELECT TABLE_SCHEMA, TABLE_NAME FROM INFORMATION_SCHEMA.\"TABLES\"", "TABLE_SCHEMA",
     "TABLE_NAME"},
    {"FILES",
     "SELECT name, isDirectory, isFile, length, owner, \"group\", permissions, accessTime, modificationTime "
     "FROM INFORMATION_SCHEMA.FILES",
     "SCHEMA_NAME", "name"},
};

// Translates SHOW ... [FROM schema] [LIKE 'pattern'] to a query. Returns an empty string for any other form.
std::string TranslateShow(Reader& reader, const Schemas& schemas) {
  for (const ShowStatement& show : kShowStatements) {
    if (!reader.take({show.word})) continue;
    std::string schema, conditions = " WHERE TRUE";
    if (!show.schemaColumn.empty()) {
      const bool given = reader.take({"FROM"}) || reader.take({"IN"});
      schema = given ? RequireSchema(reader.takeName(), schemas) : schemas.current;
    }
    if (!schema.empty()) conditions += " AND " + Condition(show.schemaColumn, " = ", schema);
    if (reader.take({"LIKE"}))
      conditions += " AND " + Condition(show.nameColumn, " LIKE ", reader.takeStringLiteral());
    return reader.atEnd() ? std::string(show.query).append(conditions + " ORDER BY ").append(show.nameColumn)
                          : "";
  }
  return {};
}

// Translates DESCRIBE table [column] to a query. Returns an empty string for any other form.
std::string TranslateDescribe(Reader& reader, const Schemas& schemas) {
  reader.take({"TABLE"});
  const Name name = reader.takeName();
  if (name.empty()) return {};
  const Table table(name, schemas);
  std::string sql = "SELECT COLUMN_NAME, DATA_TYPE, IS_NULLABLE FROM INFORMATION_SCHEMA.COLUMNS WHERE " +
                    Condition("TABLE_NAME", " COLLATE NOCASE = ", table.name);
  if (!table.schema.empty()) sql += " AND " + Condition("TABLE_SCHEMA", " = ", table.schema);
  if (const Name column = reader.takeName(); !column.empty())
    sql += " AND " + Condition("COLUMN_NAME", " COLLATE NOCASE = ", column[0]);
  // This condition is always true, but makes SQLite report an error if the table doesn't exist.
  sql += " AND (SELECT 1 FROM " + table.quoted() + " LIMIT 0) IS NULL";
  return reader.atEnd() ? sql + " ORDER BY ORDINAL_POSITION" : "";
}

// Returns the query inside "SELECT * FROM (query) T", or else `sql`. A client describes a query by wrapping
// it so, and expects its column names, but SQLite renames a subquery's duplicate columns.
std::string_view UnwrapQuery(std::string_view sql) {
  Reader reader(sql);
  if (!reader.take({"SELECT", "*", "FROM", "("}) || !reader.takeFromEnd({")", "T"}) || !reader.isBalanced())
    return sql;
  const std::string_view query = reader.rest();
  return reader.take({"SELECT"}) || reader.take({"WITH"}) ? query : sql;
}

}  // namespace

std::string Quote(std::string_view text, char quote) {
  std::string result(1, quote);
  for (const char c : text) result.append(c == quote ? 2 : 1, c);
  return result += quote;
}

std::optional<std::string> Schemas::find(std::string_view name) const {
  const auto found =
      std::find_if(names.begin(), names.end(), [&](const auto& one) { return EqualsIgnoreCase(one, name); });
  return found == names.end() ? std::nullopt : std::optional(*found);
}

std::string Schemas::require(std::string_view text) const {
  Reader reader(text);
  Name name = reader.takeName();
  return RequireSchema(reader.atEnd() ? name : Name{std::string(text)}, *this);
}

Translation Translate(std::string_view statement, const Schemas& schemas) {
  const std::string sql = RemoveEscapesAndComments(statement);
  Reader reader(sql);
  if (reader.take({"USE"})) return {Translation::UseSchema, "", RequireSchema(reader.takeName(), schemas)};
  if (reader.take({"ALTER", "SESSION"}) || reader.take({"ALTER", "SYSTEM"}) || reader.take({"SET"}) ||
      reader.take({"RESET"}) || reader.take({"REFRESH"}) || reader.take({"ANALYZE", "TABLE"}))
    return {Translation::Ignore, "", ""};

  std::string query;
  if (reader.take({"SHOW"})) {
    query = TranslateShow(reader, schemas);
  } else if (reader.take({"DESCRIBE"})) {
    query = TranslateDescribe(reader, schemas);
  } else if (reader.take({"CREATE", "OR", "REPLACE", "VIEW"})) {
    const std::string_view definition = reader.rest();
    const Name view = reader.takeName();
    if (!view.empty())
      return {Translation::ReplaceView, "CREATE VIEW " + RewriteNames(definition, schemas),
              Table(view, schemas).quoted()};
  } else if (reader.take({"("})) {  // SQLite accepts a query in parentheses only as a subquery.
    query = "SELECT * FROM " + RewriteNames(sql, schemas);
  } else if (const std::string_view all = reader.rest();
             reader.take({"SELECT"}) && reader.takeFromEnd({"LIMIT", "0"})) {
    return {Translation::Describe, RewriteNames(UnwrapQuery({all.data(), reader.rest().end()}), schemas), ""};
  }
  return {Translation::Run, query.empty() ? RewriteNames(sql, schemas) : query, ""};
}

}  // namespace Drill
