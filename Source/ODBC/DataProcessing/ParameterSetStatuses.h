#pragma once

#include <cstdint>
#include <set>
#include <span>
#include <vector>

#include "DSI/Execution/ParameterSets.h"
#include "ODBC/ODBCDiagnostics/DiagManager.h"

namespace Kovra::ODBC {

// Records which of the application's parameter sets are executed, and the status of each. Set numbers count
// from 1 and omit the sets that the application ignores (SQL_PARAM_IGNORE), unless a function's comment
// states otherwise. ParameterTransfer owns it, and it is used under the statement lock.
class ParameterSetStatuses final : public DSI::IParameterSetStatuses, public ParameterSetMapper {
 public:
  // Starts an execution with an array of `size` sets. `operations` is the application's
  // SQL_ATTR_PARAM_OPERATION_PTR, which may be null.
  void Start(std::uint64_t size, const SQLUSMALLINT* operations);

  std::uint64_t GetSetCount() const override { return m_mayIgnoreSets ? m_executedSets.size() : m_size; }
  Status GetStatus(std::uint64_t set) const override;
  void SetStatus(std::uint64_t set, Status status) override;
  void SetAllStatuses(Status status) override;
  // Records that a value of the set caused a warning. If the set succeeds, its status is "success with info".
  void AddWarning(std::uint64_t set) { m_setsWithWarning.insert(set); }

  // Returns the index of an executed set in the application's arrays. Both numbers count from 0.
  std::uint64_t GetApplicationSet(std::uint64_t executedSet) const override {
    return m_mayIgnoreSets && executedSet < m_executedSets.size() ? m_executedSets[executedSet] : executedSet;
  }

  std::uint64_t GetArraySize() const { return m_size; }
  // Returns whether the application has an operation array, so that sets may be ignored.
  bool MayIgnoreSets() const { return m_mayIgnoreSets; }
  bool HasError() const;
  bool HasSuccess() const;
  bool HasSucceeded(std::uint64_t set) const;
  // Returns the value for SQL_ATTR_PARAMS_PROCESSED_PTR: the number of sets up to the last one that ran,
  // including ignored sets.
  std::uint64_t GetProcessedCount() const;
  // Writes as many statuses as fit into the application's status array.
  void CopyTo(std::span<SQLUSMALLINT> statuses) const;

 private:
  SQLUSMALLINT& At(std::uint64_t set);
  SQLUSMALLINT GetOdbcStatus(std::uint64_t set) const;

  std::uint64_t m_size = 0;  // the number of sets in the application's arrays
  bool m_mayIgnoreSets = false;
  // The array indexes of the executed sets; empty unless m_mayIgnoreSets is true.
  std::vector<std::uint64_t> m_executedSets;
  // The statuses of the executed sets. The vector grows on demand; sets past its end have m_defaultStatus.
  std::vector<SQLUSMALLINT> m_statuses;
  SQLUSMALLINT m_defaultStatus = SQL_PARAM_UNUSED;
  std::set<std::uint64_t> m_setsWithWarning;
};

}  // namespace Kovra::ODBC
