#pragma once

#include <memory>

#include "DSI/DSIResultSetColumns.h"
#include "DrillClient/DrillClient.h"
#include "Halvo/Core/HVConnectionSettings.h"
#include "Halvo/DataEngine/SqlText.h"

// How the columns of Drill's results are described to the ODBC layer.
namespace Kovra::Halvo {

using ResultColumns = std::shared_ptr<const DSI::DSIResultSetColumns>;

ResultColumns DescribeColumns(const Drill::RecordBatch& batch, const HVConnectionSettings& settings);
// The server's description leaves some types open until there are rows. `batch` may be null.
ResultColumns DescribeColumns(const Drill::PreparedStatement& statement, const Drill::RecordBatch* batch,
                              const HVConnectionSettings& settings);
// Of statements that always answer in the same form; null for others.
ResultColumns DescribeColumns(StatementKind kind, const HVConnectionSettings& settings);

}  // namespace Kovra::Halvo
