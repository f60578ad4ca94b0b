/*
 * Keeps a status for each parameter set of an execution and translates between positions in the
 * application's arrays and the data source's numbers. Start resets everything and lists the
 * executed sets if there is an operation array. Statuses reach the vector or the default status
 * through Update, which decides whether the new one wins. Warnings are kept apart and merged in
 * when a status is read, so they may arrive before it.
 */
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
  // A size of 0 counts as one set.
  m_size = std::max<std::uint64_t>(size, 1);
  m_statuses.clear();
  m_setsWithWarning.clear();
  m_defaultStatus = SQL_PARAM_UNUSED;
  m_mayIgnoreSets = operations != nullptr;
  m_executedSets.clear();
  // The list is in ascending order, which the binary searches below need. If the second of three
  // sets is ignored, it is {1, 3}, and the data source's number 2 means set 3.
  for (std::uint64_t set = 1; operations && set <= m_size; ++set)
    if (operations[set - 1] != SQL_PARAM_IGNORE) m_executedSets.push_back(set);
}

// Translating between the two numberings

std::uint64_t ParameterSetStatuses::GetPosition(std::uint64_t number) const {
  if (number == 0 || number > GetSetCount()) return 0;
  return m_mayIgnoreSets ? m_executedSets[number - 1] : number;
}

std::uint64_t ParameterSetStatuses::GetDataSourceNumber(std::uint64_t set) const {
  if (!m_mayIgnoreSets) return set;
  // With the executed sets {1, 3, 4}, set 3 is at index 1 and so has number 2. An ignored set
  // would get the number of the next executed one.
  return std::ranges::lower_bound(m_executedSets, set) - m_executedSets.begin() + 1;
}

// Call this once per error: a second call would take the position for a number. With the executed
// sets {2, 3}, row 1 would become 2 and then 3.
void ParameterSetStatuses::MapToRowNumber(ErrorException& error) const {
  if (error.GetRowNumber() < 1) return;
  if (const std::uint64_t set = GetPosition(error.GetRowNumber()))
    error.SetRowNumber(static_cast<std::int32_t>(set), /*overwrite=*/true);
}

std::uint64_t ParameterSetStatuses::GetNextSet(std::uint64_t set) const {
  if (!m_mayIgnoreSets) return set < m_size ? set + 1 : 0;
  const auto next = std::ranges::upper_bound(m_executedSets, set);
  return next == m_executedSets.end() ? 0 : *next;
}

// Statuses

SQLUSMALLINT& ParameterSetStatuses::At(std::uint64_t set) {
  // Growing fills the gap with the default status, so the sets in between keep the status they
  // had. A later call may invalidate the returned reference.
  if (set > m_statuses.size()) m_statuses.resize(set, m_defaultStatus);
  return m_statuses[set - 1];
}

SQLUSMALLINT ParameterSetStatuses::GetOdbcStatus(std::uint64_t set) const {
  // For set 0 the subtraction wraps around to the largest value, so the result is the default
  // status.
  const SQLUSMALLINT status = set - 1 < m_statuses.size() ? m_statuses[set - 1] : m_defaultStatus;
  return status == SQL_PARAM_SUCCESS && m_setsWithWarning.contains(set) ? SQL_PARAM_SUCCESS_WITH_INFO
                                                                        : status;
}

DSI::IParameterSetStatuses::Status ParameterSetStatuses::GetStatus(std::uint64_t number) const {
  const SQLUSMALLINT status = GetOdbcStatus(GetPosition(number));
  return static_cast<Status>(std::ranges::find(kStatuses, status) - kStatuses);
}

void ParameterSetStatuses::SetStatus(std::uint64_t number, Status status) {
  const std::uint64_t set = GetPosition(number);
  if (set == 0) kErrors.noSuchParameterSet.Throw();
  Update(At(set), status);
}

void ParameterSetStatuses::SetAllStatuses(Status status) {
  // Ignored sets must stay SQL_PARAM_UNUSED, so the default status, which would cover them too,
  // isn't touched here.
  if (m_mayIgnoreSets) {
    for (const std::uint64_t set : m_executedSets) Update(At(set), status);
    return;
  }
  for (SQLUSMALLINT& current : m_statuses) Update(current, status);
  Update(m_defaultStatus, status);
}

// Unlike SetStatus, this takes a position in the application's arrays.
void ParameterSetStatuses::SetError(std::uint64_t set) { Update(At(set), Status::Error); }

bool ParameterSetStatuses::HasError() const {
  return m_defaultStatus == SQL_PARAM_ERROR || std::ranges::count(m_statuses, SQL_PARAM_ERROR) > 0;
}

bool ParameterSetStatuses::HasSuccess() const {
  return IsSuccess(m_defaultStatus) || std::ranges::any_of(m_statuses, IsSuccess);
}

bool ParameterSetStatuses::HasSucceeded(std::uint64_t set) const { return IsSuccess(GetOdbcStatus(set)); }

std::uint64_t ParameterSetStatuses::GetProcessedCount() const {
  // If the default status is unused, no set past the vector has run. Of 5 sets with the statuses
  // {success, error}, the count is 2. If sets 4 and 5 are ignored and the first three succeed, no
  // executed set follows set 3, so the count is 5; if set 3 fails, it is 3.
  std::uint64_t last = m_defaultStatus == SQL_PARAM_UNUSED ? m_statuses.size() : m_size;
  while (last > 0 && GetOdbcStatus(last) == SQL_PARAM_UNUSED) --last;
  const bool isAll = GetNextSet(last) == 0 && GetOdbcStatus(last) != SQL_PARAM_ERROR;
  return isAll ? m_size : last;
}

void ParameterSetStatuses::CopyTo(std::span<SQLUSMALLINT> statuses) const {
  const std::uint64_t count = std::min<std::uint64_t>(statuses.size(), m_size);
  for (std::uint64_t set = 1; set <= count; ++set) statuses[set - 1] = GetOdbcStatus(set);
}

}  // namespace Kovra::ODBC
