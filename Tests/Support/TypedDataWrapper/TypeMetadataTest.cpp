#include <gtest/gtest.h>
#include <sql.h>
#include <sqlext.h>

#include <cstring>
#include <string>

#include "AllocationCounter.h"
#include "Support/Exceptions/SupportExceptions.h"
#include "Support/TypedDataWrapper/SqlCData.h"
#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"
#include "Support/TypedDataWrapper/TextOptions.h"
#include "Support/TypedDataWrapper/TypeConversionInfo.h"

namespace Kovra::Support {

static void PrintTo(const kovra_wstring& text, std::ostream* out) { *out << text.GetAsUtf8(); }

namespace {

// Returns the message key and parameters of the error that `action` throws, as "Key(a, b)", or "none".
std::string ErrorOf(auto action) {
  try {
    action();
    return "none";
  } catch (const SupportException& exception) {
    std::string text = exception.GetMessageKey().GetAsUtf8() + "(";
    for (const kovra_wstring& parameter : exception.GetMessageParams()) {
      if (text.back() != '(') text += ", ";
      text += parameter.GetAsUtf8();
    }
    return text + ")";
  }
}

std::unique_ptr<SqlTypeMetadata> Make(std::int16_t code, bool isUnsigned = false, bool isAttached = false) {
  return SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(code, isUnsigned, isAttached);
}

struct Sizes {
  std::size_t column, display;
  bool operator==(const Sizes&) const = default;
  friend void PrintTo(const Sizes& sizes, std::ostream* out) { *out << sizes.column << "/" << sizes.display; }
};
Sizes GetSizes(const SqlTypeMetadata& metadata) {
  constexpr std::size_t kLength = 10;
  return {metadata.GetColumnSize(kLength), metadata.GetDisplaySize(kLength)};
}

TEST(SqlTypeMetadataTest, DescribesEveryType) {
  const struct {
    std::int16_t code;
    int type;
    const char16_t* localName;  // starts with S or U for an integer type
    std::int16_t defaultCType;
    std::size_t octetLength;
    std::int16_t precision;
    std::int32_t radix;
    // The column and display sizes with the default precision, precision 3 and precision 0. In the last two
    // cases, intervals have a leading precision of 4.
    Sizes sizes, withThreeDigits, withoutDigits;
  } kCases[] = {
      {-7, 45, u"BIT", -7, 1, 1, 0, {1, 1}, {1, 1}, {1, 1}},
      {-6, 51, u"STINYINT", -26, 1, 3, 10, {3, 4}, {3, 4}, {3, 4}},
      {-6, 52, u"UTINYINT", -28, 1, 3, 10, {3, 3}, {3, 3}, {3, 3}},
      {5, 53, u"SSMALLINT", -15, 2, 5, 10, {5, 6}, {5, 6}, {5, 6}},
      {5, 54, u"USMALLINT", -17, 2, 5, 10, {5, 5}, {5, 5}, {5, 5}},
      {4, 55, u"SINTEGER", -16, 4, 10, 10, {10, 11}, {10, 11}, {10, 11}},
      {4, 56, u"UINTEGER", -18, 4, 10, 10, {10, 10}, {10, 10}, {10, 10}},
      {-5, 57, u"SBIGINT", -25, 20, 19, 10, {19, 20}, {19, 20}, {19, 20}},
      {-5, 58, u"UBIGINT", -27, 20, 20, 10, {20, 20}, {20, 20}, {20, 20}},
      {7, 59, u"REAL", 7, 4, 24, 2, {7, 14}, {7, 14}, {7, 14}},
      {6, 60, u"FLOAT", 8, 8, 53, 2, {15, 24}, {15, 24}, {15, 24}},
      {8, 61, u"DOUBLE", 8, 8, 53, 2, {15, 24}, {15, 24}, {15, 24}},
      {2, 49, u"NUMERIC", 1, 40, 38, 10, {38, 40}, {3, 5}, {0, 2}},
      {3, 50, u"DECIMAL", 1, 40, 38, 10, {38, 40}, {3, 5}, {0, 2}},
      {1, 39, u"CHAR", 1, 0, 1, 0, {10, 10}, {10, 10}, {10, 10}},
      {12, 40, u"VARCHAR", 1, 0, 1, 0, {10, 10}, {10, 10}, {10, 10}},
      {-1, 41, u"LONGVARCHAR", 1, 0, 1, 0, {10, 10}, {10, 10}, {10, 10}},
      {-8, 42, u"WCHAR", -8, 0, 0, 0, {10, 10}, {10, 10}, {10, 10}},
      {-9, 43, u"WVARCHAR", -8, 0, 0, 0, {10, 10}, {10, 10}, {10, 10}},
      {-10, 44, u"WLONGVARCHAR", -8, 0, 0, 0, {10, 10}, {10, 10}, {10, 10}},
      {-2, 46, u"BINARY", -2, 0, 1, 0, {10, 20}, {10, 20}, {10, 20}},
      {-3, 47, u"VARBINARY", -2, 0, 1, 0, {10, 20}, {10, 20}, {10, 20}},
      {-4, 48, u"LONGVARBINARY", -2, 0, 1, 0, {10, 20}, {10, 20}, {10, 20}},
      {9, 62, u"DATE", 91, 6, 0, 0, {10, 10}, {10, 10}, {10, 10}},
      {91, 62, u"TYPE_DATE", 91, 6, 0, 0, {10, 10}, {10, 10}, {10, 10}},
      {10, 63, u"TIME", 92, 6, 0, 0, {8, 8}, {12, 12}, {8, 8}},
      {92, 63, u"TYPE_TIME", 92, 6, 0, 0, {8, 8}, {12, 12}, {8, 8}},
      {11, 64, u"TIMESTAMP", 93, 16, 6, 0, {26, 26}, {23, 23}, {19, 19}},
      {93, 64, u"TYPE_TIMESTAMP", 93, 16, 6, 0, {26, 26}, {23, 23}, {19, 19}},
      {-11, 78, u"GUID", -11, 16, 16, 0, {36, 36}, {36, 36}, {36, 36}},
      {101, 76, u"INTERVAL_YEAR", 101, 34, 0, 0, {2, 3}, {4, 5}, {4, 5}},
      {102, 74, u"INTERVAL_MONTH", 102, 34, 0, 0, {2, 3}, {4, 5}, {4, 5}},
      {103, 65, u"INTERVAL_DAY", 103, 34, 0, 0, {2, 3}, {4, 5}, {4, 5}},
      {104, 69, u"INTERVAL_HOUR", 104, 34, 0, 0, {2, 3}, {4, 5}, {4, 5}},
      {105, 72, u"INTERVAL_MINUTE", 105, 34, 0, 0, {2, 3}, {4, 5}, {4, 5}},
      {106, 75, u"INTERVAL_SECOND", 106, 34, 6, 0, {9, 10}, {8, 9}, {4, 6}},
      {107, 77, u"INTERVAL_YEAR_TO_MONTH", 107, 34, 0, 0, {5, 6}, {7, 8}, {7, 8}},
      {108, 66, u"INTERVAL_DAY_TO_HOUR", 108, 34, 0, 0, {5, 6}, {7, 8}, {7, 8}},
      {109, 67, u"INTERVAL_DAY_TO_MINUTE", 109, 34, 0, 0, {8, 9}, {10, 11}, {10, 11}},
      {110, 68, u"INTERVAL_DAY_TO_SECOND", 110, 34, 6, 0, {18, 19}, {17, 18}, {13, 15}},
      {111, 70, u"INTERVAL_HOUR_TO_MINUTE", 111, 34, 0, 0, {5, 6}, {7, 8}, {7, 8}},
      {112, 71, u"INTERVAL_HOUR_TO_SECOND", 112, 34, 6, 0, {15, 16}, {14, 15}, {10, 12}},
      {113, 73, u"INTERVAL_MINUTE_TO_SECOND", 113, 34, 6, 0, {12, 13}, {11, 12}, {7, 9}},
  };
  for (const auto& expected : kCases) {
    SCOPED_TRACE(kovra_wstring(expected.localName).GetAsUtf8());
    const kovra_wstring localName = expected.localName;
    const auto metadata = Make(expected.code, expected.localName[0] == u'U');
    EXPECT_EQ(metadata->GetConciseType(), expected.code);
    EXPECT_EQ(metadata->GetTDWType(), expected.type);
    EXPECT_EQ(metadata->GetLocalTypeName(), localName);
    EXPECT_EQ(metadata->GetTypeName(), metadata->IsIntegerType() ? localName.Substr(1) : localName);
    EXPECT_EQ(TypeConversionInfo::GetOdbcType(TypeConversionInfo::GetCDefaultType(metadata->GetTDWType())),
              expected.defaultCType);
    EXPECT_EQ(metadata->GetOctetLength(), expected.octetLength);
    EXPECT_EQ(metadata->GetPrecision(), expected.precision);
    EXPECT_EQ(metadata->GetScale(), 0);
    EXPECT_EQ(metadata->GetNumPrecRadix(), expected.radix);
    EXPECT_EQ(GetSizes(*metadata), expected.sizes);
    if (metadata->IsIntervalType()) metadata->SetLengthOrIntervalPrecision(4);
    metadata->SetPrecision(3);
    EXPECT_EQ(GetSizes(*metadata), expected.withThreeDigits);
    metadata->SetPrecision(0);
    EXPECT_EQ(GetSizes(*metadata), expected.withoutDigits);
  }
}

TEST(SqlTypeMetadataTest, ChecksPrecisionAndScale) {
  const auto interval = Make(SQL_INTERVAL_DAY_TO_SECOND);
  EXPECT_EQ(ErrorOf([&] { interval->SetPrecision(10); }), "MaxPrecisionExceeded(10, 9)");
  EXPECT_EQ(ErrorOf([&] { interval->SetPrecision(-1); }), "PrecLessThanZero()");
  EXPECT_EQ(ErrorOf([&] { interval->SetLengthOrIntervalPrecision(std::size_t{1} << 32); }),
            "MaxPrecisionExceeded(4294967296, 9)");
  EXPECT_EQ(interval->GetPrecision(), 6);
  EXPECT_EQ(interval->GetLength(), 2u);
  EXPECT_EQ(ErrorOf([] { Make(SQL_TYPE_TIME)->SetPrecision(10); }), "MaxPrecisionExceeded(10, 9)");

  const auto numeric = Make(SQL_NUMERIC);
  EXPECT_EQ(ErrorOf([&] { numeric->SetPrecision(-1); }), "PrecLessThanZero()");
  numeric->SetPrecision(12);
  EXPECT_EQ(numeric->GetOctetLength(), 14u);
  numeric->SetScale(-1);
  EXPECT_EQ(ErrorOf([&] { numeric->CheckValidity(); }), "ScaleLessThanZero()");
  numeric->SetScale(12);
  EXPECT_EQ(numeric->GetDisplaySize(0), 14u);
  g_textOptions.numericLeadingZero = true;
  EXPECT_EQ(numeric->GetDisplaySize(0), 15u);
  g_textOptions = {};
}

TEST(SqlTypeMetadataTest, LiteralFormatCanBeReplacedUntilTheTypeChanges) {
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
  EXPECT_EQ(getFormat(*type->Clone()), "X'x' (NULL)");
  SqlTypeMetadataFactory().ApplyTypeDefaults(SQL_DECIMAL, *type);
  EXPECT_EQ(getFormat(*type), "NULLxNULL (precision,scale)");
}

TEST(SqlTypeMetadataTest, ChangesTheSignednessOfIntegers) {
  const auto bigint = Make(SQL_BIGINT, true);
  bigint->SetUnsigned(false);
  EXPECT_EQ(bigint->GetTDWType(), TDW_SQL_SBIGINT);
  EXPECT_EQ(GetSizes(*bigint), (Sizes{19, 20}));
  EXPECT_EQ(bigint->GetPrecision(), 19);
  EXPECT_EQ(bigint->GetLocalTypeName(), u"SBIGINT");

  const auto varchar = Make(SQL_VARCHAR);
  EXPECT_TRUE(varchar->IsUnsigned());
  varchar->SetUnsigned(false);
  EXPECT_EQ(varchar->GetTDWType(), TDW_SQL_VARCHAR);
  EXPECT_FALSE(varchar->IsUnsigned());
}

TEST(SqlTypeMetadataTest, TypeChangeKeepsApplicableLengthPrecisionAndScale) {
  const SqlTypeMetadataFactory factory;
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
  EXPECT_EQ(metadata->GetScale(), 5);
  factory.ApplyTypeDefaults(SQL_DECIMAL, *metadata);
  EXPECT_EQ(metadata->GetScale(), 0);
  factory.ApplyTypeDefaults(SQL_TINYINT, *metadata);
  EXPECT_EQ(metadata->GetTDWType(), TDW_SQL_UTINYINT);

  for (const std::int16_t code : {0, 50, -12, 114, 32767, -32768}) {
    EXPECT_EQ(ErrorOf([&] { factory.ApplyTypeDefaults(code, *metadata); }),
              "SQLTypeNotSupported(UNKNOWN, " + std::to_string(code) + ")");
    EXPECT_EQ(metadata->GetTDWType(), TDW_SQL_UTINYINT);
  }
}

TEST(SqlTypeMetadataTest, DerivesVerboseTypeAndIntervalCode) {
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
  const auto getSize = [&](std::int16_t cType) {
    SqlCTypeMetadata metadata = factory.CreateNewSqlCTypeMetadata(cType);
    metadata.SetOctetLength(100);
    return metadata.GetBufferLength();
  };
  for (const auto& expected : kCases) EXPECT_EQ(getSize(expected.cType), expected.size) << expected.cType;
  for (std::int16_t interval = SQL_C_INTERVAL_YEAR; interval <= SQL_C_INTERVAL_MINUTE_TO_SECOND; ++interval)
    EXPECT_EQ(getSize(interval), sizeof(SQL_INTERVAL_STRUCT)) << interval;
  for (const std::int16_t variable : {SQL_C_CHAR, SQL_C_WCHAR, SQL_C_BINARY, SQL_C_DEFAULT})
    EXPECT_EQ(getSize(variable), 100u) << variable;
}

TEST(SqlCDataTest, ResetChangesTheTypeAndRestoresDefaults) {
  const SqlCTypeMetadataFactory factory(EncodingType::Latin1);
  SqlCData data(factory, SQL_C_TYPE_TIMESTAMP);
  EXPECT_EQ(data.GetMetadata().GetPrecision(), 6);
  data.GetMetadata().SetPrecision(2);
  char buffer[8];
  data.SetDataPointer(buffer);

  data.Reset(SQL_C_TYPE_TIMESTAMP);
  EXPECT_EQ(data.GetMetadata().GetPrecision(), 6);
  EXPECT_EQ(data.GetValue(), nullptr);

  data.Reset(SQL_C_CHAR);
  EXPECT_EQ(data.GetMetadata().GetTDWType(), TDW_C_CHAR);
  EXPECT_EQ(data.GetMetadata().GetEncoding(), EncodingType::Latin1);
  data.Reset(SQL_C_LONG);
  EXPECT_EQ(data.GetMetadata().GetTDWType(), TDW_C_SLONG);
  EXPECT_NE(ErrorOf([&] { data.Reset(3); }).find("io_typeMetadata"), std::string::npos);
  EXPECT_EQ(data.GetMetadata().GetTDWType(), TDW_C_SLONG);
}

TEST(SqlCTypeUtilitiesTest, DeterminesTheSignednessOfIntegerParameters) {
  const struct {
    std::int16_t cType, sqlType;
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
  const std::size_t before = CountAllocations();
  SqlCData data(factory, SQL_C_DEFAULT);
  for (const std::int16_t cType : {SQL_C_CHAR, SQL_C_LONG, SQL_C_LONG, SQL_C_INTERVAL_DAY}) data.Reset(cType);
  EXPECT_EQ(CountAllocations(), before);
}

TEST(SqlDataTest, FixedSizeValueHasADefaultAndKeepsItsLength) {
  const SqlDataFactory factory;
  const auto metadata = Make(SQL_TYPE_TIMESTAMP);
  const auto timestamp = factory.CreateNewSqlData(*metadata);
  EXPECT_EQ(timestamp->GetLength(), sizeof(SQL_TIMESTAMP_STRUCT));
  EXPECT_EQ(timestamp->GetValue<SQL_TIMESTAMP_STRUCT>().year, 1900);
  timestamp->SetLength(100);
  EXPECT_EQ(timestamp->GetLength(), sizeof(SQL_TIMESTAMP_STRUCT));
  EXPECT_NE(ErrorOf([&] { timestamp->AttachBuffer(nullptr, 0); }).find("AttachBuffer"), std::string::npos);

  EXPECT_EQ(ErrorOf([&] { factory.CreateNewSqlData(*Make(0)); }), "SQLTDWTypeNotSupported(79)");
}

TEST(SqlDataTest, FixedSizeValueNeedsOneAllocation) {
  for (const std::int16_t code : {SQL_INTEGER, SQL_NUMERIC, SQL_TYPE_TIMESTAMP, SQL_INTERVAL_DAY, SQL_GUID}) {
    const auto metadata = Make(code);
    const std::size_t before = CountAllocations();
    const auto value = SqlDataFactory().CreateNewSqlData(*metadata);
    EXPECT_EQ(CountAllocations() - before, 1u) << code;
  }
}

TEST(SqlDataTest, OwnedBuffersGrowAndNeverShrink) {
  const auto metadata = Make(SQL_VARCHAR);
  const auto text = SqlDataFactory().CreateNewSqlData(*metadata);
  for (const std::size_t length : {0, 1, 3, 300, 70'000, 70'001, 5}) {
    text->SetLength(length);
    ASSERT_EQ(text->GetLength(), length);
    std::memset(text->GetBuffer(), 'x', length);  // AddressSanitizer checks the buffer size
  }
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
  char buffer[] = "größer";
  text->AttachBuffer(buffer, 7);
  EXPECT_EQ(text->GetBuffer(), buffer);
  EXPECT_EQ(text->GetLength(), 7u);
  EXPECT_EQ(kovra_wstring(*text), u"größe");
  text->SetNull(true);
  EXPECT_TRUE(kovra_wstring(*text).IsNull());
  EXPECT_NE(ErrorOf([&] { text->SetLength(2); }).find("SetLength"), std::string::npos);
}

}  // namespace
}  // namespace Kovra::Support
