#pragma once

#include <cstdint>
#include <set>
#include <span>
#include <vector>

#include "DSI/Execution/ParameterSets.h"
#include "ODBC/ODBCDiagnostics/DiagManager.h"

namespace Kovra::ODBC {

// Which of the application's parameter sets are executed, and what has become of each. The application gets a
// copy. Takes no more room than there are sets that have a status of their own.
class ParameterSetStatuses final : public DSI::IParameterSetStatuses, public ParameterSetMapper {
 public:
  // `operations` says which of the sets are left out; null if none is.
  void Start(std::uint64_t size, const SQLUSMALLINT* operations);

  std::uint64_t GetSetCount() const override { return m_isPartial ? m_sets.size() : m_size; }
  Status GetStatus(std::uint64_t set) const override;
  void SetStatus(std::uint64_t set, Status status) override;
  void SetAllStatuses(Status status) override;
  // Records that a value of the set caused a warning. If the set succeeds, its status is "success with info".
  void AddWarning(std::uint64_t set) { m_setsWithWarning.insert(set); }

  // The index of an executed set, which counts from 0 here, in the application's arrays.
  std::uint64_t GetApplicationSet(std::uint64_t executedSet) const override {
    return m_isPartial && executedSet < m_sets.size() ? m_sets[executedSet] : executedSet;
  }

  std::uint64_t GetArraySize() const { return m_size; }
  bool IsPartial() const { return m_isPartial; }  // some sets are left out
  bool HasError() const;
  bool HasSuccess() const;
  bool HasSucceeded(std::uint64_t set) const;
  // As SQL_ATTR_PARAMS_PROCESSED_PTR counts them: up to the last set that ran, those left out included.
  std::uint64_t GetProcessedCount() const;
  // Writes as many statuses as fit.
  void CopyTo(std::span<SQLUSMALLINT> statuses) const;

 private:
  SQLUSMALLINT& At(std::uint64_t set);
  SQLUSMALLINT GetOdbcStatus(std::uint64_t set) const;

  std::uint64_t m_size = 0;                       // of the application's arrays
  bool m_isPartial = false;                       // some sets are left out,
  std::vector<std::uint64_t> m_sets;              // and these are executed
  std::vector<SQLUSMALLINT> m_statuses;           // of executed sets; those behind the end have
  SQLUSMALLINT m_otherStatus = SQL_PARAM_UNUSED;  // this one
  std::set<std::uint64_t> m_setsWithWarning;
};

}  // namespace Kovra::ODBC
