/*
 * Fills in the metadata of an application's C type from its row in the type table. A new object
 * knows only its type code; the factory then lets a data source set the defaults and, if it
 * declines, applies the table row and an encoding. Creating and resetting share this path.
 */
#include "Support/TypedDataWrapper/SqlCTypeMetadata.h"

#include <string>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {

void SqlCTypeMetadata::SetType(const SqlCTypeRow& row, EncodingType encoding) {
  m_type = row.type;
  m_classes = row.classes;
  m_encoding = encoding;
  m_fixedSize = row.size;
  m_length = row.length;
  m_precision = row.precision;
  m_scale = row.scale;
  m_radix = row.radix;
  m_fields.reset();
}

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
  const SqlCTypeRow* row = FindCType(metadata.GetCType());
  if (!row)
    KOVRA_THROW(InvalidArgumentException(
        QK_ERR_INVALID_ARG_PARAM, {u"io_typeMetadata", u"SqlCTypeMetadata.cpp", std::to_string(__LINE__)}));
  const EncodingType charEncoding =
      m_charEncoding == EncodingType::None ? kovra_wstring::GetAnsiEncoding() : m_charEncoding;
  // Only TDW_C_CHAR uses the configured encoding. Every other type, even a numeric one, gets the
  // driver manager's encoding.
  metadata.SetType(*row, row->type == TDW_C_CHAR ? charEncoding : kovra_wstring::GetDriverManagerEncoding());
}

}  // namespace Kovra::Support
