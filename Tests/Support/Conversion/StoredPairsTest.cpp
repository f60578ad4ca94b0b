// Passes arbitrary bytes as parameter values through every conversion from a C type to a SQL type.

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <set>
#include <vector>

#include "AllocationCounter.h"
#include "Store.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/SqlCData.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

namespace Kovra::Support {
namespace {

// Returns test inputs for a C type: assorted strings, or boundary and random bit patterns for a fixed-size
// type.
std::vector<std::string> MakeValues(const SqlCTypeRow& type) {
  // Size 0 marks a C type whose data has no fixed length. The same strings serve all such types,
  // so well-formed numbers, dates and intervals sit beside control characters and bytes that are
  // not valid UTF-8.
  if (type.size == 0)
    return {"",
            "0",
            "-12345.678",
            "1e300",
            "2020-02-29 13:45:07.123456789",
            "{d '2020-02-29'}",
            "3 12:30:15",
            "1-6",
            "0x0aFF",
            "INTERVAL '5' DAY",
            "{00112233-4455-6677-8899-AABBCCDDEEFF}",
            "\1",
            "\xFF\xFE",
            std::string(24, '\0'),
            std::string(68, '\1')};
  // As a signed integer, the all-0xFF pattern is -1, and as a floating-point value it is a NaN.
  // The last pattern sets only the first byte, which is the integer 1 on a little-endian machine.
  std::vector<std::string> values = {std::string(type.size, '\0'), std::string(type.size, '\xFF'),
                                     std::string(type.size, '\x7F'), '\1' + std::string(type.size - 1, '\0')};
  // Seeding with the type code gives the same bytes in each run, so a failure can be reproduced.
  std::mt19937 random(type.code);
  for (int i = 0; i < 20; ++i) {
    std::string value(type.size, '\0');
    // The first ten values use the full byte range. The last ten use only the bytes 0 to 2, so a
    // two-byte field is at most 0x0202 = 514 and small field values turn up more often.
    for (char& byte : value) byte = static_cast<char>(random() % (i < 10 ? 256 : 3));
    values.push_back(value);
  }
  return values;
}

TEST(StoredPairsTest, EveryConversionHandlesArbitraryBytes) {
  const SqlCTypeMetadataFactory cTypes;
  std::set<std::pair<TDWType, TDWType>> pairs;
  for (int c = TDW_C_CHAR; c <= TDW_C_GUID; ++c) {
    const SqlCTypeRow& cType = *FindCType(static_cast<TDWType>(c));
    for (int s = TDW_SQL_CHAR; s <= TDW_SQL_GUID; ++s) {
      const SqlTypeRow& sqlType = *FindSqlType(static_cast<TDWType>(s));
      if (!SqlConverterFactory::CanConvert(cType.type, sqlType.type)) continue;
      SCOPED_TRACE(testing::Message() << "C type " << c << " to SQL type " << s);
      pairs.emplace(cType.type, sqlType.type);
      const auto metadata =
          SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(sqlType.code, sqlType.IsUnsigned());
      // A declared length of 0 sets no limit, so strings are not rejected merely for being long.
      if (metadata->IsCharacterOrBinaryType()) metadata->SetLengthOrIntervalPrecision(0);
      SqlCData source(cTypes, cType.code);
      const auto converter = SqlConverterFactory().CreateNewCToSqlConverter(source.GetMetadata(), *metadata);
      const auto target = SqlDataFactory().CreateNewSqlData(*metadata);
      for (const std::string& value : MakeValues(cType)) {
        // The buffer has the exact size, so that AddressSanitizer detects any read past its end.
        const std::vector<char> buffer(value.begin(), value.end());
        source.SetDataPointer(const_cast<char*>(buffer.data()));
        // The source is reused for all values of the pair, so pointer and length must be set
        // together.
        source.SetLength(buffer.size());
        const ConversionResult* result = nullptr;
        try {
          result = converter->Convert(source, *target);
        } catch (const ErrorException&) {
          continue;  // the string is invalid in its encoding
        }
        // After an error there is no stored value to compare. A warning still goes through the
        // repeat below.
        if (result != nullptr && result->IsError()) continue;
        const std::string first = Show(*target);
        // Overwriting the buffer proves that the second conversion writes the whole value itself
        // and does not rely on bytes left by the first.
        if (!metadata->IsCharacterOrBinaryType()) std::memset(target->GetBuffer(), 0x55, target->GetLength());
        // The count is taken after Show, so that only allocations of the repeated conversion are
        // measured.
        const std::size_t allocations = CountAllocations();
        // The results are compared by address, so a repeated warning must be the same object.
        EXPECT_EQ(converter->Convert(source, *target), result);
        EXPECT_EQ(CountAllocations(), allocations);
        EXPECT_EQ(Show(*target), first);
      }
      source.SetNull(true);
      EXPECT_EQ(converter->Convert(source, *target), nullptr);
      EXPECT_TRUE(target->IsNull());
    }
  }
  // A pair that CanConvert no longer accepts is skipped silently above. Only this count of
  // distinct pairs reveals the loss.
  EXPECT_EQ(pairs.size(), 711u);
}

}  // namespace
}  // namespace Kovra::Support
