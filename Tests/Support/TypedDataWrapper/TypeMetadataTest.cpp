/*
 * Checks that SQL type codes yield the right descriptions, sizes, limits and defaults, and that
 * values built from them manage their memory as expected. Most tests build a metadata object from
 * an ODBC code with Make, read or change it, and compare the result with a table of literals; the
 * value tests pass such an object on to SqlDataFactory. C types go through their own factory and
 * through SqlCData, which is reset in place. Expected failures are turned into text by ErrorOf, so
 * key and parameters are compared in one string. The tests share the global g_textOptions, so a
 * test that changes it must restore it.
 */
#include <gtest/gtest.h>
#include <sql.h>
#include <sqlext.h>

#include <cstring>
#include <optional>
#include <string>

#include "AllocationCounter.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/TypedDataWrapper/SqlCData.h"
#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"
#include "Support/TypedDataWrapper/TextOptions.h"
#include "Support/TypedDataWrapper/TypeConversionInfo.h"

namespace Kovra::Support {

// GoogleTest finds PrintTo through the namespace of the argument's type, and that lookup ignores
// using-directives. An overload inside the unnamed namespace below would therefore not be found
// for a type declared outside it.
static void PrintTo(const kovra_wstring& text, std::ostream* out) { *out << text.GetAsUtf8(); }

namespace {

// Returns the message key and parameters of the error that `action` throws, as "Key(a, b)", or "none".
std::string ErrorOf(auto action) {
  // Only SupportException becomes text. Other exceptions, such as std::bad_alloc, pass through to
  // GoogleTest, so the test for a failed allocation uses EXPECT_THROW instead.
  try {
    action();
    return "none";
  } catch (const SupportException& exception) {
    std::string text = exception.GetMessageKey().GetAsUtf8() + "(";
    for (const kovra_wstring& parameter : exception.GetMessageParams()) {
      // The text ends in "(" only until a parameter has been added, so the first one gets no
      // separator: "MaxPrecisionExceeded(" becomes "MaxPrecisionExceeded(10" and then
      // "MaxPrecisionExceeded(10, 9".
      if (text.back() != '(') text += ", ";
      text += parameter.GetAsUtf8();
    }
    return text + ")";
  }
}

// The caller owns the result. Code 0 is accepted and gives metadata of type TDW_SQL_NOTYPE, which
// some tests use as a starting point. Pass isAttached as true for values that are to point at a
// caller's buffer.
std::unique_ptr<SqlTypeMetadata> Make(std::int16_t code, bool isUnsigned = false, bool isAttached = false) {
  return SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(code, isUnsigned, isAttached);
}

// Joins both sizes so that one EXPECT_EQ checks them together. The defaulted comparison makes that
// possible, and the friend PrintTo shows a mismatch as, for example, "19/20".
struct Sizes {
  std::size_t column, display;
  bool operator==(const Sizes&) const = default;
  friend void PrintTo(const Sizes& sizes, std::ostream* out) { *out << sizes.column << "/" << sizes.display; }
};
// Passes the same length of 10 to both getters. It shows only in types whose size depends on the
// data length: character types give 10/10, and binary types 10/20, two display characters per
// byte.
Sizes GetSizes(const SqlTypeMetadata& metadata) {
  constexpr std::size_t kLength = 10;
  return {metadata.GetColumnSize(kLength), metadata.GetDisplaySize(kLength)};
}

TEST(SqlTypeMetadataTest, DescribesEveryType) {
  // A code for an integer type has two rows, signed and unsigned. The older date and time codes
  // share a TDW type with their SQL_TYPE_ counterparts but keep their own concise type and local
  // name. For decimals the octet length is the precision plus 2, so 38 gives 40.
  const struct {
    std::int16_t code;
    TDWType type;
    const char16_t* localName;  // starts with S or U for an integer type
    std::size_t octetLength;
    std::int16_t precision;
    // Rows leave this out where both codes have the same value, as with SQL_REAL and SQL_C_FLOAT.
    // No row expects a C type with code 0, so 0 is free to serve as the marker.
    std::int16_t defaultCType = 0;  // 0 if its code is the same
  } kCases[] = {
      {SQL_BIT, TDW_SQL_BIT, u"BIT", 1, 1},
      {SQL_TINYINT, TDW_SQL_STINYINT, u"STINYINT", 1, 3, SQL_C_STINYINT},
      {SQL_TINYINT, TDW_SQL_UTINYINT, u"UTINYINT", 1, 3, SQL_C_UTINYINT},
      {SQL_SMALLINT, TDW_SQL_SSMALLINT, u"SSMALLINT", 2, 5, SQL_C_SSHORT},
      {SQL_SMALLINT, TDW_SQL_USMALLINT, u"USMALLINT", 2, 5, SQL_C_USHORT},
      {SQL_INTEGER, TDW_SQL_SINTEGER, u"SINTEGER", 4, 10, SQL_C_SLONG},
      {SQL_INTEGER, TDW_SQL_UINTEGER, u"UINTEGER", 4, 10, SQL_C_ULONG},
      {SQL_BIGINT, TDW_SQL_SBIGINT, u"SBIGINT", 20, 19, SQL_C_SBIGINT},
      {SQL_BIGINT, TDW_SQL_UBIGINT, u"UBIGINT", 20, 20, SQL_C_UBIGINT},
      {SQL_REAL, TDW_SQL_REAL, u"REAL", 4, 24},
      {SQL_FLOAT, TDW_SQL_FLOAT, u"FLOAT", 8, 53, SQL_C_DOUBLE},
      {SQL_DOUBLE, TDW_SQL_DOUBLE, u"DOUBLE", 8, 53},
      {SQL_NUMERIC, TDW_SQL_NUMERIC, u"NUMERIC", 40, 38, SQL_C_CHAR},
      {SQL_DECIMAL, TDW_SQL_DECIMAL, u"DECIMAL", 40, 38, SQL_C_CHAR},
      {SQL_CHAR, TDW_SQL_CHAR, u"CHAR", 0, 1},
      {SQL_VARCHAR, TDW_SQL_VARCHAR, u"VARCHAR", 0, 1, SQL_C_CHAR},
      {SQL_LONGVARCHAR, TDW_SQL_LONGVARCHAR, u"LONGVARCHAR", 0, 1, SQL_C_CHAR},
      {SQL_WCHAR, TDW_SQL_WCHAR, u"WCHAR", 0, 0},
      {SQL_WVARCHAR, TDW_SQL_WVARCHAR, u"WVARCHAR", 0, 0, SQL_C_WCHAR},
      {SQL_WLONGVARCHAR, TDW_SQL_WLONGVARCHAR, u"WLONGVARCHAR", 0, 0, SQL_C_WCHAR},
      {SQL_BINARY, TDW_SQL_BINARY, u"BINARY", 0, 1},
      {SQL_VARBINARY, TDW_SQL_VARBINARY, u"VARBINARY", 0, 1, SQL_C_BINARY},
      {SQL_LONGVARBINARY, TDW_SQL_LONGVARBINARY, u"LONGVARBINARY", 0, 1, SQL_C_BINARY},
      {SQL_DATE, TDW_SQL_TYPE_DATE, u"DATE", 6, 0, SQL_C_TYPE_DATE},
      {SQL_TYPE_DATE, TDW_SQL_TYPE_DATE, u"TYPE_DATE", 6, 0},
      {SQL_TIME, TDW_SQL_TYPE_TIME, u"TIME", 6, 0, SQL_C_TYPE_TIME},
      {SQL_TYPE_TIME, TDW_SQL_TYPE_TIME, u"TYPE_TIME", 6, 0},
      {SQL_TIMESTAMP, TDW_SQL_TYPE_TIMESTAMP, u"TIMESTAMP", 16, 6, SQL_C_TYPE_TIMESTAMP},
      {SQL_TYPE_TIMESTAMP, TDW_SQL_TYPE_TIMESTAMP, u"TYPE_TIMESTAMP", 16, 6},
      {SQL_GUID, TDW_SQL_GUID, u"GUID", 16, 16},
      {SQL_INTERVAL_YEAR, TDW_SQL_INTERVAL_YEAR, u"INTERVAL_YEAR", 34, 0},
      {SQL_INTERVAL_MONTH, TDW_SQL_INTERVAL_MONTH, u"INTERVAL_MONTH", 34, 0},
      {SQL_INTERVAL_DAY, TDW_SQL_INTERVAL_DAY, u"INTERVAL_DAY", 34, 0},
      {SQL_INTERVAL_HOUR, TDW_SQL_INTERVAL_HOUR, u"INTERVAL_HOUR", 34, 0},
      {SQL_INTERVAL_MINUTE, TDW_SQL_INTERVAL_MINUTE, u"INTERVAL_MINUTE", 34, 0},
      {SQL_INTERVAL_SECOND, TDW_SQL_INTERVAL_SECOND, u"INTERVAL_SECOND", 34, 6},
      {SQL_INTERVAL_YEAR_TO_MONTH, TDW_SQL_INTERVAL_YEAR_TO_MONTH, u"INTERVAL_YEAR_TO_MONTH", 34, 0},
      {SQL_INTERVAL_DAY_TO_HOUR, TDW_SQL_INTERVAL_DAY_TO_HOUR, u"INTERVAL_DAY_TO_HOUR", 34, 0},
      {SQL_INTERVAL_DAY_TO_MINUTE, TDW_SQL_INTERVAL_DAY_TO_MINUTE, u"INTERVAL_DAY_TO_MINUTE", 34, 0},
      {SQL_INTERVAL_DAY_TO_SECOND, TDW_SQL_INTERVAL_DAY_TO_SECOND, u"INTERVAL_DAY_TO_SECOND", 34, 6},
      {SQL_INTERVAL_HOUR_TO_MINUTE, TDW_SQL_INTERVAL_HOUR_TO_MINUTE, u"INTERVAL_HOUR_TO_MINUTE", 34, 0},
      {SQL_INTERVAL_HOUR_TO_SECOND, TDW_SQL_INTERVAL_HOUR_TO_SECOND, u"INTERVAL_HOUR_TO_SECOND", 34, 6},
      {SQL_INTERVAL_MINUTE_TO_SECOND, TDW_SQL_INTERVAL_MINUTE_TO_SECOND, u"INTERVAL_MINUTE_TO_SECOND", 34, 6},
  };
  for (const auto& expected : kCases) {
    SCOPED_TRACE(kovra_wstring(expected.localName).GetAsUtf8());
    const kovra_wstring localName = expected.localName;
    // The first letter of the name selects the signedness: "UTINYINT" passes true and "STINYINT"
    // false. This works for the whole table because no other type name in it starts with U; a new
    // row must keep to that.
    const auto metadata = Make(expected.code, expected.localName[0] == u'U');
    EXPECT_EQ(metadata->GetConciseType(), expected.code);
    EXPECT_EQ(metadata->GetTDWType(), expected.type);
    EXPECT_EQ(metadata->GetLocalTypeName(), localName);
    // The plain type name lacks the sign letter, so "UBIGINT" must give "BIGINT", while the names
    // of other types are returned whole.
    EXPECT_EQ(metadata->GetTypeName(), metadata->IsIntegerType() ? localName.Substr(1) : localName);
    EXPECT_EQ(metadata->GetOctetLength(), expected.octetLength);
    EXPECT_EQ(metadata->GetPrecision(), expected.precision);
    EXPECT_EQ(metadata->GetScale(), 0);
    const bool isDecimal = metadata->IsIntegerType() || metadata->IsExactNumericType();
    // The radix tells how to read the precision: approximate types count binary digits (24 and 53
    // in the table), integers and decimals count decimal digits, and for other types 0 means that
    // no radix applies.
    EXPECT_EQ(metadata->GetNumPrecRadix(), isDecimal ? 10 : metadata->IsApproximateType() ? 2 : 0);
    // Goes from the SQL type to its default C type and from there to an ODBC code, so a wrong
    // entry in either mapping fails here.
    EXPECT_EQ(TypeConversionInfo::GetOdbcType(TypeConversionInfo::GetCDefaultType(metadata->GetTDWType())),
              expected.defaultCType != 0 ? expected.defaultCType : expected.code);
  }
}

TEST(SqlTypeMetadataTest, SizesFollowThePrecision) {
  // A timestamp takes 19 characters to the seconds, plus a point and the fraction: 19 + 1 + 6 =
  // 26, 23 with three digits, and 19 with none, when the point goes too. A day-to-second interval
  // takes its leading digits, a space, 8 for the time and the fraction: 2 + 1 + 8 + 1 + 6 = 18,
  // then 4 + 1 + 8 + 1 + 3 = 17, then 13. The display size of an interval adds one for the sign,
  // but two where seconds have precision 0. Signed integers also add one.
  const struct {
    std::int16_t code;
    bool isUnsigned;
    Sizes sizes;  // the column size and the display size
    // The sizes with precision 3 and with precision 0, if they differ. Intervals then have a leading
    // precision of 4.
    std::optional<Sizes> withThreeDigits = {}, withoutDigits = {};
  } kCases[] = {
      {SQL_BIT, false, {1, 1}},
      {SQL_TINYINT, false, {3, 4}},
      {SQL_TINYINT, true, {3, 3}},
      {SQL_SMALLINT, false, {5, 6}},
      {SQL_SMALLINT, true, {5, 5}},
      {SQL_INTEGER, false, {10, 11}},
      {SQL_INTEGER, true, {10, 10}},
      {SQL_BIGINT, false, {19, 20}},
      {SQL_BIGINT, true, {20, 20}},
      {SQL_REAL, false, {7, 14}},
      {SQL_FLOAT, false, {15, 24}},
      {SQL_DOUBLE, false, {15, 24}},
      {SQL_NUMERIC, false, {38, 40}, Sizes{3, 5}, Sizes{0, 2}},
      {SQL_DECIMAL, false, {38, 40}, Sizes{3, 5}, Sizes{0, 2}},
      {SQL_CHAR, false, {10, 10}},
      {SQL_VARCHAR, false, {10, 10}},
      {SQL_LONGVARCHAR, false, {10, 10}},
      {SQL_WCHAR, false, {10, 10}},
      {SQL_WVARCHAR, false, {10, 10}},
      {SQL_WLONGVARCHAR, false, {10, 10}},
      {SQL_BINARY, false, {10, 20}},
      {SQL_VARBINARY, false, {10, 20}},
      {SQL_LONGVARBINARY, false, {10, 20}},
      {SQL_DATE, false, {10, 10}},
      {SQL_TYPE_DATE, false, {10, 10}},
      {SQL_TIME, false, {8, 8}, Sizes{12, 12}, Sizes{8, 8}},
      {SQL_TYPE_TIME, false, {8, 8}, Sizes{12, 12}, Sizes{8, 8}},
      {SQL_TIMESTAMP, false, {26, 26}, Sizes{23, 23}, Sizes{19, 19}},
      {SQL_TYPE_TIMESTAMP, false, {26, 26}, Sizes{23, 23}, Sizes{19, 19}},
      {SQL_GUID, false, {36, 36}},
      {SQL_INTERVAL_YEAR, false, {2, 3}, Sizes{4, 5}, Sizes{4, 5}},
      {SQL_INTERVAL_MONTH, false, {2, 3}, Sizes{4, 5}, Sizes{4, 5}},
      {SQL_INTERVAL_DAY, false, {2, 3}, Sizes{4, 5}, Sizes{4, 5}},
      {SQL_INTERVAL_HOUR, false, {2, 3}, Sizes{4, 5}, Sizes{4, 5}},
      {SQL_INTERVAL_MINUTE, false, {2, 3}, Sizes{4, 5}, Sizes{4, 5}},
      {SQL_INTERVAL_SECOND, false, {9, 10}, Sizes{8, 9}, Sizes{4, 6}},
      {SQL_INTERVAL_YEAR_TO_MONTH, false, {5, 6}, Sizes{7, 8}, Sizes{7, 8}},
      {SQL_INTERVAL_DAY_TO_HOUR, false, {5, 6}, Sizes{7, 8}, Sizes{7, 8}},
      {SQL_INTERVAL_DAY_TO_MINUTE, false, {8, 9}, Sizes{10, 11}, Sizes{10, 11}},
      {SQL_INTERVAL_DAY_TO_SECOND, false, {18, 19}, Sizes{17, 18}, Sizes{13, 15}},
      {SQL_INTERVAL_HOUR_TO_MINUTE, false, {5, 6}, Sizes{7, 8}, Sizes{7, 8}},
      {SQL_INTERVAL_HOUR_TO_SECOND, false, {15, 16}, Sizes{14, 15}, Sizes{10, 12}},
      {SQL_INTERVAL_MINUTE_TO_SECOND, false, {12, 13}, Sizes{11, 12}, Sizes{7, 9}},
  };
  for (const auto& expected : kCases) {
    const auto metadata = Make(expected.code, expected.isUnsigned);
    SCOPED_TRACE(metadata->GetLocalTypeName().GetAsUtf8());
    // The default sizes must be read first, because the steps below change the same object.
    EXPECT_EQ(GetSizes(*metadata), expected.sizes);
    // Only intervals use this value as their leading precision. It stays at 4 for both of the
    // following measurements.
    if (metadata->IsIntervalType()) metadata->SetLengthOrIntervalPrecision(4);
    metadata->SetPrecision(3);
    // A row without special sizes must give the same result as before. SQL_DOUBLE, for one, stays
    // at 15/24 whatever precision is set.
    EXPECT_EQ(GetSizes(*metadata), expected.withThreeDigits.value_or(expected.sizes));
    metadata->SetPrecision(0);
    EXPECT_EQ(GetSizes(*metadata), expected.withoutDigits.value_or(expected.sizes));
  }
}

TEST(SqlTypeMetadataTest, ChecksPrecisionAndScale) {
  const auto interval = Make(SQL_INTERVAL_DAY_TO_SECOND);
  EXPECT_EQ(ErrorOf([&] { interval->SetPrecision(10); }), "MaxPrecisionExceeded(10, 9)");
  EXPECT_EQ(ErrorOf([&] { interval->SetPrecision(-1); }), "PrecLessThanZero()");
  // 2^32 has only zeros in its low 32 bits, so if the value were narrowed before the check it
  // would pass as 0. The message must also show the full number.
  EXPECT_EQ(ErrorOf([&] { interval->SetLengthOrIntervalPrecision(std::size_t{1} << 32); }),
            "MaxPrecisionExceeded(4294967296, 9)");
  // The rejected calls above must leave the defaults in place: 6 digits for the seconds and 2 for
  // the leading field.
  EXPECT_EQ(interval->GetPrecision(), 6);
  EXPECT_EQ(interval->GetLength(), 2u);
  EXPECT_EQ(ErrorOf([] { Make(SQL_TYPE_TIME)->SetPrecision(10); }), "MaxPrecisionExceeded(10, 9)");

  const auto numeric = Make(SQL_NUMERIC);
  EXPECT_EQ(ErrorOf([&] { numeric->SetPrecision(-1); }), "PrecLessThanZero()");
  numeric->SetPrecision(12);
  // The octet length follows the precision: 12 digits plus 2.
  EXPECT_EQ(numeric->GetOctetLength(), 14u);
  // SetScale accepts a negative scale without an error; it is CheckValidity that reports it.
  numeric->SetScale(-1);
  EXPECT_EQ(ErrorOf([&] { numeric->CheckValidity(); }), "ScaleLessThanZero()");
  // With the scale equal to the precision, no digit is left before the decimal point. The size is
  // 12 + 2 = 14, and the option for a leading zero adds one more character.
  numeric->SetScale(12);
  EXPECT_EQ(numeric->GetDisplaySize(0), 14u);
  g_textOptions.numericLeadingZero = true;
  EXPECT_EQ(numeric->GetDisplaySize(0), 15u);
  // The options are global and would otherwise affect later tests in the same process. EXPECT_EQ
  // lets the test go on after a mismatch, so this line is still reached; an ASSERT above it could
  // skip the reset.
  g_textOptions = {};
}

TEST(SqlTypeMetadataTest, LiteralFormatCanBeReplacedUntilTheTypeChanges) {
  // Shows prefix, a placeholder x, suffix and create parameters in one string. Null is written as
  // NULL to tell it from an empty text: "0xx (length)" means the prefix 0x and a suffix that is
  // empty but not null.
  const auto getFormat = [](const SqlTypeMetadata& type) {
    const auto show = [](const kovra_wstring& text) { return text.IsNull() ? "NULL" : text.GetAsUtf8(); };
    return show(type.GetLiteralPrefix()) + "x" + show(type.GetLiteralSuffix()) + " (" +
           show(type.GetCreateParams()) + ")";
  };
  const auto type = Make(SQL_VARBINARY);
  EXPECT_EQ(getFormat(*type), "0xx (length)");
  type->SetLiteralPrefix(u"X'");
  type->SetLiteralSuffix(u"'");
  type->SetCreateParams({});
  // Reads the format from a clone, which shows that replaced texts are copied along with the type.
  EXPECT_EQ(getFormat(*type->Clone()), "X'x' (NULL)");
  // Applying a new type discards the replaced texts, including the parameters that were set to
  // null, in favour of the defaults of that type.
  SqlTypeMetadataFactory().ApplyTypeDefaults(SQL_DECIMAL, *type);
  EXPECT_EQ(getFormat(*type), "NULLxNULL (precision,scale)");
}

TEST(SqlTypeMetadataTest, ChangesTheSignednessOfIntegers) {
  const auto bigint = Make(SQL_BIGINT, true);
  // The signedness is part of the TDW type, so changing it must also update the sizes, the
  // precision (20 becomes 19) and the local name.
  bigint->SetUnsigned(false);
  EXPECT_EQ(bigint->GetTDWType(), TDW_SQL_SBIGINT);
  EXPECT_EQ(GetSizes(*bigint), (Sizes{19, 20}));
  EXPECT_EQ(bigint->GetPrecision(), 19);
  EXPECT_EQ(bigint->GetLocalTypeName(), u"SBIGINT");

  const auto varchar = Make(SQL_VARCHAR);
  // A type that is not an integer reports unsigned even though Make passed false. The flag can
  // still be changed afterwards, without any effect on the TDW type.
  EXPECT_TRUE(varchar->IsUnsigned());
  varchar->SetUnsigned(false);
  EXPECT_EQ(varchar->GetTDWType(), TDW_SQL_VARCHAR);
  EXPECT_FALSE(varchar->IsUnsigned());
}

TEST(SqlTypeMetadataTest, TypeChangeKeepsApplicableLengthPrecisionAndScale) {
  const SqlTypeMetadataFactory factory;
  // Starts without a type, so that length, precision and scale are set before any type applies.
  // The steps below build on each other, and their order matters.
  const auto metadata = Make(0);
  EXPECT_EQ(metadata->GetTDWType(), TDW_SQL_NOTYPE);
  metadata->SetLengthOrIntervalPrecision(4000);
  metadata->SetPrecision(20);
  metadata->SetScale(5);

  factory.ApplyTypeDefaults(SQL_WVARCHAR, *metadata);
  EXPECT_EQ(metadata->GetLength(), 4000u);
  EXPECT_EQ(metadata->GetPrecision(), 20);
  factory.ApplyTypeDefaults(SQL_INTERVAL_HOUR_TO_SECOND, *metadata);  // resets the length and precision
  EXPECT_EQ(metadata->GetLength(), 2u);
  EXPECT_EQ(metadata->GetPrecision(), 6);
  // The scale of 5 survives the interval type, which resets only length and precision. Changing to
  // SQL_DECIMAL then sets it to 0.
  EXPECT_EQ(metadata->GetScale(), 5);
  factory.ApplyTypeDefaults(SQL_DECIMAL, *metadata);
  EXPECT_EQ(metadata->GetScale(), 0);
  factory.ApplyTypeDefaults(SQL_TINYINT, *metadata);
  // The result here is the unsigned variant, whereas Make gives the signed one by default.
  EXPECT_EQ(metadata->GetTDWType(), TDW_SQL_UTINYINT);

  // Includes both limits of the 16-bit code. Code 0 is refused here although Make accepts it. A
  // refused code must leave the previous type untouched, which is checked after each attempt.
  for (const std::int16_t code : {0, 50, -12, 114, 32767, -32768}) {
    EXPECT_EQ(ErrorOf([&] { factory.ApplyTypeDefaults(code, *metadata); }),
              "SQLTypeNotSupported(UNKNOWN, " + std::to_string(code) + ")");
    EXPECT_EQ(metadata->GetTDWType(), TDW_SQL_UTINYINT);
  }
}

TEST(SqlTypeMetadataTest, DerivesVerboseTypeAndIntervalCode) {
  // Date, time and interval types are split into a general type and a subcode. Other types, such
  // as SQL_VARCHAR, repeat their concise type and have subcode 0.
  const struct {
    std::int16_t code, verboseType, intervalCode;
  } kCases[] = {
      {SQL_TYPE_TIMESTAMP, SQL_DATETIME, SQL_CODE_TIMESTAMP},
      {SQL_TIME, SQL_DATETIME, SQL_CODE_TIME},
      {SQL_INTERVAL_YEAR, SQL_INTERVAL, SQL_CODE_YEAR},
      {SQL_INTERVAL_MINUTE_TO_SECOND, SQL_INTERVAL, SQL_CODE_MINUTE_TO_SECOND},
      {SQL_VARCHAR, SQL_VARCHAR, 0},
  };
  for (const auto& expected : kCases) {
    EXPECT_EQ(Make(expected.code)->GetVerboseType(), expected.verboseType);
    EXPECT_EQ(Make(expected.code)->GetDatetimeIntervalCode(), expected.intervalCode);
  }
}

// The sizes must match the installed ODBC headers, because applications allocate their buffers from those.
TEST(SqlCTypeMetadataTest, FixedSizesMatchTheOdbcHeaders) {
  const struct {
    std::int16_t cType;
    std::size_t size;
  } kCases[] = {
      {SQL_C_BIT, sizeof(SQLCHAR)},
      {SQL_C_TINYINT, sizeof(SQLSCHAR)},
      {SQL_C_STINYINT, sizeof(SQLSCHAR)},
      {SQL_C_UTINYINT, sizeof(SQLCHAR)},
      {SQL_C_SHORT, sizeof(SQLSMALLINT)},
      {SQL_C_SSHORT, sizeof(SQLSMALLINT)},
      {SQL_C_USHORT, sizeof(SQLUSMALLINT)},
      {SQL_C_LONG, sizeof(SQLINTEGER)},
      {SQL_C_SLONG, sizeof(SQLINTEGER)},
      {SQL_C_ULONG, sizeof(SQLUINTEGER)},
      {SQL_C_SBIGINT, sizeof(SQLBIGINT)},
      {SQL_C_UBIGINT, sizeof(SQLUBIGINT)},
      {SQL_C_FLOAT, sizeof(SQLREAL)},
      {SQL_C_DOUBLE, sizeof(SQLDOUBLE)},
      {SQL_C_NUMERIC, sizeof(SQL_NUMERIC_STRUCT)},
      {SQL_C_DATE, sizeof(SQL_DATE_STRUCT)},
      {SQL_C_TIME, sizeof(SQL_TIME_STRUCT)},
      {SQL_C_TIMESTAMP, sizeof(SQL_TIMESTAMP_STRUCT)},
      {SQL_C_TYPE_DATE, sizeof(SQL_DATE_STRUCT)},
      {SQL_C_TYPE_TIME, sizeof(SQL_TIME_STRUCT)},
      {SQL_C_TYPE_TIMESTAMP, sizeof(SQL_TIMESTAMP_STRUCT)},
      {SQL_C_GUID, sizeof(SQLGUID)},
  };
  const SqlCTypeMetadataFactory factory;
  // The octet length of 100 tells the two groups apart: a fixed-size type must ignore it and
  // report the size of its C structure, while a variable one must return it as the buffer length.
  const auto getSize = [&](std::int16_t cType) {
    SqlCTypeMetadata metadata = factory.CreateNewSqlCTypeMetadata(cType);
    metadata.SetOctetLength(100);
    return metadata.GetBufferLength();
  };
  for (const auto& expected : kCases) EXPECT_EQ(getSize(expected.cType), expected.size) << expected.cType;
  // The ODBC interval codes are consecutive, so the loop covers all of them from the first to the
  // last.
  for (std::int16_t interval = SQL_C_INTERVAL_YEAR; interval <= SQL_C_INTERVAL_MINUTE_TO_SECOND; ++interval)
    EXPECT_EQ(getSize(interval), sizeof(SQL_INTERVAL_STRUCT)) << interval;
  // SQL_C_DEFAULT names no concrete type yet, so it takes the given length like the variable
  // types.
  for (const std::int16_t variable : {SQL_C_CHAR, SQL_C_WCHAR, SQL_C_BINARY, SQL_C_DEFAULT})
    EXPECT_EQ(getSize(variable), 100u) << variable;
}

TEST(SqlCDataTest, ResetChangesTheTypeAndRestoresDefaults) {
  const SqlCTypeMetadataFactory factory(EncodingType::Latin1);
  SqlCData data(factory, SQL_C_TYPE_TIMESTAMP);
  EXPECT_EQ(data.GetMetadata().GetPrecision(), 6);
  data.GetMetadata().SetPrecision(2);
  // Only the address is used. Nothing is written here, so the buffer need not be large enough for
  // a timestamp.
  char buffer[8];
  data.SetDataPointer(buffer);

  // Resetting to the type that is already set must not be skipped as a no-op: the precision has to
  // return from 2 to 6 and the data pointer to null.
  data.Reset(SQL_C_TYPE_TIMESTAMP);
  EXPECT_EQ(data.GetMetadata().GetPrecision(), 6);
  EXPECT_EQ(data.GetValue(), nullptr);

  data.Reset(SQL_C_CHAR);
  EXPECT_EQ(data.GetMetadata().GetTDWType(), TDW_C_CHAR);
  // The encoding comes from the factory given to the constructor, so it must still be in effect
  // after the type has changed.
  EXPECT_EQ(data.GetMetadata().GetEncoding(), EncodingType::Latin1);
  data.Reset(SQL_C_LONG);
  EXPECT_EQ(data.GetMetadata().GetTDWType(), TDW_C_SLONG);
  // Code 3 is not accepted as a C type. The failed reset must leave the previous type in place,
  // which the next line checks. Only part of the message is compared.
  EXPECT_NE(ErrorOf([&] { data.Reset(3); }).find("io_typeMetadata"), std::string::npos);
  EXPECT_EQ(data.GetMetadata().GetTDWType(), TDW_C_SLONG);
}

TEST(SqlCTypeUtilitiesTest, DeterminesTheSignednessOfIntegerParameters) {
  const struct {
    std::int16_t cType, sqlType;
    // Empty means that the C type does not settle the question. A signed C type wider than the
    // column, such as SQL_C_SBIGINT for SQL_INTEGER, can hold the signed and the unsigned range of
    // that column, so it gives no answer; at equal width the result is false. SQL_C_DOUBLE is no
    // integer type and gives none either.
    std::optional<bool> isUnsigned;
  } kCases[] = {
      {SQL_C_ULONG, SQL_SMALLINT, true},   {SQL_C_SLONG, SQL_INTEGER, false}, {SQL_C_LONG, SQL_SMALLINT, {}},
      {SQL_C_SBIGINT, SQL_BIGINT, false},  {SQL_C_SBIGINT, SQL_INTEGER, {}},  {SQL_C_SHORT, SQL_TINYINT, {}},
      {SQL_C_TINYINT, SQL_TINYINT, false}, {SQL_C_DOUBLE, SQL_INTEGER, {}},
  };
  for (const auto& expected : kCases) {
    const auto cType = SqlCTypeMetadataFactory().CreateNewSqlCTypeMetadata(expected.cType);
    EXPECT_EQ(SqlCTypeUtilities().GetParameterSignedness(cType, *Make(expected.sqlType)), expected.isUnsigned)
        << expected.cType << " as " << expected.sqlType;
  }
}

// SQLGetData resets a SqlCData for every value.
TEST(SqlCDataTest, ResetAllocatesNothing) {
  const SqlCTypeMetadataFactory factory;
  // Read after the factory exists, so that only the construction of SqlCData and its resets are
  // measured.
  const std::size_t before = CountAllocations();
  SqlCData data(factory, SQL_C_DEFAULT);
  // SQL_C_LONG appears twice to cover a reset to the same type as well as changes of type.
  for (const std::int16_t cType : {SQL_C_CHAR, SQL_C_LONG, SQL_C_LONG, SQL_C_INTERVAL_DAY}) data.Reset(cType);
  EXPECT_EQ(CountAllocations(), before);
}

TEST(SqlDataTest, FixedSizeValueHasADefaultAndKeepsItsLength) {
  const SqlDataFactory factory;
  const auto metadata = Make(SQL_TYPE_TIMESTAMP);
  const auto timestamp = factory.CreateNewSqlData(*metadata);
  EXPECT_EQ(timestamp->GetLength(), sizeof(SQL_TIMESTAMP_STRUCT));
  EXPECT_EQ(timestamp->GetValue<SQL_TIMESTAMP_STRUCT>().year, 1900);
  // A fixed-size value ignores the new length without an error, whereas attaching a buffer to it
  // is refused.
  timestamp->SetLength(100);
  EXPECT_EQ(timestamp->GetLength(), sizeof(SQL_TIMESTAMP_STRUCT));
  EXPECT_NE(ErrorOf([&] { timestamp->AttachBuffer(nullptr, 0); }).find("AttachBuffer"), std::string::npos);

  // Metadata without a type can be created; the error comes only when a value is to be built from
  // it.
  EXPECT_EQ(ErrorOf([&] { factory.CreateNewSqlData(*Make(0)); }), "SQLTDWTypeNotSupported(79)");
}

TEST(SqlDataTest, FixedSizeValueNeedsOneAllocation) {
  for (const std::int16_t code : {SQL_INTEGER, SQL_NUMERIC, SQL_TYPE_TIMESTAMP, SQL_INTERVAL_DAY, SQL_GUID}) {
    const auto metadata = Make(code);
    // The metadata is created before the count is read. The single allocation left is the value
    // object, so its data must lie inside it and not in a separate buffer.
    const std::size_t before = CountAllocations();
    const auto value = SqlDataFactory().CreateNewSqlData(*metadata);
    EXPECT_EQ(CountAllocations() - before, 1u) << code;
  }
}

TEST(SqlDataTest, OwnedBuffersGrowAndNeverShrink) {
  const auto metadata = Make(SQL_VARCHAR);
  const auto text = SqlDataFactory().CreateNewSqlData(*metadata);
  // Starts empty, grows in small and large steps, exceeds the previous size by a single byte, and
  // ends far below it.
  for (const std::size_t length : {0, 1, 3, 300, 70'000, 70'001, 5}) {
    text->SetLength(length);
    // ASSERT ends the test on a wrong length, before memset could write past the buffer.
    ASSERT_EQ(text->GetLength(), length);
    std::memset(text->GetBuffer(), 'x', length);  // AddressSanitizer checks the buffer size
  }
  // The length is 5 at this point, but the buffer still has room for 70,001 bytes. Going back to
  // that length must therefore reuse it at the same address.
  const void* buffer = text->GetBuffer();
  text->SetLength(70'001);
  EXPECT_EQ(text->GetBuffer(), buffer);
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // the sanitizers would abort instead
  // A failed allocation throws and leaves the value unchanged.
  EXPECT_THROW(text->SetLength(SIZE_MAX), std::bad_alloc);
  EXPECT_EQ(text->GetLength(), 70'001u);
  EXPECT_EQ(text->GetBuffer(), buffer);
#endif
}

TEST(SqlDataTest, AttachedDataPointsAtTheCallersBuffer) {
  const auto metadata = Make(SQL_WVARCHAR, false, true);
  const auto text = SqlDataFactory().CreateNewSqlData(*metadata);
  // In UTF-8, ö and ß take two bytes each, so the 7 bytes attached below are g, r, ö, ß and e. The
  // expected text "größe" shows that the length counts bytes, and that reading stops there and not
  // at the terminating zero.
  char buffer[] = "größer";
  text->AttachBuffer(buffer, 7);
  EXPECT_EQ(text->GetBuffer(), buffer);
  EXPECT_EQ(text->GetLength(), 7u);
  EXPECT_EQ(kovra_wstring(*text), u"größe");
  // The null flag takes precedence over the buffer, which is still attached.
  text->SetNull(true);
  EXPECT_TRUE(kovra_wstring(*text).IsNull());
  // The memory belongs to the caller and cannot be resized by the value, so SetLength is refused,
  // even for a shorter length.
  EXPECT_NE(ErrorOf([&] { text->SetLength(2); }).find("SetLength"), std::string::npos);
}

}  // namespace
}  // namespace Kovra::Support
