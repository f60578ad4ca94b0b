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
    {"CHARACTER VARYING", 12, kAnyLength, "max length"},
    {"VARCHAR", 12, kAnyLength, "max length"},
    {"MAP", 12, kAnyLength, "max length"},
    {"ANY", 12, kAnyLength, "max length"},
    {"NULL", 12, kAnyLength, "max length"},
    {"UNION", 12, kAnyLength, "max length"},
    {"ARRAY", 12, kAnyLength, "max length"},
    {"BIT", -7, 1},
    {"BOOLEAN", -7, 1},
    {"SMALLINT", 5, 5},
    {"INTEGER", 4, 10},
    {"BIGINT", -5, 19},
    {"REAL", 7, 24},
    {"FLOAT", 7, 24},
    {"DOUBLE", 8, 53},
    {"DECIMAL", 3, 38},
    {"CHAR", 1, kAnyLength, "length"},
    {"CHARACTER", 1, kAnyLength, "length"},
    {"WVARCHAR", -9, kAnyLength, "max length"},
    {"NATIONAL CHARACTER VARYING", -9, kAnyLength, "max length"},
    {"WCHAR", -8, kAnyLength, "max length"},
    {"NATIONAL CHARACTER", -8, kAnyLength, "max length"},
    {"BINARY VARYING", -3, kAnyLength, "max length"},
    {"VARBINARY", -3, kAnyLength, "max length"},
    {"BINARY", -2, kAnyLength, "length"},
    {"DATE", 91, 10},
    {"TIME", 92, 12, nullptr, 3},
    {"TIMESTAMP", 93, 23, nullptr, 3},
    {"TIME WITH TIME ZONE", 93, 23, nullptr, 3},
    {"TIMESTAMP WITH TIME ZONE", 93, 23, nullptr, 3},
    {"TINYINT", -6, 3},
    {"INTERVAL DAY TO SECOND", 110, 18},
    {"INTERVAL", 110, 18},
    {"INTERVAL YEAR TO MONTH", 107, 5},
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
  return type.Is(Character | Wide) ? 3 : 2;
}  // LIKE is for texts only
Number GetUnsigned(const TypeInfo& type) {
  return type.Is(Integer | Exact | Approximate) ? Number(0) : std::nullopt;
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
Number GetRadix(const TypeInfo& type) {
  return type.Is(Exact) ? Number(10) : type.Is(Integer | Approximate) ? Number(2) : std::nullopt;
}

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
    {MCT_NULLABLE, kAlways<1>},
    {MCT_CASE_SENSITIVE, kAlways<0>},
    {MCT_SEARCHABLE, kRead<GetSearchable>},
    {MCT_UNSIGNED_ATTRIBUTE, kRead<GetUnsigned>},
    {MCT_FIXED_PREC_SCALE, kAlways<0>},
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
  const std::int16_t wanted =
      restriction == request.restrictions.end() ? 0 : Support::Variant(restriction->second).GetInt16Value();
  auto types = std::make_shared<std::vector<TypeInfo>>();
  for (const DrillTypeInfo& type : kTypes) {
    const bool isDateTime = type.code >= 91 && type.code <= 93;
    const std::int16_t code = isDateTime && !request.isOdbc3 ? type.code - 82 : type.code;
    if (wanted == 0 || wanted == code)
      types->push_back({&type, Support::FindSqlType(code)});
  }
  return std::make_unique<RecordMetadataSource<TypeInfo>>(Records<TypeInfo>(types, *types), kCells);
}

}  // namespace Kovra::Halvo
