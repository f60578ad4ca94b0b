#pragma once

#include <cstddef>

#include "ODBC/Descriptor/DescriptorField.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::ODBC {

// What the record of a column or a parameter says of its SQL type. `size` is the column size. Throws HY091
// for a field that isn't about types.
AttributeData GetTypeField(const SqlTypeMetadata& type, std::size_t size, SQLSMALLINT field,
                           SQLINTEGER odbcVersion);

}  // namespace Kovra::ODBC
