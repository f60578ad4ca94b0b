#include "DSI/Client/Metadata/LikeMatcher.h"

#include "DSI/Core/DSIException.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/PlatformAbstraction/ICU/WideStringConverter.h"
#include "Support/Tools/Trace.h"

namespace Kovra::DSI {

using Support::EncodingType;
using Support::kovra_wstring;

LikeMatcher::LikeMatcher(std::string_view pattern, std::string_view escape, EncodingType encoding)
    : m_encoding(encoding), m_blank(EncodeCharacter(' ')) {
  const std::string anyText = EncodeCharacter('%'), anyCharacter = EncodeCharacter('_');
  const auto decode = [&](std::string_view text) {
    return kovra_wstring(text.data(), static_cast<std::int64_t>(text.size()), encoding);
  };
  if (std::string_view rest = escape;
      !escape.empty() && (TakeCharacter(rest) != escape || escape == anyText || escape == anyCharacter))
    KOVRA_THROW(DSIException(Support::DIAG_INVALID_ESC_CHAR, u"InvalidEscapeChar", {decode(escape)}));

  for (std::string_view rest = pattern; !rest.empty();) {
    const std::string_view character = TakeCharacter(rest);
    if (character == escape) {
      const std::string_view escaped = TakeCharacter(rest);
      if (escaped != escape && escaped != anyText && escaped != anyCharacter)
        KOVRA_THROW(DSIException(Support::DIAG_INVALID_ESC_SQNCE, u"InvalidEscapeSequence",
                                 {decode(pattern), decode(escape)}));
      AddLiteral(escaped);
    } else if (character == anyText) {
      m_steps.push_back({Step::Kind::AnyText, {}});
    } else if (character == anyCharacter) {
      m_steps.push_back({Step::Kind::AnyCharacter, {}});
    } else {
      AddLiteral(character);
    }
  }
}

std::string LikeMatcher::EncodeCharacter(char character) const {
  std::string unit(Support::EncodingTraits::GetCodeUnitSize(m_encoding), '\0');
  Support::WideStringConverter::WidenSingleByteText({&character, 1}, unit.data(), unit.size(), m_encoding,
                                                    false);
  return unit;
}

// Removes the first character from `text` and returns its bytes. Returns an empty view if `text` is empty.
std::string_view LikeMatcher::TakeCharacter(std::string_view& text) const {
  std::size_t length = Support::EncodingTraits::GetCodeUnitSize(m_encoding);
  if (m_encoding == EncodingType::Utf8) {
    while (length < text.size() && (text[length] & 0xC0) == 0x80) ++length;
  } else if (length == 2 && text.size() >= 4) {
    // A UTF-16 surrogate pair is one character.
    const std::size_t highByte = m_encoding == EncodingType::Utf16LE;
    if ((text[highByte] & 0xFC) == 0xD8 && (text[highByte + 2] & 0xFC) == 0xDC) length = 4;
  }
  const std::string_view character = text.substr(0, length);
  text.remove_prefix(character.size());
  return character;
}

void LikeMatcher::AddLiteral(std::string_view character) {
  if (m_steps.empty() || m_steps.back().kind != Step::Kind::Literal)
    m_steps.push_back({Step::Kind::Literal, {}});
  m_steps.back().literal += character;
}

bool LikeMatcher::MatchStep(const Step& step, std::string_view& text) const {
  if (step.kind == Step::Kind::AnyCharacter) return !TakeCharacter(text).empty();
  if (!text.starts_with(step.literal)) return false;
  text.remove_prefix(step.literal.size());
  return true;
}

bool LikeMatcher::IsBlank(std::string_view text) const {
  while (text.starts_with(m_blank)) text.remove_prefix(m_blank.size());
  return text.empty();
}

bool LikeMatcher::Match(std::string_view value) const {
  auto step = m_steps.begin();
  auto resume = m_steps.end();  // the step after the most recent "%", if there was one
  std::string_view rest = value, retry;
  for (;;) {
    if (step == m_steps.end()) {
      if (IsBlank(rest)) return true;
    } else if (step->kind == Step::Kind::AnyText) {
      if (++step == m_steps.end()) return true;
      resume = step;
      retry = rest;
      continue;
    } else if (MatchStep(*step, rest)) {
      ++step;
      continue;
    }
    // Backtrack: let the last "%" match one more character.
    if (resume == m_steps.end() || retry.empty()) return false;
    TakeCharacter(retry);
    step = resume;
    rest = retry;
  }
}

}  // namespace Kovra::DSI
