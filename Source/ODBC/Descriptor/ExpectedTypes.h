#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "DSI/Results/DSIResultSetColumns.h"
#include "ODBC/Descriptor/AppDescriptorRecord.h"

namespace Kovra::ODBC {

// Remembers which SQL types the application expects of a query's columns. An execution may change the types
// that SQLPrepare or an earlier execution reported. SQL_C_DEFAULT must then keep its meaning, because the
// application sized its buffer for the type that it knew. Owned by the IRD; any thread may call it.
class ExpectedTypes {
 public:
  using Columns = std::shared_ptr<const DSI::DSIResultSetColumns>;
  using Type = std::shared_ptr<const SqlTypeMetadata>;

  // Records that the application has read the type of this column.
  void SetReported(SQLUSMALLINT number, const Columns& columns);
  // Returns the type that the application read last, or the one in `columns` if it has read none.
  Type Get(SQLUSMALLINT number, const Columns& columns) const;
  // Like Get, but keeps returning the same type for a binding until the application binds the column again.
  Type GetForBinding(SQLUSMALLINT number, const Binding& binding, const Columns& columns);
  void Clear();

 private:
  struct BoundType {
    std::uint64_t generation = 0;
    Type type;
  };

  mutable std::mutex m_lock;
  std::map<SQLUSMALLINT, Type> m_reported;
  std::map<SQLUSMALLINT, BoundType> m_bound;
};

}  // namespace Kovra::ODBC
