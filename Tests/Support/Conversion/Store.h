#pragma once

#include <sqlext.h>

#include <cstdint>
#include <initializer_list>
#include <limits>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

#include "Support/EncodingType.h"
#include "Support/TypedDataWrapper/Conversion/ConversionResult.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::Support {

inline constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
inline constexpr double kInfinity = std::numeric_limits<double>::infinity();

// Properties of a parameter and of the buffer bound to it. -1 selects the type's default.
struct StoreOptions {
  int length = -1;  // the declared length, or the leading precision of an interval
  int precision = -1;
  int scale = -1;
  int cPrecision = -1;
  int cScale = -1;
  int cLeadingPrecision = -1;
  bool isUnsigned = false;
  EncodingType encoding = EncodingType::Utf8;  // the SQL type's encoding
  EncodingType wide = EncodingType::Utf16LE;   // the encoding of SQL_C_WCHAR
};

// Creates the metadata of a SQL type with the given options.
std::unique_ptr<SqlTypeMetadata> MakeType(std::int16_t sqlType, const StoreOptions& options);

// Returns a SQL value as a UTF-8 string, or "NULL".
std::string Show(const SqlData& value);

// Returns the outcome of a conversion as a string: "123.4" on success, "12 01S07" with a warning, and "22003"
// on an error.
std::string ShowResult(const ConversionResult* result, const SqlData& target);

// Converts an application's bytes to a parameter value and returns the outcome in the format of ShowResult.
// Each test program links one of two implementations: StoreDirectly.cpp or
// EndToEnd/Values/StoreThroughOdbc.cpp.
std::string Store(std::int16_t cType, std::string_view bytes, std::int16_t sqlType,
                  const StoreOptions& options);

// Converts a SQL value to another SQL type and returns the outcome in the format of ShowResult.
std::string Store(const SqlData& source, std::int16_t sqlType, const StoreOptions& options);

struct ConversionStep {
  std::int16_t sqlType;
  StoreOptions options = {};
};
// Converts a string to each of the SQL types in sequence, stopping at the first error. Returns the last
// outcome in the format of ShowResult.
std::string ConvertInSequence(std::string_view text, std::initializer_list<ConversionStep> steps);

// Converts a string or a fixed-size value to a parameter value. A string is passed in UTF-8, even for
// SQL_C_WCHAR.
template <class T>
std::string Store(std::int16_t cType, const T& value, std::int16_t sqlType,
                  const StoreOptions& options = {}) {
  if constexpr (std::is_convertible_v<T, std::string_view>)
    return Store(cType, std::string_view(value), sqlType, options);
  else
    return Store(cType, std::string_view(reinterpret_cast<const char*>(&value), sizeof(value)), sqlType,
                 options);
}

}  // namespace Kovra::Support
