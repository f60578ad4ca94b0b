#include "ODBC/Connection/ConnectionAttributes.h"

#include <memory>
#include <utility>
#include <vector>

#include "ODBC/Attributes/StatementAttributeInfo.h"
#include "ODBC/Connection/Connection.h"
#include "ODBC/Statement/Statement.h"

namespace Kovra::ODBC {

namespace {

[[noreturn]] void ThrowUnknownAttribute(SQLINTEGER attribute) {
  kErrors.noSuchAttribute.Throw({std::to_string(attribute)});
}

bool IsOn(const AttributeData& value) { return value.GetUIntNativeValue() == 1; }

}  // namespace

std::optional<AttributeData> ConnectionAttributes::GetODBCAttribute(SQLINTEGER attribute) const {
  const std::lock_guard lock(m_lock);
  if (const auto entry = m_values.find(attribute); entry != m_values.end()) return entry->second;
  if (attribute == SQL_ATTR_QUERY_TIMEOUT && m_defaultQueryTimeout > 0)
    return AttributeData(m_defaultQueryTimeout.load());
  return std::nullopt;
}

AttributeData ConnectionAttributes::GetAttribute(SQLINTEGER attribute) const {
  if (auto stored = GetODBCAttribute(attribute)) return *std::move(stored);
  const AttributeInfo* info = FindAttribute(AttributeTables::kConnection, attribute);
  if (!info) {
    if (auto custom = m_connection.GetDSIConnection().GetCustomProperty(attribute)) return *std::move(custom);
  }
  if (!info || info->access == AttributeInfo::Access::WriteOnly) ThrowUnknownAttribute(attribute);
  if (info->property != AttributeInfo::kStored)
    return m_connection.GetDSIConnection().GetProperty(info->property);
  return ValueIn(TextForm::Wide, nullptr, 0).GetData(info->type);  // an attribute that was never set is 0
}

void ConnectionAttributes::SetAttribute(SQLINTEGER attribute, const ValueIn& value) {
  DSI::IConnection& connection = m_connection.GetDSIConnection();
  const AttributeInfo* info = FindAttribute(AttributeTables::kConnection, attribute);
  const StatementAttributeInfo* statementInfo = FindAttribute(AttributeTables::kStatement, attribute);
  if (!info && !statementInfo) {
    const auto custom = connection.GetCustomProperty(attribute);
    if (!custom) ThrowUnknownAttribute(attribute);
    const AttributeData data = value.GetData(custom->GetType());
    connection.SetCustomProperty(attribute, data);
    return connection.OnAttributeChanged(attribute, data);
  }
  CheckSupport(attribute, value);
  if ((info ? info->access : statementInfo->access) == AttributeInfo::Access::ReadOnly)
    kErrors.readOnlyAttribute.Throw();

  const AttributeData data = value.GetData(info ? info->type : statementInfo->type);
  if (statementInfo && !statementInfo->IsSupportedValue(data.GetUIntNativeValue())) {
    if (attribute != SQL_ATTR_CURSOR_TYPE) kErrors.invalidValue.Throw();
    return m_connection.GetDiagManager().PostWarning(kErrors.optionValueChanged);
  }
  if (info && info->property != AttributeInfo::kStored) {
    SetProperty(info->property, data);
  } else if (attribute == SQL_ATTR_RESET_CONNECTION) {
    ResetConnection(data);
  } else if (statementInfo && statementInfo->IsInherited()) {
    SetForStatements(attribute, data);
  } else {
    const std::lock_guard lock(m_lock);
    m_values[attribute] = data;
  }
  connection.OnAttributeChanged(attribute, data);
}

void ConnectionAttributes::CheckSupport(SQLINTEGER attribute, const ValueIn& value) const {
  const DSI::IDriver& driver = m_connection.GetDriver().GetDSIDriver();
  const auto checkAsync = [&](bool isSupported) {
    if (value.GetNumber<SQLUINTEGER>() == 1 && !isSupported) kErrors.asyncUnsupported.Throw();
  };
  switch (attribute) {
    case SQL_ATTR_ASYNC_ENABLE:
      return checkAsync(driver.Get(DSI::DSI_DRIVER_ASYNC_MODE) != SQL_AM_NONE);
    case SQL_ATTR_ASYNC_DBC_FUNCTIONS_ENABLE:
      if (!m_connection.GetDiagManager().IsODBCVersion(SQL_OV_ODBC3_80)) ThrowUnknownAttribute(attribute);
      return checkAsync(driver.Get(DSI::DSI_DRIVER_ASYNC_DBC_FUNCTIONS) == SQL_ASYNC_DBC_CAPABLE);
    case SQL_ATTR_ENABLE_AUTO_IPD:
    case SQL_ATTR_APP_ROW_DESC:
    case SQL_ATTR_APP_PARAM_DESC:
      if (m_connection.GetDiagManager().IsODBCVersion(SQL_OV_ODBC3)) ThrowUnknownAttribute(attribute);
      return;
    case SQL_ATTR_TRANSLATE_LIB:
    case SQL_ATTR_TRANSLATE_OPTION:
      if (driver.Get(DSI::DSI_DRIVER_TRANSLATION_ATTRIBUTES) != 1) ThrowUnknownAttribute(attribute);
      if (attribute == SQL_ATTR_TRANSLATE_LIB && value.GetPointer() && value.GetText().IsEmpty())
        kErrors.invalidValue.Throw();
      return;
  }
}

void ConnectionAttributes::SetProperty(std::int32_t property, AttributeData value) {
  DSI::IConnection& connection = m_connection.GetDSIConnection();
  if (!connection.IsValueSupported(property, value)) {
    auto closest = connection.GetClosestSupportedValue(property, value);
    if (!closest) kErrors.invalidValue.Throw();
    m_connection.GetDiagManager().PostWarning(kErrors.optionValueChanged);
    value = *std::move(closest);
  }
  connection.SetProperty(property, std::move(value));
}

void ConnectionAttributes::SetForStatements(SQLINTEGER attribute, AttributeData data) {
  const auto store = [&](std::optional<AttributeData> stored) {
    const std::lock_guard lock(m_lock);
    stored ? void(m_values.insert_or_assign(attribute, *std::move(stored))) : void(m_values.erase(attribute));
  };
  const std::uint64_t value = data.GetUIntNativeValue();
  const auto oldData = GetODBCAttribute(attribute);
  store(std::move(data));  // stored first, so that a statement being allocated right now inherits it
  std::vector<std::pair<std::shared_ptr<Statement>, std::uint64_t>> changed;  // for undoing the change
  try {
    for (const auto& statement : m_connection.GetStatements())
      changed.emplace_back(statement, statement->ReplaceAttribute(attribute, value));
  } catch (...) {
    for (const auto& [statement, oldValue] : changed) statement->ReplaceAttribute(attribute, oldValue);
    store(oldData);
    throw;
  }
}

void ConnectionAttributes::ResetConnection(const AttributeData& value) {
  if (!IsOn(value)) kErrors.invalidValue.Throw();
  // The next user of a pooled connection must not see any state of the previous user. A driver manager drops
  // that user's handles, but may leave the driver's statements open.
  m_connection.FreeChildren();
  m_connection.GetTransactions().EndTransaction(SQL_ROLLBACK);
  m_connection.GetDSIConnection().Reset();
  const std::lock_guard lock(m_lock);
  m_values.clear();
}

}  // namespace Kovra::ODBC
