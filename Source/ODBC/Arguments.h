#pragma once

#include <cstdint>
#include <cstring>
#include <optional>
#include <type_traits>

#include "ODBC/ODBCTypes.h"
#include "Support/AttributeData.h"
#include "Support/EncodingType.h"
#include "Support/kovra_wstring.h"

// What applications pass in buffers. The exports wrap their arguments in these types, so that operations know
// nothing of ANSI and wide calls, of terminators or of how a length is counted.

namespace Kovra::ODBC {

class DiagManager;

// Ansi: SQLCHAR in the connection's 8-bit encoding. Wide: SQLWCHAR in the driver manager's.
enum class TextForm { Ansi, Wide };

// Text that comes in: SQL, a name, a connection string. Its length counts characters, or is SQL_NTS. The
// operation receives it as a kovra_wstring, NULL for a null pointer.
class TextIn {
 public:
  TextIn(const SQLCHAR* text, SQLINTEGER length, SQLINTEGER shortest = 0)
      : m_text(text), m_length(length), m_shortest(shortest), m_form(TextForm::Ansi) {}
  TextIn(const SQLWCHAR* text, SQLINTEGER length, SQLINTEGER shortest = 0)
      : m_text(text), m_length(length), m_shortest(shortest), m_form(TextForm::Wide) {}

  // Throws HY090 for any other length below the shortest.
  kovra_wstring Read(EncodingType ansiEncoding) const;

 private:
  const void* m_text;
  SQLINTEGER m_length;
  SQLINTEGER m_shortest;
  TextForm m_form;
};

// The value of an attribute or a descriptor field. Numbers and pointers travel in the pointer itself; of a
// text it is the address, and the length counts bytes.
class ValueIn {
 public:
  ValueIn(TextForm form, SQLPOINTER value, SQLINTEGER length)
      : m_value(value), m_length(length), m_form(form) {}

  SQLPOINTER GetPointer() const { return m_value; }
  template <class T>
  T GetNumber() const {
    return static_cast<T>(reinterpret_cast<std::uintptr_t>(m_value));
  }
  kovra_wstring GetText() const;  // NULL for a null pointer; throws HY090 for a negative length but SQL_NTS
  AttributeData GetData(AttributeData::Type type) const;  // whichever of these `type` asks for

  void SetAnsiEncoding(EncodingType encoding) { m_ansiEncoding = encoding; }

 private:
  SQLPOINTER m_value;
  SQLINTEGER m_length;
  TextForm m_form;
  EncodingType m_ansiEncoding = EncodingType::Utf8;  // Receive sets that of the handle
};

// Where an application wants text: whole characters as many as fit, always with a terminator, never a byte
// more than the buffer holds. The length that it is told is that of the whole text, also without a buffer.
class TextOut {
 public:
  // Names and SQL: lengths count characters (bytes, in ANSI calls).
  template <class Length>
  TextOut(SQLCHAR* buffer, Length capacity, Length* length)
      : TextOut(TextForm::Ansi, buffer, capacity, length, false) {}
  template <class Length>
  TextOut(SQLWCHAR* buffer, Length capacity, Length* length)
      : TextOut(TextForm::Wide, buffer, capacity, length, false) {}

  // Posts 01004 when the text had to be cut. Throws HY090 for a negative buffer length.
  void Write(const kovra_wstring& text, DiagManager& diagnostics) const;
  bool Write(const kovra_wstring& text) const;  // without a diagnostic: false if the text had to be cut

  // Lets a text wait until the application wants it: what is written from now on is kept instead.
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

  void WriteLength(std::size_t length) const;  // as much of it as the application's type can hold

  void* m_buffer;
  SQLINTEGER m_capacity;
  void* m_length;  // an SQLSMALLINT or SQLINTEGER, or null
  bool m_isLengthShort;
  TextForm m_form;
  bool m_countsBytes;
  EncodingType m_ansiEncoding = EncodingType::Utf8;  // Receive sets that of the handle
  Deferred* m_deferred = nullptr;
};

// Where an application wants an attribute, an information or a field: a text, whose lengths count bytes, or a
// number or pointer, for which the buffer's length has no meaning.
class ValueOut : public TextOut {
 public:
  template <class Length>
  ValueOut(TextForm form, SQLPOINTER buffer, SQLINTEGER capacity, Length* length)
      : TextOut(form, buffer, capacity, length, true) {}

  // Writes just as many bytes as T has: choose the type that ODBC documents for the value.
  template <class T>
  requires(std::is_arithmetic_v<T> || std::is_pointer_v<T>) void WriteNumber(T value) const {
    if (m_buffer) std::memcpy(m_buffer, &value, sizeof value);
    WriteLength(sizeof value);
  }
  void WriteData(const AttributeData& value, DiagManager& diagnostics) const;
  using TextOut::WriteLength;
};

}  // namespace Kovra::ODBC
