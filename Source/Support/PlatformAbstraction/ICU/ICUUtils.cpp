#include "Support/PlatformAbstraction/ICU/ICUUtils.h"

#include <unicode/ucnv.h>

#include <string_view>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"
#include "Support/StringUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support::ICUUtils {
namespace {

// Additional encoding names, each with its index in the table in EncodingTraits.cpp.
constexpr struct {
  std::string_view name;
  int encoding;
} kAliases[] = {
    {"ISO-2022-JP-1", 17}, {"SHIFT-JIS", 18},     {"ISO-646-IRV", 20},  {"ISO-2022-KR", 22},
    {"ISO-2022-JP", 24},   {"ISO-2022-JP-2", 25}, {"TIS-620", 90},      {"WINDOWS-949", 111},
    {"IBM-1363", 112},     {"WINDOWS-936", 113},  {"WINDOWS-950", 115},
};

EncodingType Find(std::string_view name) {
  using StringUtils::EqualsIgnoringCase;
  for (int i = 0; i < kEncodingCount; ++i) {
    const auto encoding = static_cast<EncodingType>(i);
    if (EqualsIgnoringCase(name, EncodingTraits::GetEncodingName(encoding))) return encoding;
  }
  for (const auto& alias : kAliases) {
    if (EqualsIgnoringCase(name, alias.name)) return static_cast<EncodingType>(alias.encoding);
  }
  KOVRA_TRACE(1, "Invalid converter name: %s", std::string(name).c_str());
  return EncodingType::None;
}

}  // namespace

EncodingType GetEncodingEnum(const std::string& name) {
  if (const EncodingType encoding = Find(name); encoding != EncodingType::None) return encoding;

  UErrorCode status = U_ZERO_ERROR;
  const std::uint16_t count = ucnv_countAliases(name.c_str(), &status);
  for (std::uint16_t i = 0; i < count; ++i) {
    status = U_ZERO_ERROR;
    const char* alias = ucnv_getAlias(name.c_str(), i, &status);
    if (U_FAILURE(status) || !alias) continue;
    if (const EncodingType encoding = Find(alias); encoding != EncodingType::None) {
      KOVRA_TRACE(1, "Found alias \"%s\"/%s", alias, EncodingTraits::GetEncodingName(encoding));
      return encoding;
    }
  }
  KOVRA_THROW(ProductException(u"EncodingNotRecog"));
}

EncodingType GetDefaultConverterName() { return GetEncodingEnum(ucnv_getDefaultName()); }

}  // namespace Kovra::Support::ICUUtils
