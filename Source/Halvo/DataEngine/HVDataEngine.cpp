#include "Halvo/DataEngine/HVDataEngine.h"

#include <set>

#include "Halvo/DataEngine/HVQueryExecutor.h"
#include "Halvo/DataEngine/QueryError.h"
#include "Halvo/DataEngine/ResultColumns.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Halvo {
namespace {

using Support::kovra_wstring;

kovra_wstring Quote(kovra_wstring name, const kovra_wstring& quote) {
  return quote + name.Replace(quote, quote + quote) + quote;
}

// The same query with its intervals as text. NULL when it has none, or when its columns can't be selected by
// their names because some share one.
kovra_wstring CastIntervals(const kovra_wstring& sql, const DSI::DSIResultSetColumns& columns,
                            const kovra_wstring& quote) {
  kovra_wstring list;
  std::set<kovra_wstring> names;
  bool hasInterval = false;
  for (std::uint16_t i = 0; i < columns.GetColumnCount(); ++i) {
    const DSI::DSIColumn& column = columns.GetColumn(i);
    if (!names.insert(column.GetColumnMetadata().name.GetCaseFolded()).second) return {};
    const kovra_wstring name = Quote(column.GetColumnMetadata().name, quote);
    if (i > 0) list += u", ";
    if (column.GetMetadata().IsIntervalType()) {
      hasInterval = true;
      list += u"CAST(" + name + u" AS VARCHAR) AS ";
    }
    list += name;
  }
  return hasInterval ? SelectFrom(list, sql) : kovra_wstring();
}

}  // namespace

std::unique_ptr<DSI::IQueryExecutor> HVDataEngine::Prepare(const kovra_wstring& sql, Purpose purpose,
                                                           std::stop_token stop) {
  const HVConnectionSettings& settings = m_statement.GetSettings();
  const StatementKind kind = ClassifyStatement(sql.GetView());
  const bool castsIntervals = settings.castIntervalToVarchar && kind == StatementKind::Query;
  std::unique_ptr<HVResultSet> result = CreateResult(sql);
  if (purpose == Purpose::Prepare || castsIntervals) LearnColumns(*result, kind, stop);
  if (castsIntervals) {
    const kovra_wstring rewritten =
        CastIntervals(sql, *result->GetSelectColumns(), Support::Utf8ToWString(settings.identifierQuote));
    if (!rewritten.IsNull()) {
      result = CreateResult(rewritten);
      if (purpose == Purpose::Prepare) LearnColumns(*result, kind, stop);
    }
  }
  return std::make_unique<HVQueryExecutor>(std::move(result));
}

std::unique_ptr<HVResultSet> HVDataEngine::CreateResult(const kovra_wstring& sql) const {
  return std::make_unique<HVResultSet>(m_statement, sql, false);
}

void HVDataEngine::LearnColumns(HVResultSet& result, StatementKind kind, const std::stop_token& stop) const {
  const HVConnectionSettings& settings = m_statement.GetSettings();
  const kovra_wstring& sql = result.GetSql();
  HalvoClient& client = m_statement.GetClient();
  if (kind == StatementKind::Query && client.HasServerMetadataSupport()) {
    DrillAnswer<Drill::PreparedStatement> prepared = client.PrepareQuery(sql, stop);
    if (prepared) return result.SetPreparedStatement(std::move(prepared));
    if (!settings.fallbackApiPrepare)
      ThrowQueryError(prepared.GetStatus(), prepared.GetErrorText(), sql, m_statement);
    m_statement.GetLog().Log(Support::LogLevel::Warning, "Kovra::Halvo", "HVDataEngine", "LearnColumns",
                             "The server didn't prepare the query, so a query for its columns is sent: %s",
                             prepared.GetErrorText().c_str());
  }

  if (kind == StatementKind::Report) return result.LearnColumns(sql, stop);
  if (kind != StatementKind::Query && kind != StatementKind::Other)
    return result.SetColumns(DescribeColumns(kind, settings));
  try {
    result.LearnColumns(SelectFrom(u"*", sql) + u" LIMIT 0", stop);
  } catch (const Support::ErrorException& error) {
    // What isn't a query is refused here, and will show its columns when it runs.
    if (kind == StatementKind::Query || !IsRefusal(error)) throw;
  }
}

}  // namespace Kovra::Halvo
