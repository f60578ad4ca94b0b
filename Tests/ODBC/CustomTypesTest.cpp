// Tests a data source that defines a custom C type and a custom SQL type, each with a driver-defined
// descriptor field.

#include <cstring>

#include "ConnectionFixture.h"
#include "ODBC/Descriptor/DescriptorField.h"
#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/SqlCData.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {
namespace {

// The C type receives an INTEGER multiplied by the field kFactor. The SQL type is a string with a currency.
constexpr SQLSMALLINT kScaledLong = 0x4010, kFactor = 0x4020;
// Each code and its field belong together: kFactor exists only on records of type kScaledLong, and
// kCurrency only on those of type kMoney.
constexpr SQLSMALLINT kMoney = 0x4011, kCurrency = 0x4021;

template <class Utilities, SQLSMALLINT kCode>
class UtilitiesWith : public Utilities {
  // Tells the library which code is custom. The matching factory must accept the same code, as it
  // supplies the type's description and fields.
  bool IsCustomType(std::int16_t code) const override { return code == kCode; }
};

class CTypeFactory : public SqlCTypeMetadataFactory {
  bool SetCustomTypeDefaults(SqlCTypeMetadata& type) const override {
    // Returning false declines a code that this factory doesn't define, which the tests see as
    // HY021 or an error from SQLBindCol.
    if (type.GetCType() != kScaledLong) return false;
    type.SetType({TDW_C_CUSTOM, kScaledLong, u"SCALED_LONG", TypeClass::None, 4, 0, 0, 0, 0},
                 EncodingType::Utf8);
    // The default of 1 leaves values unscaled. It has to remain a 16-bit attribute, because the
    // converter reads it with GetInt16Value and GetFactor into an SQLSMALLINT.
    type.DefineField(kFactor, AttributeData(std::int16_t{1}));
    return true;
  }
};

class SqlTypeFactory : public SqlTypeMetadataFactory {
  bool SetCustomTypeDefaults(std::int16_t code, SqlTypeMetadata& type) const override {
    static constexpr SqlTypeRow kRow = {
        TDW_SQL_VARCHAR, kMoney, u"MONEY", TDW_C_CHAR, TypeClass::Character, 0, 0, 0, 1, 1, 0, 0};
    if (code != kMoney) return false;
    type.SetType(kRow, EncodingType::Utf8, false);
    // Applies until the application sets another currency. The literal prefix and the nullability
    // below differ from a plain VARCHAR, so the tests can tell whether they arrive in the
    // descriptors.
    type.DefineField(kCurrency, AttributeData(kovra_wstring(u"EUR")));
    type.SetLiteralPrefix(u"MONEY '");
    type.SetNullable(SQL_NO_NULLS);
    return true;
  }
};

class Warning : public ConversionResult {
 public:
  Warning() : ConversionResult(CONV_CUSTOM_STATE, kNoDirection) {}
  bool PostToDiagnostics(IWarningListener& diagnostics, std::int32_t column, std::int32_t row,
                         bool) const override {
    // ErrorException takes the row before the column, the reverse of this method's parameters. The
    // row ends up in SQL_DIAG_ROW_NUMBER.
    diagnostics.PostWarning(
        ErrorException(DIAG_01000, COMPONENT_DSI, u"FuncNotSupported", MessageParameters(), row, column));
    return false;
  }
};

// Converts the value 3 with a warning.
class ScalingConverter : public ISqlToCConverter {
  const ConversionResult* Convert(const SqlData& source, SqlCData& target) override {
    const std::int32_t original = source.GetValue<std::int32_t>();
    // The factor is read from the target's metadata on each call, so a change between two fetches
    // affects the next row.
    const SQLINTEGER value = original * target.GetMetadata().GetField(kFactor).GetInt16Value();
    // Copies bytes, so the application's buffer needn't be aligned for an integer.
    std::memcpy(target.GetValue(), &value, sizeof value);
    target.SetConvertedLength(sizeof value);
    // The value is already stored at this point, so the application gets the 30 as well as the
    // warning. A null result means that there is nothing to report.
    return original == 3 ? &m_warning : nullptr;
  }

  // A member, because Convert returns its address and the caller uses it after the call.
  const Warning m_warning;
};

class ConverterFactory : public SqlConverterFactory {
  bool CanConvertSqlToCustomC(TDWType sqlType, std::int16_t cType) const override {
    // Other source types are rejected with 07006, as for column 2 of the typed rows.
    return cType == kScaledLong && sqlType == TDW_SQL_SINTEGER;
  }
  std::unique_ptr<ISqlToCConverter> CreateNewCustomSqlToCConverter(
      const SqlTypeMetadata&, const SqlCTypeMetadata& target) const override {
    return target.GetCType() == kScaledLong ? std::make_unique<ScalingConverter>() : nullptr;
  }
};

// The connection is its own provider of types, so the factories below live exactly as long as the
// connection that uses them.
class ConnectionWithTypes : public TestServer, private TypeFactoryProvider {
 public:
  using TestServer::TestServer;
  const TypeFactoryProvider& GetTypeFactoryProvider() const override { return *this; }

 private:
  const SqlCTypeUtilities& GetSqlCTypeUtilities() const override { return m_cTypes; }
  const SqlTypeUtilities& GetSqlTypeUtilities() const override { return m_sqlTypes; }
  const SqlCTypeMetadataFactory& GetSqlCTypeMetadataFactory() const override { return m_cFactory; }
  const SqlTypeMetadataFactory& GetSqlTypeMetadataFactory() const override { return m_sqlFactory; }
  const SqlConverterFactory& GetSqlConverterFactory() const override { return m_converters; }

  UtilitiesWith<SqlCTypeUtilities, kScaledLong> m_cTypes;
  UtilitiesWith<SqlTypeUtilities, kMoney> m_sqlTypes;
  CTypeFactory m_cFactory;
  SqlTypeFactory m_sqlFactory;
  ConverterFactory m_converters;
};

class CustomTypes : public ConnectionFixture {
 protected:
  CustomTypes() {
    // The function is static and is consulted when a connection is made, so it must be set before
    // Connect. The last test replaces it to get a second connection of another kind.
    DSI::TestEnvironment::s_createConnection = [](DSI::IEnvironment& environment) {
      return std::make_unique<ConnectionWithTypes>(environment);
    };
    m_connection = Allocate(SQL_HANDLE_DBC, m_environment);
    Connect();
    m_statement = Allocate(SQL_HANDLE_STMT, m_connection);
  }
  // Disconnects whichever connection m_connection refers to at the end. A test that replaces the
  // handle has to disconnect the old one itself.
  ~CustomTypes() override { SQLDisconnect(m_connection); }

  SQLHDESC GetDescriptor(SQLINTEGER attribute) {
    SQLHDESC descriptor = nullptr;
    EXPECT_EQ(SQLGetStmtAttr(m_statement, attribute, &descriptor, 0, nullptr), SQL_SUCCESS);
    return descriptor;
  }
  // Takes a copy, because the ODBC function wants a pointer to characters that aren't const.
  SQLRETURN Execute(std::string sql) {
    return SQLExecDirect(m_statement, reinterpret_cast<SQLCHAR*>(sql.data()), SQL_NTS);
  }

  // The next three functions return the SQLSTATE if the call fails.
  static std::string Set(SQLHDESC descriptor, SQLSMALLINT record, SQLSMALLINT field, std::intptr_t value) {
    // The return code is dropped, since the diagnostic records tell the outcome: without any, the
    // result is an empty string.
    SQLSetDescField(descriptor, record, field, reinterpret_cast<SQLPOINTER>(value), 0);
    return GetRecords(SQL_HANDLE_DESC, descriptor, false);
  }
  static std::string GetFactor(SQLHDESC descriptor, SQLSMALLINT record) {
    SQLSMALLINT factor = 0;
    const SQLRETURN result = SQLGetDescField(descriptor, record, kFactor, &factor, 0, nullptr);
    return result == SQL_SUCCESS ? std::to_string(factor) : GetRecords(SQL_HANDLE_DESC, descriptor, false);
  }
  static std::string GetCurrency(SQLHDESC descriptor, SQLSMALLINT record) {
    char currency[10] = "";
    const SQLRETURN result =
        SQLGetDescField(descriptor, record, kCurrency, currency, sizeof currency, nullptr);
    return result == SQL_SUCCESS ? currency : GetRecords(SQL_HANDLE_DESC, descriptor, false);
  }

  SQLHSTMT m_statement = nullptr;
};

TEST_F(CustomTypes, FieldsOfACTypeBelongToOneRecordAndItsType) {
  for (const SQLINTEGER attribute : {SQL_ATTR_APP_ROW_DESC, SQL_ATTR_APP_PARAM_DESC}) {
    const SQLHDESC descriptor = GetDescriptor(attribute), copy = Allocate(SQL_HANDLE_DESC, m_connection);
    // The record has no custom type yet, so the field doesn't exist. It appears with the type,
    // whether that is set as SQL_DESC_TYPE or as SQL_DESC_CONCISE_TYPE.
    EXPECT_EQ(Set(descriptor, 1, kFactor, 5), "HY091");
    EXPECT_EQ(Set(descriptor, 1, SQL_DESC_TYPE, kScaledLong), "");
    EXPECT_EQ(Set(descriptor, 2, SQL_DESC_CONCISE_TYPE, kScaledLong), "");
    EXPECT_EQ(Set(descriptor, 1, kFactor, 5), "");
    EXPECT_EQ(Set(descriptor, 1, kCurrency, 5), "HY091");
    // Joins "5" of record 1 and the default "1" of record 2, so a factor shared between records
    // would give "55".
    EXPECT_EQ(GetFactor(descriptor, 1) + GetFactor(descriptor, 2), "51");

    EXPECT_EQ(SQLCopyDesc(descriptor, copy), SQL_SUCCESS);
    // Changing the original afterwards shows that the copy has a factor of its own.
    EXPECT_EQ(Set(descriptor, 1, kFactor, 6), "");
    EXPECT_EQ(GetFactor(copy, 1), "5");
    // Another type removes the custom field together with its value.
    EXPECT_EQ(Set(descriptor, 1, SQL_DESC_TYPE, SQL_C_SLONG), "");
    EXPECT_EQ(GetFactor(descriptor, 1), "HY091");
  }
}

TEST_F(CustomTypes, FieldsOfACTypeReachItsConverter) {
  SQLINTEGER value = 0;
  ASSERT_EQ(Execute("3 rows typed"), SQL_SUCCESS);
  EXPECT_EQ(SQLBindCol(m_statement, 1, kScaledLong + 100, &value, 0, nullptr), SQL_ERROR);
  ASSERT_EQ(SQLBindCol(m_statement, 1, kScaledLong, &value, 0, nullptr), SQL_SUCCESS);
  ASSERT_EQ(SQLFetch(m_statement), SQL_SUCCESS);
  EXPECT_EQ(value, 1);
  // The new factor applies to the open cursor: the second row gives 2 * 10.
  EXPECT_EQ(Set(GetDescriptor(SQL_ATTR_APP_ROW_DESC), 1, kFactor, 10), "");
  ASSERT_EQ(SQLFetch(m_statement), SQL_SUCCESS);
  EXPECT_EQ(value, 20);
  value = 0;
  // SQL_ARD_TYPE uses the C type and also the factor of the bound record, so the result is 20
  // again and not 2.
  EXPECT_EQ(SQLGetData(m_statement, 1, SQL_ARD_TYPE, &value, 0, nullptr), SQL_SUCCESS);
  EXPECT_EQ(value, 20);
  EXPECT_EQ(SQLGetData(m_statement, 2, kScaledLong, &value, 0, nullptr), SQL_ERROR);
  EXPECT_EQ(GetRecords(SQL_HANDLE_STMT, m_statement, false), "07006");

  // The converter's own warning is about the only row of the third rowset.
  EXPECT_EQ(SQLFetch(m_statement), SQL_SUCCESS_WITH_INFO);
  EXPECT_EQ(value, 30);
  SQLLEN row = 0;
  EXPECT_EQ(SQLGetDiagField(SQL_HANDLE_STMT, m_statement, 1, SQL_DIAG_ROW_NUMBER, &row, 0, nullptr),
            SQL_SUCCESS);
  // The row number counts within the rowset, so it is 1 although this is the third row of the
  // result.
  EXPECT_EQ(row, 1);
}

TEST_F(CustomTypes, FieldsOfASqlTypeReachTheDataSource) {
  const SQLHDESC ipd = GetDescriptor(SQL_ATTR_IMP_PARAM_DESC), ird = GetDescriptor(SQL_ATTR_IMP_ROW_DESC);
  char amount[] = "9.99", currency[] = "CHF";
  ASSERT_EQ(SQLBindParameter(m_statement, 1, SQL_PARAM_INPUT, SQL_C_CHAR, kMoney, 10, 0, amount, 0, nullptr),
            SQL_SUCCESS);
  EXPECT_EQ(GetCurrency(ipd, 1), "EUR");
  EXPECT_EQ(SQLSetDescField(ipd, 1, kCurrency, currency, SQL_NTS), SQL_SUCCESS);
  // kFactor belongs to a C type, so a record with an SQL type rejects it, even a custom one.
  EXPECT_EQ(Set(ipd, 1, kFactor, 5), "HY091");

  // The data source returns the parameter as a column of the type that it received.
  ASSERT_EQ(Execute("?"), SQL_SUCCESS) << GetRecords(SQL_HANDLE_STMT, m_statement, true);
  EXPECT_EQ(GetCurrency(ird, 1), "CHF");
  // The application can read this descriptor but not change its fields.
  EXPECT_EQ(SQLSetDescField(ird, 1, kCurrency, currency, SQL_NTS), SQL_ERROR);
  char prefix[10] = "";
  EXPECT_EQ(SQLGetDescField(ird, 1, SQL_DESC_LITERAL_PREFIX, prefix, sizeof prefix, nullptr), SQL_SUCCESS);
  EXPECT_STREQ(prefix, "MONEY '");
  const auto getNullable = [](SQLHDESC descriptor) {
    SQLSMALLINT nullable = SQL_NULLABLE_UNKNOWN;
    EXPECT_EQ(SQLGetDescField(descriptor, 1, kDescTypeNullable, &nullable, 0, nullptr), SQL_SUCCESS);
    return nullable;
  };
  EXPECT_EQ(getNullable(ird), SQL_NO_NULLS);

  EXPECT_EQ(Set(ipd, 1, SQL_DESC_CONCISE_TYPE, SQL_VARCHAR), "");
  // The new type also replaces the nullability that came with kMoney. The row descriptor has its
  // own copy of the type and keeps the currency.
  EXPECT_EQ(getNullable(ipd), SQL_NULLABLE);
  EXPECT_EQ(GetCurrency(ipd, 1), "HY091");
  EXPECT_EQ(GetCurrency(ird, 1), "CHF");
}

// The source connection has the custom types. The target connection lacks them and has another encoding.
TEST_F(CustomTypes, ACopyToAnotherConnectionUsesThatConnectionsTypesAndEncoding) {
  // Affects only connections made from here on. The source connection already exists and keeps its
  // types.
  DSI::TestEnvironment::s_createConnection = [](DSI::IEnvironment& environment) {
    auto connection = std::make_unique<TestServer>(environment);
    connection->Set(DSI::DSI_CONN_ANSI_ENCODING, static_cast<std::int16_t>(EncodingType::Latin1));
    return connection;
  };
  // Both handles must be fetched before m_statement is replaced below, as GetDescriptor asks the
  // current statement.
  const SQLHDESC sourceApd = GetDescriptor(SQL_ATTR_APP_PARAM_DESC);
  const SQLHDESC sourceIpd = GetDescriptor(SQL_ATTR_IMP_PARAM_DESC);
  // Keeps the old handle as the source, while Connect and the destructor work with the new one.
  const SQLHDBC source = std::exchange(m_connection, Allocate(SQL_HANDLE_DBC, m_environment));
  Connect();
  m_statement = Allocate(SQL_HANDLE_STMT, m_connection);
  const SQLHDESC apd = GetDescriptor(SQL_ATTR_APP_PARAM_DESC), ipd = GetDescriptor(SQL_ATTR_IMP_PARAM_DESC);
  // Sets the type on the source and returns the target's SQLSTATE, because a failed copy is
  // reported on the descriptor that receives it.
  const auto copy = [](SQLHDESC from, SQLHDESC to, SQLSMALLINT type) {
    EXPECT_EQ(Set(from, 1, SQL_DESC_CONCISE_TYPE, type), "");
    SQLCopyDesc(from, to);
    return GetRecords(SQL_HANDLE_DESC, to, false);
  };
  EXPECT_EQ(copy(sourceApd, apd, kScaledLong), "HY021");
  EXPECT_EQ(copy(sourceIpd, ipd, kMoney), "HY021");
  EXPECT_EQ(Set(sourceIpd, 2, SQL_DESC_PARAMETER_TYPE, SQL_PARAM_OUTPUT), "");  // a record without a type
  EXPECT_EQ(copy(sourceApd, apd, SQL_C_CHAR), "");
  EXPECT_EQ(copy(sourceIpd, ipd, SQL_VARCHAR), "");
  // Freeing the source first shows that the copied records don't depend on the connection they
  // came from.
  ASSERT_EQ(SQLDisconnect(source), SQL_SUCCESS);
  ASSERT_EQ(SQLFreeHandle(SQL_HANDLE_DBC, source), SQL_SUCCESS);

  SQLINTEGER encoding = 0;
  EXPECT_EQ(SQLGetDescField(apd, 1, kDescEncoding, &encoding, 0, nullptr), SQL_SUCCESS);
  EXPECT_EQ(static_cast<EncodingType>(encoding), EncodingType::Latin1);
  // The copied records also follow the target's rules for later changes, so the custom types are
  // still unknown to them.
  EXPECT_EQ(Set(apd, 1, SQL_DESC_CONCISE_TYPE, kScaledLong), "HY021");
  EXPECT_EQ(Set(ipd, 1, SQL_DESC_CONCISE_TYPE, kMoney), "HY021");
}

}  // namespace
}  // namespace Kovra::ODBC
