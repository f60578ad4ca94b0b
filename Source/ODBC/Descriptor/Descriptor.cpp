#include "ODBC/Descriptor/Descriptor.h"

#include "Support/Tools/Trace.h"

namespace Kovra::ODBC {

namespace {

using enum DescriptorField::Access;

// The fields that define a type. They must be set in this order, because setting one may reset later ones.
constexpr SQLSMALLINT kTypeFields[] = {SQL_DESC_CONCISE_TYPE,
                                       SQL_DESC_DATETIME_INTERVAL_CODE,
                                       SQL_DESC_DATETIME_INTERVAL_PRECISION,
                                       SQL_DESC_PRECISION,
                                       SQL_DESC_SCALE,
                                       SQL_DESC_LENGTH,
                                       SQL_DESC_OCTET_LENGTH};

[[noreturn]] void ThrowUnknownField() { kErrors.noSuchField.Throw(); }

template <class T>
T* GetPointer(const AttributeData& value) {
  return static_cast<T*>(value.GetPointerValue());
}

}  // namespace

SQLSMALLINT DatetimeCodeToConciseType(SQLSMALLINT code) {
  if (IsDatetimeCode(code)) return SQL_TYPE_DATE + code - SQL_CODE_DATE;
  kErrors.unknownDatetimeCode.Throw();
}

SQLSMALLINT IntervalCodeToConciseType(SQLSMALLINT code) {
  if (IsIntervalCode(code)) return SQL_INTERVAL_YEAR + code - SQL_CODE_YEAR;
  kErrors.unknownIntervalCode.Throw();
}

Descriptor::Descriptor(std::shared_ptr<Connection> connection, FieldAccess access, bool isExplicit)
    : HandleObject(kHandleType, connection->GetDriver(), connection->GetLog()),
      m_connection(std::move(connection)),
      m_access(access),
      m_isExplicit(isExplicit) {
  GetDiagManager().SetLocale(m_connection->GetDiagManager().GetLocale());
  GetDiagManager().SetODBCVersion(m_connection->GetDiagManager().GetODBCVersion());
}

Descriptor::~Descriptor() = default;

// Runs an ODBC function that reads or writes a field. The caller passes a temporary lock object, shared or
// exclusive, which holds the descriptor lock for the whole call.
template <class Lock, class Body>
SQLRETURN Descriptor::RunOnField(const Lock& /*lock*/, const char* function, SQLSMALLINT record,
                                 SQLSMALLINT id, Body&& body) {
  return Run(function, [&] {
    const DescriptorField* const field = DescriptorFields::Find(id);
    LogSubject(function, "FieldIdentifier", field ? field->name : nullptr, id);
    if (record < 0) kErrors.noSuchColumn.Throw();
    body(field ? *field : DescriptorFields::kCustom);
  });
}

void Descriptor::CheckWritable(const DescriptorField& field) const {
  if (Allows(field, Write)) return;
  if (&field == &DescriptorFields::kCustom) ThrowUnknownField();
  if (m_access == &DescriptorField::implRow) kErrors.rowDescriptorReadOnly.Throw();
  if (!Allows(field, Read)) ThrowUnknownField();
  kErrors.readOnlyField.Throw();
}

AttributeData Descriptor::ReadField(SQLSMALLINT record, SQLSMALLINT id, const DescriptorField& field) const {
  if (&field == &DescriptorFields::kCustom) return GetCustomField(record, id);
  return field.isHeader ? ReadHeader(id) : GetRecordField(record, id);
}

SQLRETURN Descriptor::SQLGetDescFieldW(SQLSMALLINT record, SQLSMALLINT id, const ValueOut& value) {
  return RunOnField(std::shared_lock(m_lock), "SQLGetDescField", record, id,
                    [&](const DescriptorField& field) {
                      if (!Allows(field, Read)) ThrowUnknownField();
                      const AttributeData data = ReadField(record, id, field);
                      // ODBC defines this field as SQLINTEGER, although the equivalent statement attributes
                      // are SQLULEN.
                      if (id == SQL_DESC_BIND_TYPE) {
                        value.WriteNumber(static_cast<SQLINTEGER>(data.GetUIntNativeValue()));
                      } else {
                        value.WriteData(data, GetDiagManager());
                      }
                    });
}

SQLRETURN Descriptor::SQLSetDescFieldW(SQLSMALLINT record, SQLSMALLINT id, const ValueIn& value) {
  return RunOnField(std::lock_guard(m_lock), "SQLSetDescField", record, id,
                    [&](const DescriptorField& field) {
                      CheckWritable(field);
                      const bool isCustom = &field == &DescriptorFields::kCustom;
                      const AttributeData data =
                          value.GetData(isCustom ? GetCustomField(record, id).GetType() : field.type);
                      field.isHeader ? WriteHeader(id, data) : SetRecordField(record, id, data);
                    });
}

SQLRETURN Descriptor::SQLGetDescRecW(SQLSMALLINT record, const TextOut& name, SQLSMALLINT* type,
                                     SQLSMALLINT* subType, SQLLEN* length, SQLSMALLINT* precision,
                                     SQLSMALLINT* scale, SQLSMALLINT* nullable) {
  return RunOnField(std::shared_lock(m_lock), "SQLGetDescRec", record, SQL_DESC_TYPE,
                    [&](const DescriptorField&) {
                      const auto get = [&](SQLSMALLINT field, SQLSMALLINT* output) {
                        const SQLSMALLINT value = GetRecordField(record, field).GetInt16Value();
                        if (output) *output = value;
                      };
                      get(SQL_DESC_TYPE, type);
                      get(SQL_DESC_DATETIME_INTERVAL_CODE, subType);
                      get(SQL_DESC_PRECISION, precision);
                      get(SQL_DESC_SCALE, scale);
                      if (length) *length = GetRecordField(record, SQL_DESC_OCTET_LENGTH).GetIntNativeValue();
                      // Application descriptors have neither a name nor a nullability.
                      if (m_access == &DescriptorField::app) return;
                      get(SQL_DESC_NULLABLE, nullable);
                      name.Write(GetRecordField(record, SQL_DESC_NAME).GetWStringValue(), GetDiagManager());
                    });
}

SQLRETURN Descriptor::SQLSetDescRec(SQLSMALLINT record, SQLSMALLINT type, SQLSMALLINT subType, SQLLEN length,
                                    SQLSMALLINT precision, SQLSMALLINT scale, SQLPOINTER data,
                                    SQLLEN* octetLength, SQLLEN* indicator) {
  return RunOnField(std::lock_guard(m_lock), "SQLSetDescRec", record, SQL_DESC_TYPE,
                    [&](const DescriptorField& field) {
                      CheckWritable(field);
                      if (record == 0)
                        GetRecordField(record, SQL_DESC_TYPE);  // throws if this descriptor has no record 0
                      const auto set = [&](SQLSMALLINT id, auto value) {
                        SetRecordField(record, id, AttributeData(value));
                      };
                      if (type == SQL_DATETIME) {
                        set(SQL_DESC_CONCISE_TYPE, DatetimeCodeToConciseType(subType));
                      } else if (type == SQL_INTERVAL) {
                        set(SQL_DESC_CONCISE_TYPE, IntervalCodeToConciseType(subType));
                      } else {
                        set(SQL_DESC_TYPE, type);
                      }
                      set(SQL_DESC_OCTET_LENGTH, std::int64_t{length});
                      set(SQL_DESC_PRECISION, precision);
                      set(SQL_DESC_SCALE, scale);
                      if (m_access == &DescriptorField::app) {
                        set(SQL_DESC_OCTET_LENGTH_PTR, static_cast<void*>(octetLength));
                        set(SQL_DESC_INDICATOR_PTR, static_cast<void*>(indicator));
                      }
                      set(SQL_DESC_DATA_PTR, data);
                    });
}

SQLRETURN Descriptor::SQLCopyDesc(Descriptor& source) {
  return Run("SQLCopyDesc", [&] {
    if (m_access == &DescriptorField::implRow) kErrors.rowDescriptorReadOnly.Throw();
    if (&source == this) return;
    std::unique_lock lock(m_lock, std::defer_lock);
    std::shared_lock sourceLock(source.m_lock, std::defer_lock);
    std::lock(lock, sourceLock);
    try {
      CopyRecordsFrom(source);
    } catch (const NoDataException& exception) {
      throw ODBCException(exception);  // SQLCopyDesc reports an error instead of SQL_NO_DATA.
    }
    for (const DescriptorField& field : DescriptorFields::kFields) {
      if (field.isHeader && field.id != SQL_DESC_COUNT && Allows(field, Write) && source.Allows(field, Read))
        WriteHeader(field.id, source.ReadHeader(field.id));
    }
  });
}

void Descriptor::CopyRecordsFrom(const Descriptor& source) {
  const int count = source.GetCount();
  SetCount(0);
  for (int i = 1; i <= count; ++i) {  // An SQLSMALLINT would overflow at the maximum count.
    const auto record = static_cast<SQLSMALLINT>(i);
    for (const SQLSMALLINT field : kTypeFields)
      SetRecordField(record, field, source.GetRecordField(record, field));
    // Only implementation descriptors have a signedness and a name.
    if (m_access == &DescriptorField::app || source.m_access == &DescriptorField::app) continue;
    SetRecordField(record, SQL_DESC_UNSIGNED, source.GetRecordField(record, SQL_DESC_UNSIGNED));
    const AttributeData name = source.GetRecordField(record, SQL_DESC_NAME);
    if (!name.GetWStringValue().IsEmpty()) SetRecordField(record, SQL_DESC_NAME, name);
  }
}

AttributeData Descriptor::GetHeaderField(SQLSMALLINT field) const {
  const std::shared_lock lock(m_lock);
  return ReadHeader(field);
}

void Descriptor::SetHeaderField(SQLSMALLINT field, const AttributeData& value) {
  const std::lock_guard lock(m_lock);
  WriteHeader(field, value);
}

AttributeData Descriptor::ReadHeader(SQLSMALLINT field) const {
  switch (field) {
    case SQL_DESC_ALLOC_TYPE:
      return AttributeData(SQLSMALLINT(m_isExplicit ? SQL_DESC_ALLOC_USER : SQL_DESC_ALLOC_AUTO));
    case SQL_DESC_ARRAY_SIZE:
      return AttributeData(std::uint64_t{m_arraySize});
    case SQL_DESC_ARRAY_STATUS_PTR:
      return AttributeData(static_cast<void*>(m_arrayStatus));
    case SQL_DESC_BIND_OFFSET_PTR:
      return AttributeData(static_cast<void*>(m_bindOffset));
    case SQL_DESC_BIND_TYPE:
      return AttributeData(std::uint64_t{m_bindType});
    case SQL_DESC_COUNT:
      return AttributeData(GetCount());
    case SQL_DESC_ROWS_PROCESSED_PTR:
      return AttributeData(static_cast<void*>(m_rowsProcessed));
    default:
      kErrors.fieldNotSettable.Throw();
  }
}

void Descriptor::WriteHeader(SQLSMALLINT field, const AttributeData& value) {
  switch (field) {
    case SQL_DESC_ARRAY_SIZE:
      m_arraySize = value.GetUIntNativeValue();
      break;
    case SQL_DESC_ARRAY_STATUS_PTR:
      m_arrayStatus = GetPointer<SQLUSMALLINT>(value);
      break;
    case SQL_DESC_BIND_OFFSET_PTR:
      m_bindOffset = GetPointer<SQLLEN>(value);
      break;
    case SQL_DESC_BIND_TYPE:
      m_bindType = value.GetUIntNativeValue();
      break;
    case SQL_DESC_COUNT:
      if (value.GetInt16Value() < 0)
        KOVRA_THROW(ErrorException(DIAG_INVALID_DSCPTR_INDEX, COMPONENT_SUPPORT, u"IllegalArgument"));
      SetCount(value.GetInt16Value());
      break;
    case SQL_DESC_ROWS_PROCESSED_PTR:
      m_rowsProcessed = GetPointer<SQLULEN>(value);
      break;
    default:
      kErrors.fieldNotSettable.Throw();
  }
}

}  // namespace Kovra::ODBC
