#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "DSI/Types/ICollation.h"

namespace Kovra::DSI {

// Matches strings of one encoding against a SQL LIKE pattern. "%" matches any sequence of characters, "_"
// matches one character, and the escape character makes the next character literal. Extra spaces at the end
// of a value are ignored.
class LikeMatcher final : public ILikeMatcher {
 public:
  LikeMatcher(std::string_view pattern, std::string_view escape, Support::EncodingType encoding);

  bool Match(std::string_view value) const override;

 private:
  struct Step {
    enum class Kind { AnyText, AnyCharacter, Literal } kind;
    std::string literal;
  };

  std::string EncodeCharacter(char character) const;
  std::string_view TakeCharacter(std::string_view& text) const;
  void AddLiteral(std::string_view character);
  bool MatchStep(const Step& step, std::string_view& text) const;
  bool IsBlank(std::string_view text) const;

  const Support::EncodingType m_encoding;
  const std::string m_blank;
  std::vector<Step> m_steps;
};

}  // namespace Kovra::DSI
