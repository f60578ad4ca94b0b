#include <sqlext.h>

#include "DSI/Types/ConciseType.h"
#include "Halvo/DataEngine/Metadata/CatalogSources.h"
#include "Halvo/DataEngine/Metadata/RecordMetadataSource.h"
#include "Support/TypedDataWrapper/TypeTables.h"

namespace Kovra::Halvo {
namespace {

using namespace DSI;
using namespace Support::TypeClass;

struct DrillTypeInfo {
  std::string_view name;
  std::int16_t code;  // ODBC 3's
  std::int32_t columnSize;
  const char* createParams = nullptr;
  std::int16_t maximumScale = 0;
};

constexpr std::int32_t kAnyLength = INT32_MAX;

constexpr DrillTypeInfo kTypes[] = {
    {"CHARACTER VARYING", SQL_VARCHAR, kAnyLength, "max length"},
    {"VARCHAR", SQL_VARCHAR, kAnyLength, "max length"},
    {"MAP", SQL_VARCHAR, kAnyLength, "max length"},
    {"ANY", SQL_VARCHAR, kAnyLength, "max length"},
    {"NULL", SQL_VARCHAR, kAnyLength, "max length"},
    {"UNION", SQL_VARCHAR, kAnyLength, "max length"},
    {"ARRAY", SQL_VARCHAR, kAnyLength, "max length"},
    {"BIT", SQL_BIT, 1},
    {"BOOLEAN", SQL_BIT, 1},
    {"SMALLINT", SQL_SMALLINT, 5},
    {"INTEGER", SQL_INTEGER, 10},
    {"BIGINT", SQL_BIGINT, 19},
    {"REAL", SQL_REAL, 24},
    {"FLOAT", SQL_REAL, 24},
    {"DOUBLE", SQL_DOUBLE, 53},
    {"DECIMAL", SQL_DECIMAL, 38},
    {"CHAR", SQL_CHAR, kAnyLength, "length"},
    {"CHARACTER", SQL_CHAR, kAnyLength, "length"},
    {"WVARCHAR", SQL_WVARCHAR, kAnyLength, "max length"},
    {"NATIONAL CHARACTER VARYING", SQL_WVARCHAR, kAnyLength, "max length"},
    {"WCHAR", SQL_WCHAR, kAnyLength, "max length"},
    {"NATIONAL CHARACTER", SQL_WCHAR, kAnyLength, "max length"},
    {"BINARY VARYING", SQL_VARBINARY, kAnyLength, "max length"},
    {"VARBINARY", SQL_VARBINARY, kAnyLength, "max length"},
    {"BINARY", SQL_BINARY, kAnyLength, "length"},
    {"DATE", SQL_TYPE_DATE, 10},
    {"TIME", SQL_TYPE_TIME, 12, nullptr, 3},
    {"TIMESTAMP", SQL_TYPE_TIMESTAMP, 23, nullptr, 3},
    {"TIME WITH TIME ZONE", SQL_TYPE_TIMESTAMP, 23, nullptr, 3},
    {"TIMESTAMP WITH TIME ZONE", SQL_TYPE_TIMESTAMP, 23, nullptr, 3},
    {"TINYINT", SQL_TINYINT, 3},
    {"INTERVAL DAY TO SECOND", SQL_INTERVAL_DAY_TO_SECOND, 18},
    {"INTERVAL", SQL_INTERVAL_DAY_TO_SECOND, 18},
    {"INTERVAL YEAR TO MONTH", SQL_INTERVAL_YEAR_TO_MONTH, 5},
};

// A type with its code for the application, which depends on ODBC's version.
struct TypeInfo {
  const DrillTypeInfo* drill;
  const Support::SqlTypeRow* odbc;

  bool Is(int classes) const { return (odbc->classes & classes) != 0; }
};

using Number = std::optional<std::int32_t>;
using Text = std::optional<std::string_view>;

std::string_view GetName(const TypeInfo& type) { return type.drill->name; }
std::int16_t GetCode(const TypeInfo& type) { return type.odbc->code; }
std::int32_t GetSize(const TypeInfo& type) { return type.drill->columnSize; }
Text GetQuote(const TypeInfo& type) { return type.Is(Character | Wide) ? Text("'") : std::nullopt; }
Text GetCreateParams(const TypeInfo& type) {
  return type.drill->createParams ? Text(type.drill->createParams) : std::nullopt;
}
int GetSearchable(const TypeInfo& type) {
  return type.Is(Character | Wide) ? SQL_SEARCHABLE : SQL_ALL_EXCEPT_LIKE;
}
Number GetUnsigned(const TypeInfo& type) {
  return type.Is(Integer | Exact | Approximate) ? Number(SQL_FALSE) : std::nullopt;
}
Support::kovra_wstring GetLocalName(const TypeInfo& type) { return type.odbc->GetTypeName(); }
Number GetMinimumScale(const TypeInfo& type) {
  return type.Is(Exact | Approximate | Time) ? Number(0) : std::nullopt;
}
Number GetMaximumScale(const TypeInfo& type) {
  return type.Is(Exact | Approximate | Time) ? Number(type.drill->maximumScale) : std::nullopt;
}
std::int16_t GetVerboseType(const TypeInfo& type) { return Support::GetVerboseType(type.odbc->code); }
Number GetDatetimeSub(const TypeInfo& type) {
  const std::int16_t code = Support::GetDatetimeIntervalCode(type.odbc->code);
  return code ? Number(code) : std::nullopt;
}
// The column sizes of floating-point types are bits here, and those of the other numbers decimal digits.
Number GetRadix(const TypeInfo& type) { return type.odbc->radix ? Number(type.odbc->radix) : std::nullopt; }

template <auto kGetter>
constexpr auto kRead = ReadValue<TypeInfo, kGetter>;
template <auto kValue>
constexpr auto kAlways = ReadConstant<TypeInfo, kValue>;

constexpr MetadataCell<TypeInfo> kCells[] = {
    {MCT_TYPE_NAME, kRead<GetName>},
    {MCT_DATA_TYPE, kRead<GetCode>},
    {MCT_COLUMN_SIZE, kRead<GetSize>},
    {MCT_LITERAL_PREFIX, kRead<GetQuote>},
    {MCT_LITERAL_SUFFIX, kRead<GetQuote>},
    {MCT_CREATE_PARAMS, kRead<GetCreateParams>},
    {MCT_NULLABLE, kAlways<SQL_NULLABLE>},
    {MCT_CASE_SENSITIVE, kAlways<SQL_FALSE>},
    {MCT_SEARCHABLE, kRead<GetSearchable>},
    {MCT_UNSIGNED_ATTRIBUTE, kRead<GetUnsigned>},
    {MCT_FIXED_PREC_SCALE, kAlways<SQL_FALSE>},
    {MCT_AUTO_UNIQUE_VALUE, kAlways<std::nullopt>},
    {MCT_LOCAL_TYPE_NAME, kRead<GetLocalName>},
    {MCT_MINIMUM_SCALE, kRead<GetMinimumScale>},
    {MCT_MAXIMUM_SCALE, kRead<GetMaximumScale>},
    {MCT_SQL_DATA_TYPE, kRead<GetVerboseType>},
    {MCT_SQL_DATETIME_SUB, kRead<GetDatetimeSub>},
    {MCT_NUM_PREC_RADIX, kRead<GetRadix>},
    {MCT_INTERVAL_PRECISION, kAlways<std::nullopt>},
    {MCT_USER_DATA_TYPE, kAlways<0>},
};

}  // namespace

std::unique_ptr<DSIMetadataSource> CreateTypeInfoSource(const MetadataRequest& request) {
  const auto restriction = request.restrictions.find(MCT_DATA_TYPE);
  const std::int16_t wanted = restriction == request.restrictions.end()
                                  ? SQL_ALL_TYPES
                                  : Support::Variant(restriction->second).GetInt16Value();
  auto types = std::make_shared<std::vector<TypeInfo>>();
  for (const DrillTypeInfo& type : kTypes) {
    const std::int16_t code = AdaptConciseTypeWithOdbcVersion(type.code, request.isOdbc3);
    if (wanted == SQL_ALL_TYPES || wanted == code) types->push_back({&type, Support::FindSqlType(code)});
  }
  return std::make_unique<RecordMetadataSource<TypeInfo>>(Records<TypeInfo>(types, *types), kCells);
}

}  // namespace Kovra::Halvo
