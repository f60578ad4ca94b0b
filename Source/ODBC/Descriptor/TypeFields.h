#pragma once

#include <cstddef>

#include "ODBC/Descriptor/DescriptorField.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::ODBC {

// Returns a field of an IRD or IPD record that depends only on the SQL type. `size` is the column size.
// Throws HY091 if `field` is neither one of those standard fields nor a driver-defined field of `type`.
AttributeData GetTypeField(const SqlTypeMetadata& type, std::size_t size, SQLSMALLINT field,
                           SQLINTEGER odbcVersion);

// Reads a driver-defined field of a C or SQL type. Throws HY091 if the type doesn't define it.
AttributeData GetCustomTypeField(const TypeMetadata& type, SQLSMALLINT field);

}  // namespace Kovra::ODBC
