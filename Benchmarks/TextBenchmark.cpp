// Measures conversion between UTF-8 and UTF-16, compared with an ICU converter that stays open. Each
// benchmark converts one megabyte, either as a single value or as many short values.

#include <benchmark/benchmark.h>
#include <unicode/ucnv.h>

#include <iterator>
#include <random>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "Support/PlatformAbstraction/ICU/Transcoder.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {
namespace {

// The words of one language. They are used in random order, because branch prediction would learn a repeated
// sequence.
struct Sample {
  const char* name;
  const char* words;
};

constexpr Sample kSamples[] = {
    {"English",
     "order 4711 customer of the price 12.50 and Miller street 2026-03-01 delivered in SELECT name"},
    {"French",
     "élève café à la fenêtre où ça sent déjà l'été de Noël garçon les prix du marché sont élevés et tôt"},
    {"Russian", "съешь же ещё этих мягких французских булок да выпей чаю в Москве улица 12 и дом на реке"},
    {"Chinese",
     "人人生而自由, 在尊严和权利上 一律平等。 他们赋有理性和良心, 并应以 兄弟关系的精神 相对待。 北京市 12"},
    {"Emoji", "😀😃😄 😁😆😅🤣 😂🙂 🙃😉😊😇 🥰😍"},
    {"Mixed", "Order 42: 3 × Käse 12,50 € für Ольга (東京) 😀 ok and Łódź naïve 北京 price"},
};

constexpr std::size_t kSize = 1 << 20;

// Builds at least kSize bytes of text from whole words, so no value ends within a multi-byte
// character. A new value starts once the last has reached valueSize: with 20, each value but
// perhaps the last has 20 bytes or slightly more. With kSize, the loop ends as soon as the first
// value is full, which leaves a single value.
std::vector<std::string> MakeValues(const Sample& sample, std::size_t valueSize) {
  std::istringstream stream(sample.words);
  const std::vector<std::string> words{std::istream_iterator<std::string>(stream), {}};
  // The fixed seed gives every run the same text, so results can be compared.
  std::mt19937 random(1);
  std::vector<std::string> values(1);
  for (std::size_t size = 0; size < kSize;) {
    if (values.back().size() >= valueSize) values.emplace_back();
    const std::string word = words[random() % words.size()] + ' ';
    values.back() += word;
    size += word.size();
  }
  return values;
}

// OurConversion and IcuConversion both convert between buffers that are already allocated.

template <EncodingType kFrom, EncodingType kTo>
struct OurConversion {
  // Looked up once per benchmark run, so the timed loop contains only the conversion.
  Transcoder transcode = GetTranscoder(kFrom, kTo);

  void operator()(const void* text, std::size_t size, void* buffer, std::size_t capacity) const {
    const auto* const from = static_cast<const unsigned char*>(text);
    auto* const to = static_cast<unsigned char*>(buffer);
    SourceBytes source{from, from + size};
    TargetBytes target{to, to + capacity};
    // Stops at invalid input or a full buffer, since the time of a partial conversion would mean
    // nothing.
    if (transcode(source, target) != TranscodeResult::Done) std::abort();
  }
};

// One UTF-8 converter serves both directions, because the other side of an ICU converter is always
// UTF-16. ICU takes typed pointers, so the byte counts are divided by the size of From and To.
template <class From, class To, auto kConvert>
struct IcuConversion {
  UErrorCode status = U_ZERO_ERROR;
  UConverter* converter = ucnv_open("UTF-8", &status);
  ~IcuConversion() { ucnv_close(converter); }

  void operator()(const void* text, std::size_t size, void* buffer, std::size_t capacity) {
    const auto* from = static_cast<const From*>(text);
    auto* to = static_cast<To*>(buffer);
    // The flush argument is true because each value is a complete text; no partial character is
    // carried over to the next one.
    kConvert(converter, &to, to + capacity / sizeof(To), &from, from + size / sizeof(From), nullptr, true,
             &status);
    // ICU functions do nothing if the status already holds an error, so this also catches a failed
    // ucnv_open.
    if (U_FAILURE(status)) std::abort();
  }
};

template <class Conversion, class Value>
void Run(benchmark::State& state, const std::vector<Value>& values) {
  Conversion convert;
  // These 4 MiB suffice both ways: a UTF-8 byte yields at most one UTF-16 unit, and a UTF-16 unit
  // at most three UTF-8 bytes.
  std::vector<char16_t> buffer(2 * kSize);
  for (auto _ : state) {
    for (const Value& value : values) {
      convert(value.data(), value.size() * sizeof value[0], buffer.data(), buffer.size() * sizeof buffer[0]);
      // Keeps the compiler from dropping the writes to the buffer, which nothing reads.
      benchmark::ClobberMemory();
    }
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * kSize));  // counted in UTF-8
}

// Registers the benchmarks during static initialization, before main runs them. RegisterBenchmark
// keeps copies of the values, so the local vectors may go away after each round.
const bool kIsRegistered = [] {
  for (const std::size_t valueSize : {std::size_t{20}, kSize}) {
    for (const Sample& sample : kSamples) {
      const std::string name = std::string(sample.name) + (valueSize == kSize ? "/long" : "/short");
      const std::vector<std::string> narrow = MakeValues(sample, valueSize);
      std::vector<std::u16string> wide;
      for (const std::string& value : narrow) wide.emplace_back(Utf8ToWString(value).GetView());

      const auto add = [&name](const char* direction, auto run, const auto& values) {
        benchmark::RegisterBenchmark((direction + name).c_str(), run, values);
      };
      add("ToUtf16/", Run<OurConversion<EncodingType::Utf8, EncodingType::Utf16LE>, std::string>, narrow);
      add("ToUtf16/ICU/", Run<IcuConversion<char, char16_t, ucnv_toUnicode>, std::string>, narrow);
      add("ToUtf8/", Run<OurConversion<EncodingType::Utf16LE, EncodingType::Utf8>, std::u16string>, wide);
      add("ToUtf8/ICU/", Run<IcuConversion<char16_t, char, ucnv_fromUnicode>, std::u16string>, wide);
    }
  }
  return true;
}();

}  // namespace
}  // namespace Kovra::Support
