#include "DSI/Client/DSIDataEngine.h"

#include <algorithm>
#include <utility>

#include "DSI/Client/Metadata/FilteredMetadataResult.h"
#include "DSI/Client/Metadata/MetadataArguments.h"
#include "DSI/Client/Metadata/OleDbResult.h"
#include "DSI/Core/DSIProperties.h"
#include "DSI/Core/IDriver.h"
#include "DSI/Core/IEnvironment.h"
#include "DSI/Types/ConciseType.h"
#include "Support/PlatformAbstraction/Platform.h"

namespace Kovra::DSI {
namespace {

using Support::kovra_wstring;
using Support::Variant;

CatalogClient GetCatalogClient(IStatement& statement) {
  const IEnvironment& environment = statement.GetParentConnection().GetEnvironment();
  return {environment.Get(DSI_ENV_CLIENT_KIND) == CatalogClient::kOleDb,
          environment.Get(DSI_ENV_ODBC_VERSION) != SQL_OV_ODBC2};
}

MetadataFilterKind GetFilterKind(MetadataArgument::Use use, bool isIdentifier, bool isOdbc3) {
  switch (use) {
    case MetadataArgument::Use::ValueList:
      return MetadataFilterKind::ValueList;
    case MetadataArgument::Use::SmallInteger:
    case MetadataArgument::Use::TypeCode:
      return MetadataFilterKind::SmallInteger;
    default:
      break;
  }
  if (isIdentifier) return MetadataFilterKind::Identifier;
  const bool isPattern =
      use == MetadataArgument::Use::Pattern || (use == MetadataArgument::Use::PatternInOdbc3 && isOdbc3);
  return isPattern ? MetadataFilterKind::Pattern : MetadataFilterKind::Ordinary;
}

// Wraps a result so that it returns OLE DB's values. For TypeInfo, the optional arguments select one OLE DB
// type number, and either the best matches or the other types.
std::unique_ptr<IResult> MakeOleDbResult(std::unique_ptr<IResult> result, const CatalogCall& call) {
  if (!OleDbResult::NeedsConversion(call.function)) return result;
  if (call.function != CatalogFunction::TypeInfo)
    return std::make_unique<OleDbResult>(std::move(result), call.function);
  const auto& arguments = call.arguments;
  const auto isGiven = [&](std::size_t i) {
    return i < arguments.size() && !arguments[i].GetWStringValue().IsNull();
  };
  return std::make_unique<OleDbTypesResult>(
      std::move(result), isGiven(0) ? std::optional(arguments[0].GetUInt16Value()) : std::nullopt,
      isGiven(1) ? std::optional(arguments[1].GetBoolValue()) : std::nullopt);
}

class EmptyMetadataSource final : public DSIMetadataSource {
 public:
  bool Move() override { return false; }
  void CloseCursor() override {}
  void GetMetadata(MetadataColumnTag, Support::SqlData& cell) override { cell.SetNull(true); }
  std::optional<std::uint64_t> GetRowCount() const override { return 0; }
};

}  // namespace

class DSIDataEngine::CatalogExecutor final : public IQueryExecutor {
 public:
  CatalogExecutor(DSIDataEngine& engine, CatalogCall call) : m_engine(engine), m_call(std::move(call)) {}

  void Execute(std::stop_token stop) override {
    m_results.Clear();
    m_results.AddResult(m_engine.MakeNewMetadataResult(m_call, std::move(stop)));
  }
  DSIResults& GetResults() override { return m_results; }

 private:
  DSIDataEngine& m_engine;
  const CatalogCall m_call;
  DSIResults m_results;
};

DSIDataEngine::DSIDataEngine(IStatement& statement)
    : m_statement(statement), m_client(GetCatalogClient(statement)) {}

std::unique_ptr<IQueryExecutor> DSIDataEngine::PrepareCatalogFunction(CatalogCall call) {
  return std::make_unique<CatalogExecutor>(*this, std::move(call));
}

std::unique_ptr<IResult> DSIDataEngine::MakeNewMetadataResult(const CatalogCall& call, std::stop_token stop) {
  IConnection& connection = m_statement.GetParentConnection();
  const IDriver& driver = connection.GetEnvironment().GetDriver();
  const bool filtersRows = driver.Get(DSI_DRIVER_FILTER_CATALOG_RESULTS) == 1;
  MetadataRequest request{call.function, {}, call.argumentsAreIdentifiers, m_client.isOdbc3, std::move(stop)};
  MetadataFilters filters = MakeFilters(call, filtersRows, request.restrictions);

  std::unique_ptr<DSIMetadataSource> source = MakeNewMetadataTable(request);
  if (!source) source = std::make_unique<EmptyMetadataSource>();
  std::vector<MetadataColumn> columns = CreateMetadataColumns(call.function, m_client, connection, *source);
  // Microsoft Access must receive NULL in the ASC_OR_DESC column of SQLStatistics.
  if (call.function == CatalogFunction::Statistics &&
      Support::Platform::GetApplicationPath().find("MSACCESS") != std::string::npos)
    std::ranges::find(columns, MCT_ASC_OR_DESC, &MetadataColumn::tag)->isAlwaysNull = true;
  std::unique_ptr<IResult> result = std::make_unique<FilteredMetadataResult>(
      std::move(source), std::move(columns), std::move(filters), filtersRows);
  return IsForOleDb(call) ? MakeOleDbResult(std::move(result), call) : std::move(result);
}

MetadataFilters DSIDataEngine::MakeFilters(const CatalogCall& call, bool filtersRows,
                                           MetadataRestrictions& restrictions) {
  const IConnection& connection = m_statement.GetParentConnection();
  const kovra_wstring escape = connection.Get(DSI_CONN_SEARCH_PATTERN_ESCAPE);
  // ODBC reports a space if the data source has no identifier quote character.
  kovra_wstring quote = connection.Get(DSI_CONN_IDENTIFIER_QUOTE_CHAR);
  quote.Trim();

  MetadataFilters filters;
  for (const auto& [position, tag, use] : GetMetadataArguments(call.function)) {
    Variant value = call.arguments.at(position);
    if (use == MetadataArgument::Use::Restriction) {
      restrictions[tag] = value.GetWStringValue();
      continue;
    }
    if (use == MetadataArgument::Use::TypeCode) {
      // MakeOleDbResult filters by OLE DB's type numbers instead.
      if (IsForOleDb(call)) continue;
      value = AdaptConciseTypeWithOdbcVersion(value.GetInt16Value(), m_client.isOdbc3);
      if (value.GetInt16Value() == SQL_ALL_TYPES) continue;
    }
    const MetadataFilterKind kind = GetFilterKind(use, call.argumentsAreIdentifiers, m_client.isOdbc3);
    filters.push_back(MakeNewMetadataFilter({kind, tag, call.function, std::move(value), escape, quote}));
    kovra_wstring restriction = filters.back()->GetRestriction(filtersRows);
    if (!restriction.IsNull()) restrictions[tag] = std::move(restriction);
  }
  return filters;
}

}  // namespace Kovra::DSI
