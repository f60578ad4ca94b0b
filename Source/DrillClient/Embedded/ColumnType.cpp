/*
 * Translates between SQLite's column types and Drill's. ParseDeclaredType turns a declaration into
 * a Drill type with precision and scale, and AppendValue writes one SQLite value in the form that
 * the field's minor type calls for. Integers and floating-point numbers are checked against the
 * range of the target type and copied as raw bytes. Dates and times are parsed from text into
 * numbers, while decimals, intervals and strings are only checked and then stored as the text they
 * are. A value that doesn't fit yields false before anything is appended, so the vector stays as
 * it was.
 */
#include "DrillClient/Embedded/ColumnType.h"

#include <sqlite3.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <new>
#include <utility>

#include "DrillClient/Ascii.h"

namespace Drill {
namespace {

// Maps a type name that Drill doesn't have to a Drill type, following SQLite's type affinity rules. The first
// row whose substring occurs in the name is used. If no row matches, as for NUMERIC, the type is inferred
// from the values.
constexpr std::pair<std::string_view, std::string_view> kAffinities[] = {
    {"INT", "BIGINT"},
    {"CHAR", "CHARACTER VARYING"},
    {"CLOB", "CHARACTER VARYING"},
    {"TEXT", "CHARACTER VARYING"},
    {"BLOB", "BINARY VARYING"},
    {"REAL", "DOUBLE"},
    {"FLOA", "DOUBLE"},
    {"DOUB", "DOUBLE"},
};

// Parses a string from left to right. Each take function consumes what it recognizes; those that return bool
// return false if the input doesn't match.
class Scanner {
 public:
  // The scanner only points into the text, so the text must outlive it.
  explicit Scanner(std::string_view text) : m_at(text.data()), m_end(text.data() + text.size()) {}

  bool atEnd() const { return m_at == m_end; }
  bool take(char c) {
    if (atEnd() || *m_at != c) return false;
    ++m_at;
    return true;
  }
  /// Reads a number that has between `minDigits` and `maxDigits` digits.
  bool takeNumber(int minDigits, int maxDigits, std::int64_t& number) {
    // Digits beyond `maxDigits` are left for the next take function, which then fails: in
    // "20245-01-01" the year takes 2024, and the '-' meets a 5. Callers ask for at most 9 digits,
    // so the number can't overflow.
    const char* const begin = m_at;
    number = 0;
    while (m_at != m_end && m_at - begin < maxDigits && *m_at >= '0' && *m_at <= '9')
      number = number * 10 + (*m_at++ - '0');
    return m_at - begin >= minDigits;
  }
  // Counts digits without computing their value, so a decimal of 38 digits can't overflow.
  int takeDigits() {
    const char* const begin = m_at;
    while (m_at != m_end && *m_at >= '0' && *m_at <= '9') ++m_at;
    return static_cast<int>(m_at - begin);
  }

  /// Reads a date such as "2024-02-29", as milliseconds since 1970.
  bool takeDate(std::int64_t& milliseconds) {
    std::int64_t year, month, day;
    if (!takeNumber(4, 4, year) || !take('-') || !takeNumber(2, 2, month) || !take('-') ||
        !takeNumber(2, 2, day))
      return false;
    const std::chrono::year_month_day date{std::chrono::year(static_cast<int>(year)),
                                           std::chrono::month(static_cast<unsigned>(month)),
                                           std::chrono::day(static_cast<unsigned>(day))};
    // The digits alone would let through dates such as 2023-02-29 or a month 13.
    if (!date.ok()) return false;
    milliseconds = std::chrono::milliseconds(std::chrono::sys_days(date).time_since_epoch()).count();
    return true;
  }

  /// Reads a time such as "23:59", "23:59:59" or "23:59:59.999". Digits beyond milliseconds must be zeros.
  bool takeTime(std::int64_t& milliseconds) {
    std::int64_t hour, minute, second = 0, thousandths = 0;
    if (!takeNumber(2, 2, hour) || !take(':') || !takeNumber(2, 2, minute)) return false;
    // Without a second colon the seconds stay 0, so "23:59" means 23:59:00.
    if (take(':') && !takeNumber(2, 2, second)) return false;
    if (take('.')) {
      const char* const begin = m_at;
      if (!takeNumber(1, 3, thousandths)) return false;
      // Scales a short fraction to thousandths: ".5" is read as 5 with one digit, and two rounds
      // make it 500.
      for (auto digits = m_at - begin; digits < 3; ++digits) thousandths *= 10;
      while (take('0')) {
      }
    }
    // The largest accepted time, 23:59:59.999, gives 86399999, which fits in 32 bits.
    milliseconds = ((hour * 60 + minute) * 60 + second) * 1000 + thousandths;
    return hour < 24 && minute < 60 && second < 60;
  }

  /// Reads a zone offset such as "+02:00". Both "Z" and the end of the string mean UTC.
  bool takeZone(std::int32_t& seconds) {
    seconds = 0;
    if (atEnd() || take('Z')) return true;
    const bool isWest = take('-');
    std::int64_t hours, minutes;
    if (!isWest && !take('+')) return false;
    if (!takeNumber(2, 2, hours) || !take(':') || !takeNumber(2, 2, minutes)) return false;
    // The sign applies to hours and minutes together: "-05:30" gives (5 * 60 + 30) * -60 = -19800
    // seconds.
    seconds = static_cast<std::int32_t>((hours * 60 + minutes) * (isWest ? -60 : 60));
    return hours < 24 && minutes < 60;
  }

 private:
  const char* m_at;
  const char* m_end;
};

// Counts UTF-8 characters by skipping continuation bytes, whose top bits are 10. A text has no
// more characters than bytes, so a short one needs no counting. With a limit of 3, "äöü" has 6
// bytes but 3 first bytes, and fits.
bool HasAtMostCharacters(std::int32_t characters, std::string_view text) {
  const auto isFirstByte = [](char c) { return (c & 0xC0) != 0x80; };
  return text.size() <= static_cast<std::size_t>(characters) ||
         std::count_if(text.begin(), text.end(), isFirstByte) <= characters;
}

// Appends the bytes of the value in the machine's own byte order. The result is true in every
// case, so that callers can return it directly.
template <class T>
bool Append(VectorBuilder& vector, T value) {
  vector.append({reinterpret_cast<const char*>(&value), sizeof(value)});
  return true;
}

// Returns the bytes of a value that isn't NULL. A number is converted to a string. SQLite returns a null
// pointer for an empty blob, but otherwise only when it is out of memory.
std::string_view GetBytes(sqlite3_value* value, int storage) {
  const void* const bytes = storage == SQLITE_BLOB ? sqlite3_value_blob(value) : sqlite3_value_text(value);
  // The size must be read after the pointer, because the conversion to text can change the number
  // of bytes.
  const int size = sqlite3_value_bytes(value);
  if (bytes == nullptr && (size != 0 || storage != SQLITE_BLOB)) throw std::bad_alloc();
  return {static_cast<const char*>(bytes), static_cast<std::size_t>(size)};
}

// Parses the text and appends a number: 32-bit milliseconds for TIME, 64-bit milliseconds for DATE
// and TIMESTAMP, and 12 bytes for the types with a zone, which hold 64-bit milliseconds followed
// by the offset in seconds.
bool AppendDateTime(VectorBuilder& vector, MinorType type, std::string_view text) {
  Scanner scanner(text);
  std::int64_t date = 0, time = 0;
  std::int32_t zone = 0;
  const bool hasDate = type != MinorType::TIME && type != MinorType::TIMETZ;
  if (hasDate && !scanner.takeDate(date)) return false;
  // A timestamp may consist of a date alone, which means midnight.
  if (type != MinorType::DATE && !scanner.atEnd()) {
    if (hasDate && !scanner.take(' ') && !scanner.take('T')) return false;
    if (!scanner.takeTime(time)) return false;
  }
  const bool hasZone = type == MinorType::TIMETZ || type == MinorType::TIMESTAMPTZ;
  if ((hasZone && !scanner.takeZone(zone)) || !scanner.atEnd()) return false;
  if (type == MinorType::TIME) return Append(vector, static_cast<std::int32_t>(time));
  // Converts local time to UTC. For "12:00+02:00" the time is 43200000 and the zone 7200, which
  // leaves 36000000, or 10:00 UTC.
  const std::int64_t milliseconds = date + time - std::int64_t{1000} * zone;
  if (!hasZone) return Append(vector, milliseconds);
  char value[sizeof(milliseconds) + sizeof(zone)];
  std::memcpy(value, &milliseconds, sizeof(milliseconds));
  std::memcpy(value + sizeof(milliseconds), &zone, sizeof(zone));
  vector.append({value, sizeof(value)});
  return true;
}

// Checks the form of an interval: "1-11" for INTERVALYEAR, "3 12:30:00" for INTERVALDAY and
// "1-11-3 12:30:00" for INTERVAL. The numbers themselves are dropped, because the caller stores
// the text.
bool IsInterval(MinorType type, std::string_view text) {
  Scanner scanner(text);
  std::int64_t number;
  // One optional sign covers the whole interval, so the result doesn't matter.
  scanner.take('-');
  if (type != MinorType::INTERVALDAY) {
    if (!scanner.takeNumber(1, 9, number) || !scanner.take('-') || !scanner.takeNumber(1, 2, number) ||
        number > 11)
      return false;
    if (type == MinorType::INTERVALYEAR) return scanner.atEnd();
    if (!scanner.take('-')) return false;
  }
  return scanner.takeNumber(1, 9, number) && scanner.take(' ') && scanner.takeTime(number) && scanner.atEnd();
}

// Checks that a decimal fits without rounding. Leading zeros don't count, but trailing zeros of
// the fraction do. With precision 5 and scale 2, "-00123.45" has 3 whole digits and 2 in the
// fraction and fits, while "1234.5" has a whole digit too many. An exponent fails at atEnd.
bool IsDecimal(std::string_view text, std::int32_t precision, std::int32_t scale) {
  Scanner scanner(text);
  if (!scanner.take('-')) scanner.take('+');
  while (scanner.take('0')) {
  }
  const int whole = scanner.takeDigits();
  const int fraction = scanner.take('.') ? scanner.takeDigits() : 0;
  // The search for a digit rejects "", "-" and ".", which pass the scan with no digits at all.
  return scanner.atEnd() && text.size() <= 64 && text.find_first_of("0123456789") != text.npos &&
         whole <= precision - scale && fraction <= scale;
}

// T sets the number of bytes that are stored, and the limits can be narrower, as for BIT, which is
// a byte that holds 0 or 1. A floating-point value is accepted if it is whole: 3.0 is stored as 3,
// but 3.5 is refused.
template <class T>
bool AppendInteger(VectorBuilder& vector, sqlite3_value* value, int storage,
                   std::int64_t minimum = std::numeric_limits<T>::min(),
                   std::int64_t maximum = std::numeric_limits<T>::max()) {
  if (storage == SQLITE_FLOAT) {
    const double number = sqlite3_value_double(value);
    // The bound lies just below 2^63, about 9.22e18, so the conversion to 64 bits can't overflow.
    // It also rejects infinity, which equals its own truncation.
    if (std::trunc(number) != number || std::abs(number) >= 9.2e18) return false;
  } else if (storage != SQLITE_INTEGER) {
    return false;
  }
  const std::int64_t number = sqlite3_value_int64(value);
  return number >= minimum && number <= maximum && Append(vector, static_cast<T>(number));
}

template <class T>
bool AppendFloat(VectorBuilder& vector, sqlite3_value* value, int storage) {
  if (storage != SQLITE_FLOAT && storage != SQLITE_INTEGER) return false;
  const double number = sqlite3_value_double(value);
  // A finite number that is too large for a float is refused. Infinity passes, since a float can
  // represent it.
  if (std::isfinite(number) && std::abs(number) > std::numeric_limits<T>::max()) return false;
  return Append(vector, static_cast<T>(number));
}

}  // namespace

// Splits the declaration at the parenthesis: "DECIMAL TEXT(38,10)" gives the name DECIMAL,
// precision 38 and scale 10.
DeclaredType ParseDeclaredType(std::string_view declaration) {
  const std::size_t parenthesis = declaration.find('(');
  std::string name = ToUpper(declaration.substr(0, parenthesis));
  while (!name.empty() && name.back() == ' ') name.pop_back();
  // The suffix TEXT gives a column text affinity, which keeps SQLite from converting decimals to floating
  // point.
  if (name.ends_with(" TEXT")) name.resize(name.size() - 5);

  const MinorTypeInfo* const info = FindMinorType(name);
  if (info == nullptr) {
    // A length in parentheses is ignored for these names, so the precision stays 0, which means no
    // limit.
    for (const auto& [part, sqlName] : kAffinities) {
      if (name.find(part) != name.npos) return {FindMinorType(sqlName)};
    }
    return {};
  }
  DeclaredType result{info};
  if (parenthesis != declaration.npos) {
    const char* const end = declaration.data() + declaration.size();
    // If no number follows the parenthesis, from_chars leaves the precision at 0.
    const auto precision = std::from_chars(declaration.data() + parenthesis + 1, end, result.precision);
    if (precision.ptr != end && *precision.ptr == ',') std::from_chars(precision.ptr + 1, end, result.scale);
  } else if (info->type == MinorType::VARDECIMAL) {
    result.precision = info->columnSize;
    result.scale = 10;
  }
  return result;
}

// The first switch handles the types that need no text. For the others the value is converted to
// text once, and then checked or parsed by type.
bool AppendValue(VectorBuilder& vector, const FieldMetadata& field, sqlite3_value* value, int storage) {
  switch (field.minorType) {
    case MinorType::BIT:
      return AppendInteger<std::uint8_t>(vector, value, storage, 0, 1);
    case MinorType::TINYINT:
      return AppendInteger<std::int8_t>(vector, value, storage);
    case MinorType::SMALLINT:
      return AppendInteger<std::int16_t>(vector, value, storage);
    case MinorType::INT:
      return AppendInteger<std::int32_t>(vector, value, storage);
    case MinorType::BIGINT:
      return AppendInteger<std::int64_t>(vector, value, storage);
    case MinorType::FLOAT4:
      return AppendFloat<float>(vector, value, storage);
    case MinorType::FLOAT8:
      return AppendFloat<double>(vector, value, storage);
    case MinorType::VARBINARY: {
      const std::string_view bytes = GetBytes(value, storage);
      // The limit of a binary column counts bytes, whereas that of a text column counts
      // characters.
      if (field.precision != 0 && bytes.size() > static_cast<std::size_t>(field.precision)) return false;
      vector.append(bytes);
      return true;
    }
    default:
      break;
  }

  // The remaining types are read from text, and the bytes of a blob need not be text.
  if (storage == SQLITE_BLOB) return false;
  const std::string_view text = GetBytes(value, storage);
  switch (field.minorType) {
    case MinorType::VARDECIMAL:
      if (!IsDecimal(text, field.precision, field.scale)) return false;
      break;
    case MinorType::INTERVALYEAR:
    case MinorType::INTERVALDAY:
    case MinorType::INTERVAL:
      if (!IsInterval(field.minorType, text)) return false;
      break;
    case MinorType::VARCHAR:
    case MinorType::VAR16CHAR:
      if (field.precision != 0 && !HasAtMostCharacters(field.precision, text)) return false;
      break;
    case MinorType::DATE:
    case MinorType::TIME:
    case MinorType::TIMETZ:
    case MinorType::TIMESTAMP:
    case MinorType::TIMESTAMPTZ:
      return AppendDateTime(vector, field.minorType, text);
    default:
      return false;
  }
  vector.append(text);
  return true;
}

}  // namespace Drill
