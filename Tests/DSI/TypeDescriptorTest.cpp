/*
 * Checks that a TypeDescriptor alone is enough to read a value from raw memory, that its size
 * agrees with the value's length, and that impossible layouts are refused. The two Read helpers
 * work in sequence: one creates a value for an ODBC type code, the other asks the descriptor for
 * the fields and prints each from its offset, so a wrong kind, offset or size changes the text.
 * The remaining tests compare sizes over the range of types and construct descriptors directly
 * from field lists.
 */
#include "DSI/Types/TypeDescriptor.h"

#include <gtest/gtest.h>
#include <sqlext.h>

#include <cstring>

#include "Support/TypedDataWrapper/SqlData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"
#include "Support/TypedDataWrapper/SqlValueTypes.h"

namespace Kovra::DSI {
namespace {

using namespace Support;
using Kind = TypeDescriptor::Kind;

template <class T>
std::string ReadAs(const void* source) {
  T value;
  // Copying the bytes works for any alignment of the source, which is just an offset into a
  // buffer.
  std::memcpy(&value, source, sizeof value);
  return std::to_string(value);
}

// Formats a value using only its TypeDescriptor.
std::string Read(const SqlData& value) {
  const TypeDescriptor type = TypeDescriptor::GetDescriptorForStandardType(value.GetMetadata());
  EXPECT_EQ(type.GetTypeSize(), value.GetLength());
  std::string text;
  for (const auto& [kind, offset, size] : type.GetFields()) {
    // The numeric value of Kind is the index, so the order must match the enumeration. Bytes is
    // handled before the lookup, and VarBytes has no reader here.
    static constexpr std::string (*kReaders[])(const void*) = {
        ReadAs<std::int8_t>,  ReadAs<std::uint8_t>,  ReadAs<std::int16_t>, ReadAs<std::uint16_t>,
        ReadAs<std::int32_t>, ReadAs<std::uint32_t>, ReadAs<std::int64_t>, ReadAs<std::uint64_t>,
        ReadAs<double>,       ReadAs<float>};
    const auto* field = static_cast<const char*>(value.GetBuffer()) + offset;
    text += (text.empty() ? "" : " ") +
            (kind == Kind::Bytes ? std::string(field, size) : kReaders[int(kind)](field));
  }
  return text + (type.IsValid(value.GetBuffer()) ? "" : " invalid");
}

template <class T>
std::string Read(std::int16_t code, const T& value, bool isUnsigned = false) {
  const auto metadata = SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(code, isUnsigned);
  const auto data = SqlDataFactory().CreateNewSqlData(*metadata);
  // T must be the type that the buffer holds for this code, because the value is assigned in
  // place.
  data->GetValue<T>() = value;
  return Read(*data);
}

TEST(TypeDescriptor, DescribesTheFieldsOfAValue) {
  EXPECT_EQ(Read(SQL_BIT, std::uint8_t{1}), "1");
  EXPECT_EQ(Read(SQL_TINYINT, std::int8_t{-5}), "-5");
  EXPECT_EQ(Read(SQL_SMALLINT, std::uint16_t{65000}, true), "65000");
  EXPECT_EQ(Read(SQL_INTEGER, std::int32_t{-70000}), "-70000");
  // 2^63 is one more than the largest signed 64-bit number, so the text is right only if the
  // field's kind is unsigned.
  EXPECT_EQ(Read(SQL_BIGINT, std::uint64_t{1} << 63, true), "9223372036854775808");
  EXPECT_EQ(Read(SQL_REAL, 1.5F), "1.500000");
  EXPECT_EQ(Read(SQL_FLOAT, 2.25), "2.250000");
  // The number is split into digits and scale: 1250 in the first field and 2 in the eighth give
  // 12.50.
  EXPECT_EQ(Read(SQL_DECIMAL, TDWExactNumericType("-12.50")), "1250 0 0 0 0 0 0 2 1 1");
  // The fields are still readable, but February has no 30th day, so IsValid must refuse the value.
  EXPECT_EQ(Read(SQL_TYPE_DATE, TDWDate{-7, 2, 30}), "-7 2 30 invalid");
  EXPECT_EQ(Read(SQL_TYPE_TIME, TDWTime{23, 59, 58, 123'456'789}), "23 59 58 123456789");
  EXPECT_EQ(Read(SQL_TYPE_TIMESTAMP, TDWTimestamp{2024, 2, 29, 1, 2, 3, 4}), "2024 2 29 1 2 3 4");
  EXPECT_EQ(Read(SQL_INTERVAL_MONTH, TDWSingleFieldInterval{{7}, true}), "7 1");
  EXPECT_EQ(Read(SQL_INTERVAL_DAY_TO_SECOND, TDWDaySecondInterval{{5, 4, 3, 2, 1}, false}), "5 4 3 2 1 0");
  EXPECT_EQ(Read(SQL_GUID, TDWGuid{1, 2, 3, {'a', 'b', 'c', 'd', 'e', 'f', 'g', 'h'}, true}),
            "1 2 3 abcdefgh 1");
}

TEST(TypeDescriptor, HasTheSizeOfEveryType) {
  // Relies on each number between the two constants having a row, because the result of
  // FindSqlType is dereferenced.
  for (int type = TDW_SQL_CHAR; type <= TDW_SQL_GUID; ++type) {
    const SqlTypeRow& row = *FindSqlType(static_cast<TDWType>(type));
    const SqlTypeMetadata metadata(row, EncodingType::Utf16LE);
    const auto value = SqlDataFactory().CreateNewSqlData(metadata);
    const std::size_t size = TypeDescriptor::GetDescriptorForStandardType(metadata).GetTypeSize();
    // Character and binary types have no fixed size; their descriptors report 0 whatever the
    // buffer's length is.
    EXPECT_EQ(size, row.classes & (TypeClass::Character | TypeClass::Binary) ? 0 : value->GetLength())
        << type;
  }

  // The size in bytes exceeds 32 bits.
  SqlTypeMetadata text(*FindSqlType(TDW_SQL_WLONGVARCHAR), EncodingType::Utf16LE);
  // 3,000,000,000 UTF-16 units of two bytes each make 6,000,000,000 bytes.
  text.SetLengthOrIntervalPrecision(3'000'000'000);
  EXPECT_EQ(TypeDescriptor::GetDescriptorForStandardType(text).GetFields(),
            (std::vector<TypeDescriptor::Field>{{Kind::VarBytes, 0, 6'000'000'000}}));

  SqlTypeRow own = *FindSqlType(TDW_SQL_SBIGINT);
  // The copy keeps the other properties of a BIGINT, so the type code alone must cause the
  // exception.
  own.type = TDW_SQL_CUSTOM;
  EXPECT_THROW(TypeDescriptor::GetDescriptorForStandardType(SqlTypeMetadata(own, EncodingType::Utf8)),
               std::runtime_error);
}

TEST(TypeDescriptor, RejectsInvalidLayouts) {
  // Added to the offset 4, this size wraps around to 2. The last case expects such a field to be
  // accepted when the type size is 0.
  constexpr std::size_t kHuge = SIZE_MAX - 1;
  const struct {
    std::vector<TypeDescriptor::Field> fields;
    std::size_t typeSize;
    // The end of the expected message; an empty string means that the layout is valid.
    const char* problem;
  } cases[] = {
      {{}, 4, "in_fields is empty."},
      {{{Kind::Int32, 0, 4}, {Kind::Int32, 2, 4}}, 8, "Fields overlap."},
      {{{Kind::Int32, 2, 4}, {Kind::Int32, 0, 4}}, 8, "Fields overlap."},
      {{{Kind::Bytes, 0, kHuge}, {Kind::Int32, 4, 4}}, 0, "Fields overlap."},
      {{{Kind::VarBytes, 0, 4}, {Kind::Int32, 4, 4}}, 0, "FIELD_VAR_BYTES."},
      {{{Kind::Int32, 4, 4}}, 7, "too small for given field(s)."},
      {{{Kind::Int32, 0, 4}, {Kind::VarBytes, 4, 4}}, 8, ""},
      {{{Kind::Bytes, 4, kHuge}}, 0, ""},
  };
  for (const auto& [fields, typeSize, problem] : cases) {
    std::string text;
    try {
      TypeDescriptor(fields, typeSize);
    } catch (const std::runtime_error& error) {
      text = error.what();
    }
    // Any text ends with an empty string, so the second condition is what makes an unexpected
    // exception fail the valid cases.
    EXPECT_TRUE(text.ends_with(problem) && text.empty() == !*problem) << problem << text;
  }
}

}  // namespace
}  // namespace Kovra::DSI
