/*
 * Computes the descriptor fields that follow from a column's SQL type, its size and the
 * application's ODBC version. GetTypeField answers the standard fields in one switch and passes
 * any other field to GetCustomTypeField, which reads the type's own field map. Nothing is stored
 * here.
 */
#include "ODBC/Descriptor/TypeFields.h"

#include "DSI/Types/ConciseType.h"
#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"

namespace Kovra::ODBC {

AttributeData GetTypeField(const SqlTypeMetadata& type, std::size_t size, SQLSMALLINT field,
                           SQLINTEGER odbcVersion) {
  switch (field) {
    case SQL_DESC_TYPE:
      return AttributeData(type.GetVerboseType());
    // The flag is false only for SQL_OV_ODBC2, so ODBC 3 and later applications are treated alike.
    case SQL_DESC_CONCISE_TYPE:
      return AttributeData(
          DSI::AdaptConciseTypeWithOdbcVersion(type.GetConciseType(), odbcVersion != SQL_OV_ODBC2));
    case SQL_DESC_DATETIME_INTERVAL_CODE:
      return AttributeData(type.GetDatetimeIntervalCode());
    case SQL_DESC_DATETIME_INTERVAL_PRECISION:
      return Clamp<std::int32_t>(type.IsIntervalType() ? type.GetLength() : size);
    case SQL_DESC_LENGTH:
      return AttributeData(std::uint64_t{size});
    case SQL_DESC_SCALE:
      // Time, timestamp and interval types keep their fractional digits as the precision, so a
      // timestamp of precision 6 reports 6 here.
      return AttributeData(type.IsTimeOrTimestampType() || type.IsIntervalType() ? type.GetPrecision()
                                                                                 : type.GetScale());
    case SQL_DESC_PRECISION:
      if (type.IsApproximateType() || type.IsExactNumericType() || type.IsIntervalType() ||
          type.IsDatetimeType())
        return AttributeData(type.GetPrecision());
      // Other types, such as character types, report the column size. A size of 100000 exceeds the
      // 16-bit maximum of 32767, hence the Clamp.
      return Clamp<std::int16_t>(size);
    case SQL_DESC_UNSIGNED:
      return AttributeData(std::int16_t{type.IsUnsigned()});
    case SQL_DESC_FIXED_PREC_SCALE:
      return AttributeData(std::int16_t{type.IsFixedPrecisionScale()});
    case SQL_DESC_TYPE_NAME:
      return AttributeData(type.GetTypeName());
    case SQL_DESC_LOCAL_TYPE_NAME:
      return AttributeData(type.GetLocalTypeName());
    case SQL_DESC_NUM_PREC_RADIX:
      return AttributeData(type.GetNumPrecRadix());
    case kDescEncoding:
      return AttributeData(static_cast<std::int32_t>(type.GetEncoding()));
    case kDescTypeNullable:
      return AttributeData(type.GetNullable());
    default:
      return GetCustomTypeField(type, field);
  }
}

AttributeData GetCustomTypeField(const TypeMetadata& type, SQLSMALLINT field) {
  // Checked first, so that an undefined field ends in a diagnostic and never reaches GetField.
  if (!type.GetFieldMap().contains(field)) kErrors.noSuchField.Throw();
  return type.GetField(field);
}

}  // namespace Kovra::ODBC
