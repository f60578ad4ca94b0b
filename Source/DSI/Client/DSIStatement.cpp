/*
 * Holds a statement's property values and checks proposed ones against limits that are themselves
 * properties. GetSupportedRange looks up the limits of a property, and both IsValueSupported and
 * GetClosestSupportedValue build on it. Because the limits are read at each call, a subclass
 * changes the outcome simply by setting them.
 */
#include "DSI/Client/DSIStatement.h"

#include <sqlext.h>

#include <algorithm>

#include "DSI/Core/DSIException.h"
#include "Support/Tools/Trace.h"

using Kovra::Support::AttributeData;

namespace Kovra::DSI {
namespace {

constexpr PropertyDefault kStatementDefaults[] = {
    {DSI_STMT_MAX_LENGTH, 0},
    {DSI_STMT_MAX_ROWS, 0},
    {DSI_STMT_QUERY_TIMEOUT, 0},
    {DSI_STMT_RETRIEVE_DATA, SQL_RD_ON},
    {DSI_STMT_ROWSET_SIZE, 1},
    {DSI_STMT_MAX_LENGTH_MAXIMUM, 0xFFFFFFFF},
    {DSI_STMT_MAX_LENGTH_MINIMUM, 0},
    {DSI_STMT_MAX_ROWS_MAXIMUM, 0},
    {DSI_STMT_MAX_ROWS_MINIMUM, 0},
    {DSI_STMT_QUERY_TIMEOUT_MAXIMUM, 0},
    {DSI_STMT_QUERY_TIMEOUT_MINIMUM, 0},
    {DSI_STMT_ROWSET_SIZE_MAXIMUM, 0},
    {DSI_STMT_ROWSET_SIZE_MINIMUM, 0},
    {DSI_STMT_NOSCAN, SQL_NOSCAN_OFF},
};
// A new entry must go at its place in id order, or the build fails here.
static_assert(std::ranges::is_sorted(kStatementDefaults, {}, &PropertyDefault::id));

struct Limits {
  UIntNativeProperty property, maximum, minimum;
};
constexpr Limits kLimits[] = {
    {DSI_STMT_MAX_LENGTH, DSI_STMT_MAX_LENGTH_MAXIMUM, DSI_STMT_MAX_LENGTH_MINIMUM},
    {DSI_STMT_MAX_ROWS, DSI_STMT_MAX_ROWS_MAXIMUM, DSI_STMT_MAX_ROWS_MINIMUM},
    {DSI_STMT_QUERY_TIMEOUT, DSI_STMT_QUERY_TIMEOUT_MAXIMUM, DSI_STMT_QUERY_TIMEOUT_MINIMUM},
    {DSI_STMT_ROWSET_SIZE, DSI_STMT_ROWSET_SIZE_MAXIMUM, DSI_STMT_ROWSET_SIZE_MINIMUM},
};

}  // namespace

DSIStatement::DSIStatement(IConnection& connection)
    : m_connection(connection), m_properties(kStatementDefaults, "DSIStmtPropNotFound") {}

std::optional<DSIStatement::Range> DSIStatement::GetSupportedRange(std::int32_t id) const {
  const Limits* limits = std::ranges::find(kLimits, id, &Limits::property);
  if (limits == std::end(kLimits)) return std::nullopt;
  const std::uint64_t maximum = Get(limits->maximum);
  // A maximum of 0 means no limit. By default the rowset size may therefore be 0 to UINT64_MAX,
  // while the maximum length ends at 0xFFFFFFFF.
  return Range{Get(limits->minimum), maximum ? maximum : UINT64_MAX};
}

bool DSIStatement::IsValueSupported(std::int32_t id, const AttributeData& value) const {
  const std::uint64_t wanted = value.GetUIntNativeValue();
  // These two are on/off switches without limit properties, so they must be handled before the
  // range lookup, which would end in the throw below.
  if (id == DSI_STMT_RETRIEVE_DATA || id == DSI_STMT_NOSCAN) return wanted <= 1;
  if (const std::optional<Range> range = GetSupportedRange(id)) {
    return range->minimum <= wanted && wanted <= range->maximum;
  }
  KOVRA_THROW(DSIException(u"DSIStmtPropLimitNotFound", {std::to_string(id)}));
}

std::optional<AttributeData> DSIStatement::GetClosestSupportedValue(std::int32_t id,
                                                                    const AttributeData& value) const {
  const std::optional<Range> range = GetSupportedRange(id);
  // If only one value is allowed, any other is rejected instead of being replaced.
  if (!range || range->minimum == range->maximum) return std::nullopt;
  // With a range of 1 to 1000, 5000 gives 1000 and 0 gives 1. A value within the range gives
  // nullopt, so nullopt alone doesn't mean that the value is unsupported.
  const std::uint64_t wanted = value.GetUIntNativeValue();
  if (wanted > range->maximum) return AttributeData(range->maximum);
  if (wanted < range->minimum) return AttributeData(range->minimum);
  return std::nullopt;
}

}  // namespace Kovra::DSI
