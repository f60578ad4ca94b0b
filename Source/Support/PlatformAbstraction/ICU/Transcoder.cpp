#include "Support/PlatformAbstraction/ICU/Transcoder.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <tuple>
#include <utility>

namespace Kovra::Support {
namespace {

static_assert(std::endian::native == std::endian::little);

constexpr std::uint8_t kSubstitute = 0x1A;

// The number of code units in a block. The fast paths convert a whole block at once.
constexpr std::size_t kBlock = 8;

constexpr bool IsSurrogate(char32_t c) { return (c & 0xFFFFF800) == 0xD800; }

// Loads and stores possibly unaligned code units in the byte order kOrder.
template <class UnitType, std::endian kOrder = std::endian::native>
struct CodeUnits {
  using Unit = UnitType;
  template <std::size_t kCount>
  using Units [[gnu::vector_size(kCount * sizeof(Unit))]] = Unit;

  static Unit Load(const unsigned char* at) {
    Unit unit;
    std::memcpy(&unit, at, sizeof unit);
    Order(unit);
    return unit;
  }
  static void Store(unsigned char* at, char32_t value) {
    Unit unit = static_cast<Unit>(value);
    Order(unit);
    std::memcpy(at, &unit, sizeof unit);
  }

  // Swaps the bytes of one code unit or of a vector of them, unless kOrder is the native byte order.
  template <class T>
  static constexpr void Order(T& units) {
    if constexpr (kOrder == std::endian::native) {
    } else if constexpr (sizeof(Unit) == 2) {
      units = units << 8 | units >> 8;
    } else {
      units = units << 24 | (units << 8 & 0xFF0000) | (units >> 8 & 0xFF00) | units >> 24;
    }
  }
};

// Each of the following structs describes one encoding with three members:
// - Read decodes one character and advances `next` past it, or returns why it can't.
// - Write encodes one character and returns its size. It needs four bytes of space for any character.
// - kPlainBelow is the limit below which a character is "plain": one code unit that equals its code point.

struct Utf8 : CodeUnits<std::uint8_t> {
  static constexpr char32_t kPlainBelow = 0x80;

  static TranscodeResult Read(const unsigned char*& next, const unsigned char* end, char32_t& c) {
    const auto areTrails = [](auto... bytes) { return (((bytes ^ 0x80) | ...) & 0xC0) == 0; };
    const unsigned char* const s = next;
    const char32_t lead = s[0];
    if (lead < 0x80) {
      c = lead;
      next += 1;
    } else if (lead < 0xE0) {
      if (lead < 0xC2) return TranscodeResult::Invalid;
      if (end - s < 2) return TranscodeResult::Incomplete;
      if (!areTrails(s[1])) return TranscodeResult::Invalid;
      c = (lead & 0x1F) << 6 | (s[1] & 0x3F);
      next += 2;
    } else if (lead < 0xF0) {
      if (end - s < 3) return TranscodeResult::Incomplete;
      c = (lead & 0x0F) << 12 | (s[1] & 0x3F) << 6 | (s[2] & 0x3F);
      if (!areTrails(s[1], s[2]) || c < 0x800 || IsSurrogate(c)) return TranscodeResult::Invalid;
      next += 3;
    } else {
      if (lead > 0xF4) return TranscodeResult::Invalid;
      if (end - s < 4) return TranscodeResult::Incomplete;
      c = (lead & 0x07) << 18 | (s[1] & 0x3F) << 12 | (s[2] & 0x3F) << 6 | (s[3] & 0x3F);
      if (!areTrails(s[1], s[2], s[3]) || c < 0x10000 || c > 0x10FFFF) return TranscodeResult::Invalid;
      next += 4;
    }
    return TranscodeResult::Done;
  }

  // The encoded bytes of all one-byte and two-byte characters. The table avoids a branch on the length, which
  // would often be mispredicted in text that mixes both.
  static constexpr auto kShort = [] {
    std::array<std::uint16_t, 0x800> bytes{};
    for (std::uint16_t c = 0; c < bytes.size(); ++c) {
      bytes[c] = c < 0x80 ? c : static_cast<std::uint16_t>(0x80C0 | c >> 6 | (c & 0x3F) << 8);
    }
    return bytes;
  }();

  static std::size_t WriteShort(unsigned char* at, char32_t c) {
    const std::uint32_t bytes = kShort[c];
    std::memcpy(at, &bytes, 2);
    return 1 + (bytes >> 15);
  }

  static std::size_t Write(unsigned char* at, char32_t c) {
    if (c < kShort.size()) return WriteShort(at, c);
    if (c < 0x10000) {
      const std::uint32_t bytes = 0x8080E0 | c >> 12 | (c & 0xFC0) << 2 | (c & 0x3F) << 16;
      std::memcpy(at, &bytes, 4);
      return 3;
    }
    const std::uint32_t bytes =
        0x808080F0 | c >> 18 | (c >> 4 & 0x3F00) | (c & 0xFC0) << 10 | (c & 0x3F) << 24;
    std::memcpy(at, &bytes, 4);
    return 4;
  }
};

template <std::endian kOrder>
struct Utf16 : CodeUnits<std::uint16_t, kOrder> {
  using Utf16::CodeUnits::Load;
  using Utf16::CodeUnits::Store;
  static constexpr char32_t kPlainBelow = 0xD800;

  static TranscodeResult Read(const unsigned char*& next, const unsigned char* end, char32_t& c) {
    if (end - next < 2) return TranscodeResult::Incomplete;
    c = Load(next);
    if (IsSurrogate(c)) {
      if (c >= 0xDC00) return TranscodeResult::Invalid;
      if (end - next < 4) return TranscodeResult::Incomplete;
      const char32_t low = Load(next + 2);
      if ((low & 0xFC00) != 0xDC00) return TranscodeResult::Invalid;
      c = 0x10000 + ((c - 0xD800) << 10) + (low - 0xDC00);
      next += 2;
    }
    next += 2;
    return TranscodeResult::Done;
  }

  static std::size_t Write(unsigned char* at, char32_t c) {
    if (c < 0x10000) {
      Store(at, c);
      return 2;
    }
    Store(at, 0xD7C0 + (c >> 10));
    Store(at + 2, 0xDC00 | (c & 0x3FF));
    return 4;
  }
};

template <std::endian kOrder>
struct Utf32 : CodeUnits<std::uint32_t, kOrder> {
  using Utf32::CodeUnits::Load;
  using Utf32::CodeUnits::Store;
  static constexpr char32_t kPlainBelow = 0xD800;

  static TranscodeResult Read(const unsigned char*& next, const unsigned char* end, char32_t& c) {
    if (end - next < 4) return TranscodeResult::Incomplete;
    c = Load(next);
    if (c > 0x10FFFF) return TranscodeResult::Invalid;
    if (IsSurrogate(c)) c = U'\uFFFD';
    next += 4;
    return TranscodeResult::Done;
  }

  static std::size_t Write(unsigned char* at, char32_t c) {
    Store(at, c);
    return 4;
  }
};

struct Latin1 : CodeUnits<std::uint8_t> {
  static constexpr char32_t kPlainBelow = 0x100;

  static TranscodeResult Read(const unsigned char*& next, const unsigned char*, char32_t& c) {
    c = *next++;
    return TranscodeResult::Done;
  }
  static std::size_t Write(unsigned char* at, char32_t c) {
    *at = c < 0x100 ? static_cast<std::uint8_t>(c) : kSubstitute;
    return 1;
  }
};

// The code points of the Windows-1252 bytes 0x80 to 0x9F. An unassigned byte maps to its own value.
constexpr std::array<char16_t, 32> kCp1252High = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178,
};

// A perfect hash for the code points in kCp1252High. It indexes kCp1252Bytes, the reverse table.
constexpr std::uint8_t HashCp1252(char32_t c) { return static_cast<std::uint8_t>(c ^ c >> 8); }

constexpr auto kCp1252Bytes = [] {
  std::array<std::uint8_t, 256> bytes{};
  for (std::size_t i = 0; i < kCp1252High.size(); ++i) {
    bytes[HashCp1252(kCp1252High[i])] = static_cast<std::uint8_t>(0x80 + i);
  }
  return bytes;
}();
static_assert(std::ranges::count(kCp1252Bytes, 0) == 256 - 32);

struct Cp1252 : CodeUnits<std::uint8_t> {
  static constexpr char32_t kPlainBelow = 0x80;

  static bool IsHigh(char32_t c) { return c >= 0x80 && c < 0xA0; }

  static TranscodeResult Read(const unsigned char*& next, const unsigned char*, char32_t& c) {
    c = *next++;
    if (IsHigh(c)) c = kCp1252High[c - 0x80];
    return TranscodeResult::Done;
  }
  static std::size_t Write(unsigned char* at, char32_t c) {
    if (c < 0x100 && !IsHigh(c)) {
      *at = static_cast<std::uint8_t>(c);
    } else {
      const std::uint8_t byte = kCp1252Bytes[HashCp1252(c)];
      *at = byte != 0 && kCp1252High[byte - 0x80] == c ? byte : kSubstitute;
    }
    return 1;
  }
};

// Characters below this limit are plain in both encodings, so their code units only need widening or
// narrowing.
template <class From, class To>
constexpr char32_t kPlainBelow = std::min(From::kPlainBelow, To::kPlainBelow);

// Returns zero if all kCount code units are below kLimit. If the code units fill exactly eight bytes, the set
// bits of the result mark the code units that are at or above kLimit.
template <class Encoding, char32_t kLimit, std::size_t kCount>
std::uint64_t FindUnitsAtOrAbove(const unsigned char* units) {
  static_assert(std::has_single_bit(static_cast<std::uint32_t>(kLimit)));
  using Unit = typename Encoding::Unit;
  Unit mask = static_cast<Unit>(~(kLimit - 1));
  Encoding::Order(mask);
  std::uint64_t bits = 0;
  for (std::size_t at = 0; at < kCount * sizeof(Unit); at += sizeof bits) {
    std::uint64_t word;
    std::memcpy(&word, units + at, sizeof word);
    bits |= word;
  }
  return bits & mask * (~std::uint64_t{0} / static_cast<Unit>(~Unit{0}));
}

template <class From, class To, std::size_t kCount>
[[gnu::always_inline]] inline void CopyUnits(const unsigned char* source, unsigned char* target) {
  typename From::template Units<kCount> units;
  std::memcpy(&units, source, sizeof units);
  From::Order(units);
  auto converted = __builtin_convertvector(units, typename To::template Units<kCount>);
  To::Order(converted);
  std::memcpy(target, &converted, sizeof converted);
}

// If the next kCount code units are all plain and fit in the target, converts them and returns true.
// Otherwise returns false. In a single block of UTF-8, the plain characters before the first non-plain one
// are still converted.
template <class From, class To, std::size_t kCount>
[[gnu::always_inline]] inline bool ConvertPlain(SourceBytes& source, TargetBytes& target) {
  constexpr std::size_t kFromSize = kCount * sizeof(typename From::Unit);
  constexpr std::size_t kToSize = kCount * sizeof(typename To::Unit);
  if (source.GetSize() < kFromSize || target.GetSize() < kToSize) return false;

  constexpr bool kConvertsPrefix = std::is_same_v<From, Utf8> && kCount == kBlock;
  const std::uint64_t nonPlain = FindUnitsAtOrAbove<From, kPlainBelow<From, To>, kCount>(source.next);
  if (nonPlain != 0 && !kConvertsPrefix) return false;
  CopyUnits<From, To, kCount>(source.next, target.next);
  if (nonPlain != 0) {
    const int start = std::countr_zero(nonPlain) / 8;
    source.next += start;
    target.next += start * sizeof(typename To::Unit);
    return false;
  }
  source.next += kFromSize;
  target.next += kToSize;
  return true;
}

// Converts the end of the source if it is plain and shorter than a block. It converts the last kBlock code
// units at once, including some that were already converted. Therefore, call it only directly after a plain
// block.
template <class From, class To>
[[gnu::always_inline]] inline void ConvertPlainEnd(SourceBytes& source, TargetBytes& target) {
  using FromUnit = typename From::Unit;
  using ToUnit = typename To::Unit;
  const std::size_t count = source.GetSize() / sizeof(FromUnit);
  if (count >= kBlock || target.GetSize() < count * sizeof(ToUnit)) return;
  const unsigned char* const block = source.next - (kBlock - count) * sizeof(FromUnit);
  if (FindUnitsAtOrAbove<From, kPlainBelow<From, To>, kBlock>(block) != 0) return;
  CopyUnits<From, To, kBlock>(block, target.next - (kBlock - count) * sizeof(ToUnit));
  source.next += count * sizeof(FromUnit);
  target.next += count * sizeof(ToUnit);
}

// Converts a block to UTF-8 if each of its characters needs at most two bytes, as in most alphabets. Returns
// whether it did.
template <class From, class To>
[[gnu::always_inline]] inline bool ConvertShort(SourceBytes& source, TargetBytes& target) {
  if constexpr (std::is_same_v<To, Utf8> && From::kPlainBelow > Utf8::kPlainBelow) {
    constexpr std::size_t kUnitSize = sizeof(typename From::Unit);
    if (source.GetSize() < kBlock * kUnitSize || target.GetSize() < kBlock * 2) return false;
    if (FindUnitsAtOrAbove<From, Utf8::kShort.size(), kBlock>(source.next) != 0) return false;
    for (std::size_t i = 0; i < kBlock; ++i, source.next += kUnitSize) {
      target.next += Utf8::WriteShort(target.next, From::Load(source.next));
    }
    return true;
  }
  return false;
}

template <class From, class To>
[[gnu::always_inline]] inline TranscodeResult ConvertCharacter(SourceBytes& source, TargetBytes& target) {
  const unsigned char* next = source.next;
  char32_t c;
  const TranscodeResult result = From::Read(next, source.end, c);
  if (result != TranscodeResult::Done) return result;
  if (target.GetSize() >= 4) {
    target.next += To::Write(target.next, c);
  } else {
    unsigned char bytes[4];
    const std::size_t size = To::Write(bytes, c);
    if (size > target.GetSize()) return TranscodeResult::TargetFull;
    for (std::size_t i = 0; i < size; ++i) *target.next++ = bytes[i];
  }
  source.next = next;
  return result;
}

template <class From, class To>
TranscodeResult Transcode(SourceBytes& sourceBytes, TargetBytes& targetBytes) {
  SourceBytes source = sourceBytes;  // Local copies can stay in registers.
  TargetBytes target = targetBytes;
  TranscodeResult result = TranscodeResult::Done;
  while (source.next < source.end && result == TranscodeResult::Done) {
    do {
      while (ConvertPlain<From, To, kBlock>(source, target)) {
        while (ConvertPlain<From, To, 4 * kBlock>(source, target)) {
        }
        ConvertPlainEnd<From, To>(source, target);
      }
    } while (ConvertShort<From, To>(source, target));

    // Fall back to single characters. A UTF-8 source returns to the fast paths at the next plain character,
    // and any other source after one block.
    constexpr bool kIsUtf8 = std::is_same_v<From, Utf8>;
    const std::size_t size = std::min(source.GetSize(), kBlock * sizeof(typename From::Unit));
    const unsigned char* const end = kIsUtf8 ? source.end : source.next + size;
    while (source.next < end) {
      result = ConvertCharacter<From, To>(source, target);
      if (result != TranscodeResult::Done) break;
      if (kIsUtf8 && source.next < end && *source.next < Utf8::kPlainBelow) break;
    }
  }
  sourceBytes = source;
  targetBytes = target;
  return result;
}

// The encodings that have transcoders, in the order of EncodingType.
using Encodings = std::tuple<Utf8, Utf16<std::endian::little>, Utf16<std::endian::big>,
                             Utf32<std::endian::little>, Utf32<std::endian::big>, Latin1, Cp1252>;
constexpr std::size_t kCount = std::tuple_size_v<Encodings>;

// One row for each source encoding and one column for each target encoding, both in the order of Encodings.
// ICU converts the pairs that are marked 0.
constexpr bool kHasTranscoder[kCount][kCount] = {
    {0, 1, 1, 1, 1, 1, 1},  // from UTF-8
    {1, 0, 0, 0, 0, 1, 1},  // from UTF-16LE
    {1, 0, 0, 0, 0, 1, 1},  // from UTF-16BE
    {1, 0, 0, 0, 0, 0, 0},  // from UTF-32LE
    {1, 0, 0, 0, 0, 0, 0},  // from UTF-32BE
    {1, 1, 1, 1, 1, 0, 1},  // from Latin-1
    {1, 1, 1, 0, 0, 1, 0},  // from Windows-1252
};

template <std::size_t kPair>
constexpr Transcoder ChooseTranscoder() {
  constexpr std::size_t kFrom = kPair / kCount;
  constexpr std::size_t kTo = kPair % kCount;
  if constexpr (kHasTranscoder[kFrom][kTo]) {
    return Transcode<std::tuple_element_t<kFrom, Encodings>, std::tuple_element_t<kTo, Encodings>>;
  } else {
    return nullptr;
  }
}

template <std::size_t... kPairs>
constexpr std::array<Transcoder, sizeof...(kPairs)> MakeTable(std::index_sequence<kPairs...>) {
  return {ChooseTranscoder<kPairs>()...};
}
constexpr auto kTranscoders = MakeTable(std::make_index_sequence<kCount * kCount>());

std::size_t GetIndex(EncodingType encoding) {
  return static_cast<std::size_t>(encoding == EncodingType::Ibm5348 ? EncodingType::Cp1252 : encoding);
}

}  // namespace

Transcoder GetTranscoder(EncodingType from, EncodingType to) {
  const std::size_t fromIndex = GetIndex(from);
  const std::size_t toIndex = GetIndex(to);
  return fromIndex < kCount && toIndex < kCount ? kTranscoders[fromIndex * kCount + toIndex] : nullptr;
}

}  // namespace Kovra::Support
