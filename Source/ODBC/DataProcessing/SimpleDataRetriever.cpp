#include "ODBC/DataProcessing/SimpleDataRetriever.h"

#include "Support/TypedDataWrapper/Conversion/SqlConverterFactory.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

SimpleDataRetriever::SimpleDataRetriever(DSI::IResult& result, std::uint16_t columnIndex, SqlData& value,
                                         const TypeFactoryProvider& types, const SqlCTypeMetadata& type)
    : m_result(&result),
      m_columnIndex(columnIndex),
      m_value(&value),
      m_converter(types.GetSqlConverterFactory().CreateNewSqlToCConverter(value.GetMetadata(), type)),
      m_target(types.GetSqlCTypeMetadataFactory(), type) {}

}  // namespace Kovra::ODBC
