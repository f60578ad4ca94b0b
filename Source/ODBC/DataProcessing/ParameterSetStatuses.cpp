#include "ODBC/DataProcessing/ParameterSetStatuses.h"

#include <algorithm>

namespace Kovra::ODBC {

namespace {

// The ODBC code of each DSI::IParameterSetStatuses::Status, in the order of that enumeration.
constexpr SQLUSMALLINT kStatuses[] = {SQL_PARAM_SUCCESS, SQL_PARAM_SUCCESS_WITH_INFO, SQL_PARAM_UNUSED,
                                      SQL_PARAM_DIAG_UNAVAILABLE, SQL_PARAM_ERROR};

bool IsSuccess(SQLUSMALLINT status) { return status != SQL_PARAM_ERROR && status != SQL_PARAM_UNUSED; }

// Updates the status of a set. SQL_PARAM_ERROR is never replaced, and Success replaces only SQL_PARAM_UNUSED.
void Update(SQLUSMALLINT& current, DSI::IParameterSetStatuses::Status status) {
  using enum DSI::IParameterSetStatuses::Status;
  if (current == SQL_PARAM_ERROR || (status == Success && current != SQL_PARAM_UNUSED)) return;
  current = kStatuses[static_cast<int>(status)];
}

}  // namespace

void ParameterSetStatuses::Start(std::uint64_t size, const SQLUSMALLINT* operations) {
  m_size = std::max<std::uint64_t>(size, 1);
  m_statuses.clear();
  m_setsWithWarning.clear();
  m_defaultStatus = SQL_PARAM_UNUSED;
  m_mayIgnoreSets = operations != nullptr;
  m_executedSets.clear();
  for (std::uint64_t i = 0; operations && i < m_size; ++i)
    if (operations[i] != SQL_PARAM_IGNORE) m_executedSets.push_back(i);
}

SQLUSMALLINT& ParameterSetStatuses::At(std::uint64_t set) {
  if (set == 0 || set > GetSetCount()) kErrors.noSuchParameterSet.Throw();
  if (set > m_statuses.size()) m_statuses.resize(set, m_defaultStatus);
  return m_statuses[set - 1];
}

SQLUSMALLINT ParameterSetStatuses::GetOdbcStatus(std::uint64_t set) const {
  const SQLUSMALLINT status = set - 1 < m_statuses.size() ? m_statuses[set - 1] : m_defaultStatus;
  return status == SQL_PARAM_SUCCESS && m_setsWithWarning.contains(set) ? SQL_PARAM_SUCCESS_WITH_INFO
                                                                        : status;
}

DSI::IParameterSetStatuses::Status ParameterSetStatuses::GetStatus(std::uint64_t set) const {
  return static_cast<Status>(std::ranges::find(kStatuses, GetOdbcStatus(set)) - kStatuses);
}

void ParameterSetStatuses::SetStatus(std::uint64_t set, Status status) { Update(At(set), status); }

void ParameterSetStatuses::SetAllStatuses(Status status) {
  for (SQLUSMALLINT& current : m_statuses) Update(current, status);
  Update(m_defaultStatus, status);
}

bool ParameterSetStatuses::HasError() const {
  return m_defaultStatus == SQL_PARAM_ERROR || std::ranges::count(m_statuses, SQL_PARAM_ERROR) > 0;
}

bool ParameterSetStatuses::HasSuccess() const {
  return IsSuccess(m_defaultStatus) || std::ranges::any_of(m_statuses, IsSuccess);
}

bool ParameterSetStatuses::HasSucceeded(std::uint64_t set) const { return IsSuccess(GetOdbcStatus(set)); }

std::uint64_t ParameterSetStatuses::GetProcessedCount() const {
  std::uint64_t last = m_defaultStatus == SQL_PARAM_UNUSED ? m_statuses.size() : GetSetCount();
  while (last > 0 && last <= m_statuses.size() && m_statuses[last - 1] == SQL_PARAM_UNUSED) --last;
  if (last == 0) return 0;
  const bool isAll = last == GetSetCount() && GetStatus(last) != Status::Error;
  return isAll ? m_size : GetApplicationSet(last - 1) + 1;
}

void ParameterSetStatuses::CopyTo(std::span<SQLUSMALLINT> statuses) const {
  const std::uint64_t count = std::min<std::uint64_t>(statuses.size(), m_size);
  std::fill_n(statuses.begin(), count, SQL_PARAM_UNUSED);
  for (std::uint64_t i = 0; i < GetSetCount() && GetApplicationSet(i) < count; ++i)
    statuses[GetApplicationSet(i)] = GetOdbcStatus(i + 1);
}

}  // namespace Kovra::ODBC
