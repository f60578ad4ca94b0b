/*
 * Checks which converter the factory hands out for a pair of types and how a conversion report
 * turns into a posted diagnostic. The fixture is itself the warning listener, so a posted error or
 * warning ends up as one string in m_posted that a test can compare. The factory tests subclass
 * SqlConverterFactory to supply their own converters, and compare CanConvert with what the factory
 * really does for each pair of SQL types. No data is converted here; the tests look only at
 * converter types, exceptions and diagnostics.
 */
#include <gtest/gtest.h>
#include <sqlext.h>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"
#include "Support/TypedDataWrapper/TypeConversionInfo.h"

namespace Kovra::Support {
namespace {

class ConverterFactoryTest : public testing::Test, protected IWarningListener {
 protected:
  // Both metadata objects are temporaries that end with the return statement, so callers only
  // inspect the type of the converter or the exception and never run a conversion with it.
  std::unique_ptr<ISqlToCConverter> Create(const SqlConverterFactory& factory, std::int16_t sqlType,
                                           std::int16_t cType) {
    return factory.CreateNewSqlToCConverter(*SqlTypeMetadataFactory().CreateNewSqlTypeMetadata(sqlType),
                                            SqlCTypeMetadataFactory().CreateNewSqlCTypeMetadata(cType));
  }

  void PostError(const ErrorException& error) override { Record("error ", error); }
  void PostWarning(const ErrorException& warning) override { Record("warning ", warning); }
  // Joins kind, SQLSTATE, message key and parameters with spaces, for example "error 22003
  // NumericValOutOfRange 3 7". Assigning to m_posted first means that only the last diagnostic is
  // kept.
  void Record(const char* kind, const ErrorException& exception) {
    m_posted = kind + std::string(exception.GetSqlState()) + " " + exception.GetMessageKey().GetAsUtf8();
    for (const kovra_wstring& parameter : exception.GetMessageParams())
      m_posted += " " + parameter.GetAsUtf8();
  }

  // Posts a report for column 3 of row 7 and returns the resulting diagnostic as a string.
  std::string Post(Report report, bool throwErrors = false) {
    // Without this, a report that posts nothing would return the text of the previous call.
    m_posted.clear();
    ConversionResult::Get(report)->PostToDiagnostics(*this, 3, 7, throwErrors);
    return m_posted;
  }

  std::string m_posted;
};

TEST_F(ConverterFactoryTest, UnsupportedConversionErrorNamesBothTypes) {
  class CTypes : public SqlCTypeUtilities {
    kovra_wstring GetTypeName(std::int16_t) const override { return u"FLAG"; }
  };
  const CTypes cTypes;
  const SqlTypeUtilities sqlTypes;
  SqlConverterFactory standard, withOwnNames;
  // The names object is constructed from the factory that will use it, so the factory must exist
  // first and receives the pointer afterwards.
  const TypeConversionInfo names(cTypes, sqlTypes, withOwnNames);
  withOwnNames.SetTypeConversionInfo(&names);
  for (const SqlConverterFactory* const factory : {&standard, &withOwnNames}) {
    try {
      Create(*factory, SQL_GUID, SQL_C_BIT);
      // Reached only if Create did not throw; FAIL then leaves the test.
      FAIL();
    } catch (const InvalidTypeConversionException& exception) {
      EXPECT_EQ(exception.GetMessageKey(), u"DataConvAlgorithmNotSupported");
      EXPECT_EQ(exception.GetMessageParams(),
                (MessageParameters{u"SQL_GUID", factory == &standard ? u"SQL_C_BIT" : u"FLAG"}));
    }
  }
}

TEST_F(ConverterFactoryTest, PrefersCustomConverters) {
  class Converter : public ISqlToCConverter {
    const ConversionResult* Convert(const SqlData&, SqlCData&) override { return nullptr; }
  };
  class Factory : public SqlConverterFactory {
    std::unique_ptr<ISqlToCConverter> CreateNewCustomSqlToCConverter(const SqlTypeMetadata& source,
                                                                     const SqlCTypeMetadata&) const override {
      // Returning null passes the request on to the standard converters.
      return source.GetTDWType() == TDW_SQL_GUID ? std::make_unique<Converter>() : nullptr;
    }
  };
  // The standard factory rejects GUID to BIT, so this also shows that the custom hook is asked
  // before the pair is refused.
  EXPECT_NE(dynamic_cast<Converter*>(Create(Factory(), SQL_GUID, SQL_C_BIT).get()), nullptr);
  EXPECT_EQ(dynamic_cast<Converter*>(Create(Factory(), SQL_DOUBLE, SQL_C_BIT).get()), nullptr);
}

TEST_F(ConverterFactoryTest, ConvertsBetweenSqlTypes) {
  class Converter : public ISqlToSqlConverter {
    const ConversionResult* Convert(const SqlData&, SqlData&) override { return nullptr; }
  };
  class Factory : public SqlConverterFactory {
    std::unique_ptr<ISqlToSqlConverter> CreateNewCustomSqlToSqlConverter(
        const SqlTypeMetadata&, const SqlTypeMetadata&) const override {
      return std::make_unique<Converter>();
    }
  };
  // The number of supported target types for each source type, in the order of TDWType.
  constexpr int kTargets[] = {40, 40, 40, 40, 40, 40, 36, 9,  9,  9,  36, 36, 36, 36, 36, 36, 36, 36, 36, 36,
                              36, 36, 36, 11, 11, 12, 29, 29, 29, 29, 29, 29, 29, 29, 29, 22, 29, 22, 22, 7};
  const SqlTypeMetadataFactory types;
  for (int from = TDW_SQL_CHAR; from <= TDW_SQL_GUID; ++from) {
    const SqlTypeRow& source = *FindSqlType(static_cast<TDWType>(from));
    // Signed and unsigned integers share an SQL type code, so the signedness has to be passed
    // along with it.
    const auto sourceType = types.CreateNewSqlTypeMetadata(source.code, source.IsUnsigned());
    int targets = 0;
    for (int to = TDW_SQL_CHAR; to <= TDW_SQL_GUID; ++to) {
      SCOPED_TRACE(testing::Message() << from << " to " << to);
      const SqlTypeRow& target = *FindSqlType(static_cast<TDWType>(to));
      const auto targetType = types.CreateNewSqlTypeMetadata(target.code, target.IsUnsigned());
      // The custom converter must be chosen even for pairs that the standard factory rejects
      // below.
      EXPECT_NE(
          dynamic_cast<Converter*>(Factory().CreateNewSqlToSqlConverter(*sourceType, *targetType).get()),
          nullptr);
      try {
        // If this throws, the next two statements are skipped and the handler expects CanConvert
        // to be false. The factory and CanConvert therefore have to agree in both directions.
        EXPECT_NE(SqlConverterFactory().CreateNewSqlToSqlConverter(*sourceType, *targetType), nullptr);
        EXPECT_TRUE(SqlConverterFactory::CanConvert(source.type, target.type));
        ++targets;
      } catch (const InvalidTypeConversionException& exception) {
        EXPECT_FALSE(SqlConverterFactory::CanConvert(source.type, target.type));
        EXPECT_EQ(exception.GetMessageParams(),
                  (MessageParameters{u"SQL_" + std::u16string(source.GetTypeName()),
                                     u"SQL_" + std::u16string(target.GetTypeName())}));
      }
    }
    // The table starts at TDW_SQL_CHAR, hence the offset. Its last entry belongs to TDW_SQL_GUID,
    // which converts to 7 of the 40 types. A new type or conversion needs a matching change in the
    // table.
    EXPECT_EQ(targets, kTargets[from - TDW_SQL_CHAR]) << from;
  }
  // The counts above don't tell which targets are refused, so a few pairs are pinned by name.
  EXPECT_FALSE(SqlConverterFactory::CanConvert(TDW_SQL_TYPE_DATE, TDW_SQL_TYPE_TIME));
  EXPECT_FALSE(SqlConverterFactory::CanConvert(TDW_SQL_INTERVAL_YEAR, TDW_SQL_INTERVAL_DAY));
  EXPECT_FALSE(SqlConverterFactory::CanConvert(TDW_SQL_INTERVAL_DAY, TDW_SQL_DOUBLE));
  EXPECT_FALSE(SqlConverterFactory::CanConvert(TDW_SQL_GUID, TDW_SQL_BINARY));
}

TEST_F(ConverterFactoryTest, ResultsBecomeDiagnostics) {
  // An empty report yields no result object at all, so callers must check for null before posting.
  EXPECT_EQ(ConversionResult::Get({}), nullptr);
  // The flag that turns errors into exceptions leaves a warning as a posted diagnostic.
  EXPECT_EQ(Post(MAKE_STRING_RIGHT_TRUNCATION(), true), "warning 01004 StrRightTrunc");
  EXPECT_EQ(Post(MAKE_INTERVAL_FIELD_OVERFLOW(kTooSmall)), "error 22015 IntervalFieldOverflow");
  EXPECT_EQ(Post(MAKE_NUMERIC_OUT_OF_RANGE(kTooLarge)), "error 22003 NumericValOutOfRange 3 7");
  EXPECT_THROW(Post(MAKE_NUMERIC_OUT_OF_RANGE(kTooLarge), true), ErrorException);
  // Column 0 and row 0 stand for an unknown position and are spelled out as such in the message.
  ConversionResult::Get(MAKE_NUMERIC_OUT_OF_RANGE(kNoDirection))->PostToDiagnostics(*this, 0, 0, false);
  EXPECT_EQ(m_posted, "error 22003 NumericValOutOfRange Unknown Unknown");
}

}  // namespace
}  // namespace Kovra::Support
