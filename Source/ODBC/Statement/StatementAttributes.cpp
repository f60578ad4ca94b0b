/*
 * Routes each statement attribute to the place that holds its value, using the entry's location in
 * AttributeTables::kStatement. A value sits in the atomic array, in a property of the data
 * source's statement, or in a descriptor, and an attribute can also stand for a descriptor handle.
 * Numbers missing from the table are offered to the data source as custom properties before they
 * are refused. When the data source replaces a property value by a near one, the earlier value is
 * saved until RevertToSavedSettings puts it back.
 */
#include "ODBC/Statement/StatementAttributes.h"

#include <utility>

#include "ODBC/Driver/HandleMap.h"
#include "ODBC/Statement/Statement.h"

namespace Kovra::ODBC {

namespace {

using Location = StatementAttributeInfo::Location;

// Returns a reference into the table itself, never a copy, because callers subtract the table's
// start from its address to find the slot in m_values.
const StatementAttributeInfo& GetInfo(SQLINTEGER attribute) {
  const StatementAttributeInfo* info = FindAttribute(AttributeTables::kStatement, attribute);
  if (!info) kErrors.noSuchAttribute.Throw({std::to_string(attribute)});
  return *info;
}

}  // namespace

// Runs while the Statement is still being constructed. Its connection and data source statement
// are declared before m_attributes and so exist already, but m_apd and m_ard are declared after it
// and must not be used here.
StatementAttributes::StatementAttributes(Statement& statement) : m_statement(statement) {
  Connection& connection = m_statement.GetParentConnection();
  DSI::IStatement& dsiStatement = m_statement.GetDSIStatement();
  for (const StatementAttributeInfo& info : AttributeTables::kStatement) {
    Store(info, info.initialValue);
    const auto inherited =
        info.IsInherited() ? connection.GetAttributes().GetODBCAttribute(info.id) : std::nullopt;
    if (!inherited) continue;
    const AttributeData value(inherited->GetUIntNativeValue());
    if (info.location == Location::Stored) {
      Store(info, value.GetUIntNativeValue());
    } else if (dsiStatement.IsValueSupported(info.field, value)) {
      dsiStatement.SetProperty(info.field, value);
    }
  }
  DSI::ODBCSemantics& semantics = m_statement.GetDriver().GetSemantics();
  // Must follow the loop, which would otherwise overwrite this with the table's initial value.
  Store(GetInfo(SQL_ATTR_ENABLE_AUTO_IPD),
        IsAutoIpdSupported() && semantics.IsAutoIpdOnByDefault(connection.GetDSIConnection()));
}

AttributeData StatementAttributes::GetAttribute(SQLINTEGER attribute) const {
  if (!FindAttribute(AttributeTables::kStatement, attribute)) {
    if (auto custom = m_statement.GetDSIStatement().GetCustomProperty(attribute)) return *std::move(custom);
  }
  const StatementAttributeInfo& info = GetInfo(attribute);
  switch (info.location) {
    case Location::Stored:
      // The third table entry has offset 2, so its value is m_values[2].
      return AttributeData(m_values[&info - AttributeTables::kStatement].load());
    case Location::Property:
      return m_statement.GetDSIStatement().GetProperty(info.field);
    case Location::Handle:
      return AttributeData(GetDescriptor(attribute).GetHandle());
    // Here the location is itself the number of a descriptor attribute, such as
    // SQL_ATTR_APP_ROW_DESC, and the value is a header field of that descriptor.
    default:
      return GetDescriptor(static_cast<SQLINTEGER>(info.location)).GetHeaderField(info.field);
  }
}

void StatementAttributes::SetAttribute(SQLINTEGER attribute, const ValueIn& value) {
  DSI::IStatement& statement = m_statement.GetDSIStatement();
  if (!FindAttribute(AttributeTables::kStatement, attribute)) {
    if (const auto custom = statement.GetCustomProperty(attribute)) {
      // The type of the current custom value decides how the application's argument is read.
      const AttributeData data = value.GetData(custom->GetType());
      statement.SetCustomProperty(attribute, data);
      return statement.OnAttributeChanged(attribute, data);
    }
  }
  const StatementAttributeInfo& info = GetInfo(attribute);
  if (info.access == AttributeInfo::Access::ReadOnly) {
    (info.location == Location::Handle ? kErrors.implementationDescriptorFixed : kErrors.readOnlyAttribute)
        .Throw();
  }
  switch (info.location) {
    case Location::Stored:
      // False means that the old value stays, so the data source is not told of a change.
      if (!SetStored(info, value.GetNumber<std::uint64_t>())) return;
      break;
    case Location::Property:
      SetProperty(info.field, value.GetData(info.type));
      break;
    case Location::Handle:
      return SetDescriptor(attribute, value.GetPointer());
    default:
      return GetDescriptor(static_cast<SQLINTEGER>(info.location))
          .SetHeaderField(info.field, value.GetData(info.type));
  }
  statement.OnAttributeChanged(attribute, value.GetData(info.type));
}

// Skips the checks of SetStored. Without the statement lock, the stored values rely on being
// atomic and the saved properties on their own lock.
std::uint64_t StatementAttributes::ReplaceAttribute(SQLINTEGER attribute, std::uint64_t value) {
  const StatementAttributeInfo& info = GetInfo(attribute);
  const std::uint64_t oldValue = GetAttribute(attribute).GetUIntNativeValue();
  if (info.location == Location::Property) {
    SetProperty(info.field, AttributeData(value));
  } else {
    Store(info, value);
  }
  m_statement.GetDSIStatement().OnAttributeChanged(attribute, AttributeData(value));
  return oldValue;
}

bool StatementAttributes::SetStored(const StatementAttributeInfo& info, std::uint64_t value) {
  const Connection& connection = m_statement.GetParentConnection();
  if (info.id == SQL_ATTR_ASYNC_ENABLE && value == SQL_ASYNC_ENABLE_ON)
    if (connection.GetDriver().GetDSIDriver().Get(DSI::DSI_DRIVER_ASYNC_MODE) == SQL_AM_NONE)
      kErrors.asyncUnsupported.Throw();
  if (info.id == SQL_ATTR_ENABLE_AUTO_IPD && value == SQL_TRUE)
    if (!IsAutoIpdSupported()) kErrors.parametersNotDescribed.Throw();

  if (info.IsSupportedValue(value)) {
    Store(info, value);
    return true;
  }
  if (info.id != SQL_ATTR_CURSOR_TYPE) kErrors.invalidValue.Throw();
  m_statement.GetDiagManager().PostWarning(kErrors.optionValueChanged);
  return false;
}

// Every write to m_values goes through here, so that the statement's asynchronous mode follows
// SQL_ATTR_ASYNC_ENABLE.
void StatementAttributes::Store(const StatementAttributeInfo& info, std::uint64_t value) {
  m_values[&info - AttributeTables::kStatement] = value;
  if (info.id == SQL_ATTR_ASYNC_ENABLE) m_statement.SetAsyncEnabled(value == SQL_ASYNC_ENABLE_ON);
}

void StatementAttributes::SetProperty(std::int32_t property, AttributeData value) {
  DSI::IStatement& statement = m_statement.GetDSIStatement();
  if (statement.IsValueSupported(property, value)) {
    const std::lock_guard lock(m_savedPropertiesLock);
    // The application now has a value it asked for, so closing the cursor must not undo it.
    m_savedProperties.erase(property);
  } else {
    auto closest = statement.GetClosestSupportedValue(property, value);
    if (!closest) kErrors.invalidValue.Throw();
    AttributeData current = statement.GetProperty(property);
    {
      const std::lock_guard lock(m_savedPropertiesLock);
      // Keeps the first saved value. If 10 is current and a request for 50 becomes 40, 10 is
      // saved; a later request for 60 that also becomes 40 leaves the 10 in place, and reverting
      // restores 10.
      m_savedProperties.try_emplace(property, std::move(current));
    }
    m_statement.GetDiagManager().PostWarning(kErrors.optionValueChanged);
    value = *std::move(closest);
  }
  statement.SetProperty(property, std::move(value));
}

void StatementAttributes::RevertToSavedSettings() {
  std::map<std::int32_t, AttributeData> saved;
  {
    const std::lock_guard lock(m_savedPropertiesLock);
    // Emptying the map under the lock lets the data source be called without it, and makes a
    // second call do nothing.
    saved.swap(m_savedProperties);
  }
  for (auto& [property, value] : saved) m_statement.GetDSIStatement().SetProperty(property, std::move(value));
}

bool StatementAttributes::IsAutoIpdSupported() const {
  return m_statement.GetParentConnection().GetDSIConnection().Get(DSI::DSI_CONN_AUTO_IPD) == 1;
}

Descriptor& StatementAttributes::GetDescriptor(SQLINTEGER attribute) const {
  switch (attribute) {
    case SQL_ATTR_APP_ROW_DESC:
      return *m_statement.m_ard;
    case SQL_ATTR_APP_PARAM_DESC:
      return *m_statement.m_apd;
    case SQL_ATTR_IMP_ROW_DESC:
      return *m_statement.m_ird;
    default:
      return *m_statement.m_ipd;
  }
}

// A null handle returns to the statement's own descriptor. An explicit descriptor must belong to
// the same connection, while an implicit one is accepted only if it is this statement's own for
// the same role, so the implicit parameter descriptor cannot serve for rows.
void StatementAttributes::SetDescriptor(SQLINTEGER attribute, SQLHANDLE handle) {
  const bool isForRows = attribute == SQL_ATTR_APP_ROW_DESC;
  UsedDescriptor& used = isForRows ? m_statement.m_ard : m_statement.m_apd;
  if (!handle) return used.UseOwn();
  // The cast also yields null for a descriptor that is not an AppDescriptor, so such handles are
  // refused as invalid values.
  auto descriptor = std::dynamic_pointer_cast<AppDescriptor>(HandleMap::Lookup<Descriptor>(handle));
  if (!descriptor) kErrors.invalidValue.Throw();
  if (!descriptor->IsExplicit()) {
    if (descriptor != used.GetOwn()) kErrors.descriptorOfOtherStatement.Throw();
  } else if (&descriptor->GetParentConnection() != &m_statement.GetParentConnection()) {
    kErrors.descriptorOfOtherConnection.Throw();
  }
  used.Use(std::move(descriptor));
}

}  // namespace Kovra::ODBC
