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

// Keeps the SQLSTATE of what was posted last.
class StateListener : public IWarningListener {
 public:
  void PostError(const ErrorException& error) override { state = error.GetSqlState(); }
  void PostWarning(const ErrorException& warning) override { state = warning.GetSqlState(); }
  std::string state;
};

// What a column and the buffer bound to it may have besides a type; -1 is the type's own.
struct FetchOptions {
  std::int64_t capacity = 200;  // of the application's buffer
  int precision = -1;           // of the C type
  int scale = -1;
  int leadingPrecision = -1;
  int columnPrecision = -1;
  int columnLeadingPrecision = -1;
  bool isUnsigned = false;
  EncodingType encoding = EncodingType::Utf8;  // of the column
  EncodingType wide = EncodingType::Utf16LE;   // of SQL_C_WCHAR
};

// A value in a column of its own.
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

// Columns of every type with ordinary, extreme and invalid values.
std::deque<Column> MakeColumns();

// Fetches the value and shows what the application gets: "123.4", "12 01S07" with a warning, "22003" with an
// error. The full length stands in parentheses where it isn't that of the text.
std::string Fetch(const SqlData& value, std::int16_t cType, const FetchOptions& options);

template <class T>
std::string Fetch(std::int16_t sqlType, const T& value, std::int16_t cType,
                  const FetchOptions& options = {}) {
  return Fetch(Column(sqlType, value, options).GetValue(), cType, options);
}

}  // namespace Kovra::Support
