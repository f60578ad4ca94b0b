#include "Support/TypedDataWrapper/Conversion/SqlToC/SqlToCFormat.h"

#include <algorithm>

#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Support {
namespace {

constexpr std::uint32_t kAnyPrecision = 10;  // all 32-bit numbers have fewer digits or as many

std::int16_t ClampFractionDigits(std::int16_t precision) { return std::clamp<std::int16_t>(precision, 0, 9); }

IntervalFormat GetIntervalFormat(const TypeMetadata& metadata, std::int16_t odbcType) {
  if (!metadata.IsIntervalType()) return {};
  const auto precision =
      static_cast<std::uint32_t>(std::min<std::size_t>(metadata.GetLength(), kAnyPrecision));
  return {static_cast<SQLINTERVAL>(GetDatetimeIntervalCode(odbcType)), precision,
          ClampFractionDigits(metadata.GetPrecision())};
}

// Of the intervals that become other intervals, only these have their leading field checked.
bool IsLeadingPrecisionChecked(TDWType source, TDWType target) {
  if (target == TDW_C_INTERVAL_SECOND) return true;
  return source == TDW_SQL_INTERVAL_DAY_TO_HOUR &&
         (target == TDW_C_INTERVAL_DAY_TO_HOUR || target == TDW_C_INTERVAL_DAY_TO_MINUTE ||
          target == TDW_C_INTERVAL_DAY_TO_SECOND);
}

}  // namespace

SqlToCFormat::SqlToCFormat(const SqlTypeMetadata& source, const SqlCTypeMetadata& target)
    : sourceEncoding(source.GetEncoding()),
      targetEncoding(target.GetEncoding()),
      sourcePrecision(ClampFractionDigits(source.GetPrecision())),
      targetPrecision(target.IsTimeOrTimestampType() ? ClampFractionDigits(target.GetPrecision())
                                                     : target.GetPrecision()),
      targetScale(target.GetScale()),
      sourceInterval(GetIntervalFormat(source, source.GetConciseType())),
      targetInterval(GetIntervalFormat(target, target.GetCType())) {
  // What isn't text itself is written in ASCII.
  if (target.GetTDWType() == TDW_C_CHAR && !source.IsCharacterData()) targetEncoding = EncodingType::UsAscii;
  if (source.IsIntervalType() && !IsLeadingPrecisionChecked(source.GetTDWType(), target.GetTDWType()))
    targetInterval.leadingPrecision = kAnyPrecision;
}

}  // namespace Kovra::Support
