#pragma once

#include <cstdint>
#include <cstring>
#include <optional>
#include <type_traits>

#include "ODBC/ODBCTypes.h"
#include "Support/AttributeData.h"
#include "Support/EncodingType.h"
#include "Support/kovra_wstring.h"

// Wrappers for the string and value arguments of ODBC functions. The exported functions create them, so that
// the rest of the driver does not have to distinguish ANSI from wide calls or handle terminators and length
// units. They point into the application's memory and own nothing.

namespace Kovra::ODBC {

class DiagManager;

// Ansi strings are SQLCHAR in the connection's 8-bit encoding. Wide strings are SQLWCHAR in the driver
// manager's encoding.
enum class TextForm { Ansi, Wide };

// An input string, such as an SQL statement, a name or a connection string. Its length counts characters or
// is SQL_NTS.
class TextIn {
 public:
  TextIn(const SQLCHAR* text, SQLINTEGER length, SQLINTEGER minLength = 0)
      : m_text(text), m_length(length), m_minLength(minLength), m_form(TextForm::Ansi) {}
  TextIn(const SQLWCHAR* text, SQLINTEGER length, SQLINTEGER minLength = 0)
      : m_text(text), m_length(length), m_minLength(minLength), m_form(TextForm::Wide) {}

  // Returns the string. A null pointer gives a null string. Throws HY090 if the length is below `minLength`
  // and isn't SQL_NTS.
  kovra_wstring Read(EncodingType ansiEncoding) const;

 private:
  const void* m_text;
  SQLINTEGER m_length;
  SQLINTEGER m_minLength;
  TextForm m_form;
};

// The new value of an attribute or a descriptor field. A number or a pointer is passed as the SQLPOINTER's
// own value. For a string, the SQLPOINTER holds the string's address, and the length counts bytes.
class ValueIn {
 public:
  ValueIn(TextForm form, SQLPOINTER value, SQLINTEGER length)
      : m_value(value), m_length(length), m_form(form) {}

  SQLPOINTER GetPointer() const { return m_value; }
  template <class T>
  T GetNumber() const {
    return static_cast<T>(reinterpret_cast<std::uintptr_t>(m_value));
  }
  // Returns the value as a string. A null pointer gives a null string. Throws HY090 for a negative length
  // other than SQL_NTS.
  kovra_wstring GetText() const;
  // Returns the value as a pointer, a number or a string, depending on `type`.
  AttributeData GetData(AttributeData::Type type) const;

  void SetAnsiEncoding(EncodingType encoding) { m_ansiEncoding = encoding; }

 private:
  SQLPOINTER m_value;
  SQLINTEGER m_length;
  TextForm m_form;
  EncodingType m_ansiEncoding = EncodingType::Utf8;  // set by Receive (EntryFrame.h)
};

// An application's buffer for an output string. It receives as many whole characters as fit, followed by a
// terminator. The reported length is that of the whole string, even if the buffer is too small or null.
class TextOut {
 public:
  // These constructors are for arguments whose lengths count characters (bytes in ANSI calls).
  template <class Length>
  TextOut(SQLCHAR* buffer, Length capacity, Length* length)
      : TextOut(TextForm::Ansi, buffer, capacity, length, /*countsBytes=*/false) {}
  template <class Length>
  TextOut(SQLWCHAR* buffer, Length capacity, Length* length)
      : TextOut(TextForm::Wide, buffer, capacity, length, /*countsBytes=*/false) {}

  // Writes the string, and posts 01004 if it was truncated. Throws HY090 for a negative buffer length.
  void Write(const kovra_wstring& text, DiagManager& diagnostics) const;
  // Writes the string without posting a warning. Returns false if it was truncated.
  bool Write(const kovra_wstring& text) const;

  // Holds the output of an asynchronous call until the application polls for it. After DeferTo, strings and
  // lengths are stored here instead of in the application's buffer; WriteDeferred delivers them.
  struct Deferred {
    std::optional<kovra_wstring> text;
    std::optional<std::size_t> length;
  };
  void DeferTo(Deferred& target) { m_deferred = &target; }
  void WriteDeferred(const Deferred& deferred, DiagManager& diagnostics) const;

  void SetAnsiEncoding(EncodingType encoding) { m_ansiEncoding = encoding; }

 protected:
  template <class Length>
  TextOut(TextForm form, void* buffer, SQLINTEGER capacity, Length* length, bool countsBytes)
      : m_buffer(buffer),
        m_capacity(capacity),
        m_length(length),
        m_isLengthShort(sizeof(Length) == sizeof(SQLSMALLINT)),
        m_form(form),
        m_countsBytes(countsBytes) {}

  // Writes `length`, limited to the maximum of the application's length type.
  void WriteLength(std::size_t length) const;

  void* m_buffer;
  SQLINTEGER m_capacity;
  void* m_length;  // an SQLSMALLINT or SQLINTEGER, or null
  bool m_isLengthShort;
  TextForm m_form;
  bool m_countsBytes;
  EncodingType m_ansiEncoding = EncodingType::Utf8;  // set by Receive (EntryFrame.h)
  Deferred* m_deferred = nullptr;
};

// An application's buffer for an attribute, an SQLGetInfo value or a field. For a string, lengths count
// bytes. For a number or a pointer, the buffer length is ignored.
class ValueOut : public TextOut {
 public:
  template <class Length>
  ValueOut(TextForm form, SQLPOINTER buffer, SQLINTEGER capacity, Length* length)
      : TextOut(form, buffer, capacity, length, /*countsBytes=*/true) {}

  // Writes exactly sizeof(T) bytes, so T must be the type that ODBC documents for the value.
  template <class T>
  requires(std::is_arithmetic_v<T> || std::is_pointer_v<T>) void WriteNumber(T value) const {
    if (m_buffer) std::memcpy(m_buffer, &value, sizeof value);
    WriteLength(sizeof value);
  }
  void WriteData(const AttributeData& value, DiagManager& diagnostics) const;
  using TextOut::WriteLength;
};

}  // namespace Kovra::ODBC
