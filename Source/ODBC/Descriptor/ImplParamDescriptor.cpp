/*
 * Stores parameter records in a sparse map, along with a count and a generation number. Public
 * methods take the descriptor lock and then call private helpers such as FindRecord and Store,
 * which expect it to be held. Changes are prepared on copies and stored only once they have
 * succeeded, so an exception leaves the map as it was. Each change to the map or the count also
 * raises the generation.
 */
#include "ODBC/Descriptor/ImplParamDescriptor.h"

#include <algorithm>
#include <climits>
#include <utility>
#include <vector>

#include "ODBC/Descriptor/ImplRowDescriptor.h"
#include "ODBC/Descriptor/TypeFields.h"

namespace Kovra::ODBC {

namespace {

// Record numbers are signed, so a number such as 40000 has to be rejected here. The cast would
// otherwise turn it into a negative key.
SQLSMALLINT ToRecordNumber(std::uint16_t number) {
  if (number == 0) kErrors.noBookmarkColumn.Throw();
  if (number > SHRT_MAX) kErrors.noSuchColumn.Throw();
  return static_cast<SQLSMALLINT>(number);
}

// Collects the data source's parameter descriptions. Populate can then call the data source without holding
// the descriptor lock, and store all records at once.
class ParameterCollector final : public DSI::IParameterRegistrar {
 public:
  ParameterCollector(const ImplParamDescriptor& descriptor, const TypeFactoryProvider& types)
      : m_descriptor(descriptor), m_types(types) {}

  // Reads from the descriptor, not from m_records, so the data source sees the stored descriptions
  // and not the ones it has just registered. The call takes the descriptor's shared lock.
  std::optional<DSI::DSIParameter> GetParameter(std::uint16_t number) const override {
    return m_descriptor.GetParameter(number);
  }
  void RegisterParameter(std::uint16_t number, DSI::DSIParameter parameter) override {
    // Building the record validates the type, so a bad description throws here, before Populate
    // has stored anything.
    m_records.emplace_back(ToRecordNumber(number), ImplParamDescriptorRecord(m_types, std::move(parameter)));
  }
  const auto& GetRecords() const { return m_records; }

 private:
  const ImplParamDescriptor& m_descriptor;
  const TypeFactoryProvider& m_types;
  std::vector<std::pair<SQLSMALLINT, ImplParamDescriptorRecord>> m_records;
};

}  // namespace

ImplParamDescriptor::ImplParamDescriptor(std::shared_ptr<Connection> connection)
    : Descriptor(std::move(connection), &DescriptorField::implParam) {}

ImplParamDescriptorRecord ImplParamDescriptor::MakeRecord(const DSI::ParameterBinding& binding,
                                                          const SqlCTypeMetadata& buffer) const {
  const std::shared_lock lock(GetLock());
  // Starts from the stored record, so attributes that Bind doesn't set, such as the name, carry
  // over. The copy stays private to the caller until StoreRecord is called.
  ImplParamDescriptorRecord record = FindRecord(ToRecordNumber(binding.parameter));
  record.Bind(binding, buffer);
  return record;
}

void ImplParamDescriptor::StoreRecord(SQLUSMALLINT number, const ImplParamDescriptorRecord& record) {
  const std::lock_guard lock(GetLock());
  Store(ToRecordNumber(number), record);
}

void ImplParamDescriptor::DropUnboundRecords(const AppDescriptor& apd) {
  // The bindings stay locked during the whole scan. They are locked before this descriptor, and
  // other code that needs both locks must keep that order to avoid a deadlock.
  const auto bindings = apd.LockBindings();
  const std::lock_guard lock(GetLock());
  const auto isUnbound = [&](const auto& record) {
    return !apd.FindBinding(static_cast<SQLUSMALLINT>(record.first));
  };
  // If nothing was removed, the count and the generation stay as they are.
  if (std::erase_if(m_records, isUnbound) == 0) return;
  // The map is sorted, so its last key is the highest remaining number. If records 1, 2 and 5
  // exist and 5 is unbound, the count drops to 2.
  m_count = m_records.empty() ? 0 : m_records.rbegin()->first;
  ++m_generation;
}

void ImplParamDescriptor::Populate(DSI::IQueryExecutor& executor) {
  ParameterCollector collector(*this, GetTypes());
  // The data source may call back into GetParameter, which locks this descriptor, so the lock must
  // not be held yet.
  executor.PopulateParameters(collector);
  const std::lock_guard lock(GetLock());
  for (const auto& [number, record] : collector.GetRecords()) Store(number, record);
}

AttributeData ImplParamDescriptor::GetParameterField(SQLUSMALLINT number, SQLSMALLINT field) const {
  const std::shared_lock lock(GetLock());
  return GetRecordField(ToRecordNumber(number), field);
}

std::optional<DSI::DSIParameter> ImplParamDescriptor::GetParameter(std::uint16_t number) const {
  const std::shared_lock lock(GetLock());
  const auto found = m_records.find(ToRecordNumber(number));
  // Returns a copy, which stays valid after the lock is released.
  return found == m_records.end() ? std::nullopt : std::optional(found->second.GetParameter());
}

void ImplParamDescriptor::RegisterParameter(std::uint16_t number, DSI::DSIParameter parameter) {
  StoreRecord(number, ImplParamDescriptorRecord(GetTypes(), std::move(parameter)));
}

// Returns a copy of the record, or a default record if it was never set.
ImplParamDescriptorRecord ImplParamDescriptor::FindRecord(SQLSMALLINT number) const {
  const auto found = m_records.find(number);
  return found == m_records.end() ? ImplParamDescriptorRecord(GetTypes()) : found->second;
}

void ImplParamDescriptor::Store(SQLSMALLINT number, const ImplParamDescriptorRecord& record) {
  m_records.insert_or_assign(number, record);
  // The count only grows here. Storing record 2 when the count is 5 leaves it at 5, and storing
  // record 7 raises it to 7.
  m_count = std::max(m_count, number);
  ++m_generation;
}

void ImplParamDescriptor::SetCount(SQLSMALLINT count) {
  // Drops the records above the new count. Raising the count creates none, and the numbers without
  // a record read as defaults.
  m_records.erase(m_records.upper_bound(count), m_records.end());
  m_count = count;
  ++m_generation;
}

AttributeData ImplParamDescriptor::GetRecordField(SQLSMALLINT number, SQLSMALLINT field) const {
  if (number == 0) kErrors.noBookmarkColumn.Throw();
  // A number up to the count is valid even without a stored record, because FindRecord then
  // supplies a default one.
  if (number > m_count) kErrors.noSuchColumn.Throw();
  return FindRecord(number).GetField(field, GetParentConnection().GetDiagManager().GetODBCVersion());
}

void ImplParamDescriptor::SetRecordField(SQLSMALLINT number, SQLSMALLINT field, const AttributeData& value) {
  if (number == 0) kErrors.noBookmarkColumn.Throw();
  // Edits a copy, so if SetField throws, the stored record and the generation don't change.
  ImplParamDescriptorRecord record = FindRecord(number);
  record.SetField(field, value);
  Store(number, record);
}

AttributeData ImplParamDescriptor::GetCustomField(SQLSMALLINT number, SQLSMALLINT field) const {
  return GetCustomTypeField(*FindRecord(number).GetParameter().type, field);
}

void ImplParamDescriptor::CopyRecordsFrom(const Descriptor& source) {
  const auto* const parameters = dynamic_cast<const ImplParamDescriptor*>(&source);
  // Any other kind of descriptor goes through the base class's copy.
  if (!parameters) return Descriptor::CopyRecordsFrom(source);
  Records records;
  // Rebuilds each record with this connection's types, which throws if one of them isn't supported
  // here. The local map keeps the current records intact until all copies have succeeded.
  for (const auto& [number, record] : parameters->m_records) records.try_emplace(number, GetTypes(), record);
  m_records = std::move(records);
  m_count = parameters->m_count;
  ++m_generation;
}

}  // namespace Kovra::ODBC
