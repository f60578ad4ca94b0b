#include "Support/TypedDataWrapper/Conversion/Edges/CEdge.h"
#include "Support/TypedDataWrapper/Conversion/Edges/SqlEdge.h"

// Loads and stores intervals for CEdge and SqlEdge. The fields of an interval type are contiguous in every
// representation, so one memcpy transfers them.
namespace Kovra::Support {
namespace {

std::uint32_t* GetFields(IntervalFields& value, const IntervalFormat& format) {
  return &value.values[static_cast<std::size_t>(format.GetLeading())];
}

std::size_t GetSize(const IntervalFormat& format) { return format.GetFieldCount() * sizeof(std::uint32_t); }

// Returns the address of the leading field in ODBC's structure, whose fields start at the year or the day.
std::byte* GetFields(SQL_INTERVAL_STRUCT& value, const IntervalFormat& format) {
  const IntervalField leading = format.GetLeading();
  const IntervalField first = leading <= IntervalField::Month ? IntervalField::Year : IntervalField::Day;
  const std::size_t skipped = static_cast<std::size_t>(leading) - static_cast<std::size_t>(first);
  return reinterpret_cast<std::byte*>(&value.intval) + skipped * sizeof(std::uint32_t);
}

}  // namespace

IntervalFields CEdge<IntervalFields>::Load(const void* source, std::size_t, const Format& format) {
  auto in = LoadAs<SQL_INTERVAL_STRUCT>(source);
  IntervalFields value = {.isNegative = in.interval_sign == SQL_TRUE};
  std::memcpy(GetFields(value, format.sourceInterval), GetFields(in, format.sourceInterval),
              GetSize(format.sourceInterval));
  return value;
}

void CEdge<IntervalFields>::Store(IntervalFields value, const Format& format, void* target) {
  SQL_INTERVAL_STRUCT out;
  std::memset(&out, 0, sizeof(out));
  out.interval_type = format.targetInterval.type;
  out.interval_sign = value.isNegative;
  std::memcpy(GetFields(out, format.targetInterval), GetFields(value, format.targetInterval),
              GetSize(format.targetInterval));
  std::memcpy(target, &out, sizeof(out));
}

IntervalFields SqlEdge<IntervalFields>::Load(const void* source, std::size_t, const Format& format) {
  const std::size_t size = GetSize(format.sourceInterval);
  IntervalFields value = {.isNegative = static_cast<const char*>(source)[size] != 0};
  std::memcpy(GetFields(value, format.sourceInterval), source, size);
  return value;
}

void SqlEdge<IntervalFields>::Store(IntervalFields value, const Format& format, void* target) {
  const std::size_t size = GetSize(format.targetInterval);
  std::memcpy(target, GetFields(value, format.targetInterval), size);
  static_cast<bool*>(target)[size] = value.isNegative;
}

}  // namespace Kovra::Support
