// Measures two optional features of the Drill driver: rewriting function escapes (ConvertToCast), and
// formatting doubles with 16 digits (UseCustomSqlToCConverter).

#include <benchmark/benchmark.h>
#include <sqlext.h>
#include <unicode/regex.h>

#include <bit>
#include <charconv>
#include <cmath>
#include <random>

#include "DSI/Core/IDriver.h"
#include "DSI/Core/SharedSingletonManager.h"
#include "Halvo/Core/HVSqlConverterFactory.h"
#include "Halvo/DataEngine/FunctionEscapes.h"
#include "Support/TypedDataWrapper/SqlCData.h"
#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::Halvo {
namespace {

// Returns a query of about a million characters with 10,000 function escapes.
const std::u16string& GetQuery() {
  // The text is built on the first call and then shared. Both callers fetch it before their timed
  // loop, so building it isn't measured.
  static const std::u16string query = [] {
    std::u16string text = u"SELECT 0";
    for (int i = 0; i < 10'000; ++i)
      text += u", {fn CONVERT(a_column_with_a_long_name, SQL_DOUBLE)} + 12345 * another_column AS name_of_it";
    return text;
  }();
  return query;
}

void RewriteEscapes(benchmark::State& state) {
  const Support::kovra_wstring query(GetQuery());
  for (auto _ : state) benchmark::DoNotOptimize(RewriteFunctionEscapes(query));
}
BENCHMARK(RewriteEscapes)->Unit(benchmark::kMillisecond);

// Gives a baseline for RewriteEscapes with less work: it only deletes each opening "{fn" and
// leaves the CONVERT call and the closing brace as they are.
void ReplaceByIcu(benchmark::State& state) {
  // This constructor refers to the characters instead of copying them, which works because the
  // query is static. The false says that no terminating null is promised.
  const icu::UnicodeString query(false, GetQuery().data(), static_cast<std::int32_t>(GetQuery().size()));
  UErrorCode status = U_ZERO_ERROR;
  icu::RegexMatcher matcher(u"\\{\\s*fn", 0, status);
  for (auto _ : state) {
    // Puts the matcher back at the start of the text. It keeps a reference to the query, which
    // must therefore outlive it.
    matcher.reset(query);
    benchmark::DoNotOptimize(matcher.replaceAll(u"", status));
  }
}
BENCHMARK(ReplaceByIcu)->Unit(benchmark::kMillisecond);

const std::vector<double>& GetDoubles() {
  static const std::vector<double> values = [] {
    // The fixed seed gives both benchmarks, and every run, the same values.
    std::mt19937_64 random(1);
    std::vector<double> doubles(100'000);
    // Random bits cover the whole range of exponents, unlike evenly spread numbers. About one
    // pattern in 2,048 has all exponent bits set, which means infinity or NaN, and is drawn again.
    for (double& value : doubles) do
        value = std::bit_cast<double>(random());
      while (!std::isfinite(value));
    return doubles;
  }();
  return values;
}

void DoubleWith16Digits(benchmark::State& state) {
  using namespace Support;
  // Needs the shared singletons, which kLibrary has acquired before the benchmarks run.
  const HVSqlConverterFactory converters(DSI::GetCurrentDriver()->GetDriverLog());
  const auto type = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(SQL_DOUBLE);
  const auto source = SqlDataFactory().CreateNewSqlData(*type);
  const SqlCTypeMetadataFactory factory;
  SqlCData target(factory, SQL_C_CHAR);
  char text[40];
  // The buffer's size and address are set once, so all conversions share it and the loop measures
  // little besides Convert.
  target.GetMetadata().SetOctetLength(sizeof text);
  target.SetDataPointer(text);
  const auto converter = converters.CreateNewSqlToCConverter(*type, target.GetMetadata());
  for (auto _ : state) {
    for (const double value : GetDoubles()) {
      // GetValue returns a reference, so each number replaces the last one in the same source
      // object.
      source->GetValue<double>() = value;
      converter->Convert(*source, target);
      benchmark::DoNotOptimize(text);
    }
  }
  state.SetItemsProcessed(state.iterations() * GetDoubles().size());
}
BENCHMARK(DoubleWith16Digits)->Unit(benchmark::kMillisecond);

void DoubleByToChars(benchmark::State& state) {
  // The longest results have 23 characters, such as -1.234567890123456e-308, so there is room for
  // the null that is written at the end pointer.
  char text[40];
  for (auto _ : state) {
    for (const double value : GetDoubles()) {
      *std::to_chars(text, std::end(text), value, std::chars_format::general, 16).ptr = 0;
      benchmark::DoNotOptimize(text);
    }
  }
  state.SetItemsProcessed(state.iterations() * GetDoubles().size());
}
BENCHMARK(DoubleByToChars)->Unit(benchmark::kMillisecond);

// Acquires the singletons during static initialization and releases them at exit, so they exist
// while the benchmarks run.
const struct Library {
  Library() { DSI::SharedSingletonManager::Acquire(); }
  ~Library() { DSI::SharedSingletonManager::Release(); }
} kLibrary;

}  // namespace
}  // namespace Kovra::Halvo
