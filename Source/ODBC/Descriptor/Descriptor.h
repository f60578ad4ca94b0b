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

// Behind a descriptor handle: the base of the four kinds of descriptors, with the header that all have and
// the functions that applications call. Any thread may call it at any time; its lock comes after those of
// connections and statements, and nothing else is called while it is held.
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

  // For the statement, which keeps some of its attributes here. Errors are thrown.
  AttributeData GetHeaderField(SQLSMALLINT field) const;
  void SetHeaderField(SQLSMALLINT field, const AttributeData& value);
  // The same without a look-up, for every fetch.
  SQLULEN GetArraySize() const { return m_arraySize; }
  SQLUSMALLINT* GetArrayStatusPtr() const { return m_arrayStatus; }
  SQLULEN GetBindType() const { return m_bindType; }  // the size of a row, or SQL_BIND_BY_COLUMN
  const SQLLEN* GetBindOffsetPtr() const { return m_bindOffset; }
  SQLULEN* GetRowsProcessedPtr() const { return m_rowsProcessed; }

 protected:
  using FieldAccess = DescriptorField::Access DescriptorField::*;

  // `access` names the column of the field table that holds for this kind of descriptor.
  Descriptor(std::shared_ptr<Connection> connection, FieldAccess access, bool isExplicit = false);

  // What the kinds of descriptors do differently. All run under the lock and are asked for fields only that
  // the field table allows.
  virtual SQLSMALLINT GetCount() const = 0;
  virtual void SetCount(SQLSMALLINT count) = 0;
  virtual AttributeData GetRecordField(SQLSMALLINT record, SQLSMALLINT field) const = 0;
  virtual void SetRecordField(SQLSMALLINT record, SQLSMALLINT field, const AttributeData& value) = 0;
  // Reads a driver-defined field. Throws HY091 if the record has no such field.
  virtual AttributeData GetCustomField(SQLSMALLINT record, SQLSMALLINT field) const {
    return GetRecordField(record, field);
  }
  // Copies the types of columns or parameters.
  virtual void CopyRecordsFrom(const Descriptor& source);

  // Who uses what the records say shares it.
  LightMutex& GetLock() const { return m_lock; }

 private:
  template <class Held, class Body>
  SQLRETURN RunOnField(const Held& lock, const char* function, SQLSMALLINT record, SQLSMALLINT field,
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

  // Written under the lock, read by every fetch, also without it.
  std::atomic<SQLULEN> m_arraySize = 1;
  std::atomic<SQLUSMALLINT*> m_arrayStatus = nullptr;
  std::atomic<SQLULEN> m_bindType = SQL_BIND_BY_COLUMN;
  std::atomic<SQLLEN*> m_bindOffset = nullptr;
  std::atomic<SQLULEN*> m_rowsProcessed = nullptr;
};

}  // namespace Kovra::ODBC
