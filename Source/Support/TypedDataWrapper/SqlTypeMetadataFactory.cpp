/*
 * Turns ODBC type codes into metadata, and switches existing metadata to another code. Both paths
 * ask the data source first, then take a row from the type table and choose the encoding by
 * whether the row is wide. A switch resets everything through SetType and then puts back the
 * values that the new type keeps.
 */
#include "Support/TypedDataWrapper/SqlTypeMetadataFactory.h"

#include <string>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support {
namespace {

// The row for type code 0, which a parameter has until its type is set.
constexpr SqlTypeRow kNoType = {TDW_SQL_NOTYPE, 0, u"", TDW_C_DEFAULT, TypeClass::None, 0, 0, 0, 1, 1, 0, 0};

const SqlTypeRow& GetSqlType(std::int16_t code, bool isUnsigned) {
  const SqlTypeRow* row = FindSqlType(code, isUnsigned);
  if (!row) KOVRA_THROW(SupportException(QK_ERR_INVALID_SQL_TYPE, {u"UNKNOWN", std::to_string(code)}));
  return *row;
}

EncodingType GetEncoding(const SqlTypeRow& row) {
  return row.classes & TypeClass::Wide ? kovra_wstring::GetSqlWCharDataEncoding()
                                       : kovra_wstring::GetSqlCharDataEncoding();
}

}  // namespace

std::unique_ptr<SqlTypeMetadata> SqlTypeMetadataFactory::CreateNewSqlTypeMetadata(std::int16_t code,
                                                                                  bool isUnsigned,
                                                                                  bool isAttached) const {
  if (auto custom = CreateNewCustomSqlTypeMetadata(code, isUnsigned, isAttached)) return custom;
  const SqlTypeRow& row = code == 0 ? kNoType : GetSqlType(code, isUnsigned);
  return std::make_unique<SqlTypeMetadata>(row, GetEncoding(row), isAttached);
}

void SqlTypeMetadataFactory::ApplyTypeDefaults(std::int16_t code, SqlTypeMetadata& metadata) const {
  if (SetCustomTypeDefaults(code, metadata)) return;
  const SqlTypeRow& row = GetSqlType(code, IsUnsignedByDefault(code));
  // Saved now because SetType overwrites all three.
  const std::size_t length = metadata.GetLength();
  const std::int16_t precision = metadata.GetPrecision();
  const std::int16_t scale = metadata.GetScale();
  // A switch to a fixed-size type clears the attached flag, and switching back later doesn't
  // restore it.
  metadata.SetType(row, GetEncoding(row), metadata.IsAttached());

  // Exact numeric types keep nothing: the precision comes from the row and the scale is 0.
  if (metadata.IsExactNumericType()) return;
  if (metadata.IsDatetimeType()) return metadata.SetLengthOrIntervalPrecision(length);
  metadata.SetScale(scale);
  // The remaining types, such as TDW_SQL_VARCHAR, keep only the scale and take the row's length
  // and precision.
  if (metadata.IsIntegerType() || metadata.IsWideCharacterType() || row.type == TDW_SQL_BIT ||
      row.type == TDW_SQL_LONGVARCHAR) {
    metadata.SetLengthOrIntervalPrecision(length);
    metadata.SetPrecision(precision);
  }
}

}  // namespace Kovra::Support
