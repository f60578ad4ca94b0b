#include "ODBC/Descriptor/AppDescriptorRecord.h"

#include <algorithm>

#include "ODBC/Descriptor/DescriptorField.h"
#include "ODBC/ODBCDiagnostics/ODBCExceptions.h"

namespace Kovra::ODBC {

namespace {

bool IsNumber(const TypeMetadata& type) { return type.IsExactNumericType() || type.IsApproximateType(); }

}  // namespace

AppDescriptorRecord::AppDescriptorRecord(const TypeFactoryProvider& types, EncodingType charEncoding)
    : m_types(&types),
      m_charEncoding(charEncoding),
      m_binding{types.GetSqlCTypeMetadataFactory().CreateNewSqlCTypeMetadata(SQL_C_DEFAULT)} {}

AppDescriptorRecord::AppDescriptorRecord(const TypeFactoryProvider& types, EncodingType charEncoding,
                                         const AppDescriptorRecord& source)
    : DescriptorRecord(source), m_types(&types), m_charEncoding(charEncoding), m_binding(source.m_binding) {
  SqlCTypeMetadata& type = m_binding.type;
  if (!IsConciseType(type.GetCType())) kErrors.unknownConciseType.Throw();
  if (type.IsCharacterType() && type.GetEncoding() == source.m_charEncoding) type.SetEncoding(charEncoding);
}

void AppDescriptorRecord::SetBufferType(SQLSMALLINT cType) {
  if (!IsConciseType(cType)) kErrors.unknownCType.Throw();
  SetConciseType(cType);
}

AttributeData AppDescriptorRecord::GetField(SQLSMALLINT field) const {
  const SqlCTypeMetadata& type = m_binding.type;
  const bool hasPrecision = IsNumber(type) || type.IsDatetimeType() || type.IsIntervalType();
  const std::size_t length =
      IsNumber(type) ? std::max<std::int16_t>(type.GetPrecision(), 0) : type.GetLength();
  switch (field) {
    case SQL_DESC_TYPE:
      return AttributeData(GetType());
    case SQL_DESC_CONCISE_TYPE:
      return AttributeData(type.GetCType());
    case SQL_DESC_DATETIME_INTERVAL_CODE:
      return AttributeData(GetCode());
    case SQL_DESC_LENGTH:
      return AttributeData(std::uint64_t{length});
    case SQL_DESC_DATETIME_INTERVAL_PRECISION:
      return Clamp<std::int32_t>(length);
    case SQL_DESC_PRECISION:
      return hasPrecision ? AttributeData(type.GetPrecision()) : Clamp<std::int16_t>(type.GetLength());
    case SQL_DESC_SCALE:
      return AttributeData(type.IsDatetimeType() || type.IsIntervalType() ? type.GetPrecision()
                                                                          : type.GetScale());
    case SQL_DESC_OCTET_LENGTH:
      return AttributeData(static_cast<std::int64_t>(type.GetOctetLength()));
    case SQL_DESC_NUM_PREC_RADIX:
      return AttributeData(type.GetNumPrecRadix());
    case kDescEncoding:
      return AttributeData(static_cast<std::int32_t>(type.GetEncoding()));
    case SQL_DESC_INDICATOR_PTR:
      return AttributeData(static_cast<void*>(m_binding.indicator));
    case SQL_DESC_OCTET_LENGTH_PTR:
      return AttributeData(static_cast<void*>(m_binding.length));
    case SQL_DESC_DATA_PTR:
      return AttributeData(static_cast<void*>(m_binding.data));
    default:
      kErrors.noSuchRecordField.Throw();
  }
}

void AppDescriptorRecord::SetField(SQLSMALLINT field, const AttributeData& value) {
  SqlCTypeMetadata& type = m_binding.type;
  const bool isInterval = GetType() == SQL_INTERVAL;
  switch (field) {
    case SQL_DESC_TYPE:
      return SetType(value.GetInt16Value());
    case SQL_DESC_CONCISE_TYPE:
      return SetConciseType(value.GetInt16Value());
    case SQL_DESC_DATETIME_INTERVAL_CODE:
      SetCode(value.GetInt16Value());
      break;
    case SQL_DESC_LENGTH:
    case SQL_DESC_DATETIME_INTERVAL_PRECISION: {
      const std::uint64_t length =
          field == SQL_DESC_LENGTH ? value.GetUIntNativeValue() : std::max(value.GetInt32Value(), 0);
      type.SetLength(length);
      if (!isInterval) type.SetPrecision(Clamp<std::int16_t>(length).GetInt16Value());
      break;
    }
    case SQL_DESC_PRECISION:
      type.SetPrecision(value.GetInt16Value());
      if (isInterval) {
        type.SetScale(value.GetInt16Value());
      } else {
        type.SetLength(std::max<std::int16_t>(value.GetInt16Value(), 0));
      }
      break;
    case SQL_DESC_SCALE:
      type.SetScale(value.GetInt16Value());
      if (isInterval) type.SetPrecision(value.GetInt16Value());
      break;
    case SQL_DESC_OCTET_LENGTH:
      if (value.GetIntNativeValue() < 0) kErrors.invalidLength.Throw();
      type.SetOctetLength(static_cast<std::size_t>(value.GetIntNativeValue()));
      break;
    case kDescEncoding:
      if (value.GetInt32Value() < 0 || value.GetInt32Value() >= kEncodingCount)
        kErrors.unknownEncoding.Throw();
      type.SetEncoding(static_cast<EncodingType>(value.GetInt32Value()));
      return;
    case SQL_DESC_INDICATOR_PTR:
      m_binding.indicator = static_cast<SQLLEN*>(value.GetPointerValue());
      return;
    case SQL_DESC_OCTET_LENGTH_PTR:
      m_binding.length = static_cast<SQLLEN*>(value.GetPointerValue());
      return;
    case SQL_DESC_DATA_PTR:
      CheckConsistency(m_binding.type);
      m_binding.data = static_cast<std::byte*>(value.GetPointerValue());
      return;
    default:
      return type.SetField(field, value);
  }
  m_binding.data = nullptr;
}

bool AppDescriptorRecord::IsConciseType(SQLSMALLINT cType) const {
  return m_types->GetSqlCTypeUtilities().IsSupportedType(cType);
}

void AppDescriptorRecord::ApplyConciseType(SQLSMALLINT cType) {
  SqlCTypeMetadata type = m_types->GetSqlCTypeMetadataFactory().CreateNewSqlCTypeMetadata(cType);
  type.SetOctetLength(m_binding.type.GetOctetLength());
  if (type.IsCharacterType()) type.SetEncoding(m_charEncoding);
  m_binding.type = type;
  m_binding.data = nullptr;
}

}  // namespace Kovra::ODBC
