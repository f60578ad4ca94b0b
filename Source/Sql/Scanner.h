#pragma once

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

// Splits SQL statements into tokens like Drill's parser. A statement is a string of char or char16_t.
namespace Kovra::Sql {

enum class TokenKind { Space, Comment, Word, Number, StringLiteral, QuotedName, Symbol };

template <class Char>
struct Token {
  TokenKind kind;
  std::basic_string_view<Char> text;  // with its quotes

  bool IsBlank() const { return kind == TokenKind::Space || kind == TokenKind::Comment; }
  bool IsName() const { return kind == TokenKind::Word || kind == TokenKind::QuotedName; }
  bool Is(char symbol) const { return text.size() == 1 && text[0] == static_cast<Char>(symbol); }

  // Returns a quoted name or 'string literal' without its quotes, and any other token unchanged.
  std::basic_string<Char> Unquote() const {
    if (kind != TokenKind::QuotedName && text[0] != '\'') return std::basic_string(text);
    const Char quote = text[0] == '[' ? ']' : text[0];
    std::basic_string<Char> result;
    for (std::size_t i = 1; i < text.size(); ++i) {
      if (text[i] == quote && (++i == text.size() || text[i] != quote)) break;
      result += text[i];
    }
    return result;
  }
};

template <class Char>
constexpr bool IsSpace(Char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}
template <class Char>
constexpr bool IsDigit(Char c) {
  return c >= '0' && c <= '9';
}
template <class Char>
constexpr bool IsWordCharacter(Char c) {
  return IsDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == '$' ||
         static_cast<char32_t>(c) >= 0x80;
}

// Returns the first token of `sql`, which must not be empty. An unterminated comment, literal or name extends
// to the end. A line comment includes the line end that closes it. Names can be quoted as `name` or "name".
// Square brackets quote a name only if the data source's `identifierQuote` is "["; otherwise they are symbols
// that enclose a subscript.
template <class Char>
Token<Char> ReadToken(std::basic_string_view<Char> sql, std::string_view identifierQuote) {
  const auto token = [&](TokenKind kind, std::size_t size) { return Token<Char>{kind, sql.substr(0, size)}; };
  const auto sizeWhile = [&](auto condition) {
    return static_cast<std::size_t>(std::ranges::find_if_not(sql, condition) - sql.begin());
  };
  const auto quoted = [&](TokenKind kind, std::size_t open, bool hasBackslashEscapes) {
    const Char close = sql[open] == '[' ? ']' : sql[open];
    for (std::size_t at = open + 1; at < sql.size(); ++at) {
      if (hasBackslashEscapes && sql[at] == '\\') {
        ++at;
      } else if (sql[at] == close) {
        if (at + 1 == sql.size() || sql[at + 1] != close) return token(kind, at + 1);
        ++at;  // a doubled quote stands for one
      }
    }
    return token(kind, sql.size());
  };

  const Char first = sql[0], second = sql.size() > 1 ? sql[1] : Char();
  if (IsSpace(first)) return token(TokenKind::Space, sizeWhile(IsSpace<Char>));
  if ((first == '-' || first == '/') && second == first)
    return token(TokenKind::Comment, sizeWhile([](Char c) { return c != '\n' && c != '\r'; }) + 1);
  if (first == '/' && second == '*') {
    constexpr Char kEnd[] = {'*', '/'};
    const std::size_t end = sql.find(kEnd, 2, 2);
    return token(TokenKind::Comment, end == sql.npos ? end : end + 2);
  }
  if (first == '\'') return quoted(TokenKind::StringLiteral, 0, false);
  if ((first == 'E' || first == 'e') && second == '\'') return quoted(TokenKind::StringLiteral, 1, true);
  if (first == '`' || first == '"' || (first == '[' && identifierQuote == "["))
    return quoted(TokenKind::QuotedName, 0, false);
  if (IsDigit(first) || (first == '.' && IsDigit(second)))
    return token(TokenKind::Number, sizeWhile([](Char c) { return IsWordCharacter(c) || c == '.'; }));
  if (IsWordCharacter(first)) return token(TokenKind::Word, sizeWhile(IsWordCharacter<Char>));
  return token(TokenKind::Symbol, 1);
}

// Returns the tokens of a statement, except white space and comments. See ReadToken for `identifierQuote`.
template <class Char>
std::vector<Token<Char>> Tokenize(std::basic_string_view<Char> sql, std::string_view identifierQuote) {
  std::vector<Token<Char>> tokens;
  while (!sql.empty()) {
    const auto token = ReadToken(sql, identifierQuote);
    if (!token.IsBlank()) tokens.push_back(token);
    sql.remove_prefix(token.text.size());
  }
  return tokens;
}

}  // namespace Kovra::Sql
