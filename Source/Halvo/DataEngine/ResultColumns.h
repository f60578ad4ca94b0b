#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "DSI/Results/DSIResultSetColumns.h"
#include "DrillClient/DrillClient.h"
#include "Halvo/Core/HVConnectionSettings.h"
#include "Halvo/DataEngine/SqlText.h"

// Describes the columns of Drill's results to the ODBC layer.
namespace Kovra::Halvo {

using ResultColumns = std::shared_ptr<const DSI::DSIResultSetColumns>;

// The length of character and binary columns if neither the server nor the settings specify one.
inline constexpr std::size_t kDefaultColumnLength = 65536;

inline bool IsInterval(Drill::MinorType type) {
  return Drill::GetMinorTypeInfo(type).category == Drill::TypeCategory::Interval;
}

// Returns the SQL type of a field's values, without the length of character and binary data.
std::unique_ptr<Support::SqlTypeMetadata> DescribeType(const Drill::FieldMetadata& field);

using FieldIndexes = std::vector<std::optional<std::size_t>>;

// Returns, for each column, the index of the batch's field with the same name, if there is one. Names are
// case-insensitive, but an exact match takes precedence. Duplicate names are matched in order.
FieldIndexes MatchFields(const DSI::DSIResultSetColumns& columns, const Drill::RecordBatch& batch);

// Describes the columns of an executed statement from a batch. The application may already have bound the
// `known` columns, so they keep their positions and take only their types from the batch. The batch's other
// fields follow them.
ResultColumns DescribeColumns(const Drill::RecordBatch& batch, const HVConnectionSettings& settings,
                              const DSI::DSIResultSetColumns& known = {});
// Describes the columns of a query with an added last column, which is left out. The server describes each of
// them as an INTEGER, so their types are unknown.
ResultColumns DescribeUntypedColumns(const DSI::DSIResultSetColumns& columns,
                                     const HVConnectionSettings& settings);
// Describes the columns that the server expects a prepared query to return.
ResultColumns DescribeColumns(const Drill::PreparedStatement& statement,
                              const HVConnectionSettings& settings);
// Describes the fixed columns of a statement such as SHOW TABLES. Returns null if the kind has no fixed
// columns.
ResultColumns DescribeColumns(StatementKind kind, const HVConnectionSettings& settings);

}  // namespace Kovra::Halvo
