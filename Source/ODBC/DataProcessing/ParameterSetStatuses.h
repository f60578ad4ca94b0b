#pragma once

#include <cstdint>
#include <set>
#include <span>
#include <vector>

#include "DSI/Execution/ParameterSets.h"
#include "ODBC/ODBCDiagnostics/DiagManager.h"

namespace Kovra::ODBC {

// Records which of the application's parameter sets are executed, and the status of each. ParameterTransfer
// owns it, and it is used under the statement lock.
//
// The ODBC layer identifies a set by its position in the application's arrays, which counts from 1 like the
// row numbers of diagnostic records. The data source's numbers omit the sets that the application ignores
// (SQL_PARAM_IGNORE). Only the overridden functions receive such numbers.
class ParameterSetStatuses final : public DSI::IParameterSetStatuses, public ParameterSetMapper {
 public:
  // Starts an execution with an array of `size` sets. `operations` is the application's
  // SQL_ATTR_PARAM_OPERATION_PTR, which may be null.
  void Start(std::uint64_t size, const SQLUSMALLINT* operations);

  std::uint64_t GetSetCount() const override { return m_mayIgnoreSets ? m_executedSets.size() : m_size; }
  Status GetStatus(std::uint64_t number) const override;
  void SetStatus(std::uint64_t number, Status status) override;
  void SetAllStatuses(Status status) override;
  void MapToRowNumber(ErrorException& error) const override;

  // Returns the position of the set that the data source identifies by `number`, or 0 if there is none.
  std::uint64_t GetPosition(std::uint64_t number) const;
  // Returns the number by which the data source identifies an executed set.
  std::uint64_t GetDataSourceNumber(std::uint64_t set) const;
  // Returns the first executed set after `set`, or 0 if there is none.
  std::uint64_t GetNextSet(std::uint64_t set) const;

  void SetError(std::uint64_t set);
  // Records that a value of the set caused a warning. If the set succeeds, its status is "success with info".
  void AddWarning(std::uint64_t set) { m_setsWithWarning.insert(set); }

  std::uint64_t GetArraySize() const { return m_size; }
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
  // True if the application has an operation array. m_executedSets then holds the sets that are executed.
  bool m_mayIgnoreSets = false;
  std::vector<std::uint64_t> m_executedSets;
  // The statuses of the sets. The vector grows on demand; sets past its end have m_defaultStatus.
  std::vector<SQLUSMALLINT> m_statuses;
  SQLUSMALLINT m_defaultStatus = SQL_PARAM_UNUSED;
  std::set<std::uint64_t> m_setsWithWarning;
};

}  // namespace Kovra::ODBC
