#pragma once

#include <cstddef>

#include "ODBC/Descriptor/DescriptorField.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::ODBC {

// Returns a field of an IRD or IPD record that depends only on the SQL type. `size` is the column size.
// Throws HY091 for a field that is neither a standard field of types nor defined by this type.
AttributeData GetTypeField(const SqlTypeMetadata& type, std::size_t size, SQLSMALLINT field,
                           SQLINTEGER odbcVersion);

// Reads a driver-defined field of a C or SQL type. Throws HY091 if the type doesn't define it.
AttributeData GetCustomTypeField(const TypeMetadata& type, SQLSMALLINT field);

}  // namespace Kovra::ODBC
