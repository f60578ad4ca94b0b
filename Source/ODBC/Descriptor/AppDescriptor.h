#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "ODBC/Descriptor/AppDescriptorRecord.h"
#include "ODBC/Descriptor/Descriptor.h"
#include "Support/TypedDataWrapper/SqlTypeMetadata.h"

namespace Kovra::ODBC {

// An application row descriptor (ARD) or application parameter descriptor (APD), which describes the
// application's buffers and their C types. Each statement owns an implicit ARD and an implicit APD. The
// application may also allocate explicit descriptors and share one between statements. Any thread may call
// it.
//
// The cursor and ParameterTransfer cache the bindings, and read them again when GetGeneration changes.
class AppDescriptor final : public Descriptor {
 public:
  enum class Kind { Row, Parameter, Explicit };

  AppDescriptor(std::shared_ptr<Connection> connection, Kind kind);

  bool IsExplicit() const { return m_kind == Kind::Explicit; }

  // Binds a buffer for SQLBindCol. Throws HY003 for an invalid C type and HY090 for a negative capacity; the
  // column is then unbound.
  void Bind(SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER data, SQLLEN capacity,
            SQLLEN* lengthOrIndicator);
  // Builds a record from SQLBindParameter's arguments without storing it. Throws the same errors as Bind.
  AppDescriptorRecord MakeRecord(SQLSMALLINT cType, SQLPOINTER data, SQLLEN capacity,
                                 SQLLEN* lengthOrIndicator) const;
  void StoreRecord(SQLUSMALLINT number, const AppDescriptorRecord& record);
  // Removes a record if it exists.
  void DropRecord(SQLUSMALLINT number);
  // Removes all records except the bookmark record (number 0).
  void DropRecords();

  // Returns the number of consecutive records, starting at record 1.
  std::uint16_t CountBoundParameters() const;

  // Returns a number that changes whenever a record changes. It is unique among all application descriptors,
  // so it also changes when a statement switches to another descriptor.
  std::uint64_t GetGeneration() const { return m_generation; }

  // Takes the descriptor lock in shared mode. Code that accesses bound buffers must hold it, because an
  // application may free a buffer as soon as it has unbound it. The four functions below require this lock.
  std::shared_lock<LightMutex> LockBindings() const { return std::shared_lock(GetLock()); }
  // Returns the bindings that have a data pointer, ordered by record number. The bookmark is omitted.
  std::vector<std::pair<SQLUSMALLINT, Binding>> GetBindings() const;
  // Returns the binding of a record, or null if the record was never set. Its data pointer may be null, which
  // is valid for a parameter.
  const Binding* FindBinding(SQLUSMALLINT number) const;
  // Returns the default C type for `sqlType` if `type` is SQL_C_DEFAULT, and otherwise `type`.
  SqlCTypeMetadata ResolveDefaultType(SQLUSMALLINT column, const SqlCTypeMetadata& type,
                                      const SqlTypeMetadata& sqlType) const;
  // Returns the metadata of C type `cType`, with this connection's encoding. For SQL_ARD_TYPE it returns the
  // type of the column's record, or throws 07009 if there is none. Throws HY003 for an invalid C type.
  SqlCTypeMetadata GetBufferType(SQLUSMALLINT column, SQLSMALLINT cType) const;

 private:
  SQLSMALLINT GetCount() const override { return m_count; }
  void SetCount(SQLSMALLINT count) override;
  AttributeData GetRecordField(SQLSMALLINT number, SQLSMALLINT field) const override;
  void SetRecordField(SQLSMALLINT number, SQLSMALLINT field, const AttributeData& value) override;
  AttributeData GetCustomField(SQLSMALLINT number, SQLSMALLINT field) const override;
  void CopyRecordsFrom(const Descriptor& source) override;

  AppDescriptorRecord MakeRecord() const;
  AppDescriptorRecord FindRecord(SQLSMALLINT number) const;
  void Store(SQLSMALLINT number, const AppDescriptorRecord& record);
  void Drop(SQLSMALLINT number);

  const Kind m_kind;
  SQLSMALLINT m_count = 0;
  std::map<SQLSMALLINT, AppDescriptorRecord> m_records;  // sparse: a missing record has default values
  std::atomic<std::uint64_t> m_generation;
};

}  // namespace Kovra::ODBC
