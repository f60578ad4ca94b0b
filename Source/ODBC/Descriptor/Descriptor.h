#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <shared_mutex>

#include "ODBC/Connection/Connection.h"
#include "ODBC/Descriptor/DescriptorField.h"
#include "ODBC/Driver/HandleObject.h"
#include "Support/PlatformAbstraction/Threading/LightMutex.h"

namespace Kovra::ODBC {

// The object behind a descriptor handle, and the base class of the ARD, APD, IRD and IPD. It holds the header
// fields and implements the ODBC descriptor functions. A statement owns its implicit descriptors. An explicit
// descriptor is shared by its connection and the statements that use it. Any thread may call a descriptor at
// any time; ARCHITECTURE.md gives the order of the locks.
class Descriptor : public HandleObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_DESC;

  ~Descriptor() override;

  EncodingType GetAnsiEncoding() const override { return m_connection->GetAnsiEncoding(); }
  Connection& GetParentConnection() const { return *m_connection; }

  SQLRETURN SQLGetDescFieldW(SQLSMALLINT record, SQLSMALLINT field, const ValueOut& value);
  SQLRETURN SQLSetDescFieldW(SQLSMALLINT record, SQLSMALLINT field, const ValueIn& value);
  SQLRETURN SQLGetDescRecW(SQLSMALLINT record, const TextOut& name, SQLSMALLINT* type, SQLSMALLINT* subType,
                           SQLLEN* length, SQLSMALLINT* precision, SQLSMALLINT* scale, SQLSMALLINT* nullable);
  SQLRETURN SQLSetDescRec(SQLSMALLINT record, SQLSMALLINT type, SQLSMALLINT subType, SQLLEN length,
                          SQLSMALLINT precision, SQLSMALLINT scale, SQLPOINTER data, SQLLEN* octetLength,
                          SQLLEN* indicator);
  SQLRETURN SQLCopyDesc(Descriptor& source);

  // These functions serve the statement attributes that are stored as header fields. They throw their errors
  // instead of posting them.
  AttributeData GetHeaderField(SQLSMALLINT field) const;
  void SetHeaderField(SQLSMALLINT field, const AttributeData& value);
  // These functions read one header field without taking the lock, because every fetch calls them.
  SQLULEN GetArraySize() const { return m_arraySize; }
  SQLUSMALLINT* GetArrayStatusPtr() const { return m_arrayStatus; }
  SQLULEN GetBindType() const { return m_bindType; }  // the size of a row, or SQL_BIND_BY_COLUMN
  const SQLLEN* GetBindOffsetPtr() const { return m_bindOffset; }
  SQLULEN* GetRowsProcessedPtr() const { return m_rowsProcessed; }

 protected:
  using FieldAccess = DescriptorField::Access DescriptorField::*;

  // `access` selects the column of DescriptorFields::kFields that applies to this kind of descriptor.
  Descriptor(std::shared_ptr<Connection> connection, FieldAccess access, bool isExplicit = false);

  // Each kind of descriptor implements the functions below. They are called with the lock held. For
  // SQLGetDescField and SQLSetDescField, this class has already checked the field's access rights.
  virtual SQLSMALLINT GetCount() const = 0;
  virtual void SetCount(SQLSMALLINT count) = 0;
  virtual AttributeData GetRecordField(SQLSMALLINT record, SQLSMALLINT field) const = 0;
  virtual void SetRecordField(SQLSMALLINT record, SQLSMALLINT field, const AttributeData& value) = 0;
  // Reads a driver-defined field. Throws HY091 if the record has no such field.
  virtual AttributeData GetCustomField(SQLSMALLINT record, SQLSMALLINT field) const {
    return GetRecordField(record, field);
  }
  // Replaces the records for SQLCopyDesc. The default implementation serves descriptors of different kinds.
  // It copies the type fields. If both are implementation descriptors, it also copies the name and the
  // signedness.
  virtual void CopyRecordsFrom(const Descriptor& source);

  // Returns the connection's types. They don't outlive the connection, so a record that is copied from
  // another descriptor must not keep that descriptor's types.
  const TypeFactoryProvider& GetTypes() const {
    return m_connection->GetDSIConnection().GetTypeFactoryProvider();
  }
  // Returns the descriptor lock. Readers of the records hold it in shared mode.
  LightMutex& GetLock() const { return m_lock; }

 private:
  template <class Lock, class Body>
  SQLRETURN RunOnField(const Lock& lock, const char* function, SQLSMALLINT record, SQLSMALLINT field,
                       Body&& body);
  bool Allows(const DescriptorField& field, DescriptorField::Access access) const {
    return field.*m_access & access;
  }
  void CheckWritable(const DescriptorField& field) const;
  AttributeData ReadField(SQLSMALLINT record, SQLSMALLINT id, const DescriptorField& field) const;
  AttributeData ReadHeader(SQLSMALLINT field) const;
  void WriteHeader(SQLSMALLINT field, const AttributeData& value);

  const std::shared_ptr<Connection> m_connection;
  const FieldAccess m_access;
  const bool m_isExplicit;
  mutable LightMutex m_lock;

  // The header fields are written under the lock. They are atomic because a fetch reads them without it.
  std::atomic<SQLULEN> m_arraySize = 1;
  std::atomic<SQLUSMALLINT*> m_arrayStatus = nullptr;
  std::atomic<SQLULEN> m_bindType = SQL_BIND_BY_COLUMN;
  std::atomic<SQLLEN*> m_bindOffset = nullptr;
  std::atomic<SQLULEN*> m_rowsProcessed = nullptr;
};

}  // namespace Kovra::ODBC
