#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "DSI/Types/ICollation.h"

namespace Kovra::DSI {

// A pattern of SQL's LIKE over texts in one encoding: "%" stands for any text, "_" for any one character, and
// the escape character takes the meaning from the one behind it. More blanks at a value's end don't matter.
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
  bool Take(const Step& step, std::string_view& text) const;
  bool IsBlank(std::string_view text) const;

  const Support::EncodingType m_encoding;
  const std::string m_blank;
  std::vector<Step> m_steps;
};

}  // namespace Kovra::DSI
