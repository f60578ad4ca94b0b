#include "DrillClient/Server/ServerMeta.h"

#include <algorithm>

#include "DrillClient/Server/Fields.h"

namespace Drill {
namespace {

using enum MinorType;

struct Conversion {
  MinorType from, to;
};
void ReadMessage(std::string_view bytes, Conversion& conversion) {
  ReadFields(bytes, Field{1, conversion.from}, Field{2, conversion.to});
}

// What servers do that don't tell.
void SetDefaults(ServerInfo& info) {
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
  info.numericFunctions = {"ABS", "ACOS", "ASIN", "ATAN", "COS",     "EXP",   "LOG",     "MOD",  "SIGN",
                           "SIN", "SQRT", "TAN",  "PI",   "DEGREES", "POWER", "RADIANS", "ROUND"};
  info.stringFunctions = {"CONCAT", "LTRIM",     "LENGTH", "LOCATE", "LCASE",
                          "RTRIM",  "SUBSTRING", "UCASE",  "ASCII"};
  info.systemFunctions = {"USER", "DATABASE", "IFNULL"};
  info.dateTimeFunctions = {"NOW", "EXTRACT"};
  info.unrelatedOrderByColumns = true;
  info.schemaTerm = "schema";
  info.searchEscape = "\\";
  info.tableTerm = "table";
  info.subqueries = 2 | 8 | 16;
  info.dateTimeLiterals = 2 * 0xFFFF;
  info.outerJoins = 2 * 0x3F;
  info.unions = 2 * 3;
}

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

std::uint32_t ToFlags(const std::vector<std::int32_t>& numbers) {
  std::uint32_t flags = 0;
  for (const std::int32_t number : numbers) {
    if (number > 0 && number < 32) flags |= 1U << number;
  }
  return flags;
}

// The protocol counts these from 1, with 0 for unknown ones.
template <class T>
void SetFromOne(std::int32_t number, T& target) {
  if (number > 0) target = static_cast<T>(number - 1);
}

}  // namespace

Conversions ReadServerMeta(const Message& answer, ServerInfo& info) {
  Conversions supported;
  std::string_view meta;
  if (answer.mode == MessageMode::Response) ReadFields(answer.body, Field{2, meta});
  if (meta.empty()) {
    SetDefaults(info);
    for (const auto& [from, targets] : kDefaultConversions) {
      for (const MinorType to : targets) supported.emplace(from, to);
    }
    return supported;
  }

  std::int32_t groupBy = 0, identifierCase = 0, quotedIdentifierCase = 0, nullCollation = 0;
  std::vector<std::int32_t> collations, dateTimeLiterals, orderBy, outerJoins, subqueries, unions;
  std::vector<Conversion> conversions;
  ReadFields(meta, Field{1, info.allTablesSelectable}, Field{2, info.rowSizeIncludesLongData},
             Field{3, info.catalogAtStart}, Field{4, info.catalogSeparator}, Field{5, info.catalogTerm},
             Field{6, collations}, Field{7, info.columnAliasing}, Field{8, conversions},
             Field{9, info.correlationNames}, Field{10, info.dateTimeFunctions}, Field{11, dateTimeLiterals},
             Field{12, groupBy}, Field{13, identifierCase}, Field{14, info.identifierQuote},
             Field{15, info.likeEscapeClause}, Field{16, info.maxBinaryLiteralLength},
             Field{17, info.maxCatalogNameLength}, Field{18, info.maxCharLiteralLength},
             Field{19, info.maxColumnNameLength}, Field{20, info.maxColumnsInGroupBy},
             Field{21, info.maxColumnsInOrderBy}, Field{22, info.maxColumnsInSelect},
             Field{23, info.maxCursorNameLength}, Field{25, info.maxRowSize},
             Field{26, info.maxSchemaNameLength}, Field{27, info.maxStatementLength},
             Field{28, info.maxStatements}, Field{29, info.maxTableNameLength},
             Field{30, info.maxTablesInSelect}, Field{31, info.maxUserNameLength}, Field{32, nullCollation},
             Field{33, info.nullPlusNonNullIsNull}, Field{34, info.numericFunctions}, Field{35, orderBy},
             Field{36, outerJoins}, Field{37, quotedIdentifierCase}, Field{38, info.readOnly},
             Field{39, info.schemaTerm}, Field{40, info.searchEscape}, Field{42, info.specialCharacters},
             Field{43, info.sqlKeywords}, Field{44, info.stringFunctions}, Field{45, subqueries},
             Field{46, info.systemFunctions}, Field{47, info.tableTerm}, Field{48, info.transactions},
             Field{49, unions});
  SetFromOne(groupBy, info.groupBy);
  SetFromOne(identifierCase, info.identifierCase);
  SetFromOne(quotedIdentifierCase, info.quotedIdentifierCase);
  SetFromOne(nullCollation, info.nullCollation);
  if (std::ranges::count(collations, 1) != 0) info.collation = CollationSupport::GroupBy;
  info.unrelatedOrderByColumns = std::ranges::count(orderBy, 1) != 0;
  info.dateTimeLiterals = ToFlags(dateTimeLiterals);
  info.outerJoins = ToFlags(outerJoins);
  info.subqueries = ToFlags(subqueries);
  info.unions = ToFlags(unions);
  for (const auto& [from, to] : conversions) supported.emplace(from, to);
  return supported;
}

}  // namespace Drill
