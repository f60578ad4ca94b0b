#pragma once

#include <sqlext.h>

#include <cstdint>
#include <cstring>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

#include "Support/IWarningListener.h"
#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Support {

// Records the SQLSTATE of the last posted warning or error.
class StateListener : public IWarningListener {
 public:
  void PostError(const ErrorException& error) override { state = error.GetSqlState(); }
  void PostWarning(const ErrorException& warning) override { state = warning.GetSqlState(); }
  std::string state;
};

// Properties of a column and of the buffer bound to it. -1 selects the type's default.
struct FetchOptions {
  std::int64_t capacity = 200;  // the length of the application's buffer in bytes
  int precision = -1;           // precision, scale and leadingPrecision apply to the C type
  int scale = -1;
  int leadingPrecision = -1;
  int columnPrecision = -1;
  int columnLeadingPrecision = -1;
  bool isUnsigned = false;
  EncodingType encoding = EncodingType::Utf8;  // the column's encoding
  EncodingType wide = EncodingType::Utf16LE;   // the encoding of SQL_C_WCHAR
};

// A single SQL value together with the metadata of its column.
class Column {
 public:
  template <class T>
  Column(std::int16_t sqlType, const T& value, const FetchOptions& options) : Column(sqlType, options) {
    if constexpr (std::is_convertible_v<T, std::string_view>) {
      m_text = std::string_view(value);
      m_value->AttachBuffer(m_text.data(), m_text.size());
    } else {
      std::memcpy(m_value->GetBuffer(), &value, sizeof(value));
    }
  }
  const SqlData& GetValue() const { return *m_value; }
  SqlData& GetValue() { return *m_value; }

 private:
  Column(std::int16_t sqlType, const FetchOptions& options);

  std::unique_ptr<SqlTypeMetadata> m_metadata;
  std::unique_ptr<SqlData> m_value;
  std::string m_text;
};

// Returns columns of every type, with ordinary, extreme and invalid values.
std::deque<Column> MakeColumns();

// Converts the value to a C type and returns the outcome as a string: "123.4" on success, "12 01S07" with a
// warning, and "22003" on an error. If the value was truncated, its full length follows in parentheses.
std::string Fetch(const SqlData& value, std::int16_t cType, const FetchOptions& options);

template <class T>
std::string Fetch(std::int16_t sqlType, const T& value, std::int16_t cType,
                  const FetchOptions& options = {}) {
  return Fetch(Column(sqlType, value, options).GetValue(), cType, options);
}

}  // namespace Kovra::Support
