// UTF-8 to UTF-16 and back, beside ICU's converter doing the same with a converter that is already open.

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

// Words, in a random order so that the processor can't learn the text by heart.
struct Sample {
  const char* name;
  std::string_view words;
};

constexpr Sample kSamples[] = {
    {"ascii", "order 4711 customer of the price 12.50 and Miller street 2026-03-01 delivered in SELECT name"},
    {"french", "élève café à la fenêtre où ça sent déjà l'été de Noël garçon les prix du marché sont élevés et tôt"},
    {"russian", "съешь же ещё этих мягких французских булок да выпей чаю в Москве улица 12 и дом на реке"},
    {"chinese", "人人生而自由, 在尊严和权利上 一律平等。 他们赋有理性和良心, 并应以 兄弟关系的精神 相对待。 北京市 12"},
    {"emoji", "😀😃😄 😁😆😅🤣 😂🙂 🙃😉😊😇 🥰😍"},
    {"mixed", "Order 42: 3 × Käse 12,50 € für Ольга (東京) 😀 ok and Łódź naïve 北京 price"},
};

std::string MakeText(const Sample& sample, std::size_t size) {
  std::istringstream words{std::string(sample.words)};
  const std::vector<std::string> list{std::istream_iterator<std::string>(words), {}};
  std::mt19937 random(1);
  std::string result;
  while (result.size() < size) result += list[random() % list.size()] + ' ';
  return result;
}

void SetFigures(benchmark::State& state, std::size_t bytes) {
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * bytes));
}

void ToUtf16(benchmark::State& state, const Sample& sample, std::size_t size) {
  const std::string text = MakeText(sample, size);
  std::vector<unsigned char> buffer(text.size() * 2);
  const Transcoder transcode = GetTranscoder(EncodingType::Utf8, EncodingType::Utf16LE);
  for (auto _ : state) {
    const auto* start = reinterpret_cast<const unsigned char*>(text.data());
    SourceBytes source{start, start + text.size()};
    TargetBytes target{buffer.data(), buffer.data() + buffer.size()};
    benchmark::DoNotOptimize(transcode(source, target));
    benchmark::ClobberMemory();
  }
  SetFigures(state, text.size());
}

void ToUtf16Icu(benchmark::State& state, const Sample& sample, std::size_t size) {
  const std::string text = MakeText(sample, size);
  std::vector<char16_t> buffer(text.size());
  UErrorCode status = U_ZERO_ERROR;
  UConverter* converter = ucnv_open("UTF-8", &status);
  for (auto _ : state) {
    const char* source = text.data();
    char16_t* target = buffer.data();
    ucnv_toUnicode(converter, &target, buffer.data() + buffer.size(), &source, source + text.size(), nullptr, true,
                   &status);
    benchmark::ClobberMemory();
  }
  ucnv_close(converter);
  SetFigures(state, text.size());
}

void ToUtf8(benchmark::State& state, const Sample& sample, std::size_t size) {
  const std::string utf8 = MakeText(sample, size);
  const kovra_wstring text = Utf8ToWString(utf8);
  std::vector<unsigned char> buffer(utf8.size());
  const Transcoder transcode = GetTranscoder(EncodingType::Utf16LE, EncodingType::Utf8);
  for (auto _ : state) {
    const auto* start = reinterpret_cast<const unsigned char*>(text.GetConstBuffer());
    SourceBytes source{start, start + text.GetLengthInBytes()};
    TargetBytes target{buffer.data(), buffer.data() + buffer.size()};
    benchmark::DoNotOptimize(transcode(source, target));
    benchmark::ClobberMemory();
  }
  SetFigures(state, utf8.size());
}

void ToUtf8Icu(benchmark::State& state, const Sample& sample, std::size_t size) {
  const std::string utf8 = MakeText(sample, size);
  const kovra_wstring text = Utf8ToWString(utf8);
  std::vector<char> buffer(utf8.size());
  UErrorCode status = U_ZERO_ERROR;
  UConverter* converter = ucnv_open("UTF-8", &status);
  for (auto _ : state) {
    const char16_t* source = text.GetConstBuffer();
    char* target = buffer.data();
    ucnv_fromUnicode(converter, &target, buffer.data() + buffer.size(), &source, source + text.GetLength(), nullptr,
                     true, &status);
    benchmark::ClobberMemory();
  }
  ucnv_close(converter);
  SetFigures(state, utf8.size());
}

const int kRegistered = [] {
  for (const std::size_t size : {24, 1 << 20}) {
    for (const Sample& sample : kSamples) {
      const std::string suffix = std::string("/") + sample.name + "/" + std::to_string(size);
      benchmark::RegisterBenchmark(("ToUtf16" + suffix).c_str(), ToUtf16, sample, size);
      benchmark::RegisterBenchmark(("ToUtf16Icu" + suffix).c_str(), ToUtf16Icu, sample, size);
      benchmark::RegisterBenchmark(("ToUtf8" + suffix).c_str(), ToUtf8, sample, size);
      benchmark::RegisterBenchmark(("ToUtf8Icu" + suffix).c_str(), ToUtf8Icu, sample, size);
    }
  }
  return 0;
}();

}  // namespace
}  // namespace Kovra::Support
