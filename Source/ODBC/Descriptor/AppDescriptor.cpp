/*
 * Keeps the application's bindings in a sparse map keyed by record number, with a count that may
 * also cover numbers without a record. Each change to the records draws a new generation from a
 * counter shared by all descriptors, which tells ParameterTransfer and the cursor that their
 * cached bindings are stale. Bind, StoreRecord and the drop functions take the lock themselves,
 * whereas GetBindings, FindBinding and the type lookups rely on the caller's lock.
 */
#include "ODBC/Descriptor/AppDescriptor.h"

#include <algorithm>
#include <climits>

#include "ODBC/Descriptor/TypeFields.h"
#include "Support/Tools/Trace.h"
#include "Support/TypedDataWrapper/TypeFactoryProvider.h"

namespace Kovra::ODBC {

namespace {

// Atomic because descriptors with different locks share it. The first descriptor gets 1, so a
// cache that starts at 0 matches none.
std::atomic<std::uint64_t> s_lastGeneration = 0;

}  // namespace

AppDescriptor::AppDescriptor(std::shared_ptr<Connection> connection, Kind kind)
    : Descriptor(std::move(connection), &DescriptorField::app, kind == Kind::Explicit),
      m_kind(kind),
      m_generation(++s_lastGeneration) {}

void AppDescriptor::Bind(SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER data, SQLLEN capacity,
                         SQLLEN* lengthOrIndicator) {
  // Record numbers are signed, so a column such as 40000 would turn negative in the cast below.
  if (column > SHRT_MAX) kErrors.noSuchColumn.Throw();
  const auto number = static_cast<SQLSMALLINT>(column);
  const std::lock_guard lock(GetLock());
  try {
    Store(number, MakeRecord(cType, data, capacity, lengthOrIndicator));
  } catch (...) {
    // MakeRecord throws before Store runs, so an earlier binding of the column is still present
    // and must be removed here.
    Drop(number);
    throw;
  }
}

AppDescriptorRecord AppDescriptor::MakeRecord(SQLSMALLINT cType, SQLPOINTER data, SQLLEN capacity,
                                              SQLLEN* lengthOrIndicator) const {
  AppDescriptorRecord record = MakeRecord();
  record.SetBufferType(cType);
  record.SetField(SQL_DESC_OCTET_LENGTH, AttributeData(std::int64_t{capacity}));
  // Both fields get the same address, which lets SqlToCBulkConverterWrapper convert straight into
  // the application's array.
  record.SetField(SQL_DESC_OCTET_LENGTH_PTR, AttributeData(static_cast<void*>(lengthOrIndicator)));
  record.SetField(SQL_DESC_INDICATOR_PTR, AttributeData(static_cast<void*>(lengthOrIndicator)));
  record.SetField(SQL_DESC_DATA_PTR, AttributeData(data));
  return record;
}

void AppDescriptor::StoreRecord(SQLUSMALLINT number, const AppDescriptorRecord& record) {
  if (number == 0 || number > SHRT_MAX) kErrors.noSuchColumn.Throw();
  const std::lock_guard lock(GetLock());
  Store(static_cast<SQLSMALLINT>(number), record);
}

AppDescriptorRecord AppDescriptor::MakeRecord() const { return {GetTypes(), GetAnsiEncoding()}; }

// Returns a copy of the record, or a default record if it was never set.
AppDescriptorRecord AppDescriptor::FindRecord(SQLSMALLINT number) const {
  const auto found = m_records.find(number);
  return found == m_records.end() ? MakeRecord() : found->second;
}

void AppDescriptor::Store(SQLSMALLINT number, const AppDescriptorRecord& record) {
  AppDescriptorRecord& stored = m_records.insert_or_assign(number, record).first->second;
  // The count only grows here: storing record 5 when the count is 2 makes it 5, and records 3 and
  // 4 read as defaults.
  m_count = std::max(m_count, number);
  m_generation = ++s_lastGeneration;
  stored.SetGeneration(m_generation);
}

void AppDescriptor::DropRecord(SQLUSMALLINT number) {
  const std::lock_guard lock(GetLock());
  if (number <= SHRT_MAX) Drop(static_cast<SQLSMALLINT>(number));
}

void AppDescriptor::Drop(SQLSMALLINT number) {
  // Without a record nothing changes, so the generation stays and cached bindings remain valid.
  if (m_records.erase(number) == 0) return;
  // Dropping 5 from records 1, 2 and 5 lowers the count to 2, the highest number left.
  if (number == m_count) m_count = m_records.empty() ? 0 : m_records.rbegin()->first;
  m_generation = ++s_lastGeneration;
}

void AppDescriptor::DropRecords() {
  const std::lock_guard lock(GetLock());
  SetCount(0);
}

void AppDescriptor::SetCount(SQLSMALLINT count) {
  // Erases only numbers above the count, so a count of 0 keeps bookmark record 0. Raising the
  // count adds no records.
  m_records.erase(m_records.upper_bound(count), m_records.end());
  m_count = count;
  m_generation = ++s_lastGeneration;
}

std::uint16_t AppDescriptor::CountBoundParameters() const {
  const std::shared_lock lock(GetLock());
  std::uint16_t count = 0;
  // Starts after the bookmark and stops at the first gap: records 1, 2 and 4 give 2. A null data
  // pointer still counts.
  for (auto record = m_records.upper_bound(0); record != m_records.end() && record->first == count + 1;
       ++record)
    ++count;
  return count;
}

std::vector<std::pair<SQLUSMALLINT, Binding>> AppDescriptor::GetBindings() const {
  std::vector<std::pair<SQLUSMALLINT, Binding>> bindings;
  for (const auto& [number, record] : m_records) {
    if (number > 0 && record.GetBinding().data) bindings.emplace_back(number, record.GetBinding());
  }
  return bindings;
}

const Binding* AppDescriptor::FindBinding(SQLUSMALLINT number) const {
  const auto found = m_records.find(static_cast<SQLSMALLINT>(std::min<SQLUSMALLINT>(number, SHRT_MAX)));
  // The pointer refers into the map, so it must not be used after the lock is released.
  return found == m_records.end() ? nullptr : &found->second.GetBinding();
}

SqlCTypeMetadata AppDescriptor::GetBufferType(SQLUSMALLINT column, SQLSMALLINT cType) const {
  const auto number = static_cast<SQLSMALLINT>(std::min<SQLUSMALLINT>(column, SHRT_MAX));
  // Works on a copy, so asking for another C type leaves the stored binding and the generation
  // alone.
  AppDescriptorRecord record = FindRecord(number);
  if (cType != SQL_ARD_TYPE) {
    record.SetBufferType(cType);
  } else if (!m_records.contains(number)) {
    kErrors.noSuchColumn.Throw();
  }
  return record.GetBinding().type;
}

SqlCTypeMetadata AppDescriptor::ResolveDefaultType(SQLUSMALLINT column, const SqlCTypeMetadata& type,
                                                   const SqlTypeMetadata& sqlType) const {
  if (type.GetTDWType() != TDW_C_DEFAULT) return type;
  const TDWType resolved = TypeConversionInfo::GetCDefaultType(sqlType.GetTDWType());
  SqlCTypeMetadata result = GetBufferType(column, TypeConversionInfo::GetOdbcType(resolved));
  // The type was built from the column's record, so the caller's buffer length has to be carried
  // over.
  result.SetOctetLength(type.GetOctetLength());
  if (sqlType.IsIntervalType()) result.SetPrecision(sqlType.GetPrecision());
  return result;
}

AttributeData AppDescriptor::GetRecordField(SQLSMALLINT number, SQLSMALLINT field) const {
  if (number == 0 && m_kind == Kind::Parameter) kErrors.noBookmarkColumn.Throw();
  // Only numbers above the count fail; a gap below it yields default values.
  if (number > m_count) kErrors.noRecord.Throw();
  return FindRecord(number).GetField(field);
}

void AppDescriptor::SetRecordField(SQLSMALLINT number, SQLSMALLINT field, const AttributeData& value) {
  if (number == 0 && m_kind == Kind::Parameter) return;
  // Changing a copy first means that a rejected value leaves the stored record untouched.
  AppDescriptorRecord record = FindRecord(number);
  record.SetField(field, value);
  Store(number, record);
}

AttributeData AppDescriptor::GetCustomField(SQLSMALLINT number, SQLSMALLINT field) const {
  return GetCustomTypeField(FindRecord(number).GetBinding().type, field);
}

void AppDescriptor::CopyRecordsFrom(const Descriptor& source) {
  const auto* const other = dynamic_cast<const AppDescriptor*>(&source);
  if (!other) return Descriptor::CopyRecordsFrom(source);
  // Rebuilds each record with this descriptor's own types and encoding, in a separate map, so an
  // exception while copying keeps the old records.
  decltype(m_records) records;
  for (const auto& [number, record] : other->m_records)
    records.try_emplace(number, GetTypes(), GetAnsiEncoding(), record);
  m_records = std::move(records);
  m_count = other->m_count;
  if (m_kind == Kind::Parameter) m_records.erase(0);
  m_generation = ++s_lastGeneration;
}

}  // namespace Kovra::ODBC
