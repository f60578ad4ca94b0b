/*
 * Times value conversions over columns of pseudo-random values. A benchmark gets its column from a
 * getter, creates the metadata, the data holders and one converter before the loop, and then
 * passes the values through them one at a time. Load puts a value into a SQL holder, while Store
 * points the C source at the column itself. The columns are cached, so benchmarks with the same
 * getter see identical input. The macros at the end register the type pairs, next to standard
 * library baselines.
 */
#include <benchmark/benchmark.h>
#include <sqlext.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/SqlCData.h"
#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"
#include "Support/TypedDataWrapper/TDWDateTime.h"
#include "Support/TypedDataWrapper/TDWExactNumericType.h"

// Measures the converters on columns of ten million values: SQL to C (Fetch), C to SQL (Store) and SQL to SQL
// (Convert). std::to_chars and std::from_chars are the baselines. The statistic "best" is the fastest of
// seven runs, and the counter "value" is the time per value.
namespace Kovra::Support {
namespace {

constexpr std::size_t kRows = 10'000'000;

// Returns a column that `make` fills from random bits. The column is built on first use and then shared.
template <class T, class Make>
const std::vector<T>& GetColumn(Make make) {
  // Each lambda has its own type and so its own instantiation and static column, which keeps
  // GetDoubles and GetExtremeDoubles apart although both hold doubles. The fixed seed gives the
  // same values in each run. A column stays in memory until the process exits; the one of integers
  // takes 80 MB.
  static const std::vector<T> column = [&] {
    std::mt19937_64 random(1);
    std::vector<T> values(kRows);
    std::generate(values.begin(), values.end(), [&] { return make(random()); });
    return values;
  }();
  return column;
}

const std::vector<std::int64_t>& GetIntegers() {
  return GetColumn<std::int64_t>([](std::uint64_t bits) { return static_cast<std::int64_t>(bits); });
}

// Returns doubles below one billion that have fractional digits.
const std::vector<double>& GetDoubles() {
  // The shift leaves 53 bits, which a double holds exactly. The largest result is about 2^53 *
  // 1e-7, or 900,719,925.
  return GetColumn<double>([](std::uint64_t bits) { return static_cast<double>(bits >> 11) * 1e-7; });
}

// Returns finite doubles of any magnitude.
const std::vector<double>& GetExtremeDoubles() {
  return GetColumn<double>([](std::uint64_t bits) {
    const auto value = std::bit_cast<double>(bits);
    // Bits whose exponent is all ones mean infinity or NaN, which is the case for about one in
    // 2,048 values. They become 0.
    return std::isfinite(value) ? value : 0;
  });
}

// The unscaled value of a DECIMAL(18,2).
struct Decimal {
  std::int64_t unscaled;
};
const std::vector<Decimal>& GetDecimals() {
  return GetColumn<Decimal>([](std::uint64_t bits) {
    // The remainder lies between 0 and 2 * 10^18 - 1, so subtracting 10^18 makes about half of the
    // values negative.
    return Decimal{static_cast<std::int64_t>(bits % 2'000'000'000'000'000'000) - 1'000'000'000'000'000'000};
  });
}

const std::vector<TDWTimestamp>& GetTimestamps() {
  return GetColumn<TDWTimestamp>([](std::uint64_t bits) {
    // Splits digits off the random bits: it returns the remainder and keeps the quotient for the
    // next field. With bits = 12345, take(200) gives 145 and leaves 61, so the year is 2045;
    // take(12) then gives 1 and leaves 5, so the month is 2. The braces below guarantee evaluation
    // from left to right. Days stop at 28 so that they exist in each month, and the fraction is
    // whole microseconds expressed in nanoseconds.
    const auto take = [&](std::uint64_t count) { return std::exchange(bits, bits / count) % count; };
    return TDWTimestamp{static_cast<std::int16_t>(1900 + take(200)),
                        static_cast<std::uint16_t>(1 + take(12)),
                        static_cast<std::uint16_t>(1 + take(28)),
                        static_cast<std::uint16_t>(take(24)),
                        static_cast<std::uint16_t>(take(60)),
                        static_cast<std::uint16_t>(take(60)),
                        static_cast<std::uint32_t>(take(1'000'000) * 1'000)};
  });
}

// A string of 20 bytes. About every tenth one contains two-byte UTF-8 characters.
using Text = std::array<char, 20>;
const std::vector<Text>& GetTexts() {
  return GetColumn<Text>([](std::uint64_t bits) {
    Text text;
    // Derives the next letter's bits by multiplying, which may wrap around, as unsigned arithmetic
    // allows.
    for (char& letter : text) letter = static_cast<char>('a' + std::exchange(bits, bits * 3 / 2) % 26);
    // Four characters of two bytes replace the first eight letters, so the text still has 20 bytes
    // but only 16 characters.
    if (bits % 10 == 0) std::ranges::copy(std::string_view("\u00e4\u00f6\u00fc\u00df"), text.begin());
    return text;
  });
}

// An integer as a decimal string.
struct NumberText {
  // The longest value, -9223372036854775808, has 20 characters. There is no terminator, so readers
  // must use size.
  char chars[23];
  std::uint8_t size;
};
const std::vector<NumberText>& GetNumberTexts() {
  return GetColumn<NumberText>([](std::uint64_t bits) {
    NumberText text;
    char* const end = std::to_chars(text.chars, std::end(text.chars), static_cast<std::int64_t>(bits)).ptr;
    text.size = static_cast<std::uint8_t>(end - text.chars);
    return text;
  });
}

// These overloads win over the template below for their types. The text types are attached with an
// explicit size because neither has a terminator.
void Load(SqlData& holder, const Text& text) {
  holder.AttachBuffer(const_cast<char*>(text.data()), text.size());
}
void Load(SqlData& holder, const NumberText& text) {
  holder.AttachBuffer(const_cast<char*>(text.chars), text.size);
}
void Load(SqlData& holder, Decimal value) {
  // Applies the scale of 2: an unscaled 12345 stands for 123.45.
  holder.GetValue<TDWExactNumericType>() = TDWExactNumericType(value.unscaled, 2);
}
template <class T>
void Load(SqlData& holder, const T& value) {
  // T has to be the type in which the holder stores its SQL type, such as std::int64_t for
  // SQL_BIGINT.
  holder.GetValue<T>() = value;
}

void ReportTimePerValue(benchmark::State& state) {
  // The library multiplies kRows by the iterations, divides by the time and inverts the result. An
  // iteration of 50 ms thus shows as 5 ns per value.
  state.counters["value"] =
      benchmark::Counter(kRows, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

template <class T>
void Fetch(benchmark::State& state, const std::vector<T>& (*getColumn)(), std::int16_t sqlType,
           std::int16_t cType) {
  const std::vector<T>& column = getColumn();
  const auto metadata = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(sqlType, false, true);
  const auto source = SqlDataFactory().CreateNewSqlData(*metadata);
  const SqlCTypeMetadataFactory cTypes;
  SqlCData target(cTypes, cType);
  // Aligned for the 8-byte C types. The longest text, 20 letters as UTF-16 with a terminator,
  // needs 42 bytes.
  alignas(8) char buffer[64];
  target.SetDataPointer(buffer);
  // The target is described completely before the converter is created, because the factory is
  // given this metadata. The scale matters for SQL_C_NUMERIC.
  target.GetMetadata().SetScale(2);
  if (cType == SQL_C_WCHAR) target.GetMetadata().SetEncoding(EncodingType::Utf16LE);
  target.GetMetadata().SetOctetLength(sizeof(buffer));
  const auto converter = SqlConverterFactory().CreateNewSqlToCConverter(*metadata, target.GetMetadata());
  for (auto _ : state) {
    for (const T& value : column) {
      Load(*source, value);
      // A null result means success. Anything else stops the benchmark, so values that don't fit
      // their target would not go unnoticed.
      if (converter->Convert(*source, target) != nullptr) state.SkipWithError("a value was not converted");
      benchmark::DoNotOptimize(buffer);
    }
  }
  ReportTimePerValue(state);
}

template <class T, class... Format>
void ToChars(benchmark::State& state, const std::vector<T>& (*getColumn)(), Format... format) {
  char buffer[64];
  for (auto _ : state) {
    for (const T& value : getColumn()) {
      // Writes only the unscaled integer, without a decimal point, so this baseline does a little
      // less than the DECIMAL converter.
      if constexpr (std::same_as<T, Decimal>)
        *std::to_chars(buffer, std::end(buffer), value.unscaled).ptr = 0;
      else
        *std::to_chars(buffer, std::end(buffer), value, format...).ptr = 0;
      benchmark::DoNotOptimize(buffer);
    }
  }
  ReportTimePerValue(state);
}

// Converts an application's parameter values to the data source's type.
template <class T>
void Store(benchmark::State& state, const std::vector<T>& (*getColumn)(), std::int16_t cType,
           std::int16_t sqlType) {
  const std::vector<T>& column = getColumn();
  const SqlCTypeMetadataFactory cTypes;
  SqlCData source(cTypes, cType);
  const auto metadata = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(sqlType);
  // 20 characters are just enough for the longest 64-bit integer with its sign.
  if (metadata->IsCharacterData()) metadata->SetLengthOrIntervalPrecision(20);
  const auto target = SqlDataFactory().CreateNewSqlData(*metadata);
  const auto converter = SqlConverterFactory().CreateNewCToSqlConverter(source.GetMetadata(), *metadata);
  for (auto _ : state) {
    for (const T& value : column) {
      // The source reads the value in place, like a driver reading a bound parameter, so no Load
      // is needed.
      source.SetDataPointer(const_cast<T*>(&value));
      // Only text varies in length and has to announce it per value.
      if constexpr (std::same_as<T, NumberText>) source.SetLength(value.size);
      if (converter->Convert(source, *target) != nullptr) state.SkipWithError("a value was not converted");
      benchmark::DoNotOptimize(target->GetBuffer());
    }
  }
  ReportTimePerValue(state);
}

// Converts values from one SQL type to another.
template <class T>
void Convert(benchmark::State& state, const std::vector<T>& (*getColumn)(), std::int16_t from,
             std::int16_t to) {
  const std::vector<T>& column = getColumn();
  const SqlTypeMetadataFactory types;
  const auto sourceType = types.CreateNewSqlTypeMetadata(from, false, true);
  const auto targetType = types.CreateNewSqlTypeMetadata(to);
  // As in Fetch, the encoding has to be set before the factory sees the metadata.
  if (targetType->IsWideCharacterType()) targetType->SetEncoding(EncodingType::Utf16LE);
  const auto source = SqlDataFactory().CreateNewSqlData(*sourceType);
  const auto target = SqlDataFactory().CreateNewSqlData(*targetType);
  const auto converter = SqlConverterFactory().CreateNewSqlToSqlConverter(*sourceType, *targetType);
  for (auto _ : state) {
    for (const T& value : column) {
      Load(*source, value);
      if (converter->Convert(*source, *target) != nullptr) state.SkipWithError("a value was not converted");
      benchmark::DoNotOptimize(target->GetBuffer());
    }
  }
  ReportTimePerValue(state);
}

void FromChars(benchmark::State& state) {
  for (auto _ : state) {
    for (const NumberText& text : GetNumberTexts()) {
      std::int64_t value = 0;
      std::from_chars(text.chars, text.chars + text.size, value);
      benchmark::DoNotOptimize(value);
    }
  }
  ReportTimePerValue(state);
}

void TakeBest(benchmark::internal::Benchmark* benchmark) {
  // One iteration is already a pass over ten million values, so a repetition needs no more.
  benchmark->Unit(benchmark::kMillisecond)->Iterations(1)->Repetitions(7)->DisplayAggregatesOnly();
  // The minimum also suits the counter "value", because that is inverted to a time. For a plain
  // rate it would pick the slowest run.
  benchmark->ComputeStatistics(
      "best", [](const std::vector<double>& runs) { return *std::ranges::min_element(runs); });
}

#define FETCH(NAME, ...) BENCHMARK_CAPTURE(Fetch, NAME, __VA_ARGS__)->Apply(TakeBest)
FETCH(BIGINT, &GetIntegers, SQL_BIGINT, SQL_C_SBIGINT);
FETCH(DOUBLE, &GetDoubles, SQL_DOUBLE, SQL_C_DOUBLE);
FETCH(TIMESTAMP, &GetTimestamps, SQL_TYPE_TIMESTAMP, SQL_C_TYPE_TIMESTAMP);
FETCH(DECIMAL, &GetDecimals, SQL_DECIMAL, SQL_C_NUMERIC);
FETCH(VARCHAR, &GetTexts, SQL_VARCHAR, SQL_C_CHAR);
FETCH(VARCHAR_wide, &GetTexts, SQL_VARCHAR, SQL_C_WCHAR);
FETCH(BIGINT_as_text, &GetIntegers, SQL_BIGINT, SQL_C_CHAR);
FETCH(text_as_BIGINT, &GetNumberTexts, SQL_VARCHAR, SQL_C_SBIGINT);
BENCHMARK_CAPTURE(ToChars, BIGINT, &GetIntegers)->Apply(TakeBest);
FETCH(DOUBLE_as_text, &GetDoubles, SQL_DOUBLE, SQL_C_CHAR);
// Formats with 15 significant digits; this is the baseline for DOUBLE_as_text.
BENCHMARK_CAPTURE(ToChars, DOUBLE, &GetDoubles, std::chars_format::general, 15)->Apply(TakeBest);
FETCH(DOUBLE_of_any_size_as_text, &GetExtremeDoubles, SQL_DOUBLE, SQL_C_CHAR);
BENCHMARK_CAPTURE(ToChars, DOUBLE_of_any_size, &GetExtremeDoubles, std::chars_format::general, 15)
    ->Apply(TakeBest);
FETCH(DECIMAL_as_text, &GetDecimals, SQL_DECIMAL, SQL_C_CHAR);
BENCHMARK_CAPTURE(ToChars, DECIMAL, &GetDecimals)->Apply(TakeBest);
FETCH(TIMESTAMP_as_text, &GetTimestamps, SQL_TYPE_TIMESTAMP, SQL_C_CHAR);

#define STORE(NAME, ...) BENCHMARK_CAPTURE(Store, NAME, __VA_ARGS__)->Apply(TakeBest)
STORE(text_as_BIGINT, &GetNumberTexts, SQL_C_CHAR, SQL_BIGINT);
// The baseline for parsing, to be compared with text_as_BIGINT in both directions.
BENCHMARK(FromChars)->Apply(TakeBest);
STORE(integer_as_VARCHAR, &GetIntegers, SQL_C_SBIGINT, SQL_VARCHAR);

// Here the holders on both sides are SqlData, so no application buffer is involved.
#define CONVERT(NAME, ...) BENCHMARK_CAPTURE(Convert, NAME, __VA_ARGS__)->Apply(TakeBest)
CONVERT(BIGINT_to_VARCHAR, &GetIntegers, SQL_BIGINT, SQL_VARCHAR);
CONVERT(VARCHAR_to_BIGINT, &GetNumberTexts, SQL_VARCHAR, SQL_BIGINT);
CONVERT(VARCHAR_to_WVARCHAR, &GetTexts, SQL_VARCHAR, SQL_WVARCHAR);

}  // namespace
}  // namespace Kovra::Support
