#include <sqlext.h>

#include "DSI/Types/ConciseType.h"
#include "Halvo/DataEngine/DrillTypes.h"
#include "Halvo/DataEngine/Metadata/CatalogSources.h"
#include "Halvo/DataEngine/Metadata/RecordMetadataSource.h"
#include "Support/TypedDataWrapper/TypeTables.h"

namespace Kovra::Halvo {
namespace {

using namespace DSI;
using namespace Support::TypeClass;

// One row of the result.
struct TypeRow {
  std::string_view name;
  const DrillType::TypeInfo* drill;
  const Support::SqlTypeRow* odbc;  // depends on the application's ODBC version

  bool Is(int classes) const { return (odbc->classes & classes) != 0; }
};

using Number = std::optional<std::int32_t>;
using Text = std::optional<std::string_view>;

std::string_view GetName(const TypeRow& type) { return type.name; }
std::int16_t GetCode(const TypeRow& type) { return type.odbc->code; }
std::int32_t GetSize(const TypeRow& type) { return type.drill->columnSize; }
// Numbers have plain literals. For the other types, Drill converts a quoted string. The prefix and the suffix
// are equal because Perl's DBI otherwise doesn't escape the quotes within a value.
Text GetQuote(const TypeRow& type) {
  return type.Is(Integer | Exact | Approximate) ? std::nullopt : Text("'");
}
Text GetCreateParams(const TypeRow& type) {
  return type.drill->createParams ? Text(type.drill->createParams) : std::nullopt;
}
int IsCaseSensitive(const TypeRow& type) { return type.Is(Character | Wide) ? SQL_TRUE : SQL_FALSE; }
int GetSearchable(const TypeRow& type) {
  return type.Is(Character | Wide) ? SQL_SEARCHABLE : SQL_ALL_EXCEPT_LIKE;
}
Number GetUnsigned(const TypeRow& type) {
  return type.Is(Integer | Exact | Approximate) ? Number(SQL_FALSE) : std::nullopt;
}
Support::kovra_wstring GetLocalName(const TypeRow& type) { return type.odbc->GetTypeName(); }
Number GetMinimumScale(const TypeRow& type) {
  return type.Is(Exact | Approximate | Time) ? Number(0) : std::nullopt;
}
Number GetMaximumScale(const TypeRow& type) {
  return type.Is(Exact | Approximate | Time) ? Number(type.drill->maximumScale) : std::nullopt;
}
std::int16_t GetVerboseType(const TypeRow& type) { return Support::GetVerboseType(type.odbc->code); }
Number GetDatetimeSub(const TypeRow& type) {
  const std::int16_t code = Support::GetDatetimeIntervalCode(type.odbc->code);
  return code ? Number(code) : std::nullopt;
}
// SQLGetTypeInfo reports the sizes of floating-point types in bits, and those of other numbers in decimal
// digits.
Number GetRadix(const TypeRow& type) { return type.odbc->radix ? Number(type.odbc->radix) : std::nullopt; }

template <auto kGetter>
constexpr auto kRead = ReadValue<TypeRow, kGetter>;
template <auto kValue>
constexpr auto kAlways = ReadConstant<TypeRow, kValue>;

constexpr MetadataCell<TypeRow> kCells[] = {
    {MCT_TYPE_NAME, kRead<GetName>},
    {MCT_DATA_TYPE, kRead<GetCode>},
    {MCT_COLUMN_SIZE, kRead<GetSize>},
    {MCT_LITERAL_PREFIX, kRead<GetQuote>},
    {MCT_LITERAL_SUFFIX, kRead<GetQuote>},
    {MCT_CREATE_PARAMS, kRead<GetCreateParams>},
    {MCT_NULLABLE, kAlways<SQL_NULLABLE>},
    {MCT_CASE_SENSITIVE, kRead<IsCaseSensitive>},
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
  auto types = std::make_shared<std::vector<TypeRow>>();
  for (const DrillType& type : GetDrillTypes()) {
    const DrillType::TypeInfo& info = type.typeInfo;
    const std::int16_t code = AdaptConciseTypeWithOdbcVersion(type.sqlType, request.isOdbc3);
    if (info.columnSize == 0 || (wanted != SQL_ALL_TYPES && wanted != code)) continue;
    const auto names =
        info.names[0].empty() ? std::span(&type.sqlName, 1) : std::span<const std::string_view>(info.names);
    for (const std::string_view name : names) types->push_back({name, &info, Support::FindSqlType(code)});
  }
  return std::make_unique<RecordMetadataSource<TypeRow>>(Records<TypeRow>(types, *types), kCells);
}

}  // namespace Kovra::Halvo
