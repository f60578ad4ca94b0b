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

// An application row or parameter descriptor: the application's buffers and their C types. Each statement has
// one of its own for rows and one for parameters; the application may allocate more and use one for several
// statements.
//
// Who moves values prepares for the bindings once, and again when the generation has changed.
class AppDescriptor final : public Descriptor {
 public:
  enum class Kind { Row, Parameter, Explicit };

  AppDescriptor(std::shared_ptr<Connection> connection, Kind kind);

  bool IsExplicit() const { return m_kind == Kind::Explicit; }

  // What SQLBindCol does, for a buffer. The column is unbound when it throws: HY003 for what isn't a C type,
  // HY090 for a negative capacity.
  void Bind(SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER data, SQLLEN capacity,
            SQLLEN* lengthOrIndicator);
  // What SQLBindParameter says of a buffer, which isn't stored yet. Throws as Bind does.
  AppDescriptorRecord MakeRecord(SQLSMALLINT cType, SQLPOINTER data, SQLLEN capacity,
                                 SQLLEN* lengthOrIndicator) const;
  void StoreRecord(SQLUSMALLINT number, const AppDescriptorRecord& record);
  void DropRecord(SQLUSMALLINT number);  // nothing happens when there is none
  void DropRecords();                    // all but that of the bookmark

  std::uint16_t CountBoundParameters() const;  // from the first on, without a gap

  // No two states of any descriptors have the same generation.
  std::uint64_t GetGeneration() const { return m_generation; }

  // While somebody holds this, the descriptor doesn't change: an application that unbinds a buffer must be
  // free to delete it afterwards. Many may hold it at once. The next functions are for them only.
  std::shared_lock<LightMutex> LockBindings() const { return std::shared_lock(GetLock()); }
  // Those with a buffer, in ascending order.
  std::vector<std::pair<SQLUSMALLINT, Binding>> GetBindings() const;
  // Also without a buffer, which a parameter may do without; null if it was never bound.
  const Binding* FindBinding(SQLUSMALLINT number) const;
  // SQL_C_DEFAULT says nothing of a buffer: gives the type that it means for a SQL type. Others stay.
  SqlCTypeMetadata ResolveDefaultType(SQLUSMALLINT column, const SqlCTypeMetadata& type,
                                      const SqlTypeMetadata& sqlType) const;
  // All that there is to know of a buffer of that C type on this connection. SQL_ARD_TYPE stands for the type
  // of the column's record; throws 07009 when there is none, and HY003 for what is not a C type.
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
  std::map<SQLSMALLINT, AppDescriptorRecord> m_records;  // those that were ever set; others are as new ones
  std::atomic<std::uint64_t> m_generation;
};

}  // namespace Kovra::ODBC
