#include "Halvo/DataEngine/HVDataEngine.h"

#include <chrono>
#include <set>

#include "Halvo/DataEngine/HVQueryExecutor.h"
#include "Halvo/DataEngine/QueryError.h"
#include "Halvo/DataEngine/ResultColumns.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::Halvo {
namespace {

using Support::kovra_wstring;

// Wraps a query so that its interval columns are cast to VARCHAR. Returns a null string if it has no
// intervals, or if duplicate column names make it impossible to select the columns by name.
kovra_wstring CastIntervals(const kovra_wstring& sql, const DSI::DSIResultSetColumns& columns,
                            std::string_view quote) {
  kovra_wstring list;
  std::set<kovra_wstring> names;
  bool hasInterval = false;
  for (std::uint16_t i = 0; i < columns.GetColumnCount(); ++i) {
    const DSI::DSIColumn& column = columns.GetColumn(i);
    if (!names.insert(column.GetColumnMetadata().name.GetCaseFolded()).second) return {};
    const kovra_wstring name = QuoteIdentifier(column.GetColumnMetadata().name, quote);
    if (i > 0) list += u", ";
    if (IsInterval(Drill::MinorType{column.GetMetadata().GetDataSourceType()})) {
      hasInterval = true;
      list += u"CAST(" + name + u" AS VARCHAR) AS ";
    }
    list += name;
  }
  return hasInterval ? SelectFrom(list, sql) : kovra_wstring();
}

}  // namespace

std::unique_ptr<DSI::IQueryExecutor> HVDataEngine::Prepare(const kovra_wstring& text, Purpose purpose,
                                                           std::stop_token stop) {
  const HVConnectionSettings& settings = m_statement.GetSettings();
  m_statement.StartTimeout();
  const kovra_wstring sql(RemoveFinalSemicolon(text.GetView(), settings.identifierQuote));
  std::unique_ptr<HVResultSet> result = CreateResult(sql);
  // The rewritten query names its columns, so it would lose those that a wildcard finds only during the
  // execution. BatchReader returns as strings the intervals that the server doesn't cast.
  const bool castsIntervals = settings.castIntervalToVarchar && result->GetKind() == StatementKind::Query &&
                              !HasWildcard(sql.GetView(), settings.identifierQuote);
  if (purpose == Purpose::Prepare || castsIntervals) Describe(*result, purpose, stop);
  if (castsIntervals && result->GetSelectColumns()) {
    const kovra_wstring rewritten = CastIntervals(sql, *result->GetSelectColumns(), settings.identifierQuote);
    if (purpose != Purpose::Prepare) {
      // The description served only to find intervals, and must not affect a direct execution.
      result = CreateResult(rewritten.IsNull() ? sql : rewritten);
    } else if (!rewritten.IsNull()) {
      result = CreateResult(rewritten);
      Describe(*result, purpose, stop);
    }
  }
  result->WarnOfUnsupportedColumns();
  return std::make_unique<HVQueryExecutor>(m_statement, std::move(result), purpose);
}

std::unique_ptr<HVResultSet> HVDataEngine::CreateResult(const kovra_wstring& sql) const {
  return std::make_unique<HVResultSet>(m_statement, sql, LongValues::Truncate);
}

// Determines the columns of a statement if possible, and throws if the statement is invalid. The server
// describes a query by running it as a subquery with LIMIT 0. That fails for some valid queries, such as
// those with duplicate column names, and times out on the server for slow ones. Such a query, like a
// statement of an unknown kind, has no columns until it is executed.
void HVDataEngine::Describe(HVResultSet& result, Purpose purpose, const std::stop_token& stop) const {
  const std::chrono::seconds timeout(m_statement.GetSettings().queryTimeout);
  const auto start = std::chrono::steady_clock::now();
  const Deadline deadline = m_statement.GetDeadline();
  try {
    DetermineColumns(result, stop);
  } catch (const Support::ErrorException& error) {
    const auto now = std::chrono::steady_clock::now();
    const bool isQueryTimeout = deadline ? now >= *deadline : timeout.count() > 0 && now - start >= timeout;
    const bool isServerTimeout = error.GetDiagState() == Support::DIAG_HYT00 && !isQueryTimeout;
    if (!IsQueryRejected(error) && !isServerTimeout) throw;
    if (purpose != Purpose::Prepare || result.GetKind() == StatementKind::Other) return;
    if (result.GetKind() != StatementKind::Query || !IsValidQuery(result.GetSql(), stop)) throw;
  }
}

// Returns whether the server can plan a query, without running it. The cheaper logical plan is tried first,
// but Drill fails to print the logical plan of a join.
bool HVDataEngine::IsValidQuery(const kovra_wstring& sql, const std::stop_token& stop) const {
  for (const char16_t* explain : {u"EXPLAIN PLAN WITHOUT IMPLEMENTATION FOR ", u"EXPLAIN PLAN FOR "}) {
    try {
      CreateResult(sql)->ProbeColumns(explain + sql, stop);
      return true;
    } catch (const Support::ErrorException& error) {
      if (!IsQueryRejected(error)) throw;
    }
  }
  return false;
}

void HVDataEngine::DetermineColumns(HVResultSet& result, const std::stop_token& stop) const {
  const StatementKind kind = result.GetKind();
  const HVConnectionSettings& settings = m_statement.GetSettings();
  const kovra_wstring& sql = result.GetSql();
  HalvoClient& client = m_statement.GetClient();
  if (kind == StatementKind::Query && client.HasServerMetadataSupport()) {
    DrillResponse<Drill::PreparedStatement> prepared =
        client.PrepareQuery(sql, stop, m_statement.GetDeadline());
    if (prepared) return result.SetPreparedStatement(std::move(prepared));
    if (!settings.fallbackApiPrepare)
      ThrowQueryError(prepared.GetStatus(), prepared.GetErrorText(), sql, m_statement);
    m_statement.GetLog().Log(Support::LogLevel::Warning, "Kovra::Halvo", "HVDataEngine", "DetermineColumns",
                             "The server could not prepare the query; falling back to a LIMIT 0 query: %s",
                             prepared.GetErrorText().c_str());
  }

  if (kind == StatementKind::Report) return result.ProbeColumns(sql, stop);
  if (kind != StatementKind::Query && kind != StatementKind::Other)
    return result.SetColumns(DescribeColumns(kind, settings));
  result.ProbeColumns(SelectFrom(u"*", sql) + u" LIMIT 0", stop);
}

}  // namespace Kovra::Halvo
