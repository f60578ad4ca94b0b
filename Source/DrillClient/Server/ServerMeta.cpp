/*
 * Works out what a server can do from its reply to the metadata request. ReadServerMeta either
 * fills a ServerInfo and the conversion set entirely from built-in defaults, when the reply has no
 * payload, or decodes the payload. The two sources aren't merged: defaults don't fill gaps in a
 * reply that has a payload. Values whose protocol form differs from the library's are first read
 * into local variables and then translated by SetFromOneBased or ToFlags.
 */
#include "DrillClient/Server/ServerMeta.h"

#include <algorithm>

#include "DrillClient/Server/Fields.h"
#include "DrillClient/Server/Protocol.h"

namespace Drill {
namespace {

using enum MinorType;

struct Conversion {
  MinorType from, to;
};
// Decodes one element of the repeated conversion field. ReadServerMeta collects these in a vector
// and then moves on to the set, which ReadFields isn't given directly.
void ReadMessage(std::string_view bytes, Conversion& conversion) {
  using enum Protocol::Conversion::Number;
  ReadFields(bytes, Field{kFrom, conversion.from}, Field{kTo, conversion.to});
}

// Sets the capabilities that are assumed for a server that doesn't report them.
void SetDefaults(ServerInfo& info) {
  // Only the members named here are assigned, so the others keep what the caller's ServerInfo
  // already holds.
  info.allTablesSelectable = info.catalogAtStart = info.columnAliasing = info.nullPlusNonNullIsNull = true;
  info.catalogSeparator = ".";
  info.catalogTerm = "catalog";
  info.correlationNames = CorrelationNames::Any;
  info.groupBy = GroupBySupport::ContainsSelect;
  info.identifierQuote = "`";
  info.identifierCase = IdentifierCase::Mixed;
  info.quotedIdentifierCase = IdentifierCase::Sensitive;
  info.maxSchemaNameLength = 256;
  info.maxStatements = 1;
  info.nullCollation = NullCollation::High;
  info.numericFunctions = {"ABS", "ACOS", "ASIN", "ATAN", "COS",     "EXP",   "MOD",     "SIGN",
                           "SIN", "SQRT", "TAN",  "PI",   "DEGREES", "POWER", "RADIANS", "ROUND"};
  info.stringFunctions = {"CONCAT", "LTRIM",     "LENGTH", "LOCATE", "LCASE",
                          "RTRIM",  "SUBSTRING", "UCASE",  "ASCII"};
  info.systemFunctions = {"IFNULL"};
  info.dateTimeFunctions = {"NOW"};
  info.unrelatedOrderByColumns = true;
  info.schemaTerm = "schema";
  info.searchEscape = "\\";
  info.tableTerm = "table";
  // These masks use the library's flags directly, whereas a reported list of numbers goes through
  // ToFlags. Both must give the same bit layout.
  info.subqueries = Subqueries::kCorrelated | Subqueries::kExists | Subqueries::kIn;
  info.dateTimeLiterals = kAllDateTimeLiterals;
  // Sets all outer join flags except the one for all comparison operators.
  info.outerJoins = OuterJoins::kAll & ~OuterJoins::kAllComparisonOperators;
  info.unions = kUnion | kUnionAll;
}

// The pairs have a direction: TIMESTAMP to TIME is listed, but TIME to TIMESTAMP is not. A type
// converts to itself only if it appears in its own list.
const struct {
  MinorType from;
  std::initializer_list<MinorType> to;
} kDefaultConversions[] = {
    {INT, {INT, BIGINT, FLOAT4, FLOAT8, VARDECIMAL, VARCHAR, FIXEDCHAR, VARBINARY}},
    {BIGINT, {INT, BIGINT, FLOAT4, FLOAT8, VARDECIMAL, VARCHAR, FIXEDCHAR, VARBINARY}},
    {FLOAT4, {INT, BIGINT, FLOAT4, FLOAT8, VARDECIMAL, VARCHAR, FIXEDCHAR}},
    {FLOAT8, {INT, BIGINT, FLOAT4, FLOAT8, VARDECIMAL, VARCHAR, FIXEDCHAR}},
    {VARCHAR, {INT, BIGINT, FLOAT4, FLOAT8, VARDECIMAL, VARCHAR, FIXEDCHAR, VARBINARY}},
    {FIXEDCHAR, {INT, BIGINT, FLOAT4, FLOAT8, VARDECIMAL, VARCHAR, VARBINARY}},
    {VARBINARY, {INT, BIGINT, FLOAT4, FLOAT8, VARDECIMAL, VARCHAR}},
    {DATE, {DATE, TIMESTAMP, VARCHAR, FIXEDCHAR, VARBINARY}},
    {TIME, {TIME, VARCHAR, FIXEDCHAR, VARBINARY}},
    {TIMESTAMP, {DATE, TIME, TIMESTAMP, VARCHAR, FIXEDCHAR, VARBINARY}},
};

// Returns a bit mask in which bit n is set for each enumeration value n.
std::uint32_t ToFlags(const std::vector<std::int32_t>& numbers) {
  std::uint32_t flags = 0;
  for (const std::int32_t number : numbers) {
    // The values 1 and 3 give 2 | 8 = 10. Numbers outside 1 to 31 are skipped: a shift by 32 or
    // more, or by a negative count, would be undefined, and bit 0 is never set. The unsigned
    // literal lets 31 reach the top bit.
    if (number > 0 && number < 32) flags |= 1U << number;
  }
  return flags;
}

// Converts a protocol enumeration, which starts at 1, to the library's, which starts at 0. The protocol's 0
// means unknown and leaves the target unchanged.
template <class T>
void SetFromOneBased(std::int32_t number, T& target) {
  // The protocol's 3 becomes the library's 2, for example. A negative number is ignored as well.
  if (number > 0) target = static_cast<T>(number - 1);
}

}  // namespace

// Unlike the requests in the Server class, this doesn't catch a decoding error, so a protozero
// exception passes to the caller.
Conversions ReadServerMeta(const Message& response, ServerInfo& info) {
  Conversions supported;
  std::string_view meta;
  // A reply of any other mode isn't decoded. It leaves `meta` empty and so leads to the defaults,
  // just like a reply without a payload.
  if (response.mode == MessageMode::Response)
    ReadFields(response.body, Field{Protocol::Response::kPayload, meta});
  if (meta.empty()) {
    SetDefaults(info);
    for (const auto& [from, targets] : kDefaultConversions) {
      // The table is flattened into single pairs, the form in which isConvertSupported looks them
      // up.
      for (const MinorType to : targets) supported.emplace(from, to);
    }
    return supported;
  }

  // These take the raw protocol numbers. Zero is the start value because SetFromOneBased takes it
  // as unknown, so an absent field leaves its target unchanged.
  std::int32_t groupBy = 0, identifierCase = 0, quotedIdentifierCase = 0, nullCollation = 0;
  std::vector<std::int32_t> collations, dateTimeLiterals, orderBy, outerJoins, subqueries, unions;
  std::vector<Conversion> conversions;
  using enum Protocol::ServerMeta::Number;
  // `meta` is a view that owns no bytes, so the response must stay alive until this call is done.
  ReadFields(
      meta, Field{kAllTablesSelectable, info.allTablesSelectable},
      Field{kBlobIncludedInMaxRowSize, info.rowSizeIncludesLongData},
      Field{kCatalogAtStart, info.catalogAtStart}, Field{kCatalogSeparator, info.catalogSeparator},
      Field{kCatalogTerm, info.catalogTerm}, Field{kCollate, collations},
      Field{kColumnAliasing, info.columnAliasing}, Field{kConvert, conversions},
      Field{kCorrelationNames, info.correlationNames}, Field{kDateTimeFunctions, info.dateTimeFunctions},
      Field{kDateTimeLiterals, dateTimeLiterals}, Field{kGroupBy, groupBy},
      Field{kIdentifierCase, identifierCase}, Field{kIdentifierQuote, info.identifierQuote},
      Field{kLikeEscapeClause, info.likeEscapeClause},
      Field{kMaxBinaryLiteralLength, info.maxBinaryLiteralLength},
      Field{kMaxCatalogNameLength, info.maxCatalogNameLength},
      Field{kMaxCharLiteralLength, info.maxCharLiteralLength},
      Field{kMaxColumnNameLength, info.maxColumnNameLength},
      Field{kMaxColumnsInGroupBy, info.maxColumnsInGroupBy},
      Field{kMaxColumnsInOrderBy, info.maxColumnsInOrderBy},
      Field{kMaxColumnsInSelect, info.maxColumnsInSelect},
      Field{kMaxCursorNameLength, info.maxCursorNameLength}, Field{kMaxRowSize, info.maxRowSize},
      Field{kMaxSchemaNameLength, info.maxSchemaNameLength},
      Field{kMaxStatementLength, info.maxStatementLength}, Field{kMaxStatements, info.maxStatements},
      Field{kMaxTableNameLength, info.maxTableNameLength}, Field{kMaxTablesInSelect, info.maxTablesInSelect},
      Field{kMaxUserNameLength, info.maxUserNameLength}, Field{kNullCollation, nullCollation},
      Field{kNullPlusNonNullEqualsNull, info.nullPlusNonNullIsNull},
      Field{kNumericFunctions, info.numericFunctions}, Field{kOrderBy, orderBy},
      Field{kOuterJoins, outerJoins}, Field{kQuotedIdentifierCase, quotedIdentifierCase},
      Field{kReadOnly, info.readOnly}, Field{kSchemaTerm, info.schemaTerm},
      Field{kSearchEscape, info.searchEscape}, Field{kSpecialCharacters, info.specialCharacters},
      Field{kSqlKeywords, info.sqlKeywords}, Field{kStringFunctions, info.stringFunctions},
      Field{kSubqueries, subqueries}, Field{kSystemFunctions, info.systemFunctions},
      Field{kTableTerm, info.tableTerm}, Field{kTransactions, info.transactions}, Field{kUnions, unions});
  // The translation has to follow ReadFields, which fills the local variables.
  SetFromOneBased(groupBy, info.groupBy);
  SetFromOneBased(identifierCase, info.identifierCase);
  SetFromOneBased(quotedIdentifierCase, info.quotedIdentifierCase);
  SetFromOneBased(nullCollation, info.nullCollation);
  // The collation is only ever raised here. Without this entry, `info` keeps the value it came
  // with.
  if (std::ranges::count(collations, Protocol::kCollateInGroupBy) != 0)
    info.collation = CollationSupport::GroupBy;
  // This is assigned in either case, so a server that doesn't list the value gets false, although
  // the default for a silent server is true.
  info.unrelatedOrderByColumns = std::ranges::count(orderBy, Protocol::kOrderByUnrelatedColumns) != 0;
  // The masks are replaced, not extended: a list that is absent or empty gives 0, meaning no
  // support.
  info.dateTimeLiterals = ToFlags(dateTimeLiterals);
  info.outerJoins = ToFlags(outerJoins);
  info.subqueries = ToFlags(subqueries);
  info.unions = ToFlags(unions);
  // A pair that the server reports twice is stored once, since the target is a set.
  for (const auto& [from, to] : conversions) supported.emplace(from, to);
  return supported;
}

}  // namespace Drill
