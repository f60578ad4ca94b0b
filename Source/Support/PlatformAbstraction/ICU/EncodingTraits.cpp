#include "Support/PlatformAbstraction/ICU/EncodingTraits.h"

#include <algorithm>
#include <iterator>
#include <limits>

#include "Support/Tools/Trace.h"

namespace Kovra::Support::EncodingTraits {
namespace {

struct Encoding {
  const char* name;
  std::uint8_t maxCodeUnits;  // The maximum number of code units for one code point.
  bool isAsciiCompatible;
};

// Indexed by EncodingType. The order must not change, because data source properties and type metadata
// identify an encoding by its index.
constexpr Encoding kEncodings[] = {
    {"UTF-8", 4, true},  // 0
    {"UTF-16LE", 2, false},
    {"UTF-16BE", 2, false},
    {"UTF-32LE", 1, false},
    {"UTF-32BE", 1, false},
    {"latin1", 1, true},
    {"cp1252", 1, true},
    {"US-ASCII", 1, true},
    {"ISO-8859-2", 1, true},
    {"ISO-8859-3", 1, true},
    {"ISO-8859-4", 1, true},  // 10
    {"ISO-8859-5", 1, true},
    {"ISO-8859-6", 1, true},
    {"ISO-8859-7", 1, true},
    {"ISO-8859-8", 1, true},
    {"ISO-8859-9", 1, true},
    {"ISO-8859-10", 2, true},
    {"ISO_2022,locale=ja,version=1", 2, false},
    {"SJIS", 2, false},
    {"EUC-JP", 3, false},
    {"ISO_646.irv:1991", 2, true},  // 20
    {"KS-C-5601", 2, false},
    {"ISO_2022,locale=ko,version=0", 2, false},
    {"EUC-KR", 2, false},
    {"ISO_2022,locale=ja,version=0", 2, false},
    {"ISO_2022,locale=ja,version=2", 2, false},
    {"GB-2312", 2, false},
    {"ISO-2022-CN", 2, false},
    {"ISO-2022-CN-EXT", 2, false},
    {"ISO-8859-13", 1, true},
    {"ISO-8859-14", 1, true},  // 30
    {"ISO-8859-15", 1, true},
    {"GBK", 2, false},
    {"HP-ROMAN8", 2, true},
    {"CP850", 1, true},
    {"IBM852", 2, true},
    {"IBM437", 1, true},
    {"Windows-31J", 2, false},
    {"GB2312", 2, false},
    {"BIG5", 2, false},
    {"macintosh", 1, true},  // 40
    {"IBM037", 1, false},
    {"IBM273", 1, false},
    {"IBM277", 1, false},
    {"IBM278", 1, false},
    {"IBM280", 2, false},
    {"IBM284", 1, false},
    {"IBM285", 1, false},
    {"IBM290", 1, false},
    {"IBM297", 1, false},
    {"IBM420", 1, false},  // 50
    {"IBM424", 2, false},
    {"IBM500", 1, false},
    {"IBM851", 2, false},
    {"IBM855", 2, true},
    {"IBM857", 2, true},
    {"IBM860", 2, true},
    {"IBM861", 2, true},
    {"IBM863", 2, true},
    {"IBM864", 2, true},
    {"IBM865", 2, true},  // 60
    {"IBM869", 2, true},
    {"IBM870", 1, false},
    {"IBM871", 2, false},
    {"IBM918", 2, false},
    {"IBM1026", 2, false},
    {"KOI8-R", 1, false},
    {"HZ-GB-2312", 2, false},
    {"IBM866", 1, true},
    {"IBM775", 1, true},
    {"IBM00858", 2, true},  // 70
    {"IBM01140", 2, false},
    {"IBM01141", 2, false},
    {"IBM01142", 2, false},
    {"IBM01143", 2, false},
    {"IBM01144", 2, false},
    {"IBM01145", 2, false},
    {"IBM01146", 2, false},
    {"IBM01147", 2, false},
    {"IBM01148", 2, false},
    {"IBM01149", 2, false},  // 80
    {"IBM1047", 2, false},
    {"cp1250", 1, true},
    {"cp1251", 1, true},
    {"cp1253", 1, false},
    {"cp1254", 1, true},
    {"cp1255", 1, true},
    {"cp1256", 1, true},
    {"cp1257", 1, true},
    {"cp1258", 2, true},
    {"windows-874", 2, false},  // 90
    {"ibm-1250", 1, true},
    {"ibm-5346", 1, true},
    {"ibm-1251", 1, true},
    {"ibm-5347", 1, true},
    {"ibm-1252", 1, true},
    {"ibm-5348", 1, true},
    {"ibm-1253", 1, true},
    {"ibm-5349", 1, true},
    {"ibm-1254", 1, true},
    {"ibm-5350", 1, true},  // 100
    {"ibm-9447", 1, true},
    {"ibm-5351", 1, true},
    {"ibm-9448", 1, true},
    {"ibm-5352", 1, true},
    {"ibm-9449", 1, true},
    {"ibm-5353", 1, true},
    {"ibm-1258", 1, true},
    {"ibm-5354", 1, true},
    {"MS874", 2, false},
    {"ibm-874", 2, false},  // 110
    {"windows-949-2000", 2, false},
    {"ibm-1363_P11B-1998", 2, false},
    {"windows-936-2000", 2, false},
    {"ibm-1386", 2, false},
    {"windows-950-2000", 2, false},
    {"ibm-1373", 2, false},
    {"IBM862", 2, false},
    {"IBM868", 2, false},
    {"td_kanjieuc_0u", 3, false},
    {"td_kanjisjis_0s", 2, false},  // 120
    {"td_ebcdic", 2, false},
    {"td_ebcdic037_0e", 2, false},
    {"td_ebcdic273_0e", 2, false},
    {"td_ebcdic277_0e", 2, false},
    {"td_hangulebcdic933_1ii", 2, false},
    {"td_hangulksc5601_2r4", 2, false},
    {"td_kanjiebcdic5026_0i", 2, false},
    {"td_kanjiebcdic5035_0i", 2, false},
    {"td_katakanaebcdic", 2, false},
    {"td_latin1252_0a", 2, false},  // 130
    {"td_latin1_0a", 2, false},
    {"td_latin9_0a", 2, false},
    {"td_schebcdic935_2ij", 2, false},
    {"td_schgb2312_1t0", 2, false},
    {"td_tchbig5_1r0", 2, false},
    {"td_tchebcdic937_3ib", 2, false},
    {"td_hangul949_7r0", 2, false},
    {"td_schinese936_6r0", 2, false},
    {"td_tchinese950_8r0", 2, false},
};
static_assert(std::size(kEncodings) == kEncodingCount);

const Encoding& Get(EncodingType encoding) {
  const auto index = static_cast<std::uint32_t>(encoding);
  if (index >= std::size(kEncodings)) KOVRA_ABORT("Invalid enum value %d", static_cast<int>(encoding));
  return kEncodings[index];
}

}  // namespace

const char* GetEncodingName(EncodingType encoding) { return Get(encoding).name; }

std::uint8_t GetMaxCodeUnitsPerCodePoint(EncodingType encoding) { return Get(encoding).maxCodeUnits; }

std::uint8_t GetMaxBytesPerCodePoint(EncodingType encoding) {
  return GetMaxCodeUnitsPerCodePoint(encoding) * GetCodeUnitSize(encoding);
}

bool IsAsciiCompatible(EncodingType encoding) { return Get(encoding).isAsciiCompatible; }

std::size_t GetMaxOctetLength(std::size_t characters, EncodingType encoding) {
  const std::size_t bytes = GetMaxBytesPerCodePoint(encoding);
  return std::min(characters, std::numeric_limits<std::size_t>::max() / bytes) * bytes;
}

std::size_t GetMaxConvertedLength(std::size_t length, EncodingType from, EncodingType to) {
  if (from == to) return length;
  const std::size_t toBytes = GetMaxBytesPerCodePoint(to);
  const std::size_t fromBytes = GetCodeUnitSize(from);
  if (length > std::numeric_limits<std::size_t>::max() / toBytes)
    return std::numeric_limits<std::size_t>::max();
  return (length * toBytes + fromBytes - 1) / fromBytes;
}

}  // namespace Kovra::Support::EncodingTraits
