#include "Halvo/DataEngine/HVDataEngine.h"

#include <chrono>

#include "Halvo/DataEngine/HVQueryExecutor.h"
#include "Halvo/DataEngine/QueryError.h"
#include "Halvo/DataEngine/ResultColumns.h"

namespace Kovra::Halvo {

using Support::kovra_wstring;

std::unique_ptr<DSI::IQueryExecutor> HVDataEngine::Prepare(const kovra_wstring& text, Purpose purpose,
                                                           std::stop_token stop) {
  const kovra_wstring sql(RemoveFinalSemicolon(text.GetView(), m_statement.GetSettings().identifierQuote));
  std::unique_ptr<HVResultSet> result = CreateResult(sql);
  if (purpose == Purpose::Prepare) Describe(*result, stop);
  result->WarnOfUnsupportedColumns();
  return std::make_unique<HVQueryExecutor>(std::move(result));
}

std::unique_ptr<HVResultSet> HVDataEngine::CreateResult(const kovra_wstring& sql) const {
  return std::make_unique<HVResultSet>(m_statement, sql, LongValues::Truncate);
}

// Determines the columns of a statement if possible, and throws if the statement is invalid. The server
// describes a query by running it as a subquery with LIMIT 0. That fails for some valid queries, such as
// those with duplicate column names, and times out on the server for slow ones. Such a query, like a
// statement of an unknown kind, has no columns until it is executed.
void HVDataEngine::Describe(HVResultSet& result, const std::stop_token& stop) const {
  const std::chrono::seconds timeout(m_statement.GetSettings().queryTimeout);
  const auto start = std::chrono::steady_clock::now();
  const StatementDeadline deadline = m_statement.GetDeadline();
  try {
    DetermineColumns(result, stop);
    result.ProbeMissingColumns(stop);
  } catch (const Support::ErrorException& error) {
    const auto now = std::chrono::steady_clock::now();
    const bool isQueryTimeout = deadline ? now >= *deadline : timeout.count() > 0 && now - start >= timeout;
    const bool isServerTimeout = error.GetDiagState() == Support::DIAG_HYT00 && !isQueryTimeout;
    if (!IsQueryRejected(error) && !isServerTimeout) throw;
    if (result.GetKind() == StatementKind::Other) return;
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
  // The newline keeps a trailing line comment from hiding the closing parenthesis.
  result.ProbeColumns(u"SELECT * FROM (" + sql + u"\n) T LIMIT 0", stop);
}

}  // namespace Kovra::Halvo
