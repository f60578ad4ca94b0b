/*
 * Connects to the embedded sample databases and compares the connection's DSI properties, turned
 * into text, with expected values. Describe formats one property and DescribeAll takes a snapshot
 * of all ids, so that a connection can be compared with itself at another time or with a second
 * one. The objects build on each other: a Product creates the environment, and a TestConnection is
 * made on that environment. The tests cover values derived from the server and the settings, the
 * return to them after a reset, driver-wide settings and a connection that is used twice.
 */
#include <gtest/gtest.h>
#include <sql.h>
#include <sqlext.h>

#include "DSI/Core/DSIProperties.h"
#include "Product.h"
#include "Support/PlatformAbstraction/KovraSettingReader.h"

namespace Kovra::Halvo {
namespace {

using namespace DSI;
using Support::AttributeData;

// Strings are put in quotation marks so that they can't be mistaken for numbers: a string property
// gives "Y" with its quotes, a numeric one gives 127 without.
std::string Describe(const AttributeData& value) {
  switch (value.GetType()) {
    case AttributeData::Type::WString:
      return '"' + value.GetWStringValue().GetAsUtf8() + '"';
    case AttributeData::Type::UInt16:
      return std::to_string(value.GetUInt16Value());
    case AttributeData::Type::Int16:
      return std::to_string(value.GetInt16Value());
    case AttributeData::Type::Int32:
      return std::to_string(value.GetInt32Value());
    // Types without a case of their own are read as native unsigned integers, so a property of a
    // further type needs a case above.
    default:
      return std::to_string(value.GetUIntNativeValue());
  }
}

// Ids run from 1 to kConnectionPropertyCount without gaps. Keying the map by id lets tests look up
// a value with a DSI_CONN constant and shows the id when a comparison fails.
std::map<int, std::string> DescribeAll(const TestConnection& connection) {
  std::map<int, std::string> values;
  for (int id = 1; id <= kConnectionPropertyCount; ++id) values[id] = Describe(connection.GetProperty(id));
  return values;
}

TEST(ServerProperties, ReflectTheServerAndTheSettings) {
  struct Case {
    std::string advancedProperties;
    std::int32_t id;
    std::string expected;
  };
  // Weeks and quarters are left out on purpose. The seven bits add up to 1 + 2 + 4 + 8 + 16 + 64 +
  // 256 = 351, and clearing the bit for fractions below leaves 350.
  constexpr int kAllIntervals = SQL_FN_TSI_FRAC_SECOND | SQL_FN_TSI_SECOND | SQL_FN_TSI_MINUTE |
                                SQL_FN_TSI_HOUR | SQL_FN_TSI_DAY | SQL_FN_TSI_MONTH | SQL_FN_TSI_YEAR;
  const std::string intervals = std::to_string(kAllIntervals);
  const std::string intervalsWithoutFractions = std::to_string(kAllIntervals & ~SQL_FN_TSI_FRAC_SECOND);
  // The expected text of a string includes the quotation marks that Describe adds. Versions are
  // padded to the ODBC form, so 1.16.3 becomes 01.16.0003 and the missing part of 1.10 becomes
  // 0000. Fractions of seconds are expected from 1.15.0 on, but not for 1.14.0 or a Dremio server.
  // In the last row the custom version takes precedence over the one that the server reports.
  const Case cases[] = {
      {"serverName=Drill1", DSI_CONN_SERVER_NAME, "\"Drill1\""},
      {"serverVersion=1.16.3", DSI_CONN_DBMS_VER, "\"01.16.0003\""},
      {"serverVersion=1.14.0", DSI_CONN_TIMEDATE_ADD_INTERVALS, intervalsWithoutFractions},
      {"serverVersion=1.15.0", DSI_CONN_TIMEDATE_ADD_INTERVALS, intervals},
      {"serverName=my dremio", DSI_CONN_TIMEDATE_ADD_INTERVALS, intervalsWithoutFractions},
      {"serverName=my dremio", DSI_CONN_DBMS_NAME, "\"Dremio\""},
      {"CustomServerName=Dremio 4", DSI_CONN_DBMS_NAME, "\"Dremio\""},
      {"CustomServerVersion=1.10", DSI_CONN_DBMS_VER, "\"01.10.0000\""},
      {"", DSI_CONN_DBMS_NAME, "\"Drill\""},
      {"", DSI_CONN_CURRENT_CATALOG, "\"DRILL\""},
      {"", DSI_CONN_ACCESSIBLE_TABLES, "\"Y\""},
      {"", DSI_CONN_CATALOG_LOCATION, std::to_string(SQL_CL_START)},
      {"", DSI_CONN_CONCAT_NULL_BEHAVIOR, std::to_string(SQL_CB_NULL)},
      {"", DSI_CONN_CORRELATION_NAME, std::to_string(SQL_CN_ANY)},
      {"", DSI_CONN_GROUP_BY, std::to_string(SQL_GB_GROUP_BY_CONTAINS_SELECT)},
      {"", DSI_CONN_IDENTIFIER_CASE, std::to_string(SQL_IC_MIXED)},
      {"", DSI_CONN_NULL_COLLATION, std::to_string(SQL_NC_LOW)},
      {"", DSI_CONN_KEYWORDS,
       "\"ANALYZE,CALL,COMPUTE,CURRENT_PATH,DATABASES,ESTIMATE,FILES,IF,JAR,METADATA,PI,PROPERTIES,REFRESH,"
       "SAMPLE,SCHEMAS,SESSION_ID,STATISTICS,TABLES,USE,GLOB,ISNULL,LIMIT,NOTNULL,OFFSET,REGEXP,REPLACE\""},
      {"", DSI_CONN_SUBQUERIES,
       std::to_string(SQL_SQ_COMPARISON | SQL_SQ_EXISTS | SQL_SQ_IN | SQL_SQ_CORRELATED_SUBQUERIES)},
      {"", DSI_CONN_STRING_FUNCTIONS,
       std::to_string(SQL_FN_STR_LENGTH | SQL_FN_STR_LTRIM | SQL_FN_STR_REPLACE | SQL_FN_STR_RTRIM)},
      {"ConvertToCast=1", DSI_CONN_STRING_FUNCTIONS,
       std::to_string(SQL_FN_STR_LENGTH | SQL_FN_STR_LTRIM | SQL_FN_STR_REPLACE | SQL_FN_STR_RTRIM |
                      SQL_FN_STR_SUBSTRING)},
      {"", DSI_CONN_SYSTEM_FUNCTIONS, std::to_string(SQL_FN_SYS_IFNULL)},
      {"", DSI_CONN_OJ_CAPABILITIES, "127"},
      {"", DSI_CONN_UNION, std::to_string(SQL_U_UNION | SQL_U_UNION_ALL)},
      {"", DSI_CONN_CONVERT_DATE,
       std::to_string(SQL_CVT_CHAR | SQL_CVT_VARCHAR | SQL_CVT_WCHAR | SQL_CVT_WVARCHAR)},
      {"", DSI_CONN_ORDER_BY_COLUMNS_IN_SELECT, "\"N\""},
      {"", DSI_CONN_TXN_CAPABLE, std::to_string(SQL_TC_NONE)},
      {"EnableSimulatedTransactions=1", DSI_CONN_TXN_CAPABLE, std::to_string(SQL_TC_ALL)},
      {"NonZeroNameMaxLen=1", DSI_CONN_MAX_TABLE_NAME_LEN, "255"},
      // The defaults apply if the server has no metadata requests or the driver doesn't use them.
      {"GetMetadataWithQueries=1", DSI_CONN_CATALOG_USAGE, "0"},
      {"serverVersion=1.8.0", DSI_CONN_CATALOG_USAGE, "0"},
      {"serverVersion=1.9.0", DSI_CONN_CATALOG_USAGE, "31"},
      {"serverVersion=1.8.0;CustomServerVersion=1.9.0", DSI_CONN_CATALOG_USAGE, "31"},
  };
  Product product;
  const auto environment = product.CreateEnvironment();
  for (const Case& row : cases) {
    // A new connection for each row keeps the settings of one row out of the next.
    TestConnection connection(*environment);
    // AdvancedProperties comes last, so a row can hold several pairs separated by semicolons. An
    // empty result means that the connection succeeded.
    ASSERT_EQ(connection.TryToConnect(std::string(kSample) + "AdvancedProperties=" + row.advancedProperties),
              "");
    EXPECT_EQ(Describe(connection.GetProperty(row.id)), row.expected)
        << row.advancedProperties << ' ' << row.id;
  }
}

// The types are recorded before connecting, because a setting may change the value of a property
// but not its type. Reset has to lead back to the values after connecting, not to those of a new
// connection.
TEST(ServerProperties, KeepTheirTypesAndAreRestoredByAReset) {
  Product product;
  const auto environment = product.CreateEnvironment();
  TestConnection connection(*environment);
  std::vector<AttributeData::Type> types;
  for (int id = 1; id <= kConnectionPropertyCount; ++id)
    types.push_back(connection.GetProperty(id).GetType());

  ASSERT_EQ(connection.TryToConnect(std::string(kSample) +
                                    "MaxColumnNameLen=128|MaxTableNameLen=70000|Catalog=c|AdvancedProperties="
                                    "serverName=Dremio;NonZeroNameMaxLen=1;EnableSimulatedTransactions=1"),
            "");
  // Ids start at 1 but the vector at 0, hence the index id - 1.
  for (int id = 1; id <= kConnectionPropertyCount; ++id)
    EXPECT_EQ(connection.GetProperty(id).GetType(), types[id - 1]) << id;
  const auto values = DescribeAll(connection);
  // The column length comes from the settings unchanged. The table length of 70000 is above 65535,
  // the largest 16-bit value, and 255 is expected instead, the same value that NonZeroNameMaxLen=1
  // gives without a length.
  EXPECT_EQ(values.at(DSI_CONN_MAX_COLUMN_NAME_LEN), "128");
  EXPECT_EQ(values.at(DSI_CONN_MAX_TABLE_NAME_LEN), "255");

  // Without this change the comparison below would also pass if Reset did nothing.
  connection.Set(DSI_CONN_CURRENT_CATALOG, u"other");
  connection.Reset();
  EXPECT_EQ(DescribeAll(connection), values);
}

TEST(ServerProperties, CanComeFromDriverWideSettings) {
  const TemporaryFolder folder;
  const std::string file = folder.Write(
      "driver.ini", "[Driver]\nMaxTableNameLen=77\nMaxColumnNameLen=78\nIgnoreTransactions=TRUE\n");
  // Both rounds use the same file, and only the product configuration differs. The table length is
  // therefore 77 or 0. The column length is 128 both times, because the connection's own setting
  // wins over the 78 in the file.
  for (const bool isOn : {true, false}) {
    Product product(isOn ? "<UseDriverWideConfigurations>1</UseDriverWideConfigurations>" : "");
    Support::KovraSettingReader::SetIniFileName(file);
    const auto environment = product.CreateEnvironment();
    TestConnection connection(*environment);
    ASSERT_EQ(connection.TryToConnect(std::string(kSample) + "MaxColumnNameLen=128"), "");
    EXPECT_EQ(Describe(connection.GetProperty(DSI_CONN_MAX_TABLE_NAME_LEN)), isOn ? "77" : "0");
    EXPECT_EQ(Describe(connection.GetProperty(DSI_CONN_MAX_COLUMN_NAME_LEN)), "128");
    EXPECT_EQ(connection.IsIgnoringTransactions(), isOn);
  }
}

// The first connection sets a server name, name lengths and transactions that the second one
// doesn't mention. Anything left over from it would show up as a difference from the fresh
// connection.
TEST(ServerProperties, AreResetWhenConnectingToAnotherServer) {
  Product product;
  const auto environment = product.CreateEnvironment();
  TestConnection connection(*environment), fresh(*environment);
  ASSERT_EQ(connection.TryToConnect(std::string(kSample) +
                                    "AdvancedProperties=serverName=Dremio;NonZeroNameMaxLen=1;"
                                    "EnableSimulatedTransactions=1"),
            "");
  connection.Disconnect();
  const std::string old = std::string(kSample) + "AdvancedProperties=serverVersion=1.8.0";
  ASSERT_EQ(connection.TryToConnect(old), "");
  ASSERT_EQ(fresh.TryToConnect(old), "");
  EXPECT_EQ(DescribeAll(connection), DescribeAll(fresh));
}

}  // namespace
}  // namespace Kovra::Halvo
