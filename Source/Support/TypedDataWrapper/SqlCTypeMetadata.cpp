#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"

#include <string>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/TypeTables.h"

namespace Kovra::Support {

void SqlCTypeMetadata::CheckValidity() const {
  if (IsExactNumericType() && m_precision < 0) KOVRA_THROW(BadPrecisionException(QK_ERR_PREC_LESS_THAN_ZERO));
}

SqlCTypeMetadata SqlCTypeMetadataFactory::CreateNewSqlCTypeMetadata(std::int16_t cType) const {
  SqlCTypeMetadata metadata(cType);
  ResetTypeDefaults(metadata);
  return metadata;
}

void SqlCTypeMetadataFactory::ResetTypeDefaults(SqlCTypeMetadata& metadata) const {
  if (SetCustomTypeDefaults(metadata)) return;
  const SqlCTypeRow* row = FindCType(metadata.m_cType);
  if (!row)
    KOVRA_THROW(InvalidArgumentException(
        QK_ERR_INVALID_ARG_PARAM, {u"io_typeMetadata", u"SqlCTypeMetadata.cpp", std::to_string(__LINE__)}));
  metadata.m_type = row->type;
  metadata.m_classes = row->classes;
  metadata.m_encoding = row->type == TDW_C_CHAR ? m_charEncoding : kovra_wstring::GetDriverManagerEncoding();
  metadata.m_fixedSize = row->size;
  metadata.m_length = row->length;
  metadata.m_precision = row->precision;
  metadata.m_scale = row->scale;
  metadata.m_radix = row->radix;
}

}  // namespace Kovra::Support
