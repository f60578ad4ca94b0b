/*
 * Gives DOUBLE columns their own conversion to text. The factory checks the pair of types and
 * returns null for pairs that it doesn't handle. For the others, SqlToCConverter wraps
 * DoubleToTextFunctor, which formats the number, lets PutText write it to the target in the right
 * encoding, and has Classify turn the outcome into a Report.
 */
#include "Halvo/Core/HVSqlConverterFactory.h"

#include <charconv>

#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCConverter.h"

namespace Kovra::Halvo {
namespace {

using namespace Support;

// Converts SQL_DOUBLE to SQL_C_CHAR or SQL_C_WCHAR with 16 significant digits.
class DoubleToTextFunctor {
 public:
  static constexpr bool kHasSize = false;

  DoubleToTextFunctor(const SqlTypeMetadata& source, const SqlCTypeMetadata& target)
      : m_format(source, target, Direction::SqlToC) {}

  Report operator()(const void* source, std::size_t, TargetBuffer target, std::int64_t& fullLength) const {
    const auto write = [](double value, char* out) {
      // The longest number takes 23 characters: a sign, 16 digits, the point and a five-character
      // exponent, as in -2.225073858507201e-308.
      constexpr std::size_t kMaxLength = 24;
      constexpr int kDigits = 16;
      return static_cast<std::size_t>(
          std::to_chars(out, out + kMaxLength, value, std::chars_format::general, kDigits).ptr - out);
    };
    return m_format.Classify(PutText(FormatFloatingPoint(*static_cast<const double*>(source), write),
                                     m_format.targetEncoding, target, fullLength));
  }

 private:
  Format m_format;
};

}  // namespace

std::unique_ptr<ISqlToCConverter> HVSqlConverterFactory::CreateNewCustomSqlToCConverter(
    const SqlTypeMetadata& source, const SqlCTypeMetadata& target) const {
  const TDWType type = target.GetTDWType();
  if (source.GetTDWType() != TDW_SQL_DOUBLE || (type != TDW_C_CHAR && type != TDW_C_WCHAR)) return nullptr;
  m_log.Log(LogLevel::Info, "Kovra::Halvo", "HVSqlConverterFactory", "CreateNewCustomSqlToCConverter",
            "Using custom converter for type conversion from SQL_DOUBLE to %s",
            type == TDW_C_CHAR ? "SQL_C_CHAR" : "SQL_C_WCHAR");
  return std::make_unique<SqlToCConverter<DoubleToTextFunctor>>(source, target);
}

}  // namespace Kovra::Halvo
