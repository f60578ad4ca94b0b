#pragma once

#include <sqlext.h>

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

#include "Support/EncodingType.h"
#include "Support/TypedDataWrapper/Conversion/ConversionResult.h"
#include "Support/TypedDataWrapper/SqlData.h"

namespace Kovra::Support {

// What a parameter and the buffer bound to it may have besides a type; -1 is the type's own.
struct StoreOptions {
  int length = -1;  // of text, bytes, or the leading field of an interval
  int precision = -1;
  int scale = -1;
  int cPrecision = -1;
  int cScale = -1;
  int cLeadingPrecision = -1;
  bool isUnsigned = false;
  EncodingType encoding = EncodingType::Utf8;  // of the SQL type
  EncodingType wide = EncodingType::Utf16LE;   // of SQL_C_WCHAR
};

// Creates the metadata of a SQL type with the given options.
std::unique_ptr<SqlTypeMetadata> MakeType(std::int16_t sqlType, const StoreOptions& options);

// Returns a SQL value as a UTF-8 string, or "NULL".
std::string Show(const SqlData& value);

// Returns the outcome of a conversion as a string: "123.4" on success, "12 01S07" with a warning, and "22003"
// on an error.
std::string ShowResult(const ConversionResult* result, const SqlData& target);

// Stores the application's bytes as a parameter and shows what the data source gets: "123.4", "12 01S07" with
// a warning, "22003" with an error.
std::string Store(std::int16_t cType, std::string_view bytes, std::int16_t sqlType,
                  const StoreOptions& options);

// The same for a value of the data source, which becomes another one.
std::string Store(const SqlData& source, std::int16_t sqlType, const StoreOptions& options);

// Turns a text into values of these types, one after the other, and shows the last. An error ends it.
struct ConversionStep {
  std::int16_t sqlType;
  StoreOptions options = {};
};
std::string ConvertInTurn(std::string_view text, std::initializer_list<ConversionStep> steps);

// Text is given as UTF-8, whatever the C type.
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
