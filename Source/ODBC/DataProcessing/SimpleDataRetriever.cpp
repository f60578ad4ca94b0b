/*
 * Creates the converter for one pair of SQL type and C type up front, so that each later Write
 * only has to point the target at a buffer.
 */
#include "ODBC/DataProcessing/SimpleDataRetriever.h"

#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

ValueWriter::ValueWriter(const SqlTypeMetadata& source, const TypeFactoryProvider& types,
                         const SqlCTypeMetadata& type)
    : m_converter(types.GetSqlConverterFactory().CreateNewSqlToCConverter(source, type)),
      m_target(types.GetSqlCTypeMetadataFactory(), type) {}

}  // namespace Kovra::ODBC
